/* Reports of the particles of a binary U8 image, and measures derived from them: the first
 * generation of particle analysis. New programs use ovra/particles.h. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Integers count pixels; the calibrated area and the perimeters are in calibrated units. A
 * perimeter depends on which way the part leans: bars turned counter-clockwise by 60 or 150 degrees
 * read 9 % short, and by 30 or 120 degrees 4 % long. That of ovraMeasureParticle is within 4 %. */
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

typedef enum ParticleInfoMode_enum {
  OVRA_PARTICLE_INFO_BASIC = 0, /* the areas and the bounds; all else is 0 */
  OVRA_PARTICLE_INFO_COMPLETE = 1
} ParticleInfoMode_enum;

/* Reports the particles in the raster order of their first pixels. `connectivity` 0 joins a pixel
 * to 4 neighbours and needs a border of 1; any other value joins it to 8 and needs a border of 2.
 * The basic mode clears the border. The list is for ovraDispose, also when it is empty; NULL is a
 * failure. `count` may be NULL. */
OVRA_API ComplexParticleReport_struct* ovraGetParticleInfo(GRImage_struct* image,
                                                           int32_t connectivity, int32_t mode,
                                                           int32_t* count);

/* Takes one measure of a particle of `image`. Those marked (c) are in calibrated units or derived
 * from them, the others in pixels. The equivalent ellipse and rectangle have the particle's area
 * and perimeter.
 *
 *   0       area                            26, 27  number of vertical, horizontal runs
 *   1       area (c)                        28..30  central moments xx, yy, xy
 *   2       number of holes                 31, 32  mean horizontal, vertical run
 *   3       area of the holes (c)           33      largest diameter
 *   4       area with the holes (c)         34      hull area of pixel centres / 33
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

/* Met when lower <= value <= upper. The measures are 0 to 3 and 10 to 27 of ovraCalcCoeff, with 3,
 * 14 and 15 in pixels; a criterion with any other is always met. */
typedef struct ParticleCriterion {
  uint32_t measure;
  float lower, upper;
} ParticleCriterion;

/* A new list, for ovraDispose, of the reports that meet ALL criteria. With rejectBorder exactly 1,
 * those with a side on the edge of the image are left out. Neither list may be NULL; selectedCount
 * may. */
OVRA_API ComplexParticleReport_struct* ovraSelectParticles(
    const GRImage_struct* image, const ComplexParticleReport_struct* reports, int32_t reportCount,
    int rejectBorder, const ParticleCriterion* criteria, int32_t criterionCount,
    int32_t* selectedCount);

/* Met when lower <= value < upper or, with `exclude` not 0, when that does not hold. */
typedef struct ParticleRangeCriterion_struct {
  uint32_t measure; /* of ovraCalcCoeff */
  float lower, upper;
  uint8_t exclude;
} ParticleRangeCriterion_struct;

/* Copies the particles that meet ANY criterion, or with rejectMatches the others, with their pixel
 * values; without criteria, all. Both images are U8 and may be the same. The source needs the
 * border of ovraGetParticleInfo. The destination takes its size but not its attributes. */
OVRA_API int ovraParticleFilter(GRImage_struct* destination, GRImage_struct* source,
                                const ParticleRangeCriterion_struct* criteria,
                                int32_t criterionCount, int rejectMatches, int connectivity8);

OVRA_END
