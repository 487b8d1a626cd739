#include "geometricmatching/features/round_extraction.h"

#include "geometricmatching/features/feature_extraction.h"
#include "geometry/fits/circle_fit.h"
#include "geometry/fits/circle_model.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/fits/ellipse_model.h"

namespace GeometricMatching {
namespace {

using Points = std::vector<PointFloat>;
using Segment = PolylineSegmentData;

constexpr double kLeastFitScore = 750;
constexpr double kCoarseTolerance = 3, kShortCurveTolerance = 2, kArcTolerance = 1;  // pixels
constexpr size_t kLeastCirclePoints = 30, kLeastCircleSegments = 5;
constexpr double kLeastCircleAxisRatio = 0.9;
constexpr double kLongestArcSegment = 50, kShortArcSegment = 25;
constexpr double kLeastArcShare = 0.3;     // of the points
constexpr double kFullCircleShare = 0.75;  // of the perimeter

Points PointsNear(const auto& shape, std::span<const PointDouble> points, double tolerance) {
  Points near;
  near.reserve(points.size());
  for (const PointDouble point : points)
    if (shape.SquaredDistance(point) <= tolerance * tolerance) near.push_back(ToFloat(point));
  return near;
}

// Given `inliers`, it looks for a circle among outliers and lists the points that lie on it.
std::optional<CircleFit> FitCircle(const Points& points, double tolerance,
                                   TypedArray1D<int32_t>* inliers = nullptr) {
  if (points.size() < 3) return {};
  CircleFit fit{};
  const CircleFitOptions options{/*rejectOutliers=*/inliers != nullptr, kLeastFitScore, tolerance,
                                 /*maxIterations=*/50};
  const Status status = FitCircleCore(points, options, fit, inliers);
  ThrowUnless(status != kOutOfMemory, status);
  return fit.valid ? std::optional(fit) : std::nullopt;
}

std::optional<EllipseFit> FitEllipse(const Points& points, double tolerance) {
  if (points.size() < 6) return {};
  EllipseFit fit{};
  const Status status = FitEllipseDispatch(
      points, {/*rejectOutliers=*/0, kLeastFitScore, tolerance, /*maxIterations=*/0}, fit);
  ThrowUnless(status != kOutOfMemory, status);
  return fit.valid ? std::optional(fit) : std::nullopt;
}

CircleModel ModelOf(const CircleFit& fit) { return {ToDouble(fit.centre), fit.radius}; }

Circle CircleOf(const CircleFit& fit, double strength) {
  return {ToDouble(fit.centre), fit.radius, fit.radius, strength};
}

double FitQuality(double error, double tolerance, size_t count) {
  return 1 - error * error / (tolerance * tolerance * double(count));
}

std::optional<Circle> EllipseThrough(const Points& points, double tolerance, size_t curvePoints) {
  const auto fit = FitEllipse(points, tolerance);
  if (!fit) return std::nullopt;
  const auto across = [](LineFloat axis) { return ToDouble(axis.end) - ToDouble(axis.start); };
  const double a = PointLength(across(fit->majorAxis)) / 2;
  const double b = PointLength(across(fit->minorAxis)) / 2;
  const double strength = FitQuality(fit->error, tolerance, curvePoints);
  if (b / a >= kLeastCircleAxisRatio)
    return Circle(ToDouble(fit->centre), (a + b) / 2, (a + b) / 2, strength);
  Circle ellipse(ToDouble(fit->centre), a, b, strength);
  ellipse.isEllipse = true, ellipse.angle = FeatureAngle(across(fit->majorAxis));
  return ellipse;
}

EllipseModel ModelOf(const EllipseFit& fit) {
  return EllipseModelFromAxes(fit.centre, fit.majorAxis.start, fit.minorAxis.start);
}

// The tolerance also lets through an ellipse whose radii differ by up to 6 pixels. It gets the
// strength of an ellipse, even where it is round enough to be reported as a circle.
Circle CircleOrBetterEllipse(const CircleFit& fit, const Points& points, size_t curvePoints) {
  // Above it an ellipse can hardly be stronger, and its fit takes time. With 0.98, small ellipses
  // of less than 9 : 10 would already pass as circles.
  constexpr double kRound = 0.99;
  Circle circle = CircleOf(fit, FitQuality(fit.error, kCoarseTolerance, curvePoints));
  if (circle.strength > kRound) return circle;
  const auto ellipse = EllipseThrough(points, kCoarseTolerance, curvePoints);
  if (!ellipse || ellipse->strength <= circle.strength) return circle;
  if (ellipse->isEllipse) return *ellipse;
  circle.strength = ellipse->strength;
  return circle;
}

// A first fit to `some` points of the curve picks those for the second. If these give no circle,
// the first ellipse is fitted to them instead.
std::optional<Circle> FitOutline(const ModelCurve& curve, const Points& some) {
  const size_t count = curve.points.size(), leastInliers = 4 * count / 5;
  Points points = some;
  if (const auto rough = FitCircle(points, kCoarseTolerance)) {
    points = PointsNear(ModelOf(*rough), curve.points, kCoarseTolerance);
    if (points.size() >= leastInliers) {
      if (const auto fit = FitCircle(points, kCoarseTolerance))
        return CircleOrBetterEllipse(*fit, ToFloats(curve.points), count);
    }
  }
  const auto rough = FitEllipse(points, kCoarseTolerance);
  if (!rough) return std::nullopt;
  points = PointsNear(ModelOf(*rough), curve.points, kCoarseTolerance);
  if (points.size() < leastInliers) return std::nullopt;
  return EllipseThrough(points, kCoarseTolerance, count);
}

// A fit to all points, then a few, each to the four fifths that lie nearest to the last.
auto FitToMost(Points points, auto fitTo) {
  constexpr int kFits = 3;
  constexpr double kAnyDistance = 1e6;
  auto fit = fitTo(points, kAnyDistance);
  for (int i = 1; i < kFits && fit; ++i) {
    const auto shape = ModelOf(*fit);
    const auto end = points.begin() + 4 * points.size() / 5;
    std::ranges::nth_element(
        points, end, {}, [&](PointFloat point) { return shape.SquaredDistance(ToDouble(point)); });
    fit = fitTo({points.begin(), end}, kAnyDistance);
  }
  return fit;
}

// A notch spoils fits to the whole. All but that must keep close to the shape, which the sides of a
// polygon do not.
std::optional<Circle> FitNotchedOutline(const ModelCurve& curve) {
  constexpr double kCloseTolerance = 1.5;
  constexpr size_t kSampleSize = 60;
  const size_t count = curve.points.size();
  const auto keepsCloseTo = [&](const auto& shape) {
    return PointsNear(shape, curve.points, kCloseTolerance).size() >= 4 * count / 5;
  };
  Points sample;
  for (size_t k = 0; k < kSampleSize; ++k)
    sample.push_back(ToFloat(curve.points[k * count / kSampleSize]));
  const auto circle =
      FitToMost(sample, [](const Points& p, double reach) { return FitCircle(p, reach); });
  if (circle && keepsCloseTo(ModelOf(*circle))) {
    const Points points = PointsNear(ModelOf(*circle), curve.points, kCoarseTolerance);
    if (const auto fit = FitCircle(points, kCoarseTolerance))
      return CircleOrBetterEllipse(*fit, points, count);
  }
  const auto ellipse =
      FitToMost(sample, [](const Points& p, double reach) { return FitEllipse(p, reach); });
  if (!ellipse || !keepsCloseTo(ModelOf(*ellipse))) return std::nullopt;
  const Points points = PointsNear(ModelOf(*ellipse), curve.points, kCoarseTolerance);
  if (points.size() < 9 * count / 10) return std::nullopt;  // as of a flattened disc
  return EllipseThrough(points, kCoarseTolerance, count);
}

std::optional<Circle> FitSegmentedCurve(const ModelCurve& curve, bool cornersWanted) {
  if (curve.segments.size() < kLeastCircleSegments) return std::nullopt;
  Points vertices;
  for (const Segment& segment : curve.segments) vertices.push_back(ToFloat(*segment.start));
  auto shape = FitOutline(curve, vertices);
  if (!shape && !cornersWanted) shape = FitNotchedOutline(curve);
  return shape;
}

// Returns whether the table admits it. `corners` yields Corner&.
bool AppendCircle(Circle circle, const ModelCurve& curve, auto&& corners,
                  FeatureContainers& features, const ExtractionOptionsTable& table) {
  if (!table.circles || !table.circles->check(circle.meanDiameter)) return false;
  circle.source = &curve;
  features.circles.push_back(circle);
  if (table.circles->PassesStrength(circle.strength))
    for (Corner& corner : corners) corner.Absorb();
  return true;
}

int TurnSign(const Corner& corner) {
  const double turn = SignedRadians(corner.segment1->angle - corner.segment2->angle);
  return (turn > 0) - (turn < 0);
}

// Finds runs of blunt corners that turn the same way at similar steps, and fits circles to them.
// Corners are numbered on beyond the last, so that a run may pass the start of a closed curve.
class ArcExtractor {
 public:
  ArcExtractor(const ModelCurve& curve, std::span<Corner> corners, FeatureContainers& features,
               const ExtractionOptionsTable& table)
      : curve_(curve), corners_(corners), features_(features), table_(table) {}

