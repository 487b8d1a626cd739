/*
 * Takes traced curves through the removal of overlaps, an optional filter and the joining of ends,
 * down to the one selected curve. The constructor turns the search into connection rules, a path
 * and a region, which each later step shares through a curve network built on demand. The
 * reporting methods give that network a copy of the curves. The final step moves them in and takes
 * them back, then erases curves that joining left empty, so earlier indices no longer hold.
 */
#include "geometricmatching/contours/extraction/collector.h"

#include "geometricmatching/contours/extraction/junctions.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace GeometricMatching {
namespace {

constexpr size_t kMostCurves = 1'000'000;

uint32_t CheckedSelection(uint32_t selection) {
  ThrowUnless(selection <= OVRA_CONTOUR_STRONGEST, kContourBadSelection);
  return selection;
}

// For an empty list this returns kNotAdmissible, the starting value.
double Least(std::span<const PointDouble> points, auto distance) {
  double least = kNotAdmissible;
  for (const PointDouble point : points) least = std::min(least, distance(point));
  return least;
}

}  // namespace

// The rules read the checked selection, so `selection_` must stay declared before `rules_`.
// Nearest selection may connect curves even without constraints, the others only with some.
ContourCollector::ContourCollector(const GRImage_struct* image, const ROI_struct* roi,
                                   const ContourSearch& search)
    : image_(image),
      selection_(CheckedSelection(search.selection)),
      rules_(search.constraints, selection_ == OVRA_CONTOUR_NEAREST || !search.constraints.empty()),
      path_(roi, search.direction),
      region_(MakeROIContourRegion(roi)) {}

CurveNetwork ContourCollector::NetworkOf(std::vector<ModelCurve> list) const {
  return {std::move(list), rules_, *region_, PixelsOf<PixelU8>(image_)};
}

// Exactly a million curves still pass. The splitting only prepares for joining, so it is skipped
// when the rules connect nothing.
void ContourCollector::RemoveOverlaps() {
  ThrowUnless(!curves.empty(), kNoCurveFound);
  ThrowUnless(curves.size() <= kMostCurves, kTooManyCurves);
  if (rules_.Connects()) RemoveOverlapsAndSplit(curves);
}

// Compares each given point with every point of every curve and marks the closest curve. On a tie
// the earlier curve wins, and several points may mark the same one, so 3 points can leave a single
// curve. An empty list of points removes all curves.
void ContourCollector::KeepCurvesNearPoints(std::span<const PointDouble> points) {
  std::vector<bool> kept(curves.size());
  for (const PointDouble point : points) {
    double nearest = kNotAdmissible;
    std::optional<size_t> owner;
    for (size_t i = 0; i < curves.size(); ++i) {
      const double distance =
          Least(curves[i].points, [&](PointDouble p) { return PointLength(p - point); });
      if (distance < nearest) nearest = distance, owner = i;
    }
    if (owner) kept[*owner] = true;
  }
  for (size_t i = 0; i < curves.size(); ++i) {
    // Only empties the curve, so that the indices of `kept` still match until all are erased
    // together.
    if (!kept[i]) curves[i].points.clear();
  }
  EraseEmptyCurves(curves);
}

std::vector<ConnectionScore> ContourCollector::ConnectionScores() const {
  CurveNetwork network = NetworkOf(curves);
  return GatherConnectionScores(network, selection_, path_);
}

void ContourCollector::GatherCurveDetails(TypedArray1D<CurveDetail>& details) const {
  const CurveNetwork network = NetworkOf(curves);
  details.Resize(curves.size());
  for (uint32_t i = 0; i < curves.size(); ++i) {
    const ModelCurve& curve = curves[i];
    const EndGeometry& start = network.Geometry({i, CurveEnd::kFirst});
    const EndGeometry& end = network.Geometry({i, CurveEnd::kLast});
    CurveDetail& detail = details[i];
    detail.points.Assign(curve.points);
    detail.sideDistance =
        Least(curve.points, [&](PointDouble p) { return path_.DistanceFromSide(p); });
    detail.length = SampledCurveLength(curve);
    detail.strength = curve.strength.mean;
    detail.closed = curve.closed;
    detail.startAngle = start.leavingAngle;
    detail.endAngle = end.leavingAngle;
    // An end without a gradient keeps the value that the detail had after the resize.
    detail.startGradient = start.gradient.value_or(detail.startGradient);
    detail.endGradient = end.gradient.value_or(detail.endGradient);
    detail.startDirection = start.direction;
    detail.endDirection = end.direction;
  }
}

// So that pieces and the points in gaps count.
void ContourCollector::UpdateEdgeStrengths() {
  // Keeps points two pixels away from the image border before the strengths are computed. A point
  // counts by its truncated coordinates.
  const RectBounds readable{2, 2, image_->width - 2, image_->height - 2};
  for (ModelCurve& curve : curves) {
    for (const auto [x, y] : curve.points)
      ThrowUnless(Contains(readable, {int(x), int(y)}), kInternalError);
    curve.strength = ComputeEdgeStrength(PixelsOf<PixelU8>(image_), curve.points);
  }
}

uint32_t ContourCollector::ConnectAndSelect() {
  if (selection_ == OVRA_CONTOUR_NEAREST) {
    const uint32_t nearest = SelectCurve(curves, selection_, path_);
    CurveNetwork network = NetworkOf(std::move(curves));
    // A different index means that the chain has grown. It is then taken to be the last curve, and
    // its index is read after the erasing, which shifts positions. Without growth the old index is
    // returned, which relies on no curve before it having been empty.
    const bool grew = GrowChain(network, nearest, path_) != nearest;
    curves = network.TakeCurves();
    EraseEmptyCurves(curves);
    return grew ? uint32_t(curves.size() - 1) : nearest;
  }
  if (rules_.Connects()) {
    CurveNetwork network = NetworkOf(std::move(curves));
    JoinCheapestEnds(network);
    curves = network.TakeCurves();
    EraseEmptyCurves(curves);
  }
  // Has to follow the joining, which changes the points of the curves. The other selections do
  // without this pass over the pixels.
  if (selection_ == OVRA_CONTOUR_STRONGEST) UpdateEdgeStrengths();
  return SelectCurve(curves, selection_, path_);
}

}  // namespace GeometricMatching
