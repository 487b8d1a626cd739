/*
 * Finds circles, ellipses, lines and rectangles by geometric matching. Each detector builds a
 * template of the smallest shape allowed, and Detection matches it at scales that reach the
 * largest; Match extracts the features of the image and returns those that fit. The detector then
 * judges each feature by score, size and angle, where these apply. Lines and rectangles are
 * refined and freed of duplicates as well. InOrder surrounds the whole, turning exceptions into a
 * Status and sorting the shapes best first.
 */
#include "geometricmatching/detection/rectangle_refinement.h"
#include "geometricmatching/detection/shape_templates.h"
#include "geometricmatching/features/point_grid.h"
#include "geometricmatching/matching/target_model.h"
#include "platform/services/regions/roi.h"

using namespace GeometricMatching;

namespace {

struct SizeLimits {
  double minimum, maximum;
};

// Circles and lines pass the same limits twice. The conditions are stated as what must hold, so a
// NaN fails them, while an infinite maximum passes. Limits of 10 to 20 with a minor range of 12 to
// 15 are refused, because 12 exceeds 10.
void CheckLimits(SizeLimits major, SizeLimits minor) {
  constexpr double kLeastSize = 3;
  ThrowUnless(kLeastSize <= minor.minimum && minor.minimum <= minor.maximum &&
                  minor.minimum <= major.minimum && major.minimum <= major.maximum &&
                  minor.maximum <= major.maximum,
              kBadShapeSizeLimits);
}

// A null region or one without contours means the whole image. Otherwise there must be exactly one
// contour, a rectangle that may be rotated.
void CheckRegion(const ROI_struct* roi) {
  if (!roi || GetROIContourCount(roi) == 0) return;
  ThrowUnless(GetROIContourCount(roi) == 1, kTooManyContours);
  const uint32_t kind = roi->first->kind;
  ThrowUnless(kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_ROTATED_RECT,
              kBadSearchRegionContour);
}

// A rectangle may stand upright as well.
ShapeSearch WithQuarterTurns(ShapeSearch search) {
  std::vector<MatchRangeEntry>& ranges = search.options.ranges;
  // Switches rotation on and looks at what it was before. If it was off, the caller's angle ranges
  // do not apply and a single range from 0 to 0 takes their place.
  if (!std::exchange(search.options.rotationEnabled, true)) {
    std::erase_if(ranges, [](auto& range) { return range.kind == OVRA_RANGE_ANGLE; });
    ranges.push_back({OVRA_RANGE_ANGLE, 0, 0});
  }
  // Runs over a copy, because push_back may move the elements and would also feed the loop its own
  // additions. A range of 20 to 40 gains 110 to 130.
  for (const auto [kind, low, high] : std::vector(ranges))
    if (kind == OVRA_RANGE_ANGLE) ranges.push_back({kind, low + 90, high + 90});
  return search;
}

// Runs as the first initializer of Detection, so bad limits, options or regions are refused before
// the image is touched. The limits come first and therefore decide the error when several
// arguments are wrong.
MatchOptions CheckedOptions(const ShapeSearch& search, SizeLimits major, SizeLimits minor) {
  CheckLimits(major, minor);
  const ShapeDetectionOptions& given = search.options;
  const GPM_MatchSetupData setup(
      {.flags = {given.rotationEnabled, given.scaleEnabled, given.occlusionEnabled, {}, 0},
       .curveOptions = &search.curveOptions,
       .ranges = given.ranges});
  CheckRegion(search.roi);
  return {setup, /*matchCount=*/1, float(search.minimumScore)};
}

// Matches the smallest shape at scales that reach the largest, and judges what that finds.
class Detection {
 public:
  // The order of the members matters: options is declared before scales_, which copies the
  // caller's scale range from it before the body widens that range. The flag is passed separately
  // because a rectangle search has rotation switched on whatever the caller chose. Without
  // rotation 5 degrees of tolerance are allowed.
  Detection(const ShapeSearch& search, SizeLimits major, SizeLimits minor, bool rotationEnabled)
      : options(CheckedOptions(search, major, minor)),
        search_(search),
        scales_(options.scaleRange),
        angleTolerance_(rotationEnabled ? 0 : 5) {
    // The template has the smallest size, so the largest is reached by scaling: radii from 10 to
    // 80 raise the upper scale eightfold. The larger of the two ratios is taken so that both axes
    // are covered.
    options.scaleRange.second *=
        std::max(major.maximum / major.minimum, minor.maximum / minor.minimum);
  }
  Detection(const ShapeSearch& search, SizeLimits major, SizeLimits minor)
      : Detection(search, major, minor, search.options.rotationEnabled) {}