  void Extract() {
    if (curve_.points.size() < kLeastSegmentedPoints)
      return FitArcToPoints(curve_.points, 0, corners_.size());
    size_t first = 0;
    if (curve_.closed) {
      const auto sharp = std::ranges::find_if_not(corners_, &Corner::IsBlunt);
      if (sharp != corners_.end()) first = sharp - corners_.begin();
    }
    for (const size_t end = first + corners_.size(); first < end;) {
      const bool starts = At(first).IsBlunt() && At(first).segment1->length <= kLongestArcSegment;
      first = starts ? FollowRun(first, end) : first + 1;
    }
  }

 private:
  // The stretch of the curve that an arc rests on.
  struct Support {
    Points inliers;
    size_t pointCount = 0;
    std::vector<std::reference_wrapper<Corner>> corners;
  };

  Corner& At(size_t index) const { return corners_[index % corners_.size()]; }

  Support SupportOf(Points inliers, size_t pointCount, size_t first, size_t end) const {
    Support support{std::move(inliers), pointCount, {}};
    for (size_t i = first; i < end; ++i) support.corners.push_back(At(i));
    return support;
  }

  // Returns the first corner that does not belong to the run.
  size_t FollowRun(size_t first, size_t end) {
    double mean = At(first).segment1->length;
    int count = 1, sign = TurnSign(At(first));
    for (size_t i = first + 1; i < end; ++i) {
      // Where the run passes the start of the curve, the first corner joins it unchecked.
      if (i == corners_.size()) {
        sign = TurnSign(At(i));
        continue;
      }
      const double length = At(i).segment1->length;
      const bool turnsOn = At(i).IsBlunt() && TurnSign(At(i)) == sign;
      const bool similar = mean > kShortArcSegment ? length > 0.5 * mean && length < 1.25 * mean
                                                   : length < kShortArcSegment;
      if (!turnsOn || !similar || length > kLongestArcSegment) {
        EndRun(first, i, /*mayGoOn=*/turnsOn);
        return i;
      }
      mean = (mean * count + length) / (count + 1);
      ++count;
    }
    if (curve_.closed) {
      FitArcToRun(first, end);
    } else {
      FitArcToPoints({At(first).segment1->start, &curve_.points.back() + 1}, first, end);
    }
    return end;
  }

