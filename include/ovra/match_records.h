/* Records that pattern, contour and geometric matching have in common. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* An entry of an option list. Each function tells its ids. Lists are applied first to last, so a
 * later entry overrides an earlier one of its id. Whole-number options lose their fraction, or are
 * refused with one. */
typedef struct AdvancedSetupDataOption_struct {
  uint16_t id;
  double value;
} AdvancedSetupDataOption_struct;

/* In degrees, counter-clockwise on the screen. Both ends lie inside. */
typedef struct RotationAngleRange {
  float lower, upper;
} RotationAngleRange;

typedef enum PatternMatchMode_enum {
  OVRA_MATCH_SHIFTED = 1,
  OVRA_MATCH_TURNED = 2
} PatternMatchMode_enum;

/* For the sample-based matchers. A null record stands for the values in brackets. */
typedef struct MatchPatternOptions_struct {
  uint32_t mode;           /* [OVRA_MATCH_SHIFTED] */
  int32_t minimumContrast; /* [10] grey levels that a position's samples must span; 0: automatic */
  int32_t subpixel;        /* [0] only 1 asks for it */
  const RotationAngleRange* angleRanges; /* [none: every angle] */
  int32_t angleRangeCount;               /* at most 60 */
  int32_t matchCount;                    /* [1] the most that are reported */
  int32_t matchFactor; /* [0] more candidates for ovraMatchPattern; later functions need 0 */
  float minimumScore;  /* [800] 0 to 1000 */
} MatchPatternOptions_struct;

typedef struct PatternMatchRecord {
  /* The template's centre. Only ovraMatchPattern4 moves it by the match offset, and turns it by the
   * angle offset; ovraMatchPattern3 and ovraRefineMatches report it as it is. */
  PointFloat position;
  float rotation; /* degrees, from 0 to below 360 */
  float scale;
  float score;          /* 0 to 1000 */
  PointFloat corner[4]; /* the template's top left, top right, bottom right and bottom left */
} PatternMatchRecord;

OVRA_END
