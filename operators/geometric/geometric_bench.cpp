/*
 * Times the geometric operators on square random images of several pixel types. The BM_ functions
 * fix the arguments of one operator and hand it to MeasureOperator, which makes the images and
 * lets MeasurePixels repeat the call.
 */
#include "operators/geometric/perspective.h"
#include "operators/geometric/rotation.h"
#include "operators/geometric/shift.h"
#include "operators/geometric/symmetry.h"
#include "operators/geometric/view3d.h"
#include "ovra/transforms.h"
#include "testing/bench.h"

namespace {

template <class P, class Operator>
void MeasureOperator(benchmark::State& state, Operator run) {
  // The source is made outside the measured call. The result starts with just a type, so the
  // operator has to give it its size.
  const TestImage source = RandomImage<P>(state.range(0), state.range(0)), result(P::kType);
  // A pixel counts twice in bytes, once read and once written. An error is thrown, so that a quick
  // refusal cannot pass for a fast run.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] { ThrowIfError(run(source, result)); });
}

template <class P, uint32_t kInterpolation = 1>
void BM_Rotate(benchmark::State& state) {
  MeasureOperator<P>(state, [](auto& source, auto& result) {
    return RotateImpl(source, result, 30, 0, 0, kInterpolation, /*keepSize=*/true);
  });
}
BENCHMARK(BM_Rotate<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Rotate<PixelU16>)->Apply(SidesAndCores);
BENCHMARK(BM_Rotate<PixelFloat32>)->Apply(SidesAndCores);
BENCHMARK(BM_Rotate<PixelRGB32>)->Apply(SidesAndCores);
BENCHMARK(BM_Rotate<PixelU8, 0>)->Apply(SidesAndCores);

template <class P, int kInterpolation = kWarpLinear>
void BM_PerspectiveWarp(benchmark::State& state) {
  // The tilt shrinks as the side grows, which keeps the perspective alike at each size: the
  // divisor runs from 1 at the origin to just under 1.2 at the far corner. A fixed tilt would
  // distort large images more.
  const double tilt = 0.1 / double(state.range(0));
  const double cells[] = {1.1, 0.2, -20, -0.1, 1.15, 5, tilt, tilt, 1};
  TypedArray2D<double> transform;
  transform.AssignFrom(cells, 3, 3);
  MeasureOperator<P>(state, [&](auto& source, auto& result) {
    return PerspectiveWarpImpl(source, result, transform, kInterpolation, 0, 0);
  });
}
BENCHMARK(BM_PerspectiveWarp<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_PerspectiveWarp<PixelU16>)->Apply(SidesAndCores);
BENCHMARK(BM_PerspectiveWarp<PixelFloat32>)->Apply(SidesAndCores);
BENCHMARK(BM_PerspectiveWarp<PixelU8, kWarpCubic>)->Apply(SidesAndCores);

template <class P, uint32_t kAxis>
void BM_Symmetry(benchmark::State& state) {
  MeasureOperator<P>(
      state, [](auto& source, auto& result) { return SymmetryImpl(source, result, kAxis); });
}
BENCHMARK(BM_Symmetry<PixelU8, OVRA_FLIP_VERTICAL_AXIS>)->Apply(SidesAndCores);
BENCHMARK(BM_Symmetry<PixelU8, OVRA_FLIP_FIRST_DIAGONAL>)->Apply(SidesAndCores);
BENCHMARK(BM_Symmetry<PixelU16, OVRA_FLIP_FIRST_DIAGONAL>)->Apply(SidesAndCores);
BENCHMARK(BM_Symmetry<PixelFloat32, OVRA_FLIP_FIRST_DIAGONAL>)->Apply(SidesAndCores);

void BM_Shift(benchmark::State& state) {
  MeasureOperator<PixelU8>(
      state, [](auto& source, auto& result) { return ShiftImpl(source, result, 5, -3, 0, 0); });
}
BENCHMARK(BM_Shift)->Apply(SidesAndCores);

void BM_View3D(benchmark::State& state) {
  MeasureOperator<PixelU8>(state, [](auto& source, auto& result) {
    // These are the values that ovraView3D uses when it gets no options.
    return View3DImpl(source, result, 2, 64, 0, nullptr);
  });
}
BENCHMARK(BM_View3D)->Apply(SidesAndCores);

}  // namespace
