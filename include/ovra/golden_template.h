/* Marking the defects of a part against the image of a good one, the golden template. All images
 * are U8. */
#pragma once

#include "ovra/match_records.h"

OVRA_BEGIN

/* NULL stands for {0, 0, 1, 30, 30, 1}. */
typedef struct GoldenCompareOptions {
  /* 0 trusts the location. 1 corrects it, and is for rough ones alone: of 250 locations from
   * ovraMatchPattern4 it made 31 worse and 10 better. Each of up to 50 learnt points, on edges of
   * at least 25 grey levels, moves by up to 2 whole pixels, which can move the template's corners
   * by 20 and more. If fewer than 16 points are found again, the location stays. */
  int32_t alignmentMode;
  /* The brightness of the part is 0 kept, or given the template's 1 histogram or 2 mean. Masked
   * pixels count too. The histogram also evens out contrast, which suits print in changing light:
   * with thresholds of 45 it marked all of 120 blots and none of 40 good prints, and the mean 10 of
   * these. But it gives defects the levels of a good part: on plates it hid 105 of 200 stains and
   * all of 179, and the mean none. */
  int32_t intensityCorrection;
  /* For the mask's edge pixels, those with bit 0 set: 0 inspects them, 1 or 2 ignores them, and
   * every 2 more ignore one more pixel around them. With 0 only pixels with bit 1 are ignored. */
  int32_t edgeThickness;
  /* The least difference of a defect, in whole grey levels and at least 1. */
  float brightThreshold, darkThreshold;
  /* Not 0: dark defects become 1 and bright ones 2. 0: the images get the differences. */
  int32_t thresholdDefects;
} GoldenCompareOptions;

/* Attaches the template to `golden`, which is at least 5 x 5; it goes into files with the image.
 * `mask` is null or of the same size: 1 marks an edge, where small misalignments would look like
 * defects, and 2 a place that is never inspected. A wide edge hides thin print: with the Sobel
 * edges from 30 grey levels and a thickness of 5 none of 12 missing letters was found, and all with
 * those from 60 and a thickness of 1. Print that ovraMatchPattern4 locates to a fraction of a pixel
 * needs no mask. `originOffset` leads from the template's centre to the point that locations tell;
 * it turns with the part but is not scaled. */
OVRA_API int ovraLearnGoldenTemplate(GRImage_struct* golden, PointFloat originOffset,
                                     const GRImage_struct* mask);

/* Of `location` the position, the rotation and the scale count. THE SCALE IS IN PER CENT: pattern
 * matches report 1, so set it to 100. The centre is ((width - 1) / 2, (height - 1) / 2), half a
 * pixel from what ovraMatchPattern reports along an even side. For the positions of
 * ovra/geometric_match.h, learn with an origin offset of (0.5, 0.5).
 *
 * The part may lie partly outside the image. What is not in it is not inspected, and has no share
 * in the intensity correction.
 *
 * `bright` and `dark` take the size and attributes of `image`, and are 0 outside the template. One
 * of them may be null or `image`. If both are one image, it gets both labels, or the absolute
 * differences. Any number of threads may compare with one template at a time. */
OVRA_API int ovraCompareGoldenTemplate(const GRImage_struct* image, const GRImage_struct* golden,
                                       GRImage_struct* bright, GRImage_struct* dark,
                                       const PatternMatchRecord* location,
                                       const GoldenCompareOptions* options);

OVRA_END
