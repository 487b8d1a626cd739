// Named feature-based templates that are searched for together. Failures are thrown.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "geometricmatching/matching/search.h"
#include "geometricmatching/models/templates.h"

namespace GeometricMatching {

inline constexpr size_t kLongestSetText = 255;  // of a name or a description

struct TemplateEntry {
  SharedTemplateModel model;
  std::string name;
  std::optional<MatchOptions> options = {};  // none for the defaults
};

// Copies share the templates, which never change.
struct MultipleTemplateModel {
  std::vector<TemplateEntry> entries;
  bool ready = false;

  size_t IndexOf(std::string_view name) const;
  // One record for each name, or one for all names; without names, one record is for all templates.
  // The others keep their own.
  void OverrideOptions(std::span<const MatchOptions> options, std::span<const std::string> names);
  FeatureMatches Match(const GRImage_struct* image, const ROI_struct* roi) const;

  void Exchange(PropertyExchange& exchange);
};

// Callers hold read locks.
MultipleTemplateModel LearnMultipleGeometricPatternsImpl(std::span<GRImage_struct* const> images,
                                                         std::span<const std::string> names);

// A set travels on an image of one pixel.
struct StoredTemplateSet {
  std::shared_ptr<MultipleTemplateModel> set;
  std::string description;

  void Exchange(PropertyExchange& exchange) { exchange(set, description); }
};
inline constexpr ExtraInfoClass kMultipleTemplateClass{
    .id = MakeGuid("AF17FE2E-E7DE-4ADC-8F04-312375FC2EB4"),
    .version = 0x80000,
    .tooNew = kMultiTemplateTooNew,
    .learntFromPixels = true,
    .cloneGetsPayload = false};
using MultipleTemplateExtraInfo = PXExtraInfo<kMultipleTemplateClass, StoredTemplateSet>;

void WriteMultipleGeometricPatternFileImpl(const MultipleTemplateModel& set, const char* path,
                                           std::string_view description);
// There is a set. In a file from elsewhere, its names and the description may be of any length.
StoredTemplateSet ReadMultipleGeometricPatternFileImpl(const char* path);

}  // namespace GeometricMatching
