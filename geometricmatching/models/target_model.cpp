/*
 * Turns the searched image into edge curves and these into features, and answers where features
 * and edge points lie. The constructor fixes the order: curves are extracted, smoothed if asked,
 * moved into the corrected image if the calibration calls for it, and only then made into
 * features. The edge image, the edge points and an index per feature kind are made on first read
 * and kept, so the curves and features must not change after that.
 */
#include "geometricmatching/models/target_model.h"

#include "frame/parallel.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

constexpr double kLineWindow = ToRadians(11), kParallelLinesWindow = ToRadians(22);

// A moving average over the straight stretches, in place; corners stay. Points leave the sum with
// their new value, which keeps round curves from shrinking.
void SmoothCurve(ModelCurve& curve) {
  constexpr ptrdiff_t kHalf = 4, kLeastPoints = 30;
  constexpr double kPi = std::numbers::pi;
  // A closed curve is averaged all the way round; an open one keeps its first and last four
  // points.
  const ptrdiff_t count = std::ssize(curve.points), margin = curve.closed ? 0 : kHalf;
  // This also keeps an empty curve from reaching the remainder by count below.
  if (count < kLeastPoints) return;
  const auto at = [&](ptrdiff_t i) -> PointDouble& { return curve.points[(i + count) % count]; };
  PointDouble sum{};
  for (ptrdiff_t i = margin - kHalf; i <= margin + kHalf; ++i) sum = sum + at(i);
  for (ptrdiff_t i = margin; i < count - margin; ++i) {
    // The angle between the ways to the fourth point ahead and the fourth behind. It is 180
    // degrees on a straight stretch, and up to 22.5 degrees either way still counts as straight; a
    // right angle gives 90 or 270 and stays sharp.
    const double opening =
        PositiveRadians(FeatureAngle(at(i + kHalf) - at(i)) - FeatureAngle(at(i - kHalf) - at(i)));
    if (opening > 7 * kPi / 8 && opening < 9 * kPi / 8) at(i) = sum / (2 * kHalf + 1);
    // A point that came in as 10 and was moved to 9.5 leaves 0.5 behind, which lifts the following
    // averages by a ninth of that. At the end of an open curve the index wraps to the first point,
    // but that sum is not used any more.
    sum = sum + at(i + kHalf + 1) - at(i - kHalf);
  }
}

EdgePointIndex IndexOfPoints(std::span<const PointDouble> points, int rows) {
  std::vector<DirectedPoint> entries;
  entries.reserve(points.size());
  for (const PointDouble point : points) entries.push_back({point, 0});
  return {entries, rows};
}

// Any kind but a line is taken for a LinearPair unchecked, so this may be called for lines,
// parallel lines and their pairs only.
double DirectionOf(const Feature& feature) {
  return feature.kind == FeatureKind::kLine ? static_cast<const Line&>(feature).angle
                                            : static_cast<const LinearPair&>(feature).angle;
}

}  // namespace

TargetModelData::TargetModelData(const GRImage_struct* image, const CurveOptions& options,
                                 const ROI_struct* roi, const ExtractionOptionsTable& table,
                                 bool useCalibration, bool smoothCurves)
    : searchImage(image), size_{image->width, image->height} {
  if (useCalibration) calibration = ImageCalibrationView(image);
  features.curves = ExtractEdgeCurves(image, options, {.roi = roi});
  if (smoothCurves) std::ranges::for_each(features.curves, SmoothCurve);
  if (SearchesCorrectedImage(calibration)) AdaptToCalibration();
  BuildTargetFeatures(features, table);
}

std::vector<PointDouble> TargetModelData::LocateEdgePoints() const {
  const GreyPlane pixels = PixelsOf<PixelU8>(searchImage);
  std::vector<PointDouble> points;
  for (const ModelCurve& curve : features.curves) {
    points.insert(points.end(), curve.points.begin(), curve.points.end());
  }
  constexpr size_t kCostOfPoint = 256;
  // The list has its full length by now and a worker writes to its own range alone, so the workers
  // need no lock.
  ParallelRows(int(points.size()), kCostOfPoint, [&](int begin, int end) {
    for (int i = begin; i < end; ++i) points[i] = LocateEdgeNear(pixels, points[i]);
  });
  return points;
}

// The edge points cannot wait: they are located from the curves' own pixels.
void TargetModelData::AdaptToCalibration() {
  const auto correct = [&](std::span<PointDouble> points) {
    calibration.Convert(points, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
    // In an image 400 pixels high, a y of 30 becomes 370.
    if (!calibration.IsMirrored()) return;
    // Else the parts would be mirror images of their templates.
    for (PointDouble& point : points) point.y = calibration.GetImageHeight() - point.y;
  };
  // The index below and the edge image take their size from here, so it must be the corrected one
  // before either is made.
  size_ = {calibration.GetImageWidth(), calibration.GetImageHeight()};
  std::vector<PointDouble> points = LocateEdgePoints();
  correct(points);
  // The conversion can carry points very far off; they are dropped before the index has to hold
  // them.
  std::erase_if(points, [](PointDouble point) { return !IsWithinReach(point); });
  edgePoints_ = IndexOfPoints(points, size_.height);
  // The curves may be moved only after LocateEdgePoints has read them, since it looks up their
  // points in the uncorrected image.
  for (ModelCurve& curve : features.curves) correct(curve.points);
  EraseWildCurves(features.curves);
}

GreyPlane TargetModelData::EdgeImage() const {
  if (!edgeImage_) edgeImage_.emplace(size_, features.curves);
  return *edgeImage_;
}

const EdgePointIndex& TargetModelData::EdgePoints() const {
  // After a correction the points are already there. Locating them now would look for corrected
  // coordinates in the uncorrected image.
  if (!edgePoints_) edgePoints_ = IndexOfPoints(LocateEdgePoints(), size_.height);
  return *edgePoints_;
}

void TargetModelData::CollectInBox(FeatureKind kind, const SearchBox& box,
                                   FeatureList& found) const {
  auto& index = byPosition_[size_t(kind)];
  if (!index) {
    std::vector<LocatedFeature> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({feature->location, feature});
    // The entries point into features, so the containers must keep their elements in place while
    // the index is in use.
    index.emplace(entries, size_.height);
  }
  index->ForEachIn(box.lowerCorner, box.upperCorner,
                   [&](const LocatedFeature& entry) { found.push_back(entry.feature); });
}

void TargetModelData::CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region,
                                              double angle, FeatureList& found) const {
  const double window = kind == FeatureKind::kLine ? kLineWindow : kParallelLinesWindow;
  auto& index = byAngle_[size_t(kind)];
  if (!index) {
    std::vector<AngleIndex<Feature>::Entry> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({UndirectedRadians(DirectionOf(*feature)), feature});
    // The index is made for the same window that the look-up below uses; the two have to change
    // together.
    index.emplace(std::move(entries), window);
  }
  // A line has no direction, so 10 and 190 degrees give the same key. Without an angle in the
  // region the key goes unused and all entries are taken.
  const double key = UndirectedRadians(region.angle.value_or(0) + angle);
  for (const auto& entry :
       region.angle ? index->Between(key - window, key + window) : index->Base())
    found.push_back(entry.item);
}

}  // namespace GeometricMatching
