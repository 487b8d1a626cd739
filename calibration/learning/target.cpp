/*
 * Turns a picture of a dot grid into pairs of pixel and target positions. Dots are extracted
 * first, and if a usable grey picture is given their centres are refined by fitting ellipses to
 * their edges. That refinement tries several kernels on a sample of dots, then measures the dots
 * with the winning settings. Only then do the dots get grid positions, are cut to the window and
 * have their origin moved, because each of these steps works on the result of the one before.
 */
#include "calibration/learning/target.h"

#include "calibration/learning/dots.h"
#include "calibration/setters.h"
#include "gauging/edgesearch/side_contrast.h"
#include "gauging/rakes/parallel_rakes.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/solvers/wichmann_hill.h"

namespace Calibration {
namespace {

// Counts the dots found, before the window is applied, so a small window may still return fewer
// pairs.
constexpr size_t kFewestDots = 9;
// Used for the trial fits and as the floor of the threshold chosen from them.
constexpr int32_t kLeastStrength = 10;

struct EdgeSettings {
  uint32_t kernelSize;
  int32_t strength;
};

// The ring in which the dot's edge is sought.
Annulus RingOf(const GridDot& dot) {
  // `right` and `bottom` lie one past the dot. Bounds from 10 to 31 both ways give the centre (20,
  // 20), a diagonal of hypot(24, 24) = 33.9 and radii of 4 and 14, which enclose the edge about
  // 10.5 from the centre.
  const auto [left, top, right, bottom] = dot.bounds;
  const double diagonal = std::hypot(right - left + 3, bottom - top + 3);
  return {{(left + right - 1) / 2, (top + bottom - 1) / 2},
          int32_t(0.14 * diagonal),
          int32_t(0.42 * diagonal),
          0,
          0};
}

// The ellipse through the strongest rise on each spoke; none unless 85 % of them have one.
std::optional<EllipseFit> FitDotEdge(const GRImage_struct* grey, const GridDot& dot,
                                     EdgeSettings edges, int degrees) {
  const AutoROI ring;
  ThrowIfError(AddAnnulusContour(ring, RingOf(dot)));
  // Rising polarity along outward spokes looks for dots darker than their surroundings.
  const RakeSettings settings = {.edgeOptions = {.polarity = OVRA_POLARITY_RISING,
                                                 .kernelSize = edges.kernelSize,
                                                 .width = 3,
                                                 .minThreshold = float(edges.strength),
                                                 .interpolationType = 4,  // bilinear
                                                 .columnProcessingMode = OVRA_COLUMNS_AVERAGE},
                                 .process = OVRA_PROCESS_STRONGEST,
                                 .direction = OVRA_OUTWARDS,
                                 .step = double(degrees)};
  // Only lack of memory ends the whole call; another failure just means that this dot has no fit.
  const auto succeeds = [](Status status) {
    ThrowUnless(status != kOutOfMemory, status);
    return status == kSuccess;
  };
  TypedArray1D<SearchLineReport> spokes;
  if (!succeeds(ParallelSpoke(grey, ring, settings, spokes))) return {};
  std::vector<PointFloat> points;
  for (const EdgeInfo& edge : FirstEdgesOf(spokes)) points.push_back(edge.point);
  // 306 degrees have to be covered: 306 / 5 = 61 points at 5 degrees a spoke, 306 / 18 = 17 at 18
  // degrees.
  constexpr int kDegreesNeeded = 360 * 85 / 100;
  constexpr FitEllipseOptions kFit = {
      .rejectOutliers = 0, .minimumScore = 800, .pixelRadius = 3, .maxIterations = 2000};
  EllipseFit fit;
  if (int(points.size()) < kDegreesNeeded / degrees ||
      !succeeds(FitEllipseDispatch(points, kFit, fit)))
    return {};
  return fit;
}

// The kernel that fits the most of the sample dots best, and a threshold below the weakest edge
// that was probed, but at least kLeastStrength.
EdgeSettings ChooseEdgeSettings(const GRImage_struct* grey, const std::vector<GridDot>& dots) {
  constexpr size_t kSamples = 10;
  constexpr std::array<uint32_t, 5> kKernels = {3, 5, 7, 9, 11};
  // The fixed seed makes the sample, and so the chosen settings, repeatable for the same picture.
  WichmannHillState random = SeedWichmannHill(kFitSeed);
  std::array<int, kKernels.size()> votes = {};
  int32_t weakest = INT32_MAX;
  for (size_t i = 0; i < std::min(kSamples, dots.size()); ++i) {
    // Fewer than ten dots are taken one by one. Otherwise they are drawn at random, and a dot may
    // be drawn twice.
    const GridDot& dot =
        dots[dots.size() < kSamples ? i : size_t(double(dots.size()) * WichmannHillRandom(random))];
    // Both probes run along the middle row, not across it, so they miss the edges of large dots.
    const float y = float(RingOf(dot).centre.y);
    ThrowIfError(ProbeSideContrastXY(grey, /*acrossX=*/1, /*acrossY=*/0,
                                     {float(dot.bounds.left), y}, {float(dot.bounds.right - 1), y},
                                     /*minThreshold=*/5, weakest));
    std::array<double, kKernels.size()> errors;
    std::optional<EllipseFit> fit;
    for (size_t k = 0; k < kKernels.size(); ++k) {
      fit = FitDotEdge(grey, dot, {kKernels[k], kLeastStrength}, /*degrees=*/5);
      // A failed fit gets the largest error, so it cannot win against one that succeeded.
      errors[k] = fit ? fit->error : kTop<double>;
    }
    // A dot without an edge for the widest kernel has no vote.
    if (fit && fit->valid) ++votes[std::ranges::min_element(errors) - errors.begin()];
  }
  // Ties go to the smaller kernel, as max_element returns the first maximum; without votes that is
  // 3. A weakest edge of 40 gives the threshold 30, one of 12 gives 9, raised to 10.
  return {
      kKernels[std::ranges::max_element(votes) - votes.begin()],
      weakest == INT32_MAX ? kLeastStrength : std::max(kLeastStrength, int32_t(weakest * 0.75))};
}

void RefineDotCentresByEdges(const GRImage_struct* grey, std::vector<GridDot>& dots) {
  constexpr double kFarthestMove = 3;
  const EdgeSettings edges = ChooseEdgeSettings(grey, dots);
  for (GridDot& dot : dots) {
    // Small dots keep their extracted centre: one 7 pixels wide and high has an inner radius of 1
    // and is skipped, one of 8 has 2 and is refined.
    if (RingOf(dot).innerRadius < 2) continue;
    const std::optional<EllipseFit> fit = FitDotEdge(grey, dot, edges, /*degrees=*/18);
    // A centre more than 3 pixels away is not accepted, and the dot stays where it was.
    if (fit && fit->valid && PointLength(ToDouble(fit->centre) - dot.centre) <= kFarthestMove)
      dot.centre = ToDouble(fit->centre);
  }
}

PointPairList WithinWindow(const PointPairList& pairs, PointDouble step, DotWindow window) {
  // Zero in either direction switches the window off altogether.
  if (window.columns == 0 || window.rows == 0) return pairs;
  const PointDouble reach = {window.columns / 2 * step.x, window.rows / 2 * step.y};
  const Box box = {-1 * reach, reach};
  PointPairList kept;
  for (size_t i = 0; i < pairs.size(); ++i) {
    if (box.Contains(pairs.real[i])) kept.Add(pairs.pixels[i], pairs.real[i]);
  }
  return kept;
}

}  // namespace

PointPairList CalibrationTargetToPointsImpl(const GRImage_struct* image, const GRImage_struct* grey,
                                            const ROI_struct* roi, const CalibrationGrid& grid,
                                            DotWindow window) {
  const PointDouble step = {grid.xStep, grid.yStep};
  ThrowUnless(HasPixels(image), kNoPixels);
  CheckUnit(grid.unit);
  CheckSteps(step);
  std::vector<GridDot> dots =
      ExtractGridDots(image, roi, {1, kHighest<float>}, /*onlyWholeDots=*/false);
  ThrowUnless(dots.size() >= kFewestDots, kCalibrationTooFewPoints);
  // One of another width is no picture of these dots, and is passed over.
  if (grey && grey != image && grey->width == image->width) RefineDotCentresByEdges(grey, dots);
  // The window is centred on the origin of the assigned positions, so it has to be applied before
  // NormalizeRealOrigin moves that origin.
  PointPairList pairs = WithinWindow(AssignGridPositions(dots, step), step, window);
  NormalizeRealOrigin(pairs);
  return pairs;
}

}  // namespace Calibration
