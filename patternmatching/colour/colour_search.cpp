// A search goes through these stages, as far as its setup asks for them:
//
//   colours  windows of the region whose spectrum is like the template's (colour_candidates.h)
//   shape    near each window, the poses at which the lightness fits best (samples/first/)
//   scores   at each pose: the colours once more, and how well the hues agree point by point
//
// Without colours, the shape is sought in the whole region. A turned template is sought by the
// colours of its central square, which turning changes little, and always by its shape too.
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

// The length of the mean arrow, where each pair of hues is an arrow of length 1 in the direction of
// their difference: 1 when all differ by the same angle, and near 0 when by any.
double ComputeHueCoherence(const uint8_t* learnt, std::span<const uint8_t> seen) {
  constexpr int kTurn = 255;  // the hues 0 and 255 are one
  static const First::Phasors kArrows = First::FourierTable(1, kTurn);
  std::array<int, kTurn> counts{};  // by difference
  for (const uint8_t hue : seen) ++counts[(*learnt++ - hue + kTurn) % kTurn];
  return First::Coefficient<int>(counts, kArrows.data()).Magnitude() / double(seen.size());
}

// Positions count from the region's corner.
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
        turns_(!(setup.mode & kShiftBit)),  // both bits ask for shifts alone
        byColour_(HasFeature(setup.featureMode, kColourBit)),
        byShape_(HasFeature(setup.featureMode, kShapeBit)),
        needsShape_(byShape_ || turns_),
        binned_(image, region, BinCountOf(int(setup.sensitivity)),
                int(learnt.saturationThreshold)) {
    ThrowUnless(Learns(learnt.learnMode, turns_ ? kRotationBit : kShiftBit),
                turns_ ? kColorRotationNotLearned : kColorShiftNotLearned);
    ThrowUnless(!byColour_ || HasFeature(learnt.featureMode, kColourBit),
                kColorTemplateNoColorFeatures);
    ThrowUnless(!needsShape_ || HasFeature(learnt.featureMode, kShapeBit),
                kColorTemplateNoShapeFeatures);
  }

  First::Matches Run(float minimumScore) {
    ColourCandidates candidates = byColour_ ? FindByColour() : FindByShape();
    for (ColorCandidate& candidate : candidates) candidate.score = float(FinalScore(candidate));
    std::erase_if(candidates, [&](const ColorCandidate& c) { return c.score < minimumScore; });
    SortBy(&ColorCandidate::score, candidates);
    const auto repeats = [](const ColorCandidate& a, const ColorCandidate& b) {
      return SquaredLength({a.centre.x - b.centre.x, a.centre.y - b.centre.y}) <
             kLeastSquaredDistance;
    };
    RemoveRepeats(candidates, repeats, requested_);
    // From the pixel (width / 2, height / 2), which is reported, to the middle of the outline.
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
  // Scores always go by the first strategy, which looks at every pixel.
  const ColorFeatureEntry& ScoringEntry(const ColorFeatureBlock& block) const {
    return block.entries[setup_.sensitivity][0];
  }
  BinCounts CountsAt(Point_struct corner, const ColorFeatureBlock& block) {
    return binned_.CountsOf({corner.x, corner.y, corner.x + block.width, corner.y + block.height},
                            ScoringEntry(block).scored.step);
  }

  bool HasOnlyIgnored(const BinCounts& counts) const {
    const BinFlags& ignored = ScoringEntry(learnt_.whole).flags;
    return std::ranges::equal(counts, ignored,
                              [](int count, bool isIgnored) { return count == 0 || isIgnored; });
  }

  // Without the ignored colours.
  float ColourScore(const BinCounts& counts, const ColorFeatureBlock& block) const {
    const ColorFeatureEntry& entry = ScoringEntry(block);
    ColorSpectrum seen = entry.scored.Of(counts);
    seen.RemoveFlagged(entry.flags);
    seen.Smooth();
    return float(ScoreOfDistance(entry.scored.DistanceTo(seen)));
  }

  // The best `count` poses of the learnt lightness within the bounds, whatever their scores.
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
    candidate.centre = match.position;
    candidate.angle = match.rotation;
    candidate.shapeScore = match.score;
  }

  ColourCandidates FindByShape() const {
    ColourCandidates candidates;
    if (!needsShape_) return candidates;
    for (const PatternMatchRecord& match : MatchShape(Region(), requested_))
      TakePose(match, candidates.emplace_back());
    return candidates;
  }

  ColourCandidates FindByColour() {
    const ColorFeatureBlock& block = turns_ ? learnt_.square : learnt_.whole;
    const WindowSearch search{binned_,         LastCorner(block), block, setup_.sensitivity,
                              setup_.strategy, requested_};
    const bool ignoresColours = ScoringEntry(block).flaggedCount > 0;
    ColourCandidates kept;
    for (ColorCandidate& candidate : FindColorCandidates(search, /*toThePixel=*/!byShape_)) {
      const auto [x, y] = candidate.corner;
      candidate.centre = {float(x + block.width / 2), float(y + block.height / 2)};
      if (ignoresColours)  // the windows were sought with a part of these
        candidate.colourScore = ColourScore(CountsAt(candidate.corner, block), block);
      if (needsShape_) {
        AddPartsIn(SurroundingsOf(candidate.corner, block), kept);
      } else {
        kept.push_back(candidate);
      }
    }
    return kept;
  }

  // A window can lie between four parts side by side, and the best of them is near other windows
  // too. So the others are added as well, if their shape is clear and they lie beside better ones.
  void AddPartsIn(const RectBounds& surroundings, ColourCandidates& candidates) {
    constexpr int kMostParts = 4;
    constexpr float kClear = 800;    // other parts and what lies between parts mostly score less
    constexpr double kBeside = 0.8;  // of the shorter side; repeats within a print are nearer
    const double leastDistance = kBeside * std::min(width_, height_);
    First::Matches shapes = MatchShape(surroundings, std::min(requested_, kMostParts));
    RemoveRepeats(shapes, [&](const PatternMatchRecord& better, const PatternMatchRecord& other) {
      return other.score < kClear ||
             PointLength({other.position.x - better.position.x,
                          other.position.y - better.position.y}) < leastDistance;
    });
    for (const PatternMatchRecord& shape : shapes) {
      const bool isBest = &shape == &shapes[0];
      if (ColorCandidate part; ConfirmByShape(shape, isBest, part)) candidates.push_back(part);
    }
  }

  // Where the shape of the part under a window is sought, with a margin around it. A window of the
  // central square first grows to about the template's longer side.
  RectBounds SurroundingsOf(Point_struct corner, const ColorFeatureBlock& block) const {
    // Of the width and height. Between two parts, the colours can lead to a window half a part off.
    constexpr double kMargin = 0.6;
    // One of these is 0: the square is as long as the template's shorter side.
    const int growth = block.corner.x != 0 ? block.corner.x : block.corner.y;
    const int left = corner.x - growth, width = block.width + 2 * growth;
    const int top = corner.y - growth, height = block.height + 2 * growth;
    const double dx = kMargin * width, dy = kMargin * height;
    return Intersection(
        {int(left - dx), int(top - dy), int(left + width + dx + 0.5), int(top + height + dy + 0.5)},
        Region());
  }

  // Gives the candidate the pose of a shape, and the scores there. False if it should be dropped,
  // as a part beside the best one in nothing but ignored colours.
  bool ConfirmByShape(const PatternMatchRecord& shape, bool isBest, ColorCandidate& candidate) {
    TakePose(shape, candidate);
    if (!turns_ && !PlaceShifted(candidate)) return false;
    const BinCounts counts =
        turns_ ? binned_.CountsOf(ComputeRotatedRectCorners(candidate.centre, width_, height_,
                                                            float(ToRadians(candidate.angle))))
               : CountsAt(candidate.corner, learnt_.whole);
    if (!isBest && HasOnlyIgnored(counts)) return false;
    candidate.colourScore = ColourScore(counts, learnt_.whole);
    if (learnt_.usesHue)
      candidate.hueScore = turns_ ? TurnedHueScore(candidate) : HueScore(candidate);
    return true;
  }

  // Moves the window to the pose that the shape has given, but keeps it in the region. False if
  // more of its pixels lay outside than an eighth of the region's.
  bool PlaceShifted(ColorCandidate& candidate) const {
    const int x = int(candidate.centre.x + 0.5) - width_ / 2;
    const int y = int(candidate.centre.y + 0.5) - height_ / 2;
    const Point_struct last = LastCorner(learnt_.whole);
    candidate.corner = {std::clamp(x, 0, last.x), std::clamp(y, 0, last.y)};
    const int64_t inside = int64_t{width_ - std::abs(x - candidate.corner.x)} *
                           (height_ - std::abs(y - candidate.corner.y));
    const int64_t outside = int64_t{width_} * height_ - inside;
    return outside <= int64_t{pixels_.width} * pixels_.height / 8;
  }

  // Compares the hues at the points, which count from `origin`, with the learnt ones from the
  // sample `first` on. Points outside the region have the hue 0.
  float HueScoreAt(Point_struct origin, std::span<const Point_struct> points, int first) const {
    std::array<uint32_t, First::kMostSamples> colours{}, buffer;
    for (size_t i = 0; i < points.size(); ++i) {
      const Point_struct at{origin.x + points[i].x, origin.y + points[i].y};
      if (Contains(Region(), at)) colours[i] = pixels_(at.x, at.y);
    }
    const uint32_t* planes = PlaneConverter(image_, kColourHSL)
                                 .ToPlanes(colours.data(), int(points.size()), buffer.data());
    std::vector<uint8_t> hues;
    for (size_t i = 0; i < points.size(); ++i) hues.push_back(PlaneOf(planes[i], 0));
    return float(1000 * std::min(ComputeHueCoherence(&learnt_.hue->shift.greys[first], hues), 1.0));
  }

  // By the samples of uniform places alone, and of these by those with the smallest window.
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

  // The colours have their weight, and the rest is the shape's or, where the hues were learnt, the
  // mean of both.
  double FinalScore(const ColorCandidate& candidate) const {
    if (!byColour_) return candidate.shapeScore;
    if (!byShape_) return candidate.colourScore;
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
  bool turns_, byColour_, byShape_;  // what the setup asks for
  bool needsShape_;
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
  ThrowUnless(!(setup.mode & kRotationBit) || HasFeature(setup.featureMode, kShapeBit),
              kColorMatchRotationWithoutShape);
  const auto* bytes = reinterpret_cast<const uint8_t*>(&setup);
  return {bytes, bytes + MatchSetup::kBytes};
}

First::Matches SearchColorPatternImpl(const GRImage_struct* image,
                                      std::span<const int32_t> rectangle,
                                      const GRImage_struct* templateImage,
                                      std::span<const uint8_t> setupBytes, int32_t requested,
                                      float minimumScore) {
  const auto learnt = GetPatternTemplateDescriptors(templateImage).colourTemplate;
  ThrowUnless(learnt != nullptr, kNoColorTemplate);
  const MatchSetup setup = SetupOf(setupBytes);
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(image->type), kNotAColorImage);
  const RectBounds region = First::ClipOptionalRectangle(rectangle, image);
  const Rect_struct size = RectOf(region);
  if (size.width < learnt->whole.width || size.height < learnt->whole.height) {
    // It is no error if only the image's edge has made the rectangle too small.
    ThrowUnless(SearchRectCoversTemplate(rectangle, learnt->whole), kNoPixels);
    return {};
  }
  return ColourMatcher(image, region, *learnt, setup, std::max(requested, 1))
      .Run(Limited(minimumScore, 0.f, 1000.f));
}

}  // namespace PatternMatching::Colour
