// BM_Memcpy of platform/services/images/images_bench.cpp is the speed of memory to compare with.
#include "ovra/cast.h"
#include "ovra/copy.h"
#include "ovra/images.h"
#include "ovra/pixels.h"
#include "testing/bench.h"

namespace {

template <class From, class To>
void BM_Cast(benchmark::State& state) {
  const TestImage source = RandomImage<From>(state.range(0), state.range(0)), result;
  // Counts the bytes read and written for a pixel: 1 + 4 = 5 from U8 to float, 2 + 1 = 3 from U16
  // to U8.
  MeasurePixels(state, sizeof(ValueOf<From>) + sizeof(ValueOf<To>),
                [&] { ovraCast(result, source, To::kType, nullptr, /*shift=*/4); });
}
BENCHMARK(BM_Cast<PixelU8, PixelFloat32>)->Apply(SidesAndCores);
BENCHMARK(BM_Cast<PixelU16, PixelU8>)->Apply(SidesAndCores);

void BM_InterlaceSeparate(benchmark::State& state) {
  const TestImage frame = RandomImage<PixelU8>(state.range(0), state.range(0)), even, odd;
  // Each pixel is read once from the frame and written once to one of the fields, which makes 2
  // bytes for U8.
  MeasurePixels(state, 2, [&] { ovraInterlaceSeparate(frame, odd, even); });
}
BENCHMARK(BM_InterlaceSeparate)->Apply(SidesAndCores);

template <class P>
void BM_ImageToArray(benchmark::State& state) {
  const TestImage image = RandomImage<P>(state.range(0), state.range(0));
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    // The array is disposed of within the measured call, so its release counts too and repeated
    // runs do not pile up memory.
    ovraDispose(ovraImageToArray(image, {0, 0, INT32_MAX, INT32_MAX}, nullptr, nullptr));
  });
}
BENCHMARK(BM_ImageToArray<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_ImageToArray<PixelFloat32>)->Apply(SidesAndCores);

}  // namespace
