/* Finding a pattern in RGB32 and HSL32 images by its colours, its shape, or both. The colours are a
 * spectrum as in ovra/colour_selection.h. The shape is matched on the lightness as in
 * ovra/first_patterns.h, whose rules for rectangles, positions and angle ranges hold here too. */
#pragma once

#include "ovra/match_records.h"

OVRA_BEGIN

/* A spectrum of the highest sensitivity: 58 shares that add up to 1. Its largest bin is ignored. */
typedef struct ColorToIgnore_struct {
  int32_t valueCount;
  const double* values;
} ColorToIgnore_struct;

/* A null record stands for the values in brackets. */
typedef struct ColorPatternLearnOptions_struct {
  uint32_t learnMode;           /* [1] for 1 shifted matches, 2 turned ones or 0 both */
  uint32_t featureMode;         /* [0] 1 colours, 2 shape or 0 both; turning needs the shape */
  uint32_t saturationThreshold; /* [80] 0 to 255: divides weak colours from strong ones */
  /* [0] 1 ignores black, 2 white and 3 both. What is ignored still counts for the shape, so match
   * by colours alone where the ground changes: a badge was then found on every ground, at scores
   * around 650, and by both it was lost or 14 pixels off on a third of them. */
  uint32_t ignoreMode;
  const ColorToIgnore_struct* colorsToIgnore; /* [none] */
  int32_t colorToIgnoreCount;
} ColorPatternLearnOptions_struct;

/* A null record stands for the values in brackets. */
typedef struct ColorPatternMatchOptions_struct {
  uint32_t mode;                         /* [OVRA_MATCH_SHIFTED] */
  uint32_t featureMode;                  /* [0] as for learning */
  uint32_t minimumContrast;              /* [0] of the shape, 0 to 255; 0 is automatic */
  uint32_t subpixel;                     /* [0] for the shape */
  const RotationAngleRange* angleRanges; /* [none: every angle] */
  int32_t angleRangeCount;
  /* [500] 0 to 1000: the colours' share of the score. The rest is the shape's, or the mean of that
   * and of how well the hues agree point by point. */
  double colorWeight;
  uint32_t sensitivity; /* [0] 0 to 2, for 7, 14 or 28 hues */
  /* [1] Colours are first compared at steps of 1 a third, 2 a half, 3 two thirds or 4 the whole of
   * the template's size. The longer steps miss parts: of 600 prints side by side, 1 found 598, 2
   * 521, and 3 and 4 466. */
  uint32_t strategy;
  int32_t matchCount; /* [1] at least 1 */
  float minimumScore; /* [800] 0 to 1000 */
} ColorPatternMatchOptions_struct;

/* Attaches a template to the image, of at least 8 x 8, in place of all other pattern templates.
 * Leave little plain ground around the part: its colours then tell where it lies. A
 * failure changes nothing. */
OVRA_API int ovraLearnColorPattern(GRImage_struct* image,
                                   const ColorPatternLearnOptions_struct* options);

/* Results are as for ovraMatchPattern. With colours, the shape is only sought at the 3 n + 5 places
 * whose colours fit best, so ask for more matches than you need where much looks alike. Colours
 * alone tell a position only to some pixels. Turned parts that are nearly round can be missed, as
 * knobs with three lobes were in 46 of 60 turns, and come at a wrong angle: 218 of 448 with a mark,
 * a notch or a flat. ovraMatchPattern4 had all of these right by the grey values of the lightness,
 * the third plane of ovraExtractColorPlanes in mode 1. The call fails if such a place has nothing
 * but ignored colours. */
OVRA_API PatternMatchRecord* ovraMatchColorPattern(const GRImage_struct* image,
                                                   const GRImage_struct* templateImage,
                                                   const ColorPatternMatchOptions_struct* options,
                                                   const Rect_struct* rectangle,
                                                   int32_t* matchCount);

OVRA_END