  // An arc may go on in the next run, or after one that is a single corner.
  void EndRun(size_t first, size_t end, bool mayGoOn) {
    if (end - first < 2) {
      ++runsSinceArc_;
    } else {
      runsSinceArc_ = FitArcToRun(first, end) ? 0 : kTooManyRuns;
    }
    canMerge_ = mayGoOn && runsSinceArc_ < kTooManyRuns;
  }

  void FitArcToPoints(std::span<const PointDouble> points, size_t first, size_t end) {
    const auto fit = FitCircle(ToFloats(points), kArcTolerance, &inliers_);
    if (!fit) return;
    const double kept = double(inliers_.size()), share = kept / double(points.size());
    if (share < kLeastArcShare || kept < 0.01 * fit->perimeter) return;
    Support support = SupportOf({}, points.size(), first, end);
    if (kept >= kFullCircleShare * fit->perimeter) {
      AppendCircle(CircleOf(*fit, share), curve_, support.corners, features_, table_);
      return;
    }
    std::ranges::sort(inliers_);
    for (const int32_t index : inliers_) support.inliers.push_back(ToFloat(points[index]));
    AddArc(*fit, std::move(support), share, kept);
  }

  // The segments before the corners, and the one after them if it is much like those.
  std::span<const Segment* const> SegmentsOfRun(size_t first, size_t end, double& length) {
    segments_.clear();
    for (size_t i = first; i < end; ++i) {
      segments_.push_back(At(i).segment1);
      length += segments_.back()->length;
    }
    const Segment* next = At(end - 1).segment2;
    const double mean = length / double(end - first);
    const bool wraps = first < corners_.size() && end > corners_.size();
    if (!wraps && next != segments_[0] && next->length <= kLongestArcSegment &&
        next->length > 0.85 * mean && next->length < 1.15 * mean) {
      segments_.push_back(next);
      length += next->length;
    }
    return segments_;
  }

