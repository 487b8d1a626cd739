/*
 * Carries out a learning request: it checks the image, then learns samples, templates or both,
 * depending on the mode, and attaches the result to the image. Options come as pairs of id and
 * value, and each path picks out the ids that concern it. Each path gathers its whole result
 * before attaching it, and stores a copy of the companion image with it.
 */
#include "patternmatching/interface/learn_front.h"

#include "patternmatching/pyramidal/template/template_learner.h"
#include "patternmatching/samples/second/learn/learn_samples.h"
#include "patternmatching/store/parameters.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

void Apply(const AdvancedSetupDataOption_struct& option, LearnInfo4& info) {
  // Saturating keeps an oversized value defined: 1e12 becomes 2147483647. Ids not listed below are
  // passed over, since the options also carry those for the samples.
  const int32_t whole = Saturate<int32_t>(option.value);
  switch (option.id) {
    case OVRA_LEARN_SAMPLE_COUNT:
      info.sampleCount = whole;
      break;
    case OVRA_LEARN_SAMPLE_FRACTION:
      info.sampleFraction = option.value;
      break;
    case OVRA_LEARN_OFFSET_X:
      info.matchOffset.x = float(option.value);
      break;
    case OVRA_LEARN_OFFSET_Y:
      info.matchOffset.y = float(option.value);
      break;
    case OVRA_LEARN_ANGLE_OFFSET:
      info.angleOffset = option.value;
      break;
    case OVRA_LEARN_INITIAL_LEVEL:
      info.initialLevel = whole;
      break;
    case OVRA_LEARN_FILTER_MODE:
      info.filterMode = whole;
      break;
    case OVRA_LEARN_EDGE_PERCENTAGE:
      info.edgePercentage = whole;
      break;
  }
}

LearnInfo4 LearnInfoOf(const LearnRequest& request) {
  const auto [lower, upper] = request.angles;
  // isunordered holds if either bound is NaN, which no integer below could stand for.
  ThrowUnless(!std::isunordered(lower, upper), kBadAngleRange);
  LearnInfo4 info;
  info.angles = {Saturate<int32_t>(lower), Saturate<int32_t>(upper)};
  // A mode other than these two leaves 0, which LearnPattern4Templates takes as both kinds.
  info.kinds = 0;
  if (request.learnMode == OVRA_LEARN_GREY_VALUES) info.kinds = LearnInfo4::kGreyValueBit;
  if (request.learnMode == OVRA_LEARN_GRADIENTS) info.kinds = LearnInfo4::kGradientBit;
  for (const auto& option : request.options) Apply(option, info);
  info.Validate();
  return info;
}

// A template that is its own companion would keep all its earlier selves alive.
SharedImage CompanionOf(const LearnRequest& request) {
  const SharedImage copy = SharedCopyOf(request.companion);
  // Only the copy is stripped, so the image keeps its templates. A null companion never equals the
  // image, so copy is not dereferenced for one.
  if (request.companion == request.image)
    ThrowIfError(RemoveLumenoInfo2(
        *copy, kInfoPatternTemplate | kInfoGreyValueTemplate | kInfoGradientTemplate));
  return copy;
}

void LearnPattern4Sampled(const LearnRequest& request) {
  Descriptors parts = LearnPattern2Impl(
      request.image, LearnSetup2FromAngleRange(request.angles, request.options), request.mask);
  for (const auto [id, value] : request.options) {
    if (id == OVRA_LEARN_SAMPLES_OFFSET_X) parts.matchOffset.x = float(value);
    if (id == OVRA_LEARN_SAMPLES_OFFSET_Y) parts.matchOffset.y = float(value);
    if (id == OVRA_LEARN_SAMPLES_ANGLE_OFFSET) parts.angleOffset = value;
  }
  // One test covers all three, as a NaN or infinity in any of them makes the sum not finite.
  ThrowUnless(std::isfinite(parts.matchOffset.x + parts.angleOffset + parts.matchOffset.y),
              kBadLearnSetup);
  parts.recordCompanion = CompanionOf(request);
  parts.hasLearnInfo = true;
  parts.contentVersion = request.contentVersion;
  AttachPatternTemplateDescriptors(request.image, std::move(parts));
}

void LearnPattern4Templates(const LearnRequest& request, LearnPattern4Results& results) {
  const LearnInfo4 info = LearnInfoOf(request);
  const auto learn = [&](SampleKind kind, int32_t& maximumLevel, int32_t& startLevel) {
    const auto learnt =
        LearnTemplate(kind, request.image, request.mask, info,
                      /*hardensMask=*/request.contentVersion >= kLearnPattern6Version);
    maximumLevel = learnt->maximumLevel;
    startLevel = learnt->startLevel;
    return learnt;
  };
  LearntTemplatePair pair;
  // Each kind is skipped only if the other was asked for alone, so 0 learns both. The levels of a
  // skipped kind stay as the caller had them.
  if (info.kinds != LearnInfo4::kGradientBit)
    pair.greyValues =
        learn(SampleKind::kGreyValue, results.grayvalueMaxLevel, results.grayvalueLevel);
  if (info.kinds != LearnInfo4::kGreyValueBit)
    pair.gradients = learn(SampleKind::kGradient, results.gradientMaxLevel, results.gradientLevel);
  pair.matchOffset = info.matchOffset;
  pair.angleOffset = info.angleOffset;
  pair.valueRange = results.contrast = GetImageValueRange(request.image);
  pair.companion = CompanionOf(request);
  StoreLearntTemplatePair(request.image, std::move(pair), request.contentVersion);
  PMParameters::ResetPMParameters(request.image);
}

}  // namespace

void LearnPattern4Front(const LearnRequest& request, LearnPattern4Results& results) {
  ThrowUnless(IsInteger(request.image->type), kTypeNotSupported);
  const uint32_t mode = request.learnMode;
  // A mode beyond the known ones is no error: it learns nothing and leaves image and results as
  // they are.
  if (mode > OVRA_LEARN_GRADIENTS) return;
  KeepOriginal(request.image);  // so a lack of memory leaves all as it was
  // A mode below OVRA_LEARN_SAMPLES runs both paths. The samples are then already attached when
  // the templates are learnt, which is why the original has to be kept before either.
  if (mode <= OVRA_LEARN_SAMPLES) LearnPattern4Sampled(request);
  if (mode != OVRA_LEARN_SAMPLES) LearnPattern4Templates(request, results);
}

}  // namespace PatternMatching
