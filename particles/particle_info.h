// Reports of the particles of a binary U8 image, and measures derived from them.
#pragma once

#include <cstdint>
#include <span>

#include "frame/typed_array.h"
#include "gw/particle_reports.h"

struct ComplexParticleReport : ParticleReportRecord {
  int32_t connectivity;  // with which the particle was found: 0 for 4 neighbours, else 8
};

Status GetParticleInfoImpl(const GRImage_struct* image, int32_t connectivity, int32_t* count,
                           TypedArray1D<ComplexParticleReport>& reports);

// `reports` and `measures` replace `report` and `measure` unless they are empty. With neither list
// the result is `coefficient`, with one `list`, with both `table`. Unused outputs may be null.
Status CalcCoeffImpl(const GRImage_struct* image, const ComplexParticleReport* report,
                     std::span<const ComplexParticleReport> reports, uint32_t measure,
                     std::span<const uint32_t> measures, float* coefficient,
                     TypedArray1D<float>* list, TypedArray2D<float>* table);
