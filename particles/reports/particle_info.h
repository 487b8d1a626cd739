// Reports of the particles of a binary U8 image.
#pragma once

#include <cstdint>

#include "frame/objects/typed_array.h"
#include "frame/regions/particle_runs.h"
#include "gw/particle_reports.h"

struct ComplexParticleReport : ParticleReportRecord {
  int32_t connectivity;  // with which the particle was found: 0 for 4 neighbours, else 8
};

struct BasicParticleRecord {
  int32_t area;  // without holes
  float calibratedArea;
  RectBounds bounds;
};

// All list the particles in the raster order of their first pixels. `connectivity` 0 joins a pixel
// to 4 neighbours and needs a border of 1; any other value joins it to 8 and needs a border of 2.
// `count` is 0 after a failure.

// What lies within a hole counts as its area. No perimeter is shorter than that of a disc with the
// same area.
Status GetParticleInfoImpl(const GRImage_struct* image, int32_t connectivity, int32_t* count,
                           TypedArray1D<ComplexParticleReport>& reports);
// The same with the runs of each particle. Throws.
ParticleRuns ReportParticles(const GRImage_struct* image, int32_t connectivity,
                             TypedArray1D<ComplexParticleReport>& reports);

// Clears the image's border.
Status BasicParticleInfoImpl(GRImage_struct* image, int32_t connectivity, int32_t* count,
                             TypedArray1D<BasicParticleRecord>& records);
