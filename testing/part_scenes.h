// Scenes of parts of several kinds, and feature-based searches in them.
#pragma once

#include "testing/brackets.h"

enum class PartKind { kPlate, kAngle, kBracket, kRing, kWedge, kCross };

struct PlacedPart {
  PartKind kind;
  BracketPose pose;

  // From the outline; negative inside.
  double operator()(PointDouble pixel) const {
    if (kind == PartKind::kBracket) return pose(pixel);
    if (PointLength(pixel - pose.at) > 130 * pose.scale) return 99;
    const GeometricMatching::Placement back({}, -pose.angle, 1 / pose.scale);
    const PointDouble p = back(pixel - pose.at);
    return pose.scale * std::max(Distance(p), p.x - pose.hiddenFrom);
  }

  double Distance(PointDouble p) const {
    const auto box = [&](double x, double y, double a, double b) {
      return std::max(std::abs(p.x - x) - a, std::abs(p.y - y) - b);
    };
    const auto disc = [&](double x, double y, double r) { return DiscOutline{{x, y}, r}(p); };
    switch (kind) {
      case PartKind::kPlate:
        return std::max(
            {box(0, 0, 80, 55), -disc(-45, -20, 18), -disc(45, -25, 11), -disc(25, 25, 14)});
      case PartKind::kAngle:
        return std::min(box(0, 40, 80, 20), box(-55, 0, 25, 60));
      case PartKind::kRing:
        return std::max(disc(0, 0, 60), -disc(0, 0, 28));
      case PartKind::kWedge:
        return std::max({-p.x - 70, p.y - 55, 0.6 * p.x - 0.8 * p.y - 5});
      default:
        return std::min(box(0, 0, 75, 16), box(0, 0, 16, 65));
    }
  }
};

inline TestImage PartScene(int width, int height, const std::vector<PlacedPart>& parts,
                           uint32_t seed = 1) {
  const auto nearest = [&](PointDouble pixel) {
    double distance = 99;
    for (const PlacedPart& part : parts) distance = std::min(distance, part(pixel));
    return distance;
  };
  return PartImage(width, height, nearest, /*noise=*/3, seed);
}

inline TestImage LearntPart(PartKind kind, PointFloat origin = {}) {
  TestImage image = PartScene(200, 170, {{kind, {{100, 85}}}}, 99);
  ThrowUnless(ovraLearnGeometricPattern(image, origin, nullptr, nullptr, nullptr), kInternalError);
  return image;
}

// One in each cell of 300 pixels, at any angle; the kinds take turns.
inline std::vector<PlacedPart> PartGrid(std::vector<PartKind> kinds, int columns, int rows,
                                        uint32_t seed = 1) {
  std::mt19937 random(seed);
  const auto share = [&] { return random() / 0x1p32; };
  std::vector<PlacedPart> parts;
  for (int i = 0; i < columns * rows; ++i) {
    const PointDouble cell = PixelCentre({i % columns, i / columns});
    parts.push_back(
        {kinds[i % kinds.size()],
         {300 * cell + PointDouble{140 + 20 * share(), 140 + 20 * share()}, 360 * share()}});
  }
  return parts;
}

struct ExtendedMatches : std::span<const ExtendedGeometricMatchRecord> {
  ExtendedMatches(ExtendedGeometricMatchRecord* records, const int32_t& count)
      : span(records, count), owner(records) {}
  CallerResult<ExtendedGeometricMatchRecord> owner;
};

inline constexpr GPMAdvancedMatchOptions2_struct kDefaultFeatureOptions{
    .searchFeatureCount = 5,
    .requiredFeatureCount = 5,
    .refinementIterations = 20,
    .refinementConvergence = 0,
    .hypothesisListSize = 200,
    .computeEdgeProximityScore = 0,
    .computeCorrelationScore = 1,
    .duplicateDistance = 20,
    .duplicateAngle = 10,
    .duplicateScale = 10,
    .duplicateOverlap = 80,
    .skipPoseRefinement = 0,
    .smoothCurves = 0,
    .useCalibration = 1};

struct FeatureSearch {
  GeometricMatchOptions_struct options{.mode = OVRA_GEOMETRIC_ROTATION,
                                       .subpixel = 1,
                                       .angleRanges = nullptr,
                                       .angleRangeCount = 0,
                                       .minimumScale = 75,
                                       .maximumScale = 125,
                                       .minimumOcclusion = 0,
                                       .maximumOcclusion = 40,
                                       .matchCount = 1,
                                       .minimumScore = 800};
  GPMAdvancedMatchOptions2_struct advanced = kDefaultFeatureOptions;

  ExtendedMatches operator()(const GRImage_struct* image, const GRImage_struct* learnt) const {
    int32_t count;
    return {
        ovraMatchGeometricPattern2(image, learnt, nullptr, &options, &advanced, nullptr, &count),
        count};
  }
};

inline ExtendedMatches SetMatches(const GRImage_struct* image,
                                  const MultipleGeometricPattern_struct* set) {
  int32_t count;
  return {ovraMatchMultipleGeometricPatterns(image, set, nullptr, &count), count};
}

// Of a plate and an angle, named so.
inline CallerResult<MultipleGeometricPattern_struct> PlateAndAngleSet(uint32_t matchCount) {
  const TestImage plate = LearntPart(PartKind::kPlate), angle = LearntPart(PartKind::kAngle);
  GRImage_struct* const images[] = {plate, angle};
  const char* const labels[] = {"plate", "angle"};
  auto set = Owned(ovraLearnMultipleGeometricPatterns(images, 2, labels));
  FeatureSearch search;
  search.options.matchCount = matchCount;
  for (const char* label : labels)
    ovraSetMultipleGeometricPatternsOptions(set.get(), label, nullptr, &search.options, nullptr);
  return set;
}

// Within a pixel, a degree and a percent.
inline bool LiesAt(const GeometricMatchResult_struct& match, const BracketPose& truth) {
  const PoseError error(match, truth);
  return error.IsRight() && error.percent < 1;
}

inline int PlacedAndNamed(const ExtendedMatches& matches, std::span<const PlacedPart> parts) {
  return int(std::ranges::count_if(parts, [&](const PlacedPart& part) {
    const std::string_view name = part.kind == PartKind::kPlate ? "plate" : "angle";
    return std::ranges::any_of(matches, [&](auto& match) {
      return match.label == name && LiesAt(match.pixel, part.pose);
    });
  }));
}
