#include "calibration/lens/camera.h"
#include "calibration/lens/learning.h"
#include "calibration/lens/perspective.h"
#include "calibration/lens/pose.h"
#include "calibration/numeric/ransac.h"

namespace Calibration {
namespace {

// Learns the mappings of the views under the lens as it is, and returns the k that they ask for: a
// pixel p and its ideal place u have p - u = k |p - c|^2 (u - c).
double FitRationalCoefficient(CalibrationData& data) {
  const Lens& lens = data.mapping.lens;
  std::vector<double> design, targets;
  for (ImageSampleRecord& view : data.views) {
    EstimateViewMapping(lens, view);
    for (size_t i = 0; i < view.pairs->size(); ++i) {
      const PointDouble p = view.pairs->pixels[i], u = Project(view.mapping.H, view.pairs->real[i]);
      const PointDouble term = SquaredLength(p - lens.centre) * (u - lens.centre);
      design.insert(design.end(), {term.x, term.y});
      targets.insert(targets.end(), {p.x - u.x, p.y - u.y});
    }
  }
  double k;
  GeneralLeastSquaresFit({AsColumn(design), targets}, LeastSquaresAlgorithm::kQR, /*rounds=*/30,
                         /*tolerance=*/1e-6, {&k, 1});
  return k;
}

double LargestSquaredRadius(const CalibrationData& data) {
  double largest = 0;
  for (const ImageSampleRecord& view : data.views) {
    for (const PointDouble& p : view.pairs->pixels)
      largest = std::max(largest, SquaredLength(p - data.mapping.lens.centre));
  }
  return largest;
}

// The mappings absorb most of what k lacks, so that fitting the two in turn creeps. This looks for
// the k that a fit leaves unchanged: by secants, which stay between the values known to lie on
// either side of it.
void RefineRationalDistortion(CalibrationData& data) {
  constexpr int kMostRounds = 30;
  constexpr double kStillPixels = 1e-4;
  const double r2 = LargestSquaredRadius(data), still = kStillPixels / (r2 * std::sqrt(r2));
  double low = -0.9 / r2, high = 0.9 / r2;  // the form folds over at 1
  double& k = data.mapping.lens.k;
  k = Limited(k, low, high);
  double lastK = k, lastPull = 0;
  for (int round = 0; round < kMostRounds && high - low > still; ++round) {
    const double pull = FitRationalCoefficient(data) - k;
    (pull > 0 ? low : high) = k;
    const double slope = (pull - lastPull) / (k - lastK);
    double step = pull;
    if (round > 0) step = slope < 0 ? -pull / slope : 2 * (k - lastK);
    lastK = k;
    lastPull = pull;
    if (std::abs(step) < still && round > 0) break;
    k = k + step >= low && k + step <= high ? k + step : (low + high) / 2;
    if (k == lastK) break;
  }
  for (ImageSampleRecord& view : data.views) EstimateViewMapping(data.mapping.lens, view);
}

}  // namespace

void ComputeRationalLens(CalibrationData& data) {
  Camera& camera = data.camera;
  Lens& lens = data.mapping.lens;
  const bool knowsCentre = camera.valid && !camera.centreFixed;
  lens.centre = knowsCentre ? camera.centre : PixelCentre({data.grid.width, data.grid.height}) / 2;
  RefineRationalDistortion(data);
  if (camera.estimate) EstimateCameraParameters(data);
  camera.valid = camera.estimate && !camera.centreFixed;
  if (camera.valid) {
    lens.centre = camera.centre;
    RefineRationalDistortion(data);
    ComputeViewPoses(data);
  } else if (camera.centre.x != 0) {
    camera.centre = lens.centre;  // which is where a file keeps it
  }
}

}  // namespace Calibration
