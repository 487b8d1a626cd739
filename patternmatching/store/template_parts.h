// What pattern matching has learnt from an image and keeps on it. Callers hold a lock on the image.
// Failures are thrown.
//
// A record never changes: a learner takes a copy, changes that and attaches it, so duplicates of
// the image and running matches keep what they have.
#pragma once

#include "patternmatching/pyramidal/template/learnt_template.h"

struct SampledPatternTemplate;
struct PatternTemplate2;
struct ColorPatternTemplate;
namespace GeometricMatching {
struct TemplateModel;
}

namespace PatternMatching {

// Content versions by the function that learns.
inline constexpr uint32_t kLearnPattern4Version = 0x131000;
inline constexpr uint32_t kLearnPattern5Version = 0x170000;
inline constexpr uint32_t kLearnPattern6Version = 0x180000;

// At most one of the first three parts is there; the pair goes alone or with the learnt record.
struct PatternMatchingExtraInfoDescriptors {
  std::shared_ptr<const SampledPatternTemplate> sampledTemplate;  // of samples/first/
  std::shared_ptr<const PatternTemplate2> learntRecord;           // of samples/second/
  std::shared_ptr<const ColorPatternTemplate> colourTemplate;     // of colour/
  std::shared_ptr<const LearntTemplatePair> pair;                 // of pyramidal/

  // These belong to the learnt record.
  SharedImage recordMask, recordCompanion;
  bool hasLearnInfo = false;
  PointFloat matchOffset{};
  double angleOffset = 0;

  uint32_t contentVersion = kLearnPattern6Version;
};
using Descriptors = PatternMatchingExtraInfoDescriptors;

// An empty record when the image has none.
Descriptors GetPatternTemplateDescriptors(const GRImage_struct* image);
// Replaces the record, which outlasts the current write lock. A geometric model stays.
void AttachPatternTemplateDescriptors(GRImage_struct* image, Descriptors descriptors);

// Null without one. kNoPatternTemplate if the image's size or type are no longer the templates'.
std::shared_ptr<const LearntTemplatePair> GetLearntTemplatePair(const GRImage_struct* image);
// A template that `pair` lacks stays from the earlier pair if it fits the image; a learnt record
// stays.
void StoreLearntTemplatePair(GRImage_struct* image, LearntTemplatePair pair,
                             uint32_t contentVersion);

// The feature-based geometric template, which shares the stored object with these parts.
using SharedTemplateModel = std::shared_ptr<const GeometricMatching::TemplateModel>;
SharedTemplateModel GetTemplateModel(const GRImage_struct* image);
void AttachTemplateModel(GRImage_struct* image, SharedTemplateModel model);

}  // namespace PatternMatching