  // The features of the image that the shape may be, each once. They last as long as this does.
  FeatureList Match(const ShapeTemplate& model) {
    options.learnOptions = model.learnOptions;
    SizeRanges ranges;
    // The template states which sizes it needs, and the table derived from them decides what is
    // extracted from the image.
    model.shape->UpdateSizeRanges(ranges);
    ExtractionOptionsTable table = MatchExtractionOptions(ranges, options);
    table.legs.reset();  // not even with occlusion is a rectangle detected by one of its ends
    table.corners = false;
    target.emplace(search_.image, search_.curveOptions, search_.roi, table,
                   /*useCalibration=*/false, /*smoothCurves=*/false);
    // Refers to the target, which must therefore be set first. Both are replaced by another call
    // of Match, which invalidates the features returned before.
    found.emplace(*target);
    MatchCandidates candidates;
    model.shape->GenerateMatches(*found, options, candidates);
    FeatureList features;
    // Compares with the last feature only, so candidates A, A, B give A, B; those of one feature
    // have to come in a row.
    for (const MatchCandidate& candidate : candidates)
      if (features.empty() || features.back() != candidate.target)
        features.push_back(candidate.target);
    return features;
  }

  bool AdmitsScore(double score) const { return score >= options.minScore; }

  // Uses the caller's scales, not the widened ones in options. Limits of 20 to 40 at scales 0.9 to
  // 1.1 admit 18 to 44, and slack stretches both ends further.
  bool AdmitsSize(double size, SizeLimits limits, double slack = 0) const {
    return size >= (1 - slack) * scales_.first * limits.minimum &&
           size <= (1 + slack) * scales_.second * limits.maximum;
  }

  // In degrees, counter-clockwise; `period` is the turn after which the shape looks the same.
  bool AdmitsAngle(double angle, int period, bool isRough = false) const {
    // A rough angle gets 5.25 degrees instead of 5 without rotation, and 4.5 instead of 0 with it,
    // as fitting may still turn the shape.
    const double tolerance = isRough ? std::max(1.05 * angleTolerance_, 4.5) : angleTolerance_;
    // Tries the equivalent angles of a whole turn: four for a period of 90, two for 180. The sign
    // changes because the angles compared run the other way.
    for (int turn = 0; turn < 360; turn += period)
      if (AngleAdmittedRadians(options, -ToRadians(angle + turn), ToRadians(tolerance)))
        return true;
    return false;
  }

  MatchOptions options;
  std::optional<TargetModelData> target;
  std::optional<TargetFeatures> found;  // in it

 private:
  const ShapeSearch& search_;
  FloatInterval scales_;  // the caller's
  double angleTolerance_;
};

double ScoreOf(const Feature& feature) { return 1000 * feature.strength; }

// The equivalent from 0 to half the period, or in the last half period of the turn.
double FoldedAngle(double degrees, double period) {
  // With a period of 90, 120 becomes 30 and 60 becomes 330. The rounding margin keeps an angle
  // that is a hair above 45 from jumping to 315, and adding 0.0 turns a negative zero into zero.
  constexpr double kRounding = 1e-10;
  const double rest = std::fmod(WithinOneTurn(degrees), period) + 0.0;
  return rest > period / 2 + kRounding ? std::fmod(rest - period + 360, 360) : rest;
}

// The score, and then whatever makes the order definite.
auto Rank(double score, PointFloat at, double size) { return std::tuple(-score, at.y, at.x, size); }
// The negated score puts the best first in an ascending sort. Equal scores are ordered by y, then
// x, then a number made from the remaining measures.
auto Rank(const DetectedCircle& c) { return Rank(c.score, c.centre, c.radius); }
auto Rank(const DetectedLine& l) { return Rank(l.score, l.start, l.length * l.angle); }
auto Rank(const DetectedEllipse& e) {
  return Rank(e.score, e.centre, e.angle * e.majorRadius * e.minorRadius);
}
auto Rank(const DetectedRectangle& r) {
  return Rank(r.score, r.corners[0], r.angle * r.width * r.height);
}

template <class Shape>
Status InOrder(std::vector<Shape>& shapes, auto detect) {
  // Clears what an earlier call left, even if detect then fails. Sorting happens only once detect
  // has finished without throwing.
  shapes.clear();
  return StatusOf([&] {
    detect();
    std::ranges::stable_sort(shapes, {}, [](const Shape& shape) { return Rank(shape); });
  });
}

// Of a circle, an ellipse or an arc.
DetectedEllipse EllipseOf(const Feature& feature) {
  const PointFloat centre = ToFloat(feature.location);
  // The kind decides which cast is valid. An arc has a single radius and no angle, so it comes out
  // as a circle at angle 0; anything else is taken to be a Circle.
  if (feature.kind == FeatureKind::kArc) {
    const double radius = static_cast<const ConstCurve&>(feature).radius;
    return {centre, 0, radius, radius, ScoreOf(feature)};
  }
  const Circle& circle = static_cast<const Circle&>(feature);
  return {centre, ReportedRotation(circle.angle), circle.semiMajor, circle.semiMinor,
          ScoreOf(feature)};
}

// The shapes that were accepted so far, by place.
template <class Shape>
class AcceptedShapes {
 public:
  explicit AcceptedShapes(double reach) : reach_(reach), grid_(2 * reach) {}

