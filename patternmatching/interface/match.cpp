#include "patternmatching/interface/match.h"

#include "patternmatching/candidates/match_report.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/search/search.h"
#include "patternmatching/samples/second/search/match_samples.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

// Whether the points that a mask leaves on a level still show the template. A coarse pixel is
// masked as soon as a part of it is, so little more than plain inner pixels may be left of a part.
bool ShowsTemplate(const TemplateLevel& points, const TemplateLevel& finest) {
  constexpr uint32_t kLeastPoints = 25;  // as many as any level has without a mask
  return points.sampleCount >= kLeastPoints && points.valueRange >= finest.valueRange / 4;
}

bool HasPoints(const LearntTemplate& learnt, int level, bool turned) {
  const auto hasPoints = [](const TemplateLevel& points) { return points.sampleCount > 0; };
  if (turned)
    return learnt.rotation && std::ranges::any_of(learnt.rotation->levels[level], hasPoints);
  if (!learnt.shift) return false;
  const std::vector<TemplateLevel>& levels = learnt.shift->levels;
  return learnt.mask && learnt.kind == SampleKind::kGreyValue
             ? ShowsTemplate(levels[level], levels[0])
             : hasPoints(levels[level]);
}

// The learnt one, unless a mask leaves too little there or on a level on the way down. Parts are
// lost on such a level, so the search starts below it.
int DefaultStartLevel(const LearntTemplate& learnt, bool turned) {
  int level = turned ? learnt.initialLevel : 0;
  while (level < learnt.startLevel && HasPoints(learnt, level + 1, turned)) ++level;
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
