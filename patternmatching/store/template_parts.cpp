/*
 * Reads and writes the learnt parts and the geometric model of an image, which are stored as one
 * object. Attaching replaces that object, so whoever attaches one half reads the other from the
 * image and passes it along.
 */
#include "patternmatching/store/template_parts.h"

#include "patternmatching/store/extra_info.h"

namespace PatternMatching {

// A template that is missing fits every image.
static bool Fits(const std::shared_ptr<const LearntTemplate>& learnt, const GRImage_struct* image) {
  return !learnt || (learnt->width == image->width && learnt->height == image->height &&
                     learnt->pixelType == image->type);
}

Descriptors GetPatternTemplateDescriptors(const GRImage_struct* image) {
  return PatternMatchingExtraInfo::ContentOf(image).parts;
}

void AttachPatternTemplateDescriptors(GRImage_struct* image, Descriptors descriptors) {
  PatternMatchingExtraInfo::Attach(image, {std::move(descriptors), GetTemplateModel(image)});
}

std::shared_ptr<const LearntTemplatePair> GetLearntTemplatePair(const GRImage_struct* image) {
  const auto pair = GetPatternTemplateDescriptors(image).pair;
  // One template that does not fit is enough to refuse the pair, even if the other would do.
  ThrowUnless(!pair || (Fits(pair->greyValues, image) && Fits(pair->gradients, image)),
              kNoPatternTemplate);
  return pair;
}

void StoreLearntTemplatePair(GRImage_struct* image, LearntTemplatePair pair,
                             uint32_t contentVersion) {
  Descriptors parts = GetPatternTemplateDescriptors(image);
  // Storing only gradients, for example, keeps the earlier grey values if they fit and drops them
  // silently if not. `earlier` refers into `parts`, so this must precede the assignment to
  // parts.pair.
  if (const auto& earlier = parts.pair) {
    if (!pair.greyValues && Fits(earlier->greyValues, image)) pair.greyValues = earlier->greyValues;
    if (!pair.gradients && Fits(earlier->gradients, image)) pair.gradients = earlier->gradients;
  }
  parts.sampledTemplate = nullptr;
  parts.colourTemplate = nullptr;
  parts.pair = std::make_shared<LearntTemplatePair>(std::move(pair));
  parts.hasLearnInfo = true;
  parts.contentVersion = contentVersion;
  AttachPatternTemplateDescriptors(image, std::move(parts));
}

SharedTemplateModel GetTemplateModel(const GRImage_struct* image) {
  return PatternMatchingExtraInfo::ContentOf(image).model;
}

void AttachTemplateModel(GRImage_struct* image, SharedTemplateModel model) {
  PatternMatchingExtraInfo::Attach(image, {GetPatternTemplateDescriptors(image), std::move(model)});
}

}  // namespace PatternMatching
