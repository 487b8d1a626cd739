/* Series of grey levels taken from an image, and their peaks and valleys.
 * Each function returns a result for ovraDispose, or NULL with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum LinearAveragesMode_enum {
  OVRA_COLUMN_AVERAGES = 1,
  OVRA_ROW_AVERAGES = 2,
  OVRA_RISING_AVERAGES = 4,  /* diagonals like /, the one at the top left corner first */
  OVRA_FALLING_AVERAGES = 8, /* diagonals like \, the one at the bottom left corner first */
  OVRA_ALL_AVERAGES = 15
} LinearAveragesMode_enum;

typedef struct LinearAverages_struct {
  float* columns;
  int32_t columnCount;
  float* rows;
  int32_t rowCount;
  float* rising;
  int32_t risingCount;
  float* falling;
  int32_t fallingCount;
} LinearAverages_struct;

/* The mean of each column, row and diagonal of the part of a grey image within the rectangle,
 * summed in single precision. */
OVRA_API LinearAverages_struct* ovraLinearAverages(const GRImage_struct* image,
                                                   Rect_struct rectangle);
/* Only the families in `mode`, a sum of one or more LinearAveragesMode_enum. */
OVRA_API LinearAverages_struct* ovraLinearAverages2(const GRImage_struct* image, int32_t mode,
                                                    Rect_struct rectangle);

typedef struct LineProfile_struct {
  float* values;
  Rect_struct boundingBox; /* of the pixels walked */
  float minimum, maximum, mean, stdDev;
  int32_t count;
} LineProfile_struct;

typedef struct ROIProfile_struct {
  float* values;
  Rect_struct boundingBox;
  float minimum, maximum, mean, stdDev;
  int32_t count;
  Point_struct* points; /* one for each value */
} ROIProfile_struct;

/* The pixels from start to end, as far as they lie in the image; some must. The line is cut at the
 * centres of the outermost pixels: one that runs along the border and ends a row outside gives 1
 * value, although half of it lies in the picture. An RGB pixel counts as
 * the mean of its colours, an HSL pixel as its lightness. Not for complex images. */
OVRA_API LineProfile_struct* ovraLineProfile(const GRImage_struct* image, Point_struct start,
                                             Point_struct end);

/* The pixels of a grey image along the outline of each contour. Those beyond the image are left
 * out, but a point or a straight side that lies wholly beyond it fails. Without any pixel, only the
 * count has a meaning. */
OVRA_API ROIProfile_struct* ovraROIProfile(const GRImage_struct* image, const ROI_struct* roi);

typedef enum ExtremeKind_enum { OVRA_PEAKS = 0, OVRA_VALLEYS = 1 } ExtremeKind_enum;

typedef struct ExtremeOptions {
  double threshold; /* peaks lie above it, valleys below */
  /* The values that a parabola is fitted to: from 3 to all. 3 takes noise for peaks; one and a half
   * times to twice the width of a peak or bar is best, and at four times its amplitude is half. */
  int32_t width;
} ExtremeOptions;

typedef struct ExtremeReport {
  double location; /* in samples from the first */
  double amplitude, secondDerivative;
} ExtremeReport;

/* The peaks or valleys (ExtremeKind_enum) of a series, in its order. NULL options are a threshold
 * of 0 and a width of 3. `foundCount` may be NULL. */
OVRA_API ExtremeReport* ovraDetectExtremes(const double* values, int32_t count, uint32_t kind,
                                           const ExtremeOptions* options, int32_t* foundCount);

OVRA_END
