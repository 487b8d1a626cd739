/*
 * Turns the searched image into curves, features and precise edge points. The constructor extracts
 * the curves, smooths them and moves them into the corrected image if asked to, and then builds
 * the features from the result. Edge points are located in the original pixels, starting from the
 * curves, so they must be taken before the curves are corrected. Otherwise they and the edge image
 * wait for the first reader and are then kept.
 */
#include "geometricmatching/matching/target_model.h"

#include "frame/parallel.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

// A moving average over the straight stretches, in place; corners stay. Points leave the sum with
// their new value, which keeps round curves from shrinking.
void SmoothCurve(ModelCurve& curve) {
  constexpr ptrdiff_t kHalf = 4, kLeastPoints = 30;
  constexpr double kPi = std::numbers::pi;
  // A closed curve wraps around through `at`. An open one has no neighbours beyond its ends, so
  // its first and last four points stay as they are.
  const ptrdiff_t count = std::ssize(curve.points), margin = curve.closed ? 0 : kHalf;
  if (count < kLeastPoints) return;
  const auto at = [&](ptrdiff_t i) -> PointDouble& { return curve.points[(i + count) % count]; };
  PointDouble sum{};
  for (ptrdiff_t i = margin - kHalf; i <= margin + kHalf; ++i) sum = sum + at(i);
  for (ptrdiff_t i = margin; i < count - margin; ++i) {
    // The angle at this point between the points four steps ahead and four behind. A straight
    // stretch gives pi, and up to an eighth of pi either way still counts as straight.
    const double opening =
        PositiveRadians(FeatureAngle(at(i + kHalf) - at(i)) - FeatureAngle(at(i - kHalf) - at(i)));
    if (opening > 7 * kPi / 8 && opening < 9 * kPi / 8) at(i) = sum / (2 * kHalf + 1);
    // Moves the window of nine on by one point. At the last step of an open curve the incoming
    // index wraps to the start, which does no harm, as the sum is not read again.
    sum = sum + at(i + kHalf + 1) - at(i - kHalf);
  }
}

EdgePointIndex IndexOfPoints(std::span<const PointDouble> points, int rows) {
  return {points, rows, [](PointDouble point) { return DirectedPoint{point, 0}; }};
}

}  // namespace

TargetModelData::TargetModelData(const GRImage_struct* image, const CurveOptions& options,
                                 const ROI_struct* roi, const ExtractionOptionsTable& table,
                                 bool useCalibration, bool smoothCurves)
    : IndexedFeatures({image->width, image->height}), searchImage(image) {
  if (useCalibration) calibration = ImageCalibrationView(image);
  features.curves = ExtractEdgeCurves(image, options, {.roi = roi});
  if (smoothCurves) std::ranges::for_each(features.curves, SmoothCurve);
  if (SearchesCorrectedImage(calibration)) AdaptToCalibration();
  // Last, because the steps above still move the curves that the features are built from.
  BuildTargetFeatures(features, table);
}

std::vector<PointDouble> TargetModelData::LocateEdgePoints() const {
  const GreyPlane pixels = PixelsOf<PixelU8>(searchImage);
  size_t count = 0;
  for (const ModelCurve& curve : features.curves) count += curve.points.size();
  std::vector<PointDouble> points;
  points.reserve(count);
  for (const ModelCurve& curve : features.curves) {
    points.insert(points.end(), curve.points.begin(), curve.points.end());
  }
  constexpr size_t kCostOfPoint = 256;
  ParallelRows(int(points.size()), kCostOfPoint, [&](int begin, int end) {
    const auto part = std::span(points).subspan(begin, end - begin);
    // Starts again from a whole pixel, since smoothing may have left the point between two: an x
    // of 12.7 goes to pixel 13.
    for (PointDouble& p : part) p = PixelCentre({int(p.x + 0.5), int(p.y + 0.5)});
    MoveOntoEdge(pixels, part, /*checkBorder=*/true);
  });
  return points;
}

// The edge points cannot wait: they are located from the curves' own pixels.
void TargetModelData::AdaptToCalibration() {
  const auto correct = [&](std::span<PointDouble> points) {
    calibration.Convert(points, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
    // With a height of 480, a y of 100 becomes 380.
    if (!calibration.IsMirrored()) return;
    // Else the parts would be mirror images of their templates.
    for (PointDouble& point : points) point.y = calibration.GetImageHeight() - point.y;
  };
  // Set before the index is built, which takes its number of rows from here.
  imageSize = {calibration.GetImageWidth(), calibration.GetImageHeight()};
  std::vector<PointDouble> points = LocateEdgePoints();
  correct(points);
  std::erase_if(points, [](PointDouble point) { return !IsWithinReach(point); });
  edgePoints_ = IndexOfPoints(points, imageSize.height);
  for (ModelCurve& curve : features.curves) correct(curve.points);
  EraseWildCurves(features.curves);
}

GreyPlane TargetModelData::EdgeImage() const {
  if (!edgeImage_) edgeImage_.emplace(imageSize, features.curves);
  return *edgeImage_;
}

const EdgePointIndex& TargetModelData::EdgePoints() const {
  // Once AdaptToCalibration has filled the index, this does not locate again, which would read the
  // original image at corrected positions.
  if (!edgePoints_) edgePoints_ = IndexOfPoints(LocateEdgePoints(), imageSize.height);
  return *edgePoints_;
}

}  // namespace GeometricMatching
