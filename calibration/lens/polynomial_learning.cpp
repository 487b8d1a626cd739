#include "calibration/lens/camera.h"
#include "calibration/lens/learning.h"
#include "calibration/lens/perspective.h"
#include "calibration/lens/pose.h"
#include "calibration/numeric/minimiser.h"
#include "calibration/numeric/ransac.h"

namespace Calibration {
namespace {

// The numbers of a lens, of which a fit moves some.
enum Unknown { kK1, kK2, kK3, kP1, kP2, kCentreX, kCentreY, kScaleX, kScaleY, kUnknownCount };
using Unknowns = std::vector<Unknown>;

double& NumberOf(Lens& lens, Unknown unknown) {
  auto& [k1, k2, k3, p1, p2] = lens.polynomial;
  return *std::array{&k1,           &k2,          &k3, &p1, &p2, &lens.centre.x, &lens.centre.y,
                     &lens.scale.x, &lens.scale.y}[unknown];
}

void SetNumbers(Lens& lens, const Unknowns& unknowns, std::span<const double> values) {
  for (size_t i = 0; i < unknowns.size(); ++i) NumberOf(lens, unknowns[i]) = values[i];
}

bool HasTangential(const CalibrationData& data) { return data.distortion.tangential == 1; }

Unknowns Coefficients(const CalibrationData& data, bool tangential) {
  Unknowns list = data.distortion.radial == 0 ? Unknowns{kK1} : Unknowns{kK1, kK2, kK3};
  if (tangential) list.insert(list.end(), {kP1, kP2});
  return list;
}

// The displacement of the offset q is linear in the coefficients; these are its terms.
std::array<PointDouble, kUnknownCount> TermsAt(PointDouble q) {
  const double r2 = SquaredLength(q), twice = 2 * q.x * q.y;
  return {r2 * q, r2 * r2 * q, r2 * r2 * r2 * q, PointDouble{twice, r2 + 2 * q.y * q.y},
          PointDouble{r2 + 2 * q.x * q.x, twice}};
}

// How the pixel moves with the undistorted offset q.
struct Stretch {
  Stretch(const Lens& lens, PointDouble q) {
    const auto [k1, k2, k3, p1, p2] = lens.polynomial;
    const double r2 = SquaredLength(q), radial = 1 + lens.polynomial.Radial(r2);
    const double slope = 2 * ((3 * k3 * r2 + 2 * k2) * r2 + k1);
    const double mixed = slope * q.x * q.y + 2 * p1 * q.x + 2 * p2 * q.y;
    x = lens.scale.x * PointDouble{radial + slope * q.x * q.x + 2 * p1 * q.y + 6 * p2 * q.x, mixed};
    y = lens.scale.y * PointDouble{mixed, radial + slope * q.y * q.y + 6 * p1 * q.y + 2 * p2 * q.x};
  }
  PointDouble operator()(PointDouble move) const { return {Dot(x, move), Dot(y, move)}; }

  PointDouble x, y;
};

// A view's perspective as the minimiser moves it: H without its last element, which is 1.
class PerspectiveParameters {
 public:
  static constexpr int kCount = 8;
  explicit PerspectiveParameters(std::span<const double> parameters) {
    std::ranges::copy(parameters, h_.begin());
    h_[8] = 1;
  }

  PointDouble See(PointDouble onTarget, PointDouble* derivatives) const {
    const PointDouble pixel = Project(h_, onTarget);
    if (!derivatives) return pixel;
    const double nearness = 1 / (h_[6] * onTarget.x + h_[7] * onTarget.y + 1);
    const PointDouble rowMoves[] = {{1, 0}, {0, 1}, -1 * pixel};
    const double factors[] = {onTarget.x * nearness, onTarget.y * nearness, nearness};
    for (int i = 0; i < kCount; ++i) derivatives[i] = factors[i % 3] * rowMoves[i / 3];
    return pixel;
  }