  // Returns whether that gave an arc.
  bool FitArcToRun(size_t first, size_t end) {
    if (end - first < 2) return false;
    double length = 0;
    const auto segments = SegmentsOfRun(first, end, length);
    Points vertices{ToFloat(*segments[0]->start)};
    for (const Segment* segment : segments) vertices.push_back(ToFloat(*segment->end));
    const auto rough = FitCircle(vertices, kCoarseTolerance, &inliers_);
    if (!rough) return false;

    const auto points = PointsBetween(curve_, segments[0]->start, segments.back()->end);
    Support support =
        SupportOf(PointsNear(ModelOf(*rough), points, kArcTolerance), points.size(), first, end);
    const double kept = double(support.inliers.size());
    if (kept < kLeastArcShare * double(points.size())) return false;
    const auto fit = FitCircle(support.inliers, kArcTolerance);
    if (!fit) return false;
    const double quality = FitQuality(fit->error, kArcTolerance, points.size());
    if (kept <= kFullCircleShare * fit->perimeter)
      return AddArc(*fit, std::move(support), quality, length);

    const double largeness =
        1 / (1 + std::exp(-8 * (fit->radius / 50 - 0.5)));  // 0.5 for a radius of 25
    AppendCircle(CircleOf(*fit, table_.learning ? (largeness + quality) / 2 : quality), curve_,
                 support.corners, features_, table_);
    return false;
  }

  bool ContinuesLastArc(const CircleFit& fit) const {
    if (!canMerge_) return false;
    const ConstCurve& last = features_.arcs.back();
    const double tolerance = 0.1 * (last.radius + fit.radius);
    return std::abs(last.radius - fit.radius) < tolerance &&
           PointLength(last.location - ToDouble(fit.centre)) < tolerance;
  }

  // As a part of the last arc, if that goes on here.
  bool AddArc(const CircleFit& fit, Support support, double quality, double length) {
    if (!table_.arcs || !table_.arcs->check(2 * fit.radius)) return false;
    if (ContinuesLastArc(fit)) {
      Support both = last_;
      both.inliers.insert(both.inliers.end(), support.inliers.begin(), support.inliers.end());
      both.corners.insert(both.corners.end(), support.corners.begin(), support.corners.end());
      both.pointCount += support.pointCount;
      if (const auto merged = FitCircle(both.inliers, kArcTolerance)) {
        const double kept = double(both.inliers.size()), share = kept / double(both.pointCount);
        return StoreArc(*merged, std::move(both), share, kept, /*replacesLast=*/true);
      }
    }
    return StoreArc(fit, std::move(support), quality, length, /*replacesLast=*/false);
  }

  bool StoreArc(const CircleFit& fit, Support support, double quality, double length,
                bool replacesLast) {
    ConstCurve arc = ArcThrough(fit, support.inliers);
    if (table_.learning && arc.coverage < 0.1) return false;
    arc.source = &curve_;
    arc.arcLength = length;
    arc.strength = table_.learning ? (quality + std::min(1.0, arc.coverage / 0.9)) / 2 : quality;
    if (replacesLast) features_.arcs.pop_back();
    features_.arcs.push_back(arc);
    if (table_.arcs->PassesStrength(arc.strength) && arc.coverage > (table_.learning ? 0.1 : 0.2))
      for (Corner& corner : support.corners) corner.Absorb();
    last_ = std::move(support);
    return true;
  }

  ConstCurve ArcThrough(const CircleFit& fit, const Points& points) const {
    ConstCurve arc;
    arc.location = ToDouble(fit.centre), arc.radius = fit.radius;
    std::tie(arc.startAngle, arc.endAngle) = curve_.closed
                                                 ? EndsBesideWidestGap(arc.location, points)
                                                 : EndsInOrder(arc.location, points);
    if (arc.endAngle < arc.startAngle) arc.endAngle += kTwoPi;
    arc.coverage = (arc.endAngle - arc.startAngle) / kTwoPi;
    return arc;
  }

