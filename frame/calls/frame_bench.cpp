// What a call costs before its engine does anything.
#include "frame/calls/export.h"
#include "frame/objects/image_holder.h"
#include "frame/objects/typed_array.h"
#include "frame/parallel.h"
#include "ovra/threshold.h"
#include "testing/bench.h"

namespace {

// range(0) other images are alive.
void BM_FrameAroundNothing(benchmark::State& state) {
  // The others take no part in the call; comparing 0 with 10,000 of them shows whether checking a
  // handle slows down as more images are alive.
  const std::vector<TestImage> others(state.range(0));
  const TestImage source, destination;
  for (auto _ : state) CCall(1, {Read(source.get()), Write(destination.get())}, [] {});
}
BENCHMARK(BM_FrameAroundNothing)->Arg(0)->Arg(10'000);
BENCHMARK(BM_FrameAroundNothing)->Arg(0)->Threads(4);

void BM_FrameAroundSmallThreshold(benchmark::State& state) {
  const std::vector<TestImage> others(state.range(0));
  // Just 256 pixels, so the frame's share of the time stays visible.
  const TestImage source = RandomImage<PixelU8>(16, 16), destination;
  for (auto _ : state) ovraThreshold(destination, source, 10, 200, 1, 255);
}
BENCHMARK(BM_FrameAroundSmallThreshold)->Arg(0)->Arg(10'000);
// Wall time is reported, so waiting between threads counts as well as work.
BENCHMARK(BM_FrameAroundSmallThreshold)->Arg(0)->Threads(1)->Threads(4)->UseRealTime();

void BM_ScratchImage(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(AutoGRImage(OVRA_IMAGE_U8, 16, 16).get());
}
BENCHMARK(BM_ScratchImage)->Threads(1)->Threads(4);

// On range(0) cores; 0 is all.
void BM_EmptyParallelLoop(benchmark::State& state) {
  const ScopedCores cores(state.range(0));
  // The body is empty, which leaves the cost of handing out 1000 items and waiting for the cores.
  for (auto _ : state) ThrowIfError(ParallelFor(1000, [](size_t, size_t) {}));
}
BENCHMARK(BM_EmptyParallelLoop)->Arg(1)->Arg(0)->UseRealTime();

void BM_Append1000(benchmark::State& state) {
  for (auto _ : state) {
    // A new array each time, so its growth from empty is measured too.
    TypedArray1D<int> array;
    for (int i = 0; i < 1000; ++i) array.Append(i);
  }
}
BENCHMARK(BM_Append1000);

}  // namespace
