#include "patternmatching/interface/match.h"

#include "patternmatching/candidates/match_report.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/search/search.h"
#include "patternmatching/samples/second/search/match_samples.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

// A coarse pixel can be masked for a part of it alone, so little may be left there of the template
// and its outline.
bool ShowsTemplate(const TemplateLevel& level, const TemplateLevel& finest, bool masked) {
  constexpr uint32_t kLeastPoints = 25;  // with fewer, one template in ten loses parts
  if (!masked) return level.sampleCount > 0;
  return level.sampleCount >= kLeastPoints && level.valueRange >= finest.valueRange / 4;
}

// The pixels at a level's rim have no gradients. What a narrow template then has left does not tell
// how it is turned: at 24 to 31 pixels in width more than half of the parts were lost.
bool IsTooNarrowToTurn(const TemplateLevel& level, SampleKind kind) {
  constexpr int kLeastSide = 5;
  return kind == SampleKind::kGradient && std::min(level.width, level.height) < kLeastSide;
}

// The learnt one, unless too little of the template is left there or on a level on the way down.
// Parts are lost on such a level, so the search starts below it.
int DefaultStartLevel(const LearntTemplate& learnt, bool turned) {
  int level = turned ? learnt.initialLevel : 0;
  if (turned ? !learnt.rotation : !learnt.shift) return level;
  const auto unturned = [&](int i) -> const TemplateLevel& {
    return turned ? learnt.rotation->levels[i][0] : learnt.shift->levels[i];
  };
  while (level < learnt.startLevel &&
         ShowsTemplate(unturned(level + 1), unturned(0), learnt.mask != nullptr) &&
         !(turned && IsTooNarrowToTurn(unturned(level + 1), learnt.kind)))
    ++level;
  return level;
}

int StartLevel(const LearntTemplate& learnt, const MatchContext4& context) {
  int64_t level = context.pyramidLevel < 0 ? DefaultStartLevel(learnt, context.AsksForRotation())
                                           : std::min(context.pyramidLevel, learnt.maximumLevel);
  if (context.levelOffset != 0)
    level = std::min(level, int64_t{learnt.maximumLevel} + context.levelOffset);
  CheckPyramidLevel(int(level));
  return int(level);
}

int64_t CacheBudget(const MatchContext4& context) {
  if (context.cacheMebibytes == -1) return -1;
  return std::max<int64_t>(Saturate<int64_t>(context.cacheMebibytes * (1 << 20)), 0);
}

std::vector<PatternMatchRecord> MatchBySamples(const GRImage_struct* image,
                                               const GRImage_struct* templateImage,
                                               const MatchRequest& request) {
  const MatchSetup2 setup = BuildMatchSetup2FromAngleRanges(request.ranges, request.options);
  std::vector<PatternMatchRecord> matches = RunMatchPattern2Search(
      image, templateImage, SampledAreaOf(request.roi), setup, request.count, request.minimumScore);
  const Descriptors parts = GetPatternTemplateDescriptors(templateImage);
  for (PatternMatchRecord& match : matches)
    ApplyMatchOffset(match, parts.matchOffset, parts.angleOffset);
  return matches;
}

}  // namespace

std::vector<PatternMatchRecord> MatchPattern4Impl(const GRImage_struct* image,
                                                  const GRImage_struct* templateImage,
                                                  const MatchRequest& request) {
  if (request.algorithm == kBySamples) return MatchBySamples(image, templateImage, request);
  ThrowUnless(request.algorithm == kByGreyValues || request.algorithm == kByGradients,
              kBadMatchSetup);
  const bool gradients = request.algorithm == kByGradients;
  const MatchContext4 context(request.options, request.ranges);
  const std::shared_ptr<const LearntTemplatePair> pair = GetLearntTemplatePair(templateImage);
  const LearntTemplate* learnt =
      pair ? pair->of(gradients ? SampleKind::kGradient : SampleKind::kGreyValue) : nullptr;
  ThrowUnless(learnt, kNoPatternTemplate);
  ThrowUnless(gradients || GetEffectiveBitDepth(image) == GetEffectiveBitDepth(templateImage),
              kPatternBitDepthsDiffer);
  const Search search{.image = image,
                      .templateImage = templateImage,
                      .pair = *pair,
                      .learnt = *learnt,
                      .roi = request.roi,
                      .context = context,
                      .startLevel = StartLevel(*learnt, context),
                      .requested = std::max(request.count, 1),
                      .minimumScore = Limited(request.minimumScore, 0.f, 1000.f)};
  if (!HasPixels(image)) return {};

  if (context.AsksForRotation()) learnt->cache.SetBudget(CacheBudget(context));
  std::vector<PatternMatchRecord> matches;
  for (const Candidate& found :
       context.AsksForRotation() ? MatchRotated(search) : MatchShiftOnly(search)) {
    matches.push_back(ReportMatch(found, learnt->width, learnt->height));
    ApplyMatchOffset(matches.back(), pair->matchOffset, pair->angleOffset);
  }
  for (const auto& kept : {pair->greyValues, pair->gradients}) {
    if (kept && context.releaseRotationCache) kept->cache.Clear();
  }
  return matches;
}

}  // namespace PatternMatching
