/*
 * Benchmarks for the forward and inverse transforms, complex arithmetic, spectrum filters and
 * plane extraction, on square random images. Images are made before the measurement starts, and
 * MeasurePixels gets the bytes per pixel that a call reads and writes.
 */
#include "frequency/complex_arithmetic.h"
#include "ovra/frequency.h"
#include "testing/bench.h"

namespace {

// Powers of two, small factors, and a prime.
void TransformSides(benchmark::internal::Benchmark* benchmark) {
  // Real time, because the processor time of the calling thread would miss work done on other
  // threads.
  benchmark->ArgNames({"side", "cores"})->UseRealTime()->Unit(benchmark::kMicrosecond);
  // 1000 splits into 8 * 5 * 5 * 5. The prime 1009 is above the limit for the direct sum and
  // becomes a convolution of length 2048, the first fast length from 2 * 1009 - 1 = 2017 on.
  for (int side : {256, 1000, 1009, 1024, 4096}) benchmark->Args({side, 1});
  benchmark->Args({1024, 0})->Args({4096, 0});
}

template <class P>
void BM_FFT(benchmark::State& state) {
  const TestImage image = RandomImage<P>(state.range(0), state.range(0)),
                  spectrum(OVRA_IMAGE_COMPLEX);
  // 8 bytes are one complex pixel of the spectrum, so U8 input counts 9 and complex input 16.
  MeasurePixels(state, sizeof(ValueOf<P>) + 8, [&] { ovraFFT(spectrum, image); });
}
BENCHMARK(BM_FFT<PixelU8>)->Apply(TransformSides);
BENCHMARK(BM_FFT<PixelComplex>)->Apply(TransformSides);

template <class P>
void BM_InverseFFT(benchmark::State& state) {
  const TestImage spectrum = RandomImage<PixelComplex>(state.range(0), state.range(0)),
                  image(P::kType);
  MeasurePixels(state, sizeof(ValueOf<P>) + 8, [&] { ovraInverseFFT(image, spectrum); });
}
BENCHMARK(BM_InverseFFT<PixelU8>)->Apply(TransformSides);
BENCHMARK(BM_InverseFFT<PixelComplex>)->Apply(TransformSides);

template <auto kEngine>
void BM_ComplexArithmetic(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage first = RandomImage<PixelComplex>(side, side), second = first, result = first;
  // Two complex pixels read and one written, 3 * 8 bytes.
  MeasurePixels(state, 24, [&] { (void)kEngine(first, second, result, nullptr); });
}
BENCHMARK(BM_ComplexArithmetic<ComplexMultiplyImpl>)->Apply(SidesAndCores);
BENCHMARK(BM_ComplexArithmetic<ComplexDivideImpl>)->Apply(SidesAndCores);

void BM_SpectrumFilter(benchmark::State& state,
                       int (*call)(GRImage_struct*, const GRImage_struct*)) {
  const TestImage source = RandomImage<PixelComplex>(state.range(0), state.range(0)),
                  result = source;
  MeasurePixels(state, 16, [&] { call(result, source); });
}
BENCHMARK_CAPTURE(BM_SpectrumFilter, Conjugate, ovraConjugate)->Apply(SidesAndCores);
BENCHMARK_CAPTURE(BM_SpectrumFilter, Flip, ovraFlipFrequencies)->Apply(SidesAndCores);
// The lambda fixes the third argument and captures nothing, so it converts to the plain function
// pointer the benchmark takes.
BENCHMARK_CAPTURE(BM_SpectrumFilter, Attenuate, [](auto* to, auto* from) {
  return ovraAttenuate(to, from, OVRA_HIGH_FREQUENCIES);
}) -> Apply(SidesAndCores);

void BM_ExtractComplexPlane(benchmark::State& state, uint32_t plane) {
  const TestImage source = RandomImage<PixelComplex>(state.range(0), state.range(0)),
                  result(OVRA_IMAGE_FLOAT);
  // 8 bytes of complex input and 4 of float output.
  MeasurePixels(state, 12, [&] { ovraExtractComplexPlane(result, source, plane); });
}
BENCHMARK_CAPTURE(BM_ExtractComplexPlane, Magnitude, OVRA_COMPLEX_MAGNITUDE)->Apply(SidesAndCores);
BENCHMARK_CAPTURE(BM_ExtractComplexPlane, Phase, OVRA_COMPLEX_PHASE)->Apply(SidesAndCores);

}  // namespace
