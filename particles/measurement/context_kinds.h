// The two kinds of context behind NewMeasurementContext.
#pragma once

#include "particles/measurement/context.h"

// Sums over the centres of the pixels.
std::unique_ptr<ParticleMeasurementContext> NewPixelContext(const ParticleEncoding& encoding);

// Integrates over the polygons of the boundaries' corners, each converted to the real world.
std::unique_ptr<ParticleMeasurementContext> NewCalibratedContext(const ParticleEncoding& encoding,
                                                                 const ImageCalibrationView& view);