 private:
  ProjectiveMatrix h_;
};

// By how much the lens and one view miss the view's pixels. A pose sees offsets from the centre, a
// perspective sees pixels.
template <class View>
void ViewResiduals(const Lens& lens, const Unknowns& unknowns, const View& view,
                   const PointPairList& pairs, std::span<double> residuals, MatrixView jacobian) {
  constexpr bool kSeesPixels = std::is_same_v<View, PerspectiveParameters>;
  const auto inPixels = [&](PointDouble d) {
    return PointDouble{lens.scale.x * d.x, lens.scale.y * d.y};
  };
  PointDouble byView[View::kCount];
  for (int i = 0; i < int(pairs.size()); ++i) {
    PointDouble q = view.See(pairs.real[i], jacobian.empty() ? nullptr : byView);
    if (kSeesPixels) q = q - lens.centre;
    const PointDouble distorted = q + lens.polynomial.Displacement(q);
    const PointDouble miss = inPixels(distorted) + lens.centre - pairs.pixels[i];
    residuals[2 * i] = miss.x;
    residuals[2 * i + 1] = miss.y;
    if (jacobian.empty()) continue;

    const Stretch stretch(lens, q);
    std::array byLens = TermsAt(q);
    for (PointDouble& term : byLens) term = inPixels(term);
    for (const auto& [unknown, move] :
         {std::pair(kCentreX, PointDouble{1, 0}), std::pair(kCentreY, PointDouble{0, 1})}) {
      byLens[unknown] = kSeesPixels ? move - stretch(move) : move;
    }
    byLens[kScaleX] = {distorted.x, 0};
    byLens[kScaleY] = {0, distorted.y};
    int column = 0;
    const auto addColumn = [&](PointDouble derivative) {
      jacobian(2 * i, column) = derivative.x;
      jacobian(2 * i + 1, column++) = derivative.y;
    };
    for (const Unknown unknown : unknowns) addColumn(byLens[unknown]);
    for (const PointDouble& move : byView) addColumn(stretch(move));
  }
}

// Fits the unknowns of `lens` and the parameters of all views, which it returns.
template <class View>
std::vector<double> Refine(const CalibrationData& data, Lens& lens, const Unknowns& unknowns,
                           const std::vector<double>& ofViews, int iterations) {
  std::vector<double> parameters;
  for (const Unknown unknown : unknowns) parameters.push_back(NumberOf(lens, unknown));
  parameters.insert(parameters.end(), ofViews.begin(), ofViews.end());
  BlockProblem problem = {int(unknowns.size()), View::kCount, {}, /*outlierPercent=*/10};
  for (const ImageSampleRecord& view : data.views)
    problem.rowCounts.push_back(2 * int(view.pairs->size()));

  const auto misses = [&](size_t view, std::span<const double> shared, std::span<const double> own,
                          std::span<double> residuals, MatrixView jacobian) {
    SetNumbers(lens, unknowns, shared);
    ViewResiduals(lens, unknowns, View(own), *data.views[view].pairs, residuals, jacobian);
  };
  LevenbergMarquardtMinimize(problem, misses, {iterations, /*tolerance=*/1e-5, /*tightens=*/true},
                             parameters);
  SetNumbers(lens, unknowns, parameters);
  return {parameters.begin() + unknowns.size(), parameters.end()};
}

void RefineCameraModel(CalibrationData& data, bool withCamera) {
  Lens& lens = data.mapping.lens;
  Unknowns unknowns = Coefficients(data, HasTangential(data));
  if (withCamera) unknowns.insert(unknowns.end(), {kCentreX, kCentreY, kScaleX, kScaleY});
  std::vector<double> poses;
  for (const ImageSampleRecord& view : data.views) PoseParameters::Append(view.pose, poses);
  poses = Refine<PoseParameters>(data, lens, unknowns, poses, /*iterations=*/75);
  for (size_t i = 0; i < data.views.size(); ++i)
    data.views[i].pose =
        PoseParameters(std::span(poses).subspan(i * PoseParameters::kCount)).pose();
  data.camera.focalLength = lens.scale;
}

// The centre and the tangential terms do much the same to a picture, so they are fitted in turn.
void RefinePixelModel(CalibrationData& data, bool withCentre) {
  Lens& lens = data.mapping.lens;
  const auto refine = [&](Lens& fitted, const Unknowns& unknowns, int iterations) {
    std::vector<double> perspectives;
    for (const ImageSampleRecord& view : data.views) {
      const ProjectiveMatrix h =
          EstimateProjectionRobust(Undistorted(lens, view.pairs->pixels), view.pairs->real,
                                   /*inlierThreshold=*/0, /*minInlierPercent=*/0)
              .H;
      perspectives.insert(perspectives.end(), h.begin(), h.begin() + PerspectiveParameters::kCount);
    }
    Refine<PerspectiveParameters>(data, fitted, unknowns, perspectives, iterations);
  };
  if (withCentre || !HasTangential(data)) {
    Unknowns unknowns = Coefficients(data, /*tangential=*/false);
    if (withCentre) unknowns.insert(unknowns.end(), {kCentreX, kCentreY});
    Lens radial = lens;
    radial.polynomial.p1 = radial.polynomial.p2 = 0;
    refine(radial, unknowns, /*iterations=*/25);
    for (const Unknown unknown : unknowns) NumberOf(lens, unknown) = NumberOf(radial, unknown);
  }
  if (HasTangential(data)) refine(lens, Coefficients(data, /*tangential=*/true), /*iterations=*/15);
}

void RefineLens(CalibrationData& data, bool withCamera) {
  if (data.pixelUnits) {
    RefinePixelModel(data, withCamera);
  } else {
    RefineCameraModel(data, withCamera);
  }
  data.camera.centre = data.mapping.lens.centre;
  for (ImageSampleRecord& view : data.views) EstimateViewMapping(data.mapping.lens, view);
}

// Of the pixels as they are, of which few may agree with any perspective. A tenth of them will do,
// but half once a view has fewer than 80. A view of up to eight raises that beyond reach, so that
// the later ones are fitted to all of their pixels.
void EstimateFirstMappings(CalibrationData& data) {
  constexpr size_t kFewestInliers = 8;
  double minInlierPercent = 10;
  for (ImageSampleRecord& view : data.views) {
    const size_t count = view.pairs->size();
    if (double(count) * minInlierPercent < 100.0 * kFewestInliers)
      minInlierPercent = (double(kFewestInliers / count) + 0.5) * 100;
    view.mapping = EstimateProjectionRobust(view.pairs->pixels, view.pairs->real,
                                            /*inlierThreshold=*/3, minInlierPercent);
  }
}

// A lens without distortion, from a camera that may be far off where the views tell little.
void StartLens(CalibrationData& data) {
  Camera& camera = data.camera;
  const PointDouble size = PixelCentre({data.grid.width, data.grid.height});
  const double side = std::max(size.x, size.y);
  const bool beyondSide = !(camera.focalLength.x <= side && camera.focalLength.y <= side);
  if (!data.pixelUnits && camera.centreFixed && camera.angleSpread < kLeastAngleSpread &&
      beyondSide)
    camera.focalLength = {side, side};
  if (PointLength(camera.centre - data.ImageCentre()) > 0.25 * PointLength(size))
    camera.centre = data.ImageCentre();
  data.mapping.lens = {LensForm::kPolynomial, camera.centre,
                       data.pixelUnits ? PointDouble{1, 1} : camera.focalLength};
}

// From how the pixels lie off the first mappings.
void EstimateCoefficients(CalibrationData& data) {
  Lens& lens = data.mapping.lens;
  const Unknowns unknowns = Coefficients(data, HasTangential(data));
  const auto scaled = [&](PointDouble d) {
    return PointDouble{d.x / lens.scale.x, d.y / lens.scale.y};
  };
  std::vector<double> design, targets;
  for (const ImageSampleRecord& view : data.views) {
    for (size_t i = 0; i < view.pairs->size(); ++i) {
      const PointDouble ideal = Project(view.mapping.H, view.pairs->real[i]);
      const std::array terms = TermsAt(scaled(ideal - lens.centre));
      const PointDouble moved = scaled(view.pairs->pixels[i] - ideal);
      for (const Unknown unknown : unknowns) design.push_back(terms[unknown].x);
      for (const Unknown unknown : unknowns) design.push_back(terms[unknown].y);
      targets.insert(targets.end(), {moved.x, moved.y});
    }
  }
  const LinearModel model = {{design.data(), int(targets.size()), int(unknowns.size())}, targets};
  DenseVector solution(unknowns.size());
  if (targets.size() <= 16) {  // of up to eight points
    GeneralLeastSquaresFit(model, LeastSquaresAlgorithm::kQR, /*rounds=*/1, /*tolerance=*/1e-5,
                           solution);
  } else {
    const RansacOptions options = {.samplePercent = 50,
                                   .inlierThreshold = 20 / std::max(lens.scale.x, lens.scale.y),
                                   .minInlierPercent = 90};
    RansacLeastSquaresFit(model, LeastSquaresAlgorithm::kQR, options, solution);
  }
  SetNumbers(lens, unknowns, solution);
}

// A lens in pixels that hardly moves them fits as well about a centre hundreds of pixels away.
bool ShowsItsCentre(const CalibrationData& data) {
  // Of a pixel's distance from the centre. From about here on, trials found, the lens tells its
  // centre as exactly as the camera's estimate does, whatever the noise.
  constexpr double kLeastShare = 0.04;
  const Lens& lens = data.mapping.lens;
  const auto isMoved = [&](PointDouble pixel) {
    const PointDouble q = pixel - lens.centre;
    return PointLength(lens.polynomial.Displacement(q)) > kLeastShare * PointLength(q);
  };
  return std::ranges::any_of(data.views, [&](const ImageSampleRecord& view) {
    return std::ranges::any_of(view.pairs->pixels, isMoved);
  });
}

// The camera again, now from undistorted views, and the lens once more under that camera.
void RefineUnderSecondCamera(CalibrationData& data) {
  Camera& camera = data.camera;
  Lens& lens = data.mapping.lens;
  camera.valid = true;
  const Camera first = camera;
  EstimateCameraParameters(data);
  const PointDouble centre = camera.centre;
  if (camera.centreFixed || !(data.IsInImage(centre) && centre.x > 0 && centre.y > 0)) {
    camera = first;
    camera.centreFixed = true;
    return;
  }
  // The new centre counts if it lies between the image's and the one found before, or if that one
  // means nothing.
  const PointDouble now = centre - data.ImageCentre(), before = lens.centre - data.ImageCentre();
  if (SquaredLength(now) <= Dot(before, now) || (data.pixelUnits && !ShowsItsCentre(data)))
    lens.centre = centre;
  if (!data.pixelUnits) lens.scale = camera.focalLength;
  RefineLens(data, /*withCamera=*/false);
}

}  // namespace

void ComputePolynomialLens(CalibrationData& data) {
  data.camera.valid = false;
  EstimateFirstMappings(data);
  EstimateCameraParameters(data);
  StartLens(data);
  if (!data.pixelUnits) ComputeViewPoses(data);
  EstimateCoefficients(data);
  RefineLens(data, /*withCamera=*/true);
  if (data.camera.estimate && !data.camera.centreFixed) RefineUnderSecondCamera(data);
  if (data.camera.valid && data.pixelUnits) ComputeViewPoses(data);
}

}  // namespace Calibration
