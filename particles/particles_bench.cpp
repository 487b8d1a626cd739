/*
 * Times counting, measuring, filtering and labelling of particles through the ovra functions. Each
 * benchmark makes its image of grains once, with the side taken from the first argument, and hands
 * the calls to be timed to MeasurePixels as a lambda.
 */
#include "ovra.h"
#include "testing/bench.h"
#include "testing/particle_tables.h"
#include "testing/particles.h"

namespace {

// Ragged blobs, one in each square of 14 pixels.
TestImage Grains(int side) {
  const TestImage noise = Speckles(side, side, 85);
  return GeneratedImage<PixelU8>(side, side, [&](int x, int y) {
    // Pixels nearer than 4 to the centre are set, those from 4 up to 6 only where the noise is. A
    // grain stays within 2 to 12 of its 14 columns, so neighbours never touch.
    return std::hypot(x % 14 - 7, y % 14 - 7) < (noise.at<PixelU8>(x, y) ? 6 : 4);
  });
}

void BM_CountParticles(benchmark::State& state) {
  const TestImage image = Grains(state.range(0));
  MeasurePixels(state, 1, [&] { ovraCountParticles(image, 1, nullptr); });
}
BENCHMARK(BM_CountParticles)->Apply(SidesAndCores);

void BM_AllParticleMeasurements(benchmark::State& state) {
  const TestImage image = Grains(state.range(0));
  const std::vector<uint32_t> ids = AllParticleMeasurements();
  MeasurePixels(state, 1, [&] {
    ovraCountParticles(image, 1, nullptr);
    ovraDispose(ovraMeasureParticles(image, OVRA_PARTICLE_UNITS_PIXELS, ids.data(), ids.size()));
  });
}
BENCHMARK(BM_AllParticleMeasurements)->Apply(SidesAndCores)->Args({2048, 1})->Args({2048, 4});

void BM_FilterParticlesByArea(benchmark::State& state) {
  const TestImage image = Grains(state.range(0)), kept;
  // A grain not cut by the edge has from 45 to 109 set pixels, so 100 keeps only the nearly full
  // ones.
  const ParticleRangeCriterion2_struct large{OVRA_PARTICLE_AREA, 100, 1e9, 0, 0};
  MeasurePixels(state, 2, [&] { ovraParticleFilter2(kept, image, &large, 1, 0, 1, nullptr); });
}
BENCHMARK(BM_FilterParticlesByArea)->Apply(SidesAndCores);

void BM_Label2(benchmark::State& state) {
  const TestImage image = Grains(state.range(0)), labels(OVRA_IMAGE_U16);
  MeasurePixels(state, 3, [&] { ovraLabel2(labels, image, 1, nullptr); });
}
BENCHMARK(BM_Label2)->Apply(SidesAndCores);

}  // namespace
