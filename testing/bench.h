// Most benchmarks make the same call on a small and a large image on one core, and on the large one
// also on all.
#pragma once

#include <benchmark/benchmark.h>

#include "testing/images.h"

// BENCHMARK(BM_Add<PixelU8>)->Apply(SidesAndCores): range(0) is the side, range(1) the cores
// (0 is all), for ScopedCores.
inline void SidesAndCores(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"side", "cores"})->Args({256, 1})->Args({4096, 1})->Args({4096, 0});
  benchmark->UseRealTime()->Unit(benchmark::kMicrosecond);
}

// Repeats `call` under the cores of SidesAndCores and reports pixels and bytes a second.
// `bytesMovedPerPixel` counts reads and writes, so a copy of a U8 image moves 2.
template <class Call>
void MeasurePixels(benchmark::State& state, size_t bytesMovedPerPixel, Call call) {
  const ScopedCores cores(state.range(1));
  call();  // the first call sizes the results and touches their pages
  for (auto _ : state) {
    call();
    benchmark::ClobberMemory();
  }
  const int64_t pixels = state.iterations() * state.range(0) * state.range(0);
  state.SetItemsProcessed(pixels);
  state.SetBytesProcessed(pixels * bytesMovedPerPixel);
}
