/*
 * Times colour thresholding and the learning of a colour on random square RGB images, whose side
 * is the benchmark's argument. The images are made before the measured callable, so their cost
 * stays outside it.
 */
#include "frame/calls/results.h"
#include "gw/colour.h"
#include "testing/bench.h"

namespace {

TestImage Colours(const benchmark::State& state) {
  return RandomImage(OVRA_IMAGE_RGB32, int(state.range(0)), int(state.range(0)));
}

// As a template parameter the mode gives each instance its own benchmark.
template <int32_t kMode>
void BM_ColorThreshold(benchmark::State& state) {
  const TestImage image = Colours(state), selected;
  const ColorPlaneRange range{20, 200};
  MeasurePixels(state, 5,
                [&] { ovraColorThreshold(selected, image, 1, kMode, &range, &range, &range); });
}
BENCHMARK(BM_ColorThreshold<1>)->Apply(SidesAndCores);
BENCHMARK(BM_ColorThreshold<3>)->Apply(SidesAndCores);

void BM_LearnColour(benchmark::State& state) {
  const TestImage image = Colours(state);
  MeasurePixels(state, 4, [&] {
    // The result is destroyed within the callable, so its release is timed too.
    const CallerResult<ColorSpectrumInfo> learnt(ovraLearnColor(image, nullptr, 1, 80));
  });
}
BENCHMARK(BM_LearnColour)->Apply(SidesAndCores);

}  // namespace
