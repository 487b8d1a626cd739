/*
 * Measures the passes over an image: conversion, creation with filling, and resampling, next to a
 * plain memcpy as the yardstick. Random sources are made outside the measured work. MeasurePixels
 * gets the bytes counted for one pixel and the work to repeat. Results are reused from pass to
 * pass, except where making the image is itself measured.
 */
#include <cstring>

#include "platform/services/images/convert.h"
#include "platform/services/images/resample.h"
#include "testing/bench.h"

namespace {

// The speed of memory on one core, which every pass over an image is compared with.
void BM_Memcpy(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage source = RandomImage<PixelU8>(side, side), result(OVRA_IMAGE_U8, side, side);
  // Two bytes per pixel, one read and one written. A single call copies them all, without a loop
  // over rows.
  MeasurePixels(state, 2, [&] { std::memcpy(result->pixels, source->pixels, side * side); });
}
BENCHMARK(BM_Memcpy)
    ->ArgNames({"side", "cores"})
    ->Args({256, 1})
    ->Args({4096, 1})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

// Between equal types, this is the copy of an image.
template <class From, class To>
void BM_Convert(benchmark::State& state) {
  // The result has no size yet, so the first pass has to give it one; later passes find the shape
  // in place.
  const TestImage source = RandomImage<From>(state.range(0), state.range(0)), result(To::kType);
  // U16 to U8 counts 2 + 1 = 3 bytes per pixel.
  MeasurePixels(state, sizeof(ValueOf<From>) + sizeof(ValueOf<To>),
                [&] { ThrowIfError(Convert(source, result)); });
}
BENCHMARK(BM_Convert<PixelU8, PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelU16, PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelU8, PixelFloat32>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelFloat32, PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelU8, PixelRGBU64>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelRGB32, PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelRGB32, PixelHSL32>)->Apply(SidesAndCores);
BENCHMARK(BM_Convert<PixelHSL32, PixelRGB32>)->Apply(SidesAndCores);

void BM_NewFilledImage(benchmark::State& state) {
  const uint8_t value = 1;
  MeasurePixels(state, 1, [&] {
    // The image is a temporary, so each pass also pays for its allocation and release.
    ThrowIfError(FillImage(TestImage(OVRA_IMAGE_U8, state.range(0), state.range(0)), &value));
  });
}
BENCHMARK(BM_NewFilledImage)->Apply(SidesAndCores);

// The side is that of the result, which is kPercent of the source's.
template <class P, ResampleMethod kMethod, int kPercent>
void BM_Resample(benchmark::State& state) {
  // Rounded down: a side of 256 at 70 percent needs a source of 25600 / 70 = 365, at 200 percent
  // one of 128.
  const int side = state.range(0), oldSide = side * 100 / kPercent;
  const TestImage source = RandomImage<P>(oldSide, oldSide), result;
  MeasurePixels(state, sizeof(ValueOf<P>),
                [&] { ThrowIfError(ResampleImpl(source, result, nullptr, side, side, kMethod)); });
}
// At 50 percent the source's side is exactly twice the result's; at 70 the step between source
// pixels is about 1.43, not a whole number.
BENCHMARK(BM_Resample<PixelU8, kResampleZeroOrder, 50>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelU8, kResampleZeroOrder, 70>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelU8, kResampleBilinear, 70>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelU8, kResampleBilinear, 200>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelU8, kResampleCubicSpline, 70>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelRGB32, kResampleBilinear, 50>)->Apply(SidesAndCores);
BENCHMARK(BM_Resample<PixelRGB32, kResampleBilinear, 70>)->Apply(SidesAndCores);

}  // namespace
