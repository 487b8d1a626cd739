/*
 * Learns, searches, stores and loads sets of named templates. Learning gathers the models already
 * held by the images, and a search turns each entry into a state and runs them all together. For
 * storage a set is attached to a tiny carrier image and written as an image file; reading takes it
 * off again. One Exchange function serves both loading and saving, so the order of its calls is
 * the layout of the data.
 */
#include "geometricmatching/sets/template_set.h"

#include <set>

#include "platform/services/files/image_files.h"

namespace GeometricMatching {
namespace {

// Nothing reads the stored image and index: the image is empty, and the index is the entry's place.
void ExchangeEntry(PropertyExchange& exchange, TemplateEntry& entry, uint32_t index) {
  ExchangeTemplateModelWithCurves(exchange, entry.model);
  ThrowUnless(entry.model != nullptr, kNoEdgePointTemplate);
  ThrowIfError(DoImagePropertyExchange(AutoImage(OVRA_IMAGE_U8), exchange));
  // Two flags come before the options. Saving writes the second as true whenever it writes it. In
  // loaded data either flag can say that there are no options, and the entry then keeps its empty
  // optional, which means defaults.
  bool usesDefaults = !entry.options, present = true;
  exchange(usesDefaults);
  if (!usesDefaults) exchange(present);
  if (!usesDefaults && present)
    exchange(exchange.IsLoading() ? entry.options.emplace() : *entry.options);
  exchange(entry.name, index);
}

}  // namespace

// Finds the first entry with exactly this name, with case counting. Learning relies on getting the
// first one.
size_t MultipleTemplateModel::IndexOf(std::string_view name) const {
  const auto entry = std::ranges::find(entries, name, &TemplateEntry::name);
  ThrowUnless(entry != entries.end(), kUnknownTemplateName);
  return entry - entries.begin();
}

void MultipleTemplateModel::OverrideOptions(std::span<const MatchOptions> options,
                                            std::span<const std::string> names) {
  ThrowUnless(ready, kTemplateNotLearned);
  // One record may serve any number of names, or the counts must be equal. So 1 record with 3
  // names and 2 with 2 pass, while 2 records without names are refused. No records and no names
  // pass and change nothing.
  ThrowUnless(options.size() == 1 || options.size() == names.size(), kMultiTemplateCountsDiffer);
  if (names.empty() && options.size() == 1) {
    for (TemplateEntry& entry : entries) entry.options = options[0];
  }
  std::set<std::string_view> seen;
  for (size_t i = 0; i < names.size(); ++i) {
    entries[IndexOf(names[i])].options = options[options.size() == 1 ? 0 : i];
    // The set holds views of the caller's names, which outlive this call. An unknown name is
    // reported before a repeated one, and entries changed before a throw stay changed.
    ThrowUnless(seen.insert(names[i]).second, kDuplicateName);
  }
}

FeatureMatches MultipleTemplateModel::Match(const GRImage_struct* image,
                                            const ROI_struct* roi) const {
  ThrowUnless(ready, kTemplateNotLearned);
  ThrowUnless(!entries.empty(), kMultiTemplateEmpty);
  // The states belong to this call and the set is const, so several threads can search one set
  // together.
  std::vector<MatchState> states;
  for (const TemplateEntry& entry : entries)
    states.emplace_back(*entry.model, entry.options.value_or(MatchOptions()));
  return MatchGeometricTemplates(image, roi, states);
}

void MultipleTemplateModel::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, 0x80000, kDataTooNew);
  const uint32_t count = Lumeno::ExchangeCount(exchange, entries.size());
  // Loading appends each entry before filling it, so it expects a set without entries.
  for (uint32_t i = 0; i < count; ++i)
    ExchangeEntry(exchange, exchange.IsLoading() ? entries.emplace_back() : entries[i], i);
  exchange(ready);
}

MultipleTemplateModel LearnMultipleGeometricPatternsImpl(std::span<GRImage_struct* const> images,
                                                         std::span<const std::string> names) {
  ThrowUnless(names.size() == images.size(), kCountMismatch);
  ThrowUnless(!images.empty(), kMultiTemplateEmpty);
  MultipleTemplateModel set{{}, /*ready=*/true};
  for (size_t i = 0; i < images.size(); ++i) {
    set.entries.push_back({LearntTemplateModel(images[i]), names[i]});
    ThrowUnless(names[i].size() <= kLongestSetText, kTemplateNameTooLong);
    // The entry is already in the set, so a new name finds itself. For the names a, b, a the third
    // search gives 0 instead of 2, which shows the repeat.
    ThrowUnless(set.IndexOf(names[i]) == i, kDuplicateName);
  }
  return set;
}

void WriteMultipleGeometricPatternFileImpl(const MultipleTemplateModel& set, const char* path,
                                           std::string_view description) {
  ThrowUnless(description.size() <= kLongestSetText, kDescriptionTooLong);
  const AutoImage carrier(OVRA_IMAGE_U8, 1, 1);
  // The set is copied into the payload, but the copy shares its models, so this stays cheap.
  MultipleTemplateExtraInfo::Attach(
      carrier, {std::make_shared<MultipleTemplateModel>(set), std::string(description)});
  ThrowIfError(Common_WriteImageAndLumenoInfo(carrier, path));
}

StoredTemplateSet ReadMultipleGeometricPatternFileImpl(const char* path) {
  const AutoImage carrier(OVRA_IMAGE_U8);
  ThrowIfError(ReadImageAndLumenoInfo(carrier, path));
  StoredTemplateSet stored = MultipleTemplateExtraInfo::PayloadOf(carrier);
  // A file without a set leaves this pointer null, and callers can rely on it after the return.
  ThrowUnless(stored.set != nullptr, kNotAMultiTemplate);
  return stored;
}

}  // namespace GeometricMatching
