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

/* Takes one measure (0 to 49) of a particle of `image`. */
OVRA_API int ovraCalcCoeff(const GRImage_struct* image, const ComplexParticleReport_struct* report,
                           int32_t measure, float* coefficient);

OVRA_END
