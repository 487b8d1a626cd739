/*
 * Times the two dense flow methods through their C entry points, on pairs of square 8-bit frames
 * with random pixels.
 */
#include "ovra/optical_flow.h"
#include "testing/bench.h"

namespace {

struct Frames {
  explicit Frames(int side)
      : previous(RandomImage<PixelU8>(side, side, 1)),
        current(RandomImage<PixelU8>(side, side, 2)) {}

  TestImage previous, current, u{OVRA_IMAGE_FLOAT}, v{OVRA_IMAGE_FLOAT};
};

void BM_LucasKanade(benchmark::State& state) {
  const Frames f(state.range(0));
  MeasurePixels(state, 10, [&] {
    // The null window stands for 15 by 15.
    ovraOpticalFlowLucasKanade(f.previous, f.current, nullptr, f.u, f.v, nullptr, 0);
  });
}
BENCHMARK(BM_LucasKanade)->Apply(SidesAndCores);

void BM_HornSchunck(benchmark::State& state) {
  const Frames f(state.range(0));
  // This mode counts iterations, so the threshold of 0 is ignored and 100 iterations run whatever
  // the pixels.
  const OpticalFlowStopRule_struct rule{OVRA_FLOW_STOP_AFTER_ITERATIONS, 100, 0};
  MeasurePixels(state, 10, [&] {
    ovraOpticalFlowHornSchunck(f.previous, f.current, nullptr, f.u, f.v, 0, 10, &rule, 0);
  });
}
BENCHMARK(BM_HornSchunck)->Apply(SidesAndCores);

}  // namespace
