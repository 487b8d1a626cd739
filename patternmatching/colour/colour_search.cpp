#include "patternmatching/colour/colour_search.h"

#include "geometry/turns.h"
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/colour/colour_candidates.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching::Colour {
namespace {

constexpr bool IsWeight(double weight) { return weight >= 0 && weight <= 1000; }
constexpr bool HasMatchBit(uint32_t mode) { return mode & (kShiftBit | kRotationBit); }

MatchSetup SetupOf(std::span<const uint8_t> bytes) {
  MatchSetup setup;
  ThrowUnless(bytes.empty() || bytes.size() == MatchSetup::kBytes, kColorMatchBadSetup);
  std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(&setup));
  ThrowUnless(HasMatchBit(setup.mode) && setup.featureMode <= kLastFeatureMode &&
                  setup.sensitivity < kSensitivities && setup.strategy < kStrategies &&
                  setup.subpixel <= 1 && IsWeight(setup.colourWeight),
              kColorMatchBadSetup);
  ThrowUnless(setup.shape.IsValid(), kColorMatchBadShapeSetup);
  return setup;
}

bool SearchRectCoversTemplate(std::span<const int32_t> edges, const ColorFeatureBlock& whole) {
  return edges.size() >= 4 && std::abs(int64_t{edges[2]} - edges[0]) >= whole.width &&
         std::abs(int64_t{edges[3]} - edges[1]) >= whole.height;
}

// 1 when all hues differ from the learnt ones by the same angle, and near 0 when by any.
double ComputeHueCoherence(const uint8_t* learnt, std::span<const uint8_t> seen) {
  constexpr int kTurn = 255;
  static const First::Phasors kHues = First::FourierTable(1, kTurn);
  std::array<int, kTurn> counts{};
  for (const uint8_t hue : seen) ++counts[(*learnt++ - hue + kTurn) % kTurn];
  return First::Coefficient<int>(counts, kHues.data()).Magnitude() / double(seen.size());
}

class ColourMatcher {
 public:
  ColourMatcher(const GRImage_struct* image, const RectBounds& region,
                const ColorPatternTemplate& learnt, const MatchSetup& setup, int32_t requested)
      : image_(image),
        pixels_(PartOf(ColourWords(image), region)),
        origin_{region.left, region.top},
        learnt_(learnt),
        setup_(setup),
        requested_(requested),
        width_(learnt.whole.width),
        height_(learnt.whole.height),
        turns_(!(setup.mode & kShiftBit)),
        byColour_(Learns(setup.featureMode, kColourBit)),
        byShape_(Learns(setup.featureMode, kShapeBit)),
        binned_(image, region, BinCountOf(int(setup.sensitivity)),
                int(learnt.saturationThreshold)) {
    ThrowUnless(Learns(learnt.learnMode, turns_ ? kRotationBit : kShiftBit),
                turns_ ? kColorRotationNotLearned : kColorShiftNotLearned);
    ThrowUnless(!byColour_ || Learns(learnt.featureMode, kColourBit),
                kColorTemplateNoColorFeatures);
    ThrowUnless(!(byShape_ || turns_) || Learns(learnt.featureMode, kShapeBit),
                kColorTemplateNoShapeFeatures);
  }

  First::Matches Run(float minimumScore) {
    ColorCandidates candidates = byColour_ ? FindByColour() : FindByShape();
    for (ColorCandidate& candidate : candidates) candidate.score = float(FinalScore(candidate));
    std::erase_if(candidates, [&](const ColorCandidate& c) { return c.score < minimumScore; });
    SortBy(&ColorCandidate::score, candidates);
    const auto repeats = [](const ColorCandidate& a, const ColorCandidate& b) {
      return SquaredLength({a.centre.x - b.centre.x, a.centre.y - b.centre.y}) <
             kLeastSquaredDistance;
    };
    RemoveRepeats(candidates, repeats, requested_);
    const PointDouble toMiddle{(width_ - 1) * 0.5 - width_ / 2, (height_ - 1) * 0.5 - height_ / 2};
    First::Matches matches;
    for (const ColorCandidate& found : candidates) {
      const PointDouble position = PixelCentre(origin_) + ToDouble(found.centre);
      matches.push_back(First::MatchAt(ToFloat(position), ToFloat(position + toMiddle), found.angle,
                                       found.score, width_, height_));
    }
    return matches;
  }

 private:
  RectBounds Region() const { return {0, 0, pixels_.width, pixels_.height}; }
  Point_struct LastCorner(const ColorFeatureBlock& block) const {
    return {pixels_.width - block.width, pixels_.height - block.height};
  }
  BinCounts CountsAt(Point_struct corner, const ColorFeatureBlock& block) {
    return binned_.CountsOf({corner.x, corner.y, corner.x + block.width, corner.y + block.height},
                            block.entries[setup_.sensitivity][0].scored.step);
  }

  // Without the ignored colours.
  float ColourScore(const BinCounts& counts, const ColorFeatureBlock& block) const {
    const ColorFeatureEntry& entry = block.entries[setup_.sensitivity][0];
    ColorSpectrum seen = entry.scored.Of(counts);
    seen.RemoveFlagged(entry.flags);
    seen.Smooth();
    return float(ScoreOfDistance(entry.scored.DistanceTo(seen)));
  }

  First::Matches MatchShape(const RectBounds& bounds, int32_t count) const {
    const Plane<const uint32_t> colours = PartOf(pixels_, bounds);
    std::vector<uint8_t> levels(size_t(colours.width) * colours.height);
    const Plane<uint8_t> lightness{levels.data(), colours.width, colours.width, colours.height};
    const auto ofPixel = [isHsl = image_->type == OVRA_IMAGE_HSL32](uint32_t word) {
      return isHsl ? PlaneOf(word, 2)
                   : LightnessOf(PlaneOf(word, 0), PlaneOf(word, 1), PlaneOf(word, 2));
    };
    MapPixels(lightness, ofPixel, colours);
    return First::SampledSearch{
        lightness, {bounds.left, bounds.top}, *learnt_.luminance, setup_.shape, count, 0}
        .Run();
  }

  static void TakePose(const PatternMatchRecord& match, ColorCandidate& candidate) {
    candidate.centre = match.position, candidate.angle = match.rotation;
    candidate.shapeScore = match.score;
  }

  ColorCandidates FindByShape() const {
    ColorCandidates candidates;
    if (!byShape_ && !turns_) return candidates;
    for (const PatternMatchRecord& match : MatchShape(Region(), requested_))
      TakePose(match, candidates.emplace_back());
    return candidates;
  }

  ColorCandidates FindByColour() {
    const ColorFeatureBlock& block = turns_ ? learnt_.square : learnt_.whole;
    ColorCandidates kept;
    for (ColorCandidate& candidate : FindColorCandidates(
             {binned_, LastCorner(block), block, setup_.sensitivity, setup_.strategy, requested_},
             /*toThePixel=*/!byShape_)) {
      const auto [x, y] = candidate.corner;
      candidate.centre = {float(x + width_ / 2), float(y + height_ / 2)};
      if (block.entries[setup_.sensitivity][0].flaggedCount > 0)
        candidate.colourScore = ColourScore(CountsAt(candidate.corner, block), block);
      if ((!byShape_ && !turns_) || ConfirmByShape(candidate, block)) kept.push_back(candidate);
    }
    return kept;
  }

  RectBounds SurroundingsOf(Point_struct corner, const ColorFeatureBlock& block) const {
    constexpr double kMargins[kStrategies] = {0.25, 0.35, 0.25, 0.3, 0.3};
    const int grown = block.corner.x != 0 ? block.corner.x : block.corner.y;
    const int left = corner.x - grown, width = block.width + 2 * grown;
    const int top = corner.y - grown, height = block.height + 2 * grown;
    const double dx = kMargins[setup_.strategy] * width, dy = kMargins[setup_.strategy] * height;
    return Intersection(
        {int(left - dx), int(top - dy), int(left + width + dx + 0.5), int(top + height + dy + 0.5)},
        Region());
  }

  // Gives it the pose of the best shape nearby, and the scores there.
  bool ConfirmByShape(ColorCandidate& candidate, const ColorFeatureBlock& block) {
    const First::Matches shapes = MatchShape(SurroundingsOf(candidate.corner, block), 1);
    if (shapes.empty()) return false;
    TakePose(shapes[0], candidate);
    if (!turns_ && !PlaceShifted(candidate)) return false;
    const BinCounts counts =
        turns_ ? binned_.CountsOf(ComputeRotatedRectCorners(candidate.centre, width_, height_,
                                                            float(ToRadians(candidate.angle))))
               : CountsAt(candidate.corner, learnt_.whole);
    candidate.colourScore = ColourScore(counts, learnt_.whole);
    if (learnt_.usesHue)
      candidate.hueScore = turns_ ? TurnedHueScore(candidate) : HueScore(candidate);
    return true;
  }

  // False if too much of the window lies outside the region.
  bool PlaceShifted(ColorCandidate& candidate) const {
    const int x = int(candidate.centre.x + 0.5) - width_ / 2;
    const int y = int(candidate.centre.y + 0.5) - height_ / 2;
    const Point_struct last = LastCorner(learnt_.whole);
    candidate.corner = {std::clamp(x, 0, last.x), std::clamp(y, 0, last.y)};
    const int64_t inside = int64_t{width_ - std::abs(x - candidate.corner.x)} *
                           (height_ - std::abs(y - candidate.corner.y));
    return int64_t{width_} * height_ - inside <= int64_t{pixels_.width} * pixels_.height / 8;
  }

  // Points outside the region have the hue 0.
  float HueScoreAt(Point_struct origin, std::span<const Point_struct> points, int first) const {
    std::array<uint32_t, First::kMostSamples> colours{}, buffer;
    for (size_t i = 0; i < points.size(); ++i) {
      const Point_struct at{origin.x + points[i].x, origin.y + points[i].y};
      if (Contains(Region(), at)) colours[i] = pixels_(at.x, at.y);
    }
    const uint32_t* planes = PlaneConverter(image_, kColorHSL)
                                 .ToPlanes(colours.data(), int(points.size()), buffer.data());
    std::vector<uint8_t> hues;
    for (size_t i = 0; i < points.size(); ++i) hues.push_back(PlaneOf(planes[i], 0));
    return float(1000 * std::min(ComputeHueCoherence(&learnt_.hue->shift.greys[first], hues), 1.0));
  }

  float HueScore(const ColorCandidate& candidate) const {
    const First::ShiftSampleSet& set = learnt_.hue->shift;
    const int first = set.windows[set.windowCount - 1].firstSample;
    return HueScoreAt(candidate.corner,
                      std::span(set.points).subspan(first, set.regionCount - first), first);
  }

  float TurnedHueScore(const ColorCandidate& candidate) const {
    const First::RotationRingSet& set = *learnt_.hue->rotation;
    const PointDouble middle = PixelCentre({width_ / 2, height_ / 2});
    const CounterClockwiseTurn turn(std::round(candidate.angle) * kDecimalRadiansPerDegree);
    SamplePoints points;
    for (const Point_struct point : std::span(set.points[0]).first(set.count)) {
      const PointDouble offset = turn(PixelCentre(point) - middle);
      points.push_back(NearestPixel(ToDouble(candidate.centre) + offset));
    }
    return HueScoreAt({0, 0}, points, 0);
  }

  double FinalScore(const ColorCandidate& candidate) const {
    if (!byColour_ || !byShape_) return byColour_ ? candidate.colourScore : candidate.shapeScore;
    const double twiceShape = double{candidate.shapeScore} +
                              (learnt_.usesHue ? candidate.hueScore : candidate.shapeScore);
    const double weight = setup_.colourWeight;
    return ((1000 - weight) * 0.5 * twiceShape + candidate.colourScore * weight) / 1000;
  }

  const GRImage_struct* image_;
  Plane<const uint32_t> pixels_;
  Point_struct origin_;
  const ColorPatternTemplate& learnt_;
  const MatchSetup& setup_;
  int32_t requested_, width_, height_;
  bool turns_, byColour_, byShape_;
  BinnedRegion binned_;
};

}  // namespace

