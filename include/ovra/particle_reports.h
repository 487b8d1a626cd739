/* Reports of the particles of a binary U8 image, and measures derived from them. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Integers count pixels; the calibrated area and the perimeters are in calibrated units. */
typedef struct ComplexParticleReport_struct {
  int32_t area; /* without holes */
  float calibratedArea, perimeter;
  int32_t holeCount, holeArea;
  float holePerimeter;
  Rect_struct bounds;
  float sumX, sumY, sumXX, sumYY, sumXY;                          /* over the particle's pixels */
  int32_t longestSegmentLength, longestSegmentX, longestSegmentY; /* of the horizontal runs */
  int32_t verticalSegmentCount, horizontalSegmentCount;
  int32_t connectivity; /* with which the particle was found: 0 for 4 neighbours, else 8 */
} ComplexParticleReport_struct;

/* Takes one measure of a particle of `image`. Those marked (c) are in calibrated units or derived
 * from them, the others in pixels. The equivalent ellipse and rectangle have the particle's area
 * and perimeter.
 *
 *   0       area                            26, 27  number of vertical, horizontal runs
 *   1       area (c)                        28..30  central moments xx, yy, xy
 *   2       number of holes                 31, 32  mean horizontal, vertical run
 *   3       area of the holes (c)           33      largest diameter
 *   4       area with the holes (c)         34      area of the convex hull / largest diameter
 *   5       area of the image (c)           35      orientation, degrees; level is 180
 *   6, 7    1 in percent of 5, of 4         36      4 area / (pi x largest diameter)
 *   8, 9    centre of mass x, y             37..39  equivalent ellipse (c): axes, their ratio
 *   10..13  left, top, right, bottom        40..42  equivalent rectangle (c): sides, their ratio
 *   14, 15  width, height (c)               43      elongation: 33 / 34
 *   16..18  longest run: length, x, y       44      area / area of the bounds
 *   19      perimeter (c)                   45      perimeter / that of a disc of its area (c)
 *   20      perimeter of the holes (c)      46      circularity by the moments, 0 to 1
 *   21, 22  sums of x, y                    47      area / perimeter (c)
 *   23..25  sums of xx, yy, xy              48      diameter of a disc of its area (c)
 *                                           49      diagonal of the equivalent rectangle (c) */
OVRA_API int ovraCalcCoeff(const GRImage_struct* image, const ComplexParticleReport_struct* report,
                           int32_t measure, float* coefficient);

OVRA_END
