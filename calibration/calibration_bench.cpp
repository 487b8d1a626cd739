/*
 * Measures the correction of a calibrated image for a perspective, a lens and a lens with a kept
 * table. Learning and setup come before the measured call and are not timed.
 */
#include "testing/bench.h"
#include "testing/calibration_scene.h"

namespace {

enum Path { kPlane, kLens, kTable };

template <Path kPath>
void BM_Correct(benchmark::State& state) {
  const int side = int(state.range(0));
  const TestImage image = RandomImage<PixelU8>(side, side), corrected;
  SceneView view({.pitch = side / 10.0, .width = side, .height = side, .barrel = 0.05});
  kPath == kPlane ? ovraLearnPerspectiveCalibration(image, image, view.points())
                  : ovraLearnDistortionModel2(image, image, view.points(), nullptr, 1);
  // The lens and table cases learn the same distortion model, and this last flag is what sets them
  // apart.
  const CorrectionLearnSetup setup = {OVRA_SCALE_TO_FIT, OVRA_REGION_IMAGE, kPath == kTable};
  ovraCalibrationCorrectionLearnSetup(image, &setup, nullptr);
  MeasurePixels(state, kPath == kTable ? 18 : 2,
                [&] { ovraCorrectCalibratedImage(corrected, image, {0}, 1, nullptr); });
}
BENCHMARK(BM_Correct<kPlane>)->Apply(SidesAndCores);
BENCHMARK(BM_Correct<kLens>)->Apply(SidesAndCores);
BENCHMARK(BM_Correct<kTable>)->Apply(SidesAndCores);

}  // namespace
