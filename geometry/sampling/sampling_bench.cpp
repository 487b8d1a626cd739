/*
 * Times the resampling functions on images that grow with the side of the result. Scene builds a
 * random source, half as wide again as the result, and the corners of the region to read. The
 * setup comes before the measured loops, so they time the resampling alone. The regions lie inside
 * the source, so hardly a pixel takes the cheaper route of a fill.
 */
#include "geometry/sampling/path_profile.h"
#include "geometry/sampling/projective_warp.h"
#include "geometry/sampling/quadrilateral.h"
#include "geometry/sampling/rotated_rectangle.h"
#include "geometry/sampling/unwrap.h"
#include "testing/bench.h"

namespace {

// These engines stay on the caller's thread.
void Sides(benchmark::internal::Benchmark* benchmark) {
  // With U8 pixels the source takes about 9 KB at side 64 and 2.3 MB at side 1024.
  benchmark->ArgNames({"side", "cores"})->Args({64, 1})->Args({1024, 1});
  benchmark->Unit(benchmark::kMicrosecond);
}

// A source with a slanted quadrilateral inside, about as large as the square result.
struct Scene {
  Scene(uint32_t type, const benchmark::State& state)
      : side(int(state.range(0))),
        source(RandomImage(type, side * 3 / 2, side * 3 / 2)),
        result(type, side, side),
        corners{At(0.4f, 0.1f), At(1.4f, 0.4f), At(1.1f, 1.4f), At(0.1f, 1.05f)} {}
  PointFloat At(float x, float y) const { return {x * side, y * side}; }

  // Must stay the first member: the images and corners are initialized from it, in the order of
  // declaration.
  int side;
  TestImage source, result;
  PointFloat corners[4];
};

template <class P, uint32_t kInterpolation>
void BM_Quadrilateral(benchmark::State& state) {
  const Scene s(P::kType, state);
  // The size covers one source pixel and one result pixel.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    ThrowIfError(
        ResampleQuadrilateral(s.source, s.result, s.corners, kInterpolation, s.side, s.side));
  });
}
BENCHMARK(BM_Quadrilateral<PixelU8, 0>)->Apply(Sides);
BENCHMARK(BM_Quadrilateral<PixelU8, 1>)->Apply(Sides);
BENCHMARK(BM_Quadrilateral<PixelU16, 1>)->Apply(Sides);
BENCHMARK(BM_Quadrilateral<PixelFloat32, 1>)->Apply(Sides);
BENCHMARK(BM_Quadrilateral<PixelRGB32, 1>)->Apply(Sides);

template <uint32_t kInterpolation>
void BM_QuadrilateralProfile(benchmark::State& state) {
  const Scene s(OVRA_IMAGE_U8, state);
  std::vector<int32_t> sums;
  MeasurePixels(state, 1, [&] {
    ThrowIfError(
        ResampleQuadrilateralProfile(s.source, sums, s.corners, kInterpolation, s.side, s.side));
  });
}
BENCHMARK(BM_QuadrilateralProfile<0>)->Apply(Sides);
BENCHMARK(BM_QuadrilateralProfile<1>)->Apply(Sides);

void BM_PathProfile(benchmark::State& state) {
  const Scene s(OVRA_IMAGE_U8, state);
  std::vector<PointFloat> path;
  // The steps of 0.8 and 0.6 make the points exactly one pixel apart, and the odd start keeps them
  // off the pixel centres.
  for (int i = 0; i < s.side; ++i) path.push_back({9.3f + 0.8f * i, 9.1f + 0.6f * i});
  std::vector<uint32_t> sums;
  for (auto _ : state) {
    ThrowIfError(ExtractPathProfileU32(s.source, sums, path, 1, 3, 0, {}, nullptr, false));
  }
  // The 3 is the one passed in the call above, so the two must change together.
  state.SetItemsProcessed(state.iterations() * s.side * 3);
}
BENCHMARK(BM_PathProfile)->Apply(Sides);

void BM_Unwrap(benchmark::State& state) {
  const Scene s(OVRA_IMAGE_U8, state);
  // The centre is the image's top left corner, and 270 to 360 degrees is the quarter below and to
  // the right of it. The ring is about one side deep, and its middle arc, 0.64 * side * pi / 2, is
  // about as long.
  const Annulus quarter{{0, 0}, s.side * 14 / 100, s.side * 114 / 100, 270, 360};
  MeasurePixels(state, 2,
                [&] { ThrowIfError(UnwrapImageImpl(s.source, s.result, quarter, 1, 1)); });
}
BENCHMARK(BM_Unwrap)->Apply(SidesAndCores);

void BM_ProjectiveWarp(benchmark::State& state) {
  const Scene s(OVRA_IMAGE_U8, state);
  const PointFloat square[] = {s.At(0, 0), s.At(1, 0), s.At(1, 1), s.At(0, 1)};
  const std::vector<RowSpan> spans(s.side, {0, s.side});
  const ProjectiveWarpRecord warp{s.source, ComputeWarpMatrix(square, s.corners).G, spans, 0, 1, 0};
  MeasurePixels(state, 2, [&] { WarpImageProjective(s.result, warp); });
}
BENCHMARK(BM_ProjectiveWarp)->Apply(Sides);

template <class P>
void BM_RotatedRectangle(benchmark::State& state) {
  const Scene s(P::kType, state);
  // A square of the result's size about the source's centre. Turned by 17 degrees it reaches 0.62
  // sides from there, within the 0.75 available.
  const int32_t rectangle[] = {s.side / 4, s.side / 4, s.side * 5 / 4, s.side * 5 / 4, 17000};
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    ThrowIfError(ExtractRotatedRectangle(s.source, s.result, rectangle, 0, 0));
  });
}
BENCHMARK(BM_RotatedRectangle<PixelU8>)->Apply(Sides);
BENCHMARK(BM_RotatedRectangle<PixelRGB32>)->Apply(Sides);

}  // namespace
