/*
 * Stores match options on a template image and settles how they combine with a caller's. Presets
 * expand into five lists: one for each of the three pattern algorithms, one for edge points, and
 * the preset records themselves. SetPresetMatchOptionsImpl replaces all of them,
 * SetAdvancedPMOptionsImpl sets a single one, and the last two functions choose between stored and
 * given options. Having parameters matters in itself, even if every list is empty, since a match
 * can then take the stored lists instead of the caller's.
 */
#include "patternmatching/store/parameters.h"

#include <map>

#include "platform/services/images/pixel_types.h"

namespace PMParameters {
namespace {

using Option = AdvancedSetupDataOption_struct;

constexpr uint16_t kScoreMapOption = 200;

struct Preset {
  OptionList sampled, pyramidal, geometric;  // the second serves grey values and gradients
};

// ovraSetPresetMatchOptions tells what the presets are for. The options are (id, value).
Preset PresetOf(int key, int value) {
  if (key == 0 && value == 0)
    return {{{0, 10}, {1, 1}, {2, 1}, {5, 1200}, {6, 1}, {7, 1}},
            {{106, -1}, {107, 0}, {111, 20}, {113, 60}, {118, 1}},
            {{10, 1}, {11, 20}, {13, 600}, {15, 0}, {16, 0}, {17, 10}, {18, 80}, {22, 0}, {27, 3}}};
  if (key == 0 && value == 1)
    return {{{0, 1}, {2, 1}}, {{102, 5}}, {{22, 0}, {27, 5}, {1, 20}, {6, 12}}};
  if (key == 0 && value == 2) return {{{6, 3}}, {{114, -1}}, {{13, 100}, {22, 1}}};
  if (key == 1 && value == 0)
    return {{{0, 10}, {1, 1}, {2, 1}, {3, 30}, {8, 3}},
            {{102, 10}, {107, 0}, {109, 1}, {117, 1}, {103, 1}, {104, 30}, {116, 1}},
            {{22, 0}, {27, 3}, {25, 20}, {10, 1}}};
  if (key == 1 && value == 1)
    return {{{0, 20}, {2, 1}, {6, 2}, {7, 3}},
            {{100, 10}, {102, 30}, {107, 2}, {109, 0}, {117, 0}, {114, -1}, {115, 0}},
            {{22, 1}, {10, 1}, {27, 3}}};
  // Only (0, 3) and (1, 2) get past this check, and they share one set of options.
  ThrowUnless((key == 0 && value == 3) || (key == 1 && value == 2), kPatternBadPreset);
  return {
      {{0, 40}, {2, 2}, {6, 3}, {7, 7}},
      {{100, 10}, {102, 30}, {107, 3}, {109, 0}, {117, 0}, {114, -1}, {115, 0}, {103, 0}, {116, 0}},
      {{19, 0}, {22, 1}, {10, 0}, {27, 5}}};
}

void Append(OptionList& list, OptionSpan options) {
  list.insert(list.end(), options.begin(), options.end());
}

OptionList WithIds(OptionSpan options, bool (*isWanted)(int id)) {
  OptionList wanted;
  std::ranges::copy_if(options, std::back_inserter(wanted), isWanted, &Option::id);
  return wanted;
}

// The last entry of each id, by rising ids.
OptionList NormalizeOptionList(OptionSpan options) {
  std::map<uint16_t, double> values;
  for (const Option& option : options) values[option.id] = option.value;
  OptionList list;
  for (const auto& [id, value] : values) list.push_back({id, value});
  return list;
}

bool IsGeneralPatternOption(int id) { return id <= 8 || (id >= 100 && id <= 115); }
bool IsFirstGeometricGroup(int id) { return id <= 9 || id == 14 || id == 28; }
// These are 10 to 13 and 15 to 27; ids above 28 belong to neither group.
bool IsSecondGeometricGroup(int id) { return id < 28 && !IsFirstGeometricGroup(id); }

}  // namespace

void PMParametersData::Exchange(PropertyExchange& exchange) {
  const size_t count = Lumeno::ExchangeCount(exchange, lists.size());
  // A count of 3 exchanges just the first three lists, and one of 7 stops after the fifth.
  for (size_t i = 0; i < std::min(count, lists.size()); ++i) exchange(lists[i]);
}

bool ImageHasTemplateInfo(const GRImage_struct* image) {
  uint32_t kinds = 0;
  ThrowIfError(GetAllLumenoInfoTypes(image, &kinds));
  return kinds & (kInfoPatternTemplate | kInfoGreyValueTemplate | kInfoGradientTemplate |
                  kInfoEdgePointTemplate);
}

bool HasPMParameters(const GRImage_struct* image) {
  return PMParametersExtraInfo::PayloadOf(image) != nullptr;
}

PMParametersData GetPMParameters(const GRImage_struct* image) {
  const auto stored = PMParametersExtraInfo::PayloadOf(image);
  ThrowUnless(!stored || IsInteger(image->type), kTypeNotSupported);
  return stored ? *stored : PMParametersData{};
}

bool HasExclusivePreset(const GRImage_struct* image) {
  return std::ranges::any_of(GetPMParameters(image).lists[kPresetList], [](const auto& preset) {
    return preset.id == 0 && preset.value == 3;
  });
}

void StorePMParameters(GRImage_struct* image, PMParametersData parameters) {
  PMParametersExtraInfo::Attach(image, std::make_shared<PMParametersData>(std::move(parameters)));
}

void ResetPMParameters(GRImage_struct* image) {
  // The empty lists still make HasPMParameters true.
  if (HasPMParameters(image)) StorePMParameters(image, {});
}

PMParametersData ExpandPresetRecords(OptionSpan records) {
  Preset all;
  for (const Option& record : records) {
    ThrowUnless(!std::isnan(record.value), kPatternBadPreset);
    const int value = Saturate<int>(record.value);
    const Preset preset = PresetOf(record.id, value);
    // This preset replaces what was gathered so far. Records after it are neither expanded nor
    // checked, though the preset list still keeps them.
    if (record.id == 0 && value == 3) {
      all = preset;
      break;
    }
    // Appending lets a later record win: (0, 0) and then (1, 1) give option 0 the values 10 and
    // 20, and NormalizeOptionList keeps 20.
    Append(all.sampled, preset.sampled);
    Append(all.pyramidal, preset.pyramidal);
    Append(all.geometric, preset.geometric);
  }
  const OptionList pyramidal = NormalizeOptionList(all.pyramidal);
  // The order is that of List, with the grey-value and gradient lists equal at first. The
  // geometric options are not normalized, so they keep their order and repeated ids.
  return {{NormalizeOptionList(all.sampled), pyramidal, pyramidal, all.geometric,
           OptionList(records.begin(), records.end())}};
}

void SetPresetMatchOptionsImpl(GRImage_struct* image, OptionSpan records) {
  if (!records.empty()) StorePMParameters(image, ExpandPresetRecords(records));
}

void SetAdvancedPMOptionsImpl(GRImage_struct* image, uint32_t list, OptionSpan options) {
  PMParametersData parameters = GetPMParameters(image);
  // Presets and single options do not mix: the first call after a preset starts again from five
  // empty lists.
  if (!parameters.lists[kPresetList].empty()) parameters = {};
  ThrowUnless(list <= kGeometricList, kPatternBadOptionMode);
  if (list == kGeometricList) {
    // Ids up to 200 are ignored for this list. The others arrive raised by 300, so 310 is stored
    // as 10.
    OptionList geometric = WithIds(options, [](int id) { return id > kScoreMapOption; });
    // An id below the base wraps, and is refused.
    for (Option& option : geometric) option.id -= kGeometricOptionBase;
    if (!geometric.empty()) {
      ThrowIfError(ValidateGHTOptionList(geometric));
      parameters.lists[list] = geometric;
    }
  } else if (!WithIds(options, [](int id) { return id <= kScoreMapOption; }).empty()) {
    // Ids 9 to 99 and 116 to 199 are dropped, and if nothing else was given, an empty list
    // replaces the old one. With only ids above 200 the list stays as it was.
    parameters.lists[list] = WithIds(
        options, [](int id) { return IsGeneralPatternOption(id) || id == kScoreMapOption; });
  }
  // Storing comes last, so a refused option leaves the image unchanged. It happens even if no
  // option fitted, and the image then has parameters.
  StorePMParameters(image, std::move(parameters));
}

OptionList GetMatchPattern4Options(const GRImage_struct* image, uint32_t algorithm,
                                   OptionSpan options) {
  if (!HasPMParameters(image) || std::ranges::any_of(options, IsGeneralPatternOption, &Option::id))
    return {options.begin(), options.end()};
  const PMParametersData stored = GetPMParameters(image);
  // Algorithms 1 to 3 select lists 0 to 2. An algorithm of 0 wraps to the largest unsigned value
  // and gets an empty list, as does 4.
  OptionList list = algorithm - 1 <= kGradientList ? stored.lists[algorithm - 1] : OptionList{};
  Append(list, WithIds(options, [](int id) { return id == kScoreMapOption; }));
  return list;
}

OptionList GetTemplateAndAdvancedOptions(const GRImage_struct* image, OptionSpan options) {
  if (!HasPMParameters(image) || std::ranges::any_of(options, IsSecondGeometricGroup, &Option::id))
    return {};
  // A caller's ids above 28 neither block the stored list nor reach the result.
  OptionList list = WithIds(options, IsFirstGeometricGroup);
  Append(list, GetPMParameters(image).lists[kGeometricList]);
  return list;
}

}  // namespace PMParameters