  // As angles, like those below.
  static std::pair<double, double> EndsInOrder(PointDouble centre, const Points& points) {
    PointDouble start = ToDouble(points.front()), end = ToDouble(points.back());
    if (!(Cross(ToDouble(points[points.size() / 2]) - start, end - start) > 0))
      std::swap(start, end);
    return {PolarPoint::Of(start - centre).angle, PolarPoint::Of(end - centre).angle};
  }

  // A closed curve may begin in the middle of its arc.
  static std::pair<double, double> EndsBesideWidestGap(PointDouble centre, const Points& points) {
    std::vector<double> angles;
    for (const PointFloat point : points)
      angles.push_back(PolarPoint::Of(ToDouble(point) - centre).angle);
    std::ranges::sort(angles);
    std::pair ends{angles.front(), angles.back()};
    double widest = angles.front() + kTwoPi - angles.back();
    for (size_t i = 1; i < angles.size(); ++i) {
      const double gap = angles[i] - angles[i - 1];
      if (gap > widest) widest = gap, ends = {angles[i], angles[i - 1]};
    }
    return ends;
  }

  static constexpr int kTooManyRuns = 2;

  const ModelCurve& curve_;
  std::span<Corner> corners_;
  FeatureContainers& features_;
  const ExtractionOptionsTable& table_;
  TypedArray1D<int32_t> inliers_;  // these two are only kept for their memory
  std::vector<const Segment*> segments_;
  Support last_;  // of the last arc
  int runsSinceArc_ = kTooManyRuns;
  bool canMerge_ = false;  // whether the next run may go on with the last arc
};

bool LiesOnSide(PointDouble point, PointDouble from, PointDouble to) {
  const PointDouble side = to - from, offset = point - from;
  return Dot(offset, side) >= 0 && Dot(offset, side) <= SquaredLength(side) &&
         std::abs(Cross(side, offset)) < 2 * PointLength(side);
}

}  // namespace

bool ExtractCircleFeature(const ModelCurve& curve, std::span<Corner> corners,
                          FeatureContainers& features, const ExtractionOptionsTable& table) {
  const size_t count = curve.points.size();
  if (!table.circles || !curve.closed || count < kLeastCirclePoints) return false;
  const auto circle = count < kLeastSegmentedPoints
                          ? EllipseThrough(ToFloats(curve.points), kShortCurveTolerance, count)
                          : FitSegmentedCurve(curve, table.corners);
  return circle && AppendCircle(*circle, curve, corners, features, table);
}

void ExtractNotchedCircle(const ModelCurve& curve, FeatureContainers& features,
                          const ExtractionOptionsTable& table) {
  if (!table.circles || !curve.closed) return;
  // The fits take long, and most outlines are too large or small.
  if (!table.circles->check(PolylineLength(curve.points) / std::numbers::pi)) return;
  std::optional<Circle> circle;
  if (curve.segments.size() >= kLeastCircleSegments) circle = FitNotchedOutline(curve);
  // A plate of 20 to 30 pixels may be learnt as round, and have too few segments or too sharp
  // corners for that in the next image.
  if (!circle) circle = FitOutline(curve, ToFloats(curve.points));
  if (circle) AppendCircle(*circle, curve, std::span<Corner>(), features, table);
}

void ExtractConstCurveFeatures(const ModelCurve& curve, std::span<Corner> corners,
                               FeatureContainers& features, const ExtractionOptionsTable& table) {
  if (table.arcs || table.circles) ArcExtractor(curve, corners, features, table).Extract();
}

void RemoveArcsCoveredByLegs(std::vector<ConstCurve>& arcs, size_t firstArc,
                             std::span<const Leg> legs) {
  const auto isCovered = [&](const ConstCurve& arc) {
    const PointDouble middle = arc.location + PolarPoint{arc.radius, arc.MiddleAngle()}.Vector();
    return std::ranges::any_of(legs, [&](const Leg& leg) {
      return LiesOnSide(middle, leg.farEnd1, leg.crossing1) ||
             LiesOnSide(middle, leg.crossing1, leg.crossing2) ||
             LiesOnSide(middle, leg.crossing2, leg.farEnd2);
    });
  };
  arcs.erase(std::remove_if(arcs.begin() + firstArc, arcs.end(), isCovered), arcs.end());
}

}  // namespace GeometricMatching
