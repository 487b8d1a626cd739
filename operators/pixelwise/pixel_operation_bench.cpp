// The pixel-wise operators against a copy: their bytes a second should be about the same.
#include <cstring>

#include "operators/statistics/pixel_range.h"
#include "ovra/comparison.h"
#include "ovra/logic.h"
#include "testing/bench.h"

namespace {

// The side comes from the benchmark's argument. Operands that are to differ need different seeds.
TestImage Square(uint32_t type, const benchmark::State& state, uint32_t seed) {
  return RandomImage(type, state.range(0), state.range(0), seed);
}

// The yardstick: each pixel counts once as read and once as written, hence twice its size.
template <class P>
void BM_PlainCopy(benchmark::State& state) {
  const TestImage source = Square(P::kType, state, 1), destination = source;
  const size_t bytes = sizeof(ValueOf<P>) * source->width * source->height;
  MeasurePixels(state, 2 * sizeof(ValueOf<P>),
                [&] { std::memcpy(destination->pixels, source->pixels, bytes); });
}

// Counts the first operand, the destination and the second operand, which may have a smaller type:
// a float image with a U8 second one makes 2 * 4 + 1 = 9 bytes a pixel.
template <auto Function, class P, class Second = P>
void BM_TwoImages(benchmark::State& state) {
  const TestImage first = Square(P::kType, state, 1), destination = first;
  const TestImage second = Square(Second::kType, state, 2);
  MeasurePixels(state, 2 * sizeof(ValueOf<P>) + sizeof(ValueOf<Second>),
                [&] { Function(destination, first, second); });
}

// The constant costs no memory traffic, so the count is that of a plain copy. The braces set the
// grey level, which suits the grey types measured below.
template <auto Function, class P>
void BM_WithValue(benchmark::State& state) {
  const TestImage source = Square(P::kType, state, 1), destination = source;
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] { Function(destination, source, {3}); });
}

// Nothing is written, so a pixel counts once. Without DoNotOptimize the compiler could drop a
// result that nobody uses.
template <class P>
void BM_ValueRange(benchmark::State& state) {
  const TestImage image = Square(P::kType, state, 1);
  MeasurePixels(state, sizeof(ValueOf<P>),
                [&] { benchmark::DoNotOptimize(PixelValueRangeOf(image)); });
}

// Fixes the rule, so that the comparison can be called with three images as BM_TwoImages does.
int ZeroWhereLess(GRImage_struct* destination, const GRImage_struct* first,
                  const GRImage_struct* second) {
  return ovraCompare(destination, first, second, OVRA_ZERO_WHERE_LESS);
}

// Variadic because the preprocessor splits template arguments at their commas; __VA_ARGS__ puts
// them together again.
#define MEASURE(...) BENCHMARK(__VA_ARGS__)->Apply(SidesAndCores)
// The last entry has no semicolon; the line that uses the macro supplies it.
#define MEASURE_GREY_TYPE(P)                        \
  MEASURE(BM_PlainCopy<P>);                         \
  MEASURE(BM_TwoImages<ovraAdd, P>);                \
  MEASURE(BM_TwoImages<ovraMultiply, P>);           \
  MEASURE(BM_TwoImages<ovraDivide, P>);             \
  MEASURE(BM_TwoImages<ovraAbsoluteDifference, P>); \
  MEASURE(BM_TwoImages<ovraAverage, P>);            \
  MEASURE(BM_TwoImages<ZeroWhereLess, P>);          \
  MEASURE(BM_TwoImages<ovraMask, P, PixelU8>);      \
  MEASURE(BM_WithValue<ovraAddConstant, P>);        \
  MEASURE(BM_WithValue<ovraMultiplyConstant, P>);   \
  MEASURE(BM_WithValue<ovraDivideConstant, P>);     \
  MEASURE(BM_WithValue<ovraMinConstant, P>);        \
  MEASURE(BM_ValueRange<P>)

MEASURE_GREY_TYPE(PixelU8);
MEASURE_GREY_TYPE(PixelI16);
MEASURE_GREY_TYPE(PixelU16);
MEASURE_GREY_TYPE(PixelFloat32);
MEASURE(BM_TwoImages<ovraXor, PixelU8>);
MEASURE(BM_TwoImages<ovraModulo, PixelU8>);
// Operands of two types, so the time includes bringing bytes and floats together.
MEASURE(BM_TwoImages<ovraSubtract, PixelFloat32, PixelU8>);
MEASURE(BM_TwoImages<ovraAbsoluteDifference, PixelRGB32>);

}  // namespace
