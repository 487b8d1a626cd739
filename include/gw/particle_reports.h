/* Reports of the particles of a binary U8 image, and measures derived from them. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* Integers count pixels; the calibrated area and the perimeters are in calibrated units. */
typedef struct ParticleReportRecord {
  int32_t area; /* without holes */
  float calibratedArea, perimeter;
  int32_t holeCount, holeArea;
  float holePerimeter;
  RectBounds bounds;
  float sumX, sumY, sumXX, sumYY, sumXY;                          /* over the particle's pixels */
  int32_t longestSegmentLength, longestSegmentX, longestSegmentY; /* of the horizontal runs */
  int32_t verticalSegmentCount, horizontalSegmentCount;
} ParticleReportRecord;

/* Fills `reports`, an array of ParticleReportRecord, which stays as it is when there is no
 * particle. `connectivity` 0 joins a pixel to 4 neighbours, any other value to 8. */
OVRA_API void GW_ComplexParticle(const GW_GRImage_struct* image, int32_t connectivity,
                                 int32_t* count, GWHandle reports, GW_Error_struct* error);

/* Takes measures of particles, numbered as for ovraCalcCoeff; 33, 34, 36 and 43 join a pixel to 8
 * neighbours, however the particle was found. The arrays `reports` and `measures` (uint32_t)
 * replace `report` and `measure` unless they are empty. With neither array the result is
 * `coefficient`, with one the float array `coefficients`, with both `table`, a row of floats for
 * each report. */
OVRA_API void GW_ComplexMeasure(const GW_GRImage_struct* image, const ParticleReportRecord* report,
                                GWHandle reports, uint32_t measure, GWHandle measures,
                                float* coefficient, GWHandle coefficients, GWHandle table,
                                GW_Error_struct* error);

/* As ovraParticleFilter, with an array of ParticleRangeCriterion_struct. */
OVRA_API void GW_ParticleFilter(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                int32_t connectivity8, GWHandle criteria, int32_t rejectMatches,
                                GW_Error_struct* error);

OVRA_END