  // Both containers grow together, so an index from the grid is also the index of the shape.
  void Add(PointDouble at, const Shape& shape) { grid_.Add(at), shapes_.push_back(shape); }
  // Place only narrows the choice; whether a shape nearby is a repeat is up to the predicate.
  bool AnyNear(PointDouble at, auto repeats) const {
    return std::ranges::any_of(grid_.Near(at, reach_),
                               [&](size_t i) { return repeats(shapes_[i]); });
  }

 private:
  double reach_;
  PointGrid grid_;
  std::vector<Shape> shapes_;
};

// Compares corner by corner in the same order, each less than about 2.24 pixels from its
// counterpart. A rectangle that starts at another corner does not count as a repeat here.
bool CornersRepeat(const Quadrilateral& corners, const DetectedRectangle& known) {
  constexpr double kSquaredDistance = 5;
  return std::ranges::equal(corners, known.corners, [&](PointDouble p, PointFloat q) {
    return SquaredLength(p - ToDouble(q)) < kSquaredDistance;
  });
}

constexpr double kCoincidentCorners = 3;

// Here the order of the corners is ignored: each corner of a needs some corner of b within 3
// pixels.
bool CornerSetsCoincide(const DetectedRectangle& a, const DetectedRectangle& b) {
  return std::ranges::all_of(a.corners, [&](PointFloat p) {
    return std::ranges::any_of(b.corners, [&](PointFloat q) {
      return PointLength(ToDouble(p) - ToDouble(q)) <= kCoincidentCorners;
    });
  });
}

// Checks each loosely, fits it to the edges and checks it again.
void ConvertRectangleMatches(const Detection& detection, const FeatureList& matches,
                             SizeLimits widths, SizeLimits heights,
                             std::vector<DetectedRectangle>& rectangles) {
  constexpr double kRoughSlack = 0.05, kLostAtCorners = 4;  // pixels, where a curve rounds them off
  // Loose limits for the unfitted rectangle: a minimum of 30 at scale 1 becomes 0.95 * (30 - 4) =
  // 24.7.
  const auto admitsRoughly = [&](double side, SizeLimits limits) {
    return detection.AdmitsSize(side, {limits.minimum - kLostAtCorners, limits.maximum},
                                kRoughSlack);
  };
  // Two lists with different uses: accepted knows fitted rectangles by their first corner and
  // spares repeats the fitting, while written knows the reported ones by all four corners and
  // catches those that start elsewhere.
  AcceptedShapes<DetectedRectangle> accepted(kCoincidentCorners), written(kCoincidentCorners);
  for (const Feature* feature : matches) {
    const Rectangle& rough = static_cast<const Rectangle&>(*feature);
    // Cheap tests on the rough shape come first, so that hopeless or repeated ones are not fitted.
    if (!admitsRoughly(rough.longSide, widths) || !admitsRoughly(rough.shortSide, heights) ||
        !detection.AdmitsAngle(ReportedRotation(rough.orientation), 90, /*isRough=*/true) ||
        accepted.AnyNear(rough.corners[0],
                         [&](auto& it) { return CornersRepeat(rough.corners, it); }))
      continue;
    auto fitted = RefineRectangleCandidate(detection.target->EdgeImage(),
                                           detection.target->EdgePoints(), rough.corners);
    // The fitted rectangle has to meet the caller's limits without slack, and its score replaces
    // that of the match.
    if (!fitted || !detection.AdmitsScore(fitted->score) ||
        !detection.AdmitsSize(fitted->width, widths) ||
        !detection.AdmitsSize(fitted->height, heights) || !detection.AdmitsAngle(fitted->angle, 90))
      continue;
    fitted->angle = FoldedAngle(fitted->angle, 90);
    const PointDouble first = ToDouble(fitted->corners[0]);
    // Recorded even if it turns out below to coincide with a reported one, so that further repeats
    // of it are skipped before fitting.
    accepted.Add(first, *fitted);
    if (written.AnyNear(first, [&](auto& it) { return CornerSetsCoincide(*fitted, it); })) continue;
    // Entered once per corner, so a later rectangle is found whichever of these corners it starts
    // at.
    for (const PointFloat corner : fitted->corners) written.Add(ToDouble(corner), *fitted);
    rectangles.push_back(*fitted);
  }
}

}  // namespace

