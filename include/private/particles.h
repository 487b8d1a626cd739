/* Particle analysis with the arrays of sdk/arrays.h. Each function returns 1 or 0. */
#pragma once

#include "ovra/particles.h"

struct Array1D;

OVRA_BEGIN

/* As ovraParticleFilter, with an array of ParticleRangeCriterion_struct. */
OVRA_API int Ord_207(GRImage_struct* destination, GRImage_struct* source,
                     const struct Array1D* criteria, int rejectMatches, int connectivity8);

/* As ovraParticleFilter2. */
OVRA_API int Ord_296(GRImage_struct* destination, GRImage_struct* source,
                     const ParticleRangeCriterion2_struct* criteria, int32_t criterionCount,
                     int rejectMatches, int connectivity8);

typedef struct ParticleListRecord {
  float area;
  int32_t holeCount;
  float left, top, width, height, centreX, centreY, orientation;
} ParticleListRecord;

/* Count the particles and measure each as ovraMeasureParticle does: into a ParticleListRecord, or
 * into a double. */
OVRA_API int Ord_298(GRImage_struct* image, int connectivity8, int calibrated,
                     struct Array1D* records);
OVRA_API int Ord_299(GRImage_struct* image, uint32_t measurement, int connectivity8, int calibrated,
                     struct Array1D* values);

OVRA_END
