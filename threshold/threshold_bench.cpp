/*
 * Times the local threshold and the flat-field correction on square random images, whose side is
 * the benchmark's first argument. Pixel type, method and window are template arguments, so each
 * combination is a benchmark of its own.
 */
#include "ovra/threshold.h"

#include "ovra/flat_field.h"
#include "testing/bench.h"

namespace {

template <class P, int kMethod, int kWindow>
void BM_LocalThreshold(benchmark::State& state) {
  const TestImage source = RandomImage<P>(state.range(0), state.range(0)), result(P::kType);
  // Counts two pixels' worth of bytes for each pixel, one read and one written.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    ovraLocalThreshold2(result, source, kWindow, kWindow, kMethod, 0.2, 128, OVRA_DARK_OBJECTS, 1);
  });
}
BENCHMARK(BM_LocalThreshold<PixelU8, 1, 15>)->Apply(SidesAndCores);
BENCHMARK(BM_LocalThreshold<PixelU8, 2, 15>)->Apply(SidesAndCores)->Args({4096, 4});
// Differs from the line above in the window alone, which shows whether the time grows with it.
BENCHMARK(BM_LocalThreshold<PixelU8, 2, 201>)->Apply(SidesAndCores)->Args({4096, 4});
BENCHMARK(BM_LocalThreshold<PixelU16, 2, 15>)->Apply(SidesAndCores);

template <class P>
void BM_FlatFieldCorrection(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage source = RandomImage<P>(side, side, 1), flat = RandomImage<P>(side, side, 2);
  const TestImage dark = RandomImage<P>(side, side, 3), result(P::kType);
  const FlatFieldCorrectionOptions keep{0, 0, 1};
  // That makes 7 bytes a pixel for U8 and 10 for U16. The same `keep` goes into every call.
  MeasurePixels(state, 3 * sizeof(ValueOf<P>) + sizeof(float),
                [&] { ovraFlatFieldCorrection(source, result, flat, dark, nullptr, &keep); });
}
BENCHMARK(BM_FlatFieldCorrection<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_FlatFieldCorrection<PixelU16>)->Apply(SidesAndCores);

}  // namespace
