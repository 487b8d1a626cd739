// Kernels are single-threaded; range(2) is the side of the window or the number of images.
#include <vector>

#include "platform/kernels/convolve.h"
#include "platform/kernels/correlate.h"
#include "platform/kernels/extreme.h"
#include "platform/kernels/stack.h"
#include "testing/bench.h"

namespace {

template <int... kSizes>
void OnOneCore(benchmark::internal::Benchmark* benchmark) {
  // OnOneCore<3, 7> gives the runs {512, 1, 3} and {512, 1, 7}; the functions below read the first
  // number as range(0) and the last as range(2).
  benchmark->ArgNames({"side", "cores", "size"})->ArgsProduct({{512}, {1}, {kSizes...}});
  benchmark->Unit(benchmark::kMicrosecond);
}

// Measures kernel(in, out, a square of ones).
template <class P, class Weight, class Kernel>
void MeasureWindow(benchmark::State& state, Kernel kernel) {
  const int side = state.range(0), size = state.range(2);
  const TestImage source = RandomImage<P>(side, side), result(P::kType, side, side);
  // The window reaches past the image at its edges, by 3 pixels for size 7, so the border has to
  // be there before the kernel runs.
  ThrowIfError(ResizeBorder(source, size / 2));
  const std::vector<Weight> ones(size, 1);
  // One pixel is read and one written, whatever the size of the window.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    // The step of 0 repeats one row, so that size ones stand for a square of size x size. The view
    // does not own them; the vector outlives the runs.
    kernel(PixelsOf<P>(source), WritablePixelsOf<P>(result),
           Plane<const Weight>{ones.data(), 0, size, size});
  });
}

template <class P>
void BM_ConvolveIntegers(benchmark::State& state) {
  MeasureWindow<P, int32_t>(state, [](auto in, auto out, auto weights) {
    // The number of ones is passed along: 9 for size 3 and 49 for size 7.
    Convolve(in, out, weights, weights.width * weights.height, QuotientRounding::kNearestEven);
  });
}
BENCHMARK(BM_ConvolveIntegers<PixelU8>)->Apply(OnOneCore<3, 7>);
BENCHMARK(BM_ConvolveIntegers<PixelI16>)->Apply(OnOneCore<3, 7>);

void BM_ConvolveFloats(benchmark::State& state) {
  MeasureWindow<PixelFloat32, float>(
      state, [](auto in, auto out, auto weights) { Convolve(in, out, weights, 9); });
}
BENCHMARK(BM_ConvolveFloats)->Apply(OnOneCore<3, 7>);

template <class P>
void BM_WindowMaximum(benchmark::State& state) {
  MeasureWindow<P, int32_t>(state, [](auto in, auto out, auto element) {
    // Even and odd rows get the same element, as on a square grid.
    WindowExtreme(in, out, {element, element}, Extreme::kMaximum);
  });
}
BENCHMARK(BM_WindowMaximum<PixelU8>)->Apply(OnOneCore<3, 7>);
BENCHMARK(BM_WindowMaximum<PixelFloat32>)->Apply(OnOneCore<3, 7>);

void BM_Correlate(benchmark::State& state) {
  // Correlate takes the pattern before the result, so the lambda swaps the two.
  MeasureWindow<PixelU8, uint8_t>(
      state, [](auto in, auto out, auto pattern) { Correlate(in, pattern, out); });
}
BENCHMARK(BM_Correlate)->Apply(OnOneCore<16, 32>);

template <class P, auto kCombine>
void BM_Stack(benchmark::State& state) {
  const int side = state.range(0), count = state.range(2);
  // One tall image holds all inputs below each other: input i is the rows from i * side up to (i +
  // 1) * side. The slices point into it, so it must outlive the stack.
  const TestImage images = RandomImage<P>(side, side * count), result(P::kType, side, side);
  std::vector<const_image_matrix<P>> stack;
  for (int i = 0; i < count; ++i)
    stack.push_back(PixelsOf<P>(images).rows(i * side, (i + 1) * side));
  // Each pixel of the result costs count reads and one write.
  MeasurePixels(state, (count + 1) * sizeof(ValueOf<P>),
                [&] { kCombine(stack, WritablePixelsOf<P>(result), /*top=*/0); });
}
BENCHMARK(BM_Stack<PixelU16, StackMean<uint16_t>>)->Apply(OnOneCore<16>);
// Odd counts have a single middle value: the 2nd of 3, the 17th of 33.
BENCHMARK(BM_Stack<PixelU8, StackMedian<uint8_t>>)->Apply(OnOneCore<3, 33>);
BENCHMARK(BM_Stack<PixelU16, StackMedian<uint16_t>>)->Apply(OnOneCore<3, 33>);

}  // namespace
