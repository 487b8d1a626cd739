/*
 * Answers questions about a template image from the records kept on it. Learning from samples is
 * told from the learnt record; grey values and gradients are told from the pair. Where the record
 * or pair that a question needs is absent, kNoPatternTemplate is thrown before an output is
 * touched, and masks and companions reach the caller as copies.
 */
#include "patternmatching/store/template_information.h"

#include "patternmatching/store/template_parts.h"

namespace PatternMatching {
namespace {

void CopyOrEmpty(const SharedImage& source, GRImage_struct* destination) {
  // Without a source, the destination still gets a fresh U8 image, so nothing of its earlier
  // content stays. That temporary lives until the whole statement ends, and so through the copy.
  if (destination)
    ThrowIfError(
        DuplicateImage(source ? source->get() : AutoGRImage(OVRA_IMAGE_U8).get(), destination));
}

SharedImage MaskOrBlank(const SharedImage& mask, const GRImage_struct* image) {
  return mask ? mask
              : std::make_shared<AutoGRImage>(image->type, image->width, image->height,
                                              image->border);
}

Descriptors PartsWithRecord(const GRImage_struct* image) {
  Descriptors parts = GetPatternTemplateDescriptors(image);
  ThrowUnless(parts.learntRecord != nullptr, kNoPatternTemplate);
  return parts;
}

std::shared_ptr<const LearntTemplatePair> RequirePair(const GRImage_struct* image) {
  const auto pair = GetLearntTemplatePair(image);
  ThrowUnless(pair != nullptr, kNoPatternTemplate);
  return pair;
}

}  // namespace

void GetTemplateInformationImpl(const GRImage_struct* image, GRImage_struct* mask,
                                GRImage_struct* companion, int32_t kind, TemplateLevels& levels,
                                TemplateOffsets& offsets) {
  if (kind == OVRA_LEARN_SAMPLES) {
    const Descriptors parts = PartsWithRecord(image);
    offsets = {parts.matchOffset.x, parts.matchOffset.y, parts.angleOffset};
    CopyOrEmpty(MaskOrBlank(parts.recordMask, image), mask);
    CopyOrEmpty(parts.recordCompanion, companion);
  } else if (kind == OVRA_LEARN_GREY_VALUES || kind == OVRA_LEARN_GRADIENTS) {
    const auto pair = RequirePair(image);
    const auto& learnt = kind == OVRA_LEARN_GRADIENTS ? pair->gradients : pair->greyValues;
    // A kind that the pair lacks leaves the caller's levels alone, while the offsets still come
    // from the pair.
    if (learnt) levels = {learnt->maximumLevel, learnt->startLevel, learnt->initialLevel};
    offsets = {pair->matchOffset.x, pair->matchOffset.y, pair->angleOffset};
    // A template learnt without a mask gives a new image of the template's size; a kind that was
    // not learnt gives an empty one.
    CopyOrEmpty(learnt ? MaskOrBlank(learnt->mask, image) : nullptr, mask);
    CopyOrEmpty(pair->companion, companion);
  }
}

void GetTemplateMaskImpl(const GRImage_struct* image, GRImage_struct* mask) {
  CopyOrEmpty(PartsWithRecord(image).recordMask, mask);
}

DegreeRange GetTemplateLearnAngles(const GRImage_struct* image, int32_t kind) {
  // Other kinds get the full circle without a look at the image, so they do not throw when it has
  // no pair.
  if (kind != OVRA_LEARN_ALL && kind != OVRA_LEARN_GREY_VALUES && kind != OVRA_LEARN_GRADIENTS)
    return {0, 360};
  const auto pair = RequirePair(image);
  const auto& [greyValues, gradients] = std::tie(pair->greyValues, pair->gradients);
  // For OVRA_LEARN_ALL the grey values come first; the gradients count only if those are missing
  // or have no rotation.
  if (kind != OVRA_LEARN_GRADIENTS && greyValues && greyValues->rotation)
    return greyValues->rotation->range;
  if (kind != OVRA_LEARN_GREY_VALUES && gradients && gradients->rotation)
    return gradients->rotation->range;
  return {};
}

}  // namespace PatternMatching
