// Choosing particles by their reports.
#pragma once

#include <span>

#include "ovra/particle_reports.h"
#include "particles/reports/particle_info.h"

// Keeps the reports that meet all criteria and, with `rejectBorder`, have no side of their box on
// the edge of the U8 image, whose pixels are not read.
Status SelectParticlesImpl(const GRImage_struct* image,
                           TypedArray1D<ComplexParticleReport>& reports,
                           std::span<const ParticleCriterion> criteria, bool rejectBorder);

// Copies the particles that meet any criterion, or with `rejectMatches` the others, with their
// pixel values; without criteria, all. Both images are U8 and may be the same, and the source needs
// the border of GetParticleInfoImpl. A failure of the arguments leaves the destination alone.
Status ParticleFilterImpl(const GRImage_struct* source, GRImage_struct* destination,
                          bool eightConnected,
                          std::span<const ParticleRangeCriterion_struct> criteria,
                          bool rejectMatches);