Status DetectCirclesImpl(const ShapeSearch& search, const CircleSizeLimits& limits,
                         std::vector<DetectedCircle>& circles) {
  return InOrder(circles, [&] {
    const SizeLimits radii{limits.minimumRadius, limits.maximumRadius};
    Detection detection(search, radii, radii);
    // A circle is sought as an ellipse with equal axes, and the major radius of what is found
    // stands for its radius.
    for (const Feature* feature :
         detection.Match(CreateEllipseTemplate(radii.minimum, radii.minimum))) {
      const DetectedEllipse found = EllipseOf(*feature);
      if (detection.AdmitsScore(found.score) && detection.AdmitsSize(found.majorRadius, radii))
        circles.push_back({found.centre, found.majorRadius, found.score});
    }
  });
}

Status DetectEllipsesImpl(const ShapeSearch& search, const EllipseSizeLimits& limits,
                          std::vector<DetectedEllipse>& ellipses) {
  return InOrder(ellipses, [&] {
    const SizeLimits major{limits.minimumMajorRadius, limits.maximumMajorRadius};
    const SizeLimits minor{limits.minimumMinorRadius, limits.maximumMinorRadius};
    Detection detection(search, major, minor);
    detection.options.circleMinScore = 0;
    for (const Feature* feature :
         detection.Match(CreateEllipseTemplate(major.minimum, minor.minimum))) {
      const DetectedEllipse found = EllipseOf(*feature);
      // With equal radii the angle means nothing, so a circle passes whatever the ranges are.
      if ((found.majorRadius == found.minorRadius || detection.AdmitsAngle(found.angle, 180)) &&
          detection.AdmitsScore(found.score) && detection.AdmitsSize(found.majorRadius, major) &&
          detection.AdmitsSize(found.minorRadius, minor))
        ellipses.push_back(found);
    }
  });
}

Status DetectLinesCore(const ShapeSearch& search, const LineLengthLimits& limits,
                       std::vector<DetectedLine>& lines) {
  constexpr double kDuplicateDistance = 1, kDuplicateAngle = ToRadians(10);
  return InOrder(lines, [&] {
    const SizeLimits lengths{limits.minimumLength, limits.maximumLength};
    Detection detection(search, lengths, lengths);
    detection.options.curveProcessingFlag = true;
    // The lines stay owned by detection, which outlives this list.
    AcceptedShapes<const Line*> accepted(kDuplicateDistance);
    for (const Feature* feature : detection.Match(CreateLineTemplate(limits))) {
      const Line& line = static_cast<const Line&>(*feature);
      const PolylineSegmentData& segment = *line.segment;
      const double angle = FoldedAngle(ReportedRotation(line.angle), 180);
      // Size and angle are judged before the line is refined, score and place afterwards.
      if (!detection.AdmitsSize(segment.length, lengths) || !detection.AdmitsAngle(angle, 180))
        continue;
      detection.found->RefineLine(line);
      // Both must be close: two lines that cross in their middles at a right angle are kept.
      const auto isRepeated = [&](const Line* known) {
        return PointLength(known->location - line.location) <= kDuplicateDistance &&
               UndirectedDifference(known->angle, line.angle) <= kDuplicateAngle;
      };
      if (!detection.AdmitsScore(ScoreOf(line)) || accepted.AnyNear(line.location, isRepeated))
        continue;
      accepted.Add(line.location, &line);
      lines.push_back(
          {ToFloat(*segment.start), ToFloat(*segment.end), segment.length, angle, ScoreOf(line)});
    }
  });
}

Status DetectRectanglesImpl(const ShapeSearch& search, const RectangleSizeLimits& limits,
                            std::vector<DetectedRectangle>& rectangles) {
  return InOrder(rectangles, [&] {
    const SizeLimits widths{limits.minimumWidth, limits.maximumWidth};
    const SizeLimits heights{limits.minimumHeight, limits.maximumHeight};
    const ShapeSearch turned = WithQuarterTurns(search);
    // Holds a reference to turned, which must be declared first. The caller's own flag is passed,
    // since turned has rotation on: a box at 92 then still gets 5 degrees of tolerance around 90.
    Detection detection(turned, widths, heights, search.options.rotationEnabled);
    MatchOptions& options = detection.options;
    options.curveProcessingFlag = true;
    options.rectangleAngleTolerance = ToRadians(20);
    // The short sides of a long bar may lean by some degrees until they are fitted, and then do not
    // overlap.
    options.rectangleMinOverlap = 0;
    options.virtualRectangles = search.options.occlusionEnabled;
    // The score of the match is not the one reported; the caller's minimum is applied to the score
    // after fitting.
    options.rectangleMinScore = 0;
    // The options above have to be set before Match reads them, and Match must finish before the
    // conversion reads the target it creates.
    ConvertRectangleMatches(detection, detection.Match(CreateRectangleTemplate(limits)), widths,
                            heights, rectangles);
  });
}
