/* Particle analysis: counting, measuring and filtering the objects of a binary image.
 *
 * A particle is a connected set of pixels other than 0, NaN included, in a grey image, which needs
 * no border. With connectivity8 not 0, pixels that meet at a corner are connected. Particles count
 * from 0 in the raster order of their first pixels. ovra/particle_measurements.h lists what can be
 * measured; an unknown measurement is an error as soon as there is a particle.
 *
 * A function with a connectivity finds the particles anew, and the image (of a filter or
 * ovraLabel2, the destination alone) keeps them for ovraMeasureParticle and ovraMeasureParticles
 * until a function writes its pixels or sets its calibration. After writing pixels through their
 * address, count again. All functions lock their images for writing, but a source keeps its
 * attributes.
 *
 * A function that fails returns 0 or NULL, with the reason in ovraGetLastError. */
#pragma once

#include <stddef.h>

#include "ovra/particle_measurements.h"
#include "ovra/types.h"

OVRA_BEGIN

/* `count` may be NULL. */
OVRA_API int ovraCountParticles(GRImage_struct* image, int connectivity8, int32_t* count);

/* One measurement of one counted particle; `calibrated` needs a calibrated image. For many values
 * ovraMeasureParticles is much faster. */
OVRA_API int ovraMeasureParticle(GRImage_struct* image, int32_t particle, int calibrated,
                                 uint32_t measurement, double* value);

typedef enum ParticleUnits_enum {
  OVRA_PARTICLE_UNITS_PIXELS = 0,
  OVRA_PARTICLE_UNITS_CALIBRATED = 1, /* this and the next need a calibrated image */
  OVRA_PARTICLE_UNITS_BOTH = 2
} ParticleUnits_enum;

/* rows[particle][measurement]; the rows follow one another in memory. A list of rows is NULL when
 * it was not asked for or would be empty. */
typedef struct ParticleMeasurementTable_struct {
  double** pixelRows;
  double** calibratedRows;
  size_t particleCount, measurementCount; /* both 0 when no measurement was asked for */
} ParticleMeasurementTable_struct;

/* Measures all counted particles. The result is for ovraDispose. After a failure, count them again.
 */
OVRA_API ParticleMeasurementTable_struct* ovraMeasureParticles(GRImage_struct* image,
                                                               uint32_t units,
                                                               const uint32_t* measurements,
                                                               size_t measurementCount);

/* The measurements of these names. */
typedef struct ParticleSummary_struct {
  double area, holeCount;
  double left, top, right, bottom;
  double centreX, centreY, orientation;
  double width, height;
} ParticleSummary_struct;

/* Each list has an element for each particle. */
typedef struct ParticleSummaryReport_struct {
  uint32_t particleCount;
  ParticleSummary_struct* inPixels;
  ParticleSummary_struct* calibrated; /* without a calibration, in pixels and valid */
  uint16_t* valid; /* 1 when the calibration holds all along the particle's boundaries, else 0 */
} ParticleSummaryReport_struct;

/* Counts the particles and describes each. The result is for ovraDispose. */
OVRA_API ParticleSummaryReport_struct* ovraHighLevelParticleAnalysis(GRImage_struct* image,
                                                                     int connectivity8);

/* Met when lower <= value < upper or, with `exclude` not 0, when that does not hold. */
typedef struct ParticleRangeCriterion2_struct {
  uint32_t measurement;
  float lower, upper;
  int32_t calibrated; /* not 0: in real-world units, if the source has a calibration */
  int32_t exclude;
} ParticleRangeCriterion2_struct;

/* Each is on when it is not 0. NULL stands for {0, 0, 0, 1}. */
typedef struct ParticleFilterSettings2_struct {
  int32_t rejectMatches; /* keep the particles that do not match */
  int32_t rejectBorder;  /* drop those that reach the image's edge or touch the region's outside */
  int32_t fillHoles;     /* before measuring; the particles in a hole become part of its owner */
  int32_t connectivity8;
} ParticleFilterSettings2_struct;

/* Keeps the particles that match, which is to meet ANY of the criteria; without criteria, all. They
 * are tried in order, and a particle goes in any case if a calibrated one finds it where the
 * calibration does not hold. `criteria` is never NULL. Particles are cut to `roi`, which may be
 * NULL or empty.
 *
 * The destination is grey and may be the source. It takes its size and attributes, and shows the
 * particles with the value 1; with no criterion, region, rejectBorder or fillHoles it is a plain
 * copy. Wrong arguments leave it alone. `count`, of the particles that remain, may be NULL. */
OVRA_API int ovraParticleFilter4(GRImage_struct* destination, GRImage_struct* source,
                                 const ParticleRangeCriterion2_struct* criteria,
                                 int32_t criterionCount,
                                 const ParticleFilterSettings2_struct* settings,
                                 const ROI_struct* roi, int32_t* count);

typedef struct ParticleFilterSettings_struct {
  int32_t rejectMatches, rejectBorder, connectivity8;
} ParticleFilterSettings_struct;

/* The same with fewer settings. */
OVRA_API int ovraParticleFilter3(GRImage_struct* destination, GRImage_struct* source,
                                 const ParticleRangeCriterion2_struct* criteria,
                                 int32_t criterionCount,
                                 const ParticleFilterSettings_struct* settings,
                                 const ROI_struct* roi, int32_t* count);
OVRA_API int ovraParticleFilter2(GRImage_struct* destination, GRImage_struct* source,
                                 const ParticleRangeCriterion2_struct* criteria,
                                 int32_t criterionCount, int rejectMatches, int connectivity8,
                                 int32_t* count);

/* Draws the convex hull of each particle, filled with 1, on 0. The destination is grey and may be
 * the source; it takes its size but not its attributes. Only the low 16 bits of connectivity8
 * count. */
OVRA_API int ovraConvexHull(GRImage_struct* destination, GRImage_struct* source, int connectivity8);

OVRA_END
