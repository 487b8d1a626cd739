/*
 * Takes a search request from its raw arguments to matches in image coordinates. MatchPatternImpl
 * checks the arguments, clips the area and builds a SampledSearch, whose Run checks the template's
 * version and hands over to the matcher for the mode. The matchers call back for their candidate
 * budget, the final cut and the match records.
 */
#include "patternmatching/samples/first/search/search.h"

#include "geometry/rotated_outline.h"
#include "patternmatching/samples/search_window.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching::First {

Matches SampledSearch::Run() const {
  // Pairs compare the major number first: 0.9 is too old, 1.1 too new.
  const std::pair version(learnt.versionMajor, learnt.versionMinor), current(1, 0);
  ThrowUnless(version == current,
              version < current ? kPatternTemplateTooOld : kPatternTemplateTooNew);
  if (setup.mode == kShiftBit) return MatchShiftInvariant(*this);
  return setup.mode == kRotationBit ? MatchRotationInvariant(*this) : Matches{};
}

size_t SampledSearch::Budget(size_t atLeast) const {
  // With 400 requested and a factor of 35, half as many again are kept, 600.
  return std::max<size_t>(Saturate<int32_t>(requested + (matchFactor + 15.0) / 100 * requested),
                          atLeast);
}

void SampledSearch::KeepReported(Candidates& candidates, int32_t perfectScore) const {
  // Candidates must come best first, as the cut drops the last ones. With a perfect score of 20000
  // and a minimum of 600, those below 12000 go, and 15000 becomes 750. A perfect score of at least
  // 1 avoids a division by zero.
  const float perfect = float(std::max(perfectScore, 1)), least = minimumScore * (perfect / 1000);
  std::erase_if(candidates, [&](const Candidate& c) { return float(c.score) < least; });
  candidates.resize(std::min(candidates.size(), size_t(requested)));
  for (Candidate& c : candidates) c.score = std::min(float(c.score) * 1000 / perfect, 1000.f);
}

PatternMatchRecord MatchAt(PointFloat position, PointFloat centre, double degrees, double score,
                           int width, int height) {
  PatternMatchRecord match{position, float(degrees), 1, float(score), {}};
  const float radians = float(degrees * kDecimalRadiansPerDegree);
  std::copy_n(ComputeRotatedRectCorners(centre, width, height, radians).begin(), 4, match.corner);
  return match;
}

RectBounds ClipOptionalRectangle(std::span<const int32_t> edges, const ImageInfo* image) {
  if (edges.size() != 4) return BoundsOf(image);
  return ClampRectToImage({edges[0], edges[1], edges[2], edges[3]}, image);
}

Matches MatchPatternImpl(const GRImage_struct* image, std::span<const int32_t> rectangle,
                         const GRImage_struct* templateImage, std::span<const uint8_t> setupBytes,
                         int32_t requested, int32_t matchFactor, float minimumScore) {
  ThrowUnless(matchFactor >= 0, kBadMatchFactorOrScoreMode);
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypesDiffer);
  MatchSetup setup;
  ThrowUnless(setupBytes.empty() || setupBytes.size() == sizeof setup, kBadMatchSetup);
  // No bytes leave the defaults in place.
  std::ranges::copy(setupBytes, reinterpret_cast<uint8_t*>(&setup));
  ThrowUnless(setup.IsValid(), kBadMatchSetup);
  // The search only refers to the template, so this pointer must live until Run returns.
  const SharedTemplate learnt = GetFirstGenerationTemplate(templateImage);
  const RectBounds bounds = ClipOptionalRectangle(rectangle, image);
  return SampledSearch{PartOf(PixelsOf<PixelU8>(image), bounds),
                       {bounds.left, bounds.top},
                       *learnt,
                       setup,
                       std::max(requested, 1),
                       Limited(minimumScore, 0.f, 1000.f),
                       matchFactor}
      .Run();
}

}  // namespace PatternMatching::First
