// Measurements of particles, as the C functions give them.
#pragma once

#include <algorithm>
#include <vector>

#include "frame/calls/results.h"
#include "ovra/errors.h"
#include "ovra/particles.h"

using ParticleTable = std::vector<std::vector<double>>;

// The ids run from 0 to OVRA_PARTICLE_HU_7 inclusive, without those in kUnused. From the first gap
// on, a value's column is no longer its id: id 16 stands at index 15.
inline std::vector<uint32_t> AllParticleMeasurements() {
  constexpr uint32_t kUnused[] = {15, 34, 40, 44, 47, 52, 57, 67};
  std::vector<uint32_t> ids;
  for (uint32_t id = 0; id <= OVRA_PARTICLE_HU_7; ++id) {
    if (std::ranges::count(kUnused, id) == 0) ids.push_back(id);
  }
  return ids;
}

// Of the particles that the image keeps, a row for each. Failures are thrown.
inline ParticleTable MeasureKept(GRImage_struct* image, const std::vector<uint32_t>& ids,
                                 bool calibrated = false) {
  const CallerResult<ParticleMeasurementTable_struct> table(
      ovraMeasureParticles(image, calibrated, ids.data(), ids.size()));
  // A null table means failure, so this test must come before the loop that reads through it.
  if (!table) throw Status(ovraGetLastError());
  ParticleTable rows;
  for (size_t i = 0; i < table->particleCount; ++i) {
    // Row i belongs to particle i, with its values in the order of `ids`. They are copied, because
    // the table is released on return.
    const double* row = (calibrated ? table->calibratedRows : table->pixelRows)[i];
    rows.emplace_back(row, row + ids.size());
  }
  return rows;
}

// Counting comes first, because MeasureKept measures only what the image already keeps.
inline ParticleTable CountAndMeasure(GRImage_struct* image, const std::vector<uint32_t>& ids,
                                     bool eightConnected = true, bool calibrated = false) {
  if (!ovraCountParticles(image, eightConnected, nullptr)) throw Status(ovraGetLastError());
  return MeasureKept(image, ids, calibrated);
}
