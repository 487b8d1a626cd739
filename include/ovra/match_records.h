/* Records that pattern, contour and geometric matching have in common. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* An entry of an option list. Each function tells its ids. Lists are applied first to last, so a
 * later entry overrides an earlier one of its id. Whole-number options lose their fraction. */
typedef struct AdvancedSetupDataOption_struct {
  uint16_t id;
  double value;
} AdvancedSetupDataOption_struct;

/* In degrees, counter-clockwise on the screen. Both ends lie inside. */
typedef struct RotationAngleRange {
  float lower, upper;
} RotationAngleRange;

typedef struct PatternMatchRecord {
  PointFloat position; /* the template's centre, moved by its match offset */
  float rotation;      /* degrees, from 0 to below 360 */
  float scale;
  float score;          /* 0 to 1000 */
  PointFloat corner[4]; /* the template's top left, top right, bottom right and bottom left */
} PatternMatchRecord;

OVRA_END
