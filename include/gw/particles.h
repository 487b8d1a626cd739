/* Particle analysis for the graphical environment; ovra/particles.h has the rules. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/particles.h"

OVRA_BEGIN

/* Counts the particles and takes two arrays of measurements (uint32_t), each into a table of
 * doubles with a row for each particle. `valid` (uint16_t) is 0 for a particle with a boundary that
 * was measured where the calibration does not hold, else 1. Without a calibration, calibrated
 * results are in pixels. An empty array of measurements leaves its outputs as they are; a failure
 * to measure empties all. */
OVRA_API void GW_ParticleAnalysis(GW_GRImage_struct* image, int32_t connectivity8, int32_t* count,
                                  GWHandle pixelMeasurements, GWHandle calibratedMeasurements,
                                  GWHandle pixelResults, GWHandle calibratedResults, GWHandle valid,
                                  GW_Error_struct* error);

/* As ovraHighLevelParticleAnalysis, into two arrays of ParticleSummary_struct and one of
 * uint16_t. */
OVRA_API void GW_HighLevelParticleAnalysis(GW_GRImage_struct* image, int32_t connectivity8,
                                           uint32_t* count, GWHandle inPixels, GWHandle calibrated,
                                           GWHandle valid, GW_Error_struct* error);

/* As ParticleRangeCriterion2_struct. */
typedef struct ParticleFilterCriterion {
  uint32_t measurement;
  double lower, upper;
  uint8_t exclude, calibrated;
} ParticleFilterCriterion;

/* As ovraParticleFilter4, with an array of ParticleFilterCriterion. */
OVRA_API void GW_ParticleFilter4(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 const GW_ROI* roi, int32_t connectivity8, int32_t rejectBorder,
                                 int32_t fillHoles, int32_t* count, GWHandle criteria,
                                 int32_t rejectMatches, GW_Error_struct* error);
OVRA_API void GW_ParticleFilter3(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 const GW_ROI* roi, int32_t connectivity8, int32_t rejectBorder,
                                 int32_t* count, GWHandle criteria, int32_t rejectMatches,
                                 GW_Error_struct* error);
OVRA_API void GW_ParticleFilter2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 int32_t connectivity8, int32_t* count, GWHandle criteria,
                                 int32_t rejectMatches, GW_Error_struct* error);

/* As ovraLabel2 and ovraConvexHull. */
OVRA_API void GW_Label2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        int16_t connectivity8, int32_t* count, GW_Error_struct* error);
OVRA_API void GW_ConvexHull(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            int16_t connectivity8, GW_Error_struct* error);

OVRA_END
