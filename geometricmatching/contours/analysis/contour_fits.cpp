/*
 * Fits a line, circle, ellipse, polynomial or spline to an image's contour. Each public function
 * hands a fitting lambda to one shared routine, which runs it on the pixel points and, where there
 * are real-world points, again on those, then attaches a copy of the contour that holds the new
 * equations. Circles and ellipses also report the arc that the contour covers, found from the
 * indices of the points the fit used.
 */
#include "geometricmatching/contours/analysis/contour_fits.h"

#include "calibration/view/view.h"
#include "geometricmatching/contours/contour.h"
#include "geometricmatching/curves/model_curve.h"
#include "geometry/fits/circle_fit.h"
#include "geometry/fits/curve_fits.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/fits/line_fit.h"
#include "geometry/points.h"
#include "geometry/solvers/directions.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

using Points = std::span<const PointDouble>;

constexpr int kMinimumScore = 990, kMaxIterations = 100;

// The shorter of what `radius` pixels along x and along y measure at the middle of the contour.
double RealWorldFitRadius(Points pixels, const ImageCalibrationView& view, double radius) {
  if (!view.IsCalibrated()) return radius;
  // The scale may vary over the image, so it is taken at one point of the contour. At a quarter
  // unit a pixel along both axes, a radius of 3 becomes 0.75.
  const PointDouble middle = pixels[pixels.size() / 2];
  PointDouble points[] = {middle, middle + PointDouble{radius, 0}, middle + PointDouble{0, radius}};
  view.PixelToRealWorld(points);
  return std::min(PointLength(points[1] - points[0]), PointLength(points[2] - points[0]));
}

// fit(points, radius) gives a shape.
template <class Fit>
auto InstallFit(GRImage_struct* image, double pixelRadius, Fit fit) {
  // Works on a copy that is attached last, so a fit that throws in either unit leaves the image's
  // contour as it was.
  Contour contour = *GetContour(image);
  auto shape = fit(contour.pixel.points, pixelRadius);
  contour.pixel.fit = std::make_shared<ContourEquation>(shape);
  if (contour.HasRealWorld()) {
    // Overwrites the pixel shape, which is already stored in its equation, so that the caller gets
    // the real-world one.
    shape = fit(contour.realWorld.points,
                RealWorldFitRadius(contour.pixel.points, ImageCalibrationView(image), pixelRadius));
    contour.realWorld.fit = std::make_shared<ContourEquation>(shape);
  }
  AttachContourToImage(image, std::move(contour));
  return shape;
}

struct Arc {
  double start, end;
};

// `used` is sorted, and points into a closed contour of `count` points. Its trace may have begun
// anywhere on the arc, which begins after the widest gap. Noise also leaves out some points of a
// whole circle, which begins with the trace.
void BeginAfterWidestGap(std::span<int32_t> used, size_t count) {
  const size_t longestNoise = count / 32;
  // Starts with the gap across the list's end. If 0 to 20 and 60 to 99 are used of 100 points,
  // that gap is 1 and the one before 60 is 40. As 40 exceeds 100 / 32 = 3, the list is rotated to
  // begin at 60.
  size_t first = 0, widest = used[0] + count - used.back();
  for (size_t i = 1; i < used.size(); ++i) {
    const size_t gap = used[i] - used[i - 1];
    if (gap > widest) widest = gap, first = i;
  }
  if (widest > longestNoise) std::ranges::rotate(used, used.begin() + first);
}

// From the first to the last point that was used, or of all, by way of the middle one.
Arc CoveredArc(std::span<const PointFloat> points, std::span<int32_t> used, PointFloat centre,
               bool closed) {
  std::ranges::sort(used);
  // First, middle and last need three indices to differ; with fewer, the arc is taken over all
  // points.
  const bool some = used.size() >= 3;
  if (some && closed) BeginAfterWidestGap(used, points.size());
  const size_t count = some ? used.size() : points.size();
  const auto angle = [&](size_t i) {
    return AngleOfVectorDegrees(ToDouble(points[some ? used[i] : i]) - ToDouble(centre));
  };
  const double a = angle(0), b = angle(count / 2), c = angle(count - 1);
  // Compares the cyclic order, so the arc may pass zero: 350, 10 and 30 degrees satisfy b < c < a
  // and give 350 to 30. A trace the other way round has its ends swapped, so both report the same
  // arc.
  const bool counterClockwise = (a < b && b < c) || (b < c && c < a) || (c < a && a < b);
  return counterClockwise ? Arc{a, c} : Arc{c, a};
}

