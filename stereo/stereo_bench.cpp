/*
 * Times block matching and semi-global matching with five or eight paths on square synthetic
 * images, from one fixture whose path count picks the matcher.
 */
#include "gw/stereo.h"
#include "testing/bench.h"
#include "testing/host.h"
#include "testing/stereo_scene.h"

namespace {

// Elapsed time is measured because the processor time of the calling thread would not show the
// work of the other cores.
void WallSidesAndCores(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"side", "cores"})->Args({256, 1})->Args({1024, 1})->Args({1024, 4});
  benchmark->UseRealTime()->Unit(benchmark::kMicrosecond);
}

// `paths` is 5 or 8, or 0 for block matching.
void BM_Match(benchmark::State& state, int paths) {
  const int side = int(state.range(0));
  const TestImage left = StereoScene{side, side}.Wall(0, 800), disparity(OVRA_IMAGE_I16, 0, 0, 1);
  // The right image is the left one shifted by a sixteenth of its side, wrapping at the edge. For
  // a side of 256 the true disparity is 16 pixels, well within the 32 that side / 8 allows.
  const TestImage right = GeneratedImage<PixelU8>(
      side, side, [&](int x, int y) { return left.at<PixelU8>((x + side / 16) % side, y); });
  StereoOptions options(side / 8);
  options.semiGlobal.eightPaths = paths == 8;
  HostError error;
  MeasurePixels(state, 4, [&] {
    paths ? GW_BinocularStereoCorrespondenceUsingSGBM(left.ref(), right.ref(), disparity.ref(),
                                                      nullptr, 0, 31, &options.semiGlobal,
                                                      &options.filter, &error)
          : GW_BinocularStereoCorrespondenceUsingBM(left.ref(), right.ref(), disparity.ref(),
                                                    nullptr, 0, &options.prefilter, &options.blocks,
                                                    &options.filter, &error);
  });
}
BENCHMARK_CAPTURE(BM_Match, blocks, 0)->Apply(WallSidesAndCores);
BENCHMARK_CAPTURE(BM_Match, five_paths, 5)->Apply(WallSidesAndCores);
BENCHMARK_CAPTURE(BM_Match, eight_paths, 8)->Apply(WallSidesAndCores);

}  // namespace
