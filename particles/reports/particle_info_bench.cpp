/*
 * Times GetParticleInfoImpl with 8 neighbours on discs and on speckles, over the sides and cores
 * that SidesAndCores applies.
 */
#include "particles/reports/particle_info.h"
#include "testing/bench.h"
#include "testing/particles.h"

namespace {

void MeasureReports(benchmark::State& state, const TestImage& image) {
  // Declared outside the measured lambda, so that repeated calls reuse one array; a failure
  // throws.
  TypedArray1D<ComplexParticleReport> reports;
  int32_t count;
  MeasurePixels(state, 1, [&] { ThrowIfError(GetParticleInfoImpl(image, 8, &count, reports)); });
}

void BM_ParticleInfoDiscs(benchmark::State& state) {
  MeasureReports(state, Discs(state.range(0), state.range(0)));
}
BENCHMARK(BM_ParticleInfoDiscs)->Apply(SidesAndCores);

void BM_ParticleInfoNoise(benchmark::State& state) {
  MeasureReports(state, Speckles(state.range(0), state.range(0), 50));
}
BENCHMARK(BM_ParticleInfoNoise)->Apply(SidesAndCores);

}  // namespace