double HalfLength(const LineFloat& axis) {
  return PointLength(ToDouble(axis.end) - ToDouble(axis.start)) / 2;
}

template <class T>
std::vector<T> ToVector(const TypedArray1D<T>& array) {
  return {array.begin(), array.end()};
}

}  // namespace

ContourLineFitReport FitContourLine(GRImage_struct* image, double pixelRadius) {
  return InstallFit(image, pixelRadius, [](Points points, double radius) {
    LineFit fit;
    ThrowIfError(FitLineImpl(ToFloats(points), {kMinimumScore, float(radius), kMaxIterations}, fit,
                             nullptr, /*onlyOutliers=*/true));
    return ContourLineFitReport{fit.segment, fit.equation};
  });
}

ContourCircleFitReport FitContourCircle(GRImage_struct* image, double pixelRadius,
                                        bool rejectOutliers) {
  const bool closed = GetContour(image)->closed;
  return InstallFit(image, pixelRadius, [&](Points points, double radius) {
    const std::vector<PointFloat> floats = ToFloats(points);
    CircleFit fit;
    TypedArray1D<int32_t> used;
    ThrowIfError(FitCircleCore(floats, {rejectOutliers, kMinimumScore, radius, kMaxIterations}, fit,
                               &used, /*onlyOutliers=*/true));
    // With rejection on, a fit that kept no points counts as a failure even though the call itself
    // returned no error.
    ThrowUnless(!rejectOutliers || fit.keptCount > 0, kNoSolution);
    const auto [start, end] = CoveredArc(floats, used, fit.centre, closed);
    return ContourCircleFitReport{fit.centre, fit.radius, start, end};
  });
}

ContourEllipseFitReport FitContourEllipse(GRImage_struct* image, double pixelRadius,
                                          bool rejectOutliers) {
  const bool closed = GetContour(image)->closed;
  return InstallFit(image, pixelRadius, [&](Points points, double radius) {
    const std::vector<PointFloat> floats = ToFloats(points);
    EllipseFit fit;
    TypedArray1D<int32_t> used;
    ThrowIfError(FitEllipseDispatch(floats, {rejectOutliers, kMinimumScore, radius, kMaxIterations},
                                    fit, &used, /*onlyOutliers=*/true));
    ThrowUnless(!rejectOutliers || fit.keptCount > 0, kNoSolution);
    const auto [start, end] = CoveredArc(floats, used, fit.centre, closed);
    const auto [from, to] = fit.majorAxis;
    // Image y grows downwards, so the y difference is taken the other way round: an axis from (0,
    // 10) to (10, 0) rises to the right and gives 45 degrees.
    const double orientation = ToDegrees(std::atan2(double(from.y - to.y), double(to.x - from.x)));
    return ContourEllipseFitReport{
        fit.centre, orientation, HalfLength(fit.majorAxis), HalfLength(fit.minorAxis), start, end};
  });
}

PolynomialEquation FitContourPolynomial(GRImage_struct* image, int order) {
  // This fit rejects no outliers, so the radius passed is 0 and the lambda ignores it.
  return InstallFit(image, 0, [&](Points points, double) {
    TypedArray1D<PointDouble> fitted;
    TypedArray1D<double> coefficients;
    double error;
    CurveFit::FitContourPolynomial(points, order, LeastSquaresAlgorithm::kSVD, fitted, coefficients,
                                   error);
    return PolynomialEquation{ToVector(coefficients), ToVector(fitted)};
  });
}

SplineEquation FitContourSpline(GRImage_struct* image, int degree, int controlPointCount) {
  return InstallFit(image, 0, [&](Points points, double) {
    TypedArray1D<PointDouble> fitted;
    double error;
    CurveFit::FitContourSpline(points, degree, controlPointCount, fitted, error);
    return SplineEquation{ToVector(fitted)};
  });
}

}  // namespace GeometricMatching
