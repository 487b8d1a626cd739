// Counting and measuring all particles of a grey image. Ids are ParticleMeasurement_enum.
#pragma once

#include <span>

#include "calibration/view/view.h"
#include "frame/objects/typed_array.h"
#include "ovra/particles.h"
#include "particles/encoding/encoding.h"

// Writes a row of values for each particle into `cells`: in real-world units if the view is
// calibrated, and else in pixels. `valid` is null, or gets 0 for each particle that was measured at
// a place where the calibration does not hold, and else 1. Runs on all cores. Throws.
void MeasureParticles(const ParticleEncoding& encoding, const ImageCalibrationView& view,
                      std::span<const uint32_t> ids, double* cells, uint16_t* valid = nullptr);

// The engines below need the image's write lock, as they work on the particles that it keeps
// (encoding/cache.h). Those with a connectivity find them anew.

// `count` may be null.
Status CountParticlesImpl(GRImage_struct* image, bool eightConnected, int32_t* count);

// Fails with kParticlesNotCounted, kBadParticleNumber, kNotCalibrated or as ComputeMeasurement.
Status MeasureParticleImpl(GRImage_struct* image, int32_t particle, bool calibrated, uint32_t id,
                           double& value);

// Without a calibration the calibrated results are in pixels and valid. An empty list of ids leaves
// its outputs alone. After a failure all outputs are empty and the image keeps no particles.
Status MeasureParticlesImpl(GRImage_struct* image, bool eightConnected, int32_t& count,
                            std::span<const uint32_t> pixelIds,
                            std::span<const uint32_t> calibratedIds,
                            TypedArray2D<double>& pixelResults,
                            TypedArray2D<double>& calibratedResults, TypedArray1D<uint16_t>& valid);

// The same with a fixed list of measurements.
Status HighLevelParticleAnalysisImpl(GRImage_struct* image, bool eightConnected, uint32_t& count,
                                     TypedArray1D<ParticleSummary_struct>& pixelReports,
                                     TypedArray1D<ParticleSummary_struct>& calibratedReports,
                                     TypedArray1D<uint16_t>& valid);