std::vector<uint8_t> SetupMatchColorPatternImpl(uint32_t mode, uint32_t featureMode,
                                                uint32_t sensitivity, uint32_t strategy,
                                                bool subpixel, int32_t leastContrast,
                                                double colourWeight,
                                                std::span<const RotationAngleRange> ranges) {
  MatchSetup setup;
  if (HasMatchBit(mode)) setup.mode = mode;
  if (featureMode <= kLastFeatureMode) setup.featureMode = featureMode;
  if (sensitivity < kSensitivities) setup.sensitivity = sensitivity;
  if (strategy >= 1 && strategy < kStrategies) setup.strategy = strategy;
  if (IsWeight(colourWeight)) setup.colourWeight = colourWeight;
  setup.subpixel = subpixel;
  setup.shape = First::SetupMatchPatternImpl(setup.mode, leastContrast, subpixel, ranges);
  ThrowUnless(!(setup.mode & kRotationBit) || Learns(setup.featureMode, kShapeBit),
              kColorMatchRotationWithoutShape);
  const auto* bytes = reinterpret_cast<const uint8_t*>(&setup);
  return {bytes, bytes + MatchSetup::kBytes};
}

First::Matches SearchColorPatternImpl(const GRImage_struct* image,
                                      std::span<const int32_t> rectangle,
                                      const GRImage_struct* templateImage,
                                      std::span<const uint8_t> setupBytes, int32_t requested,
                                      float minimumScore) {
  const auto learnt = GetPatternTemplateDescriptors(templateImage).colorTemplate;
  ThrowUnless(learnt != nullptr, kNoColorTemplate);
  const MatchSetup setup = SetupOf(setupBytes);
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(image->type), kNotAColorImage);
  const RectBounds region = First::ClipOptionalRectangle(rectangle, image);
  const Rect_struct size = RectOf(region);
  if (size.width < learnt->whole.width || size.height < learnt->whole.height) {
    ThrowUnless(SearchRectCoversTemplate(rectangle, learnt->whole), kNoPixels);
    return {};
  }
  return ColourMatcher(image, region, *learnt, setup, std::max(requested, 1))
      .Run(Limited(minimumScore, 0.f, 1000.f));
}

}  // namespace PatternMatching::Colour
