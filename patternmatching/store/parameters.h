// The match options that a template image carries, and how they meet a caller's. Callers hold a
// lock on the image. Failures are thrown.
#pragma once

#include <array>

#include "COMSupport/px_extra_info.h"
#include "frame/objects/match_records.h"

namespace Lumeno {
inline void ExchangeFields(PropertyExchange& exchange, AdvancedSetupDataOption_struct& option) {
  exchange(option.id, option.value);
}
}  // namespace Lumeno

namespace PMParameters {

// The first three are those of the match algorithms 1 to 3.
enum List { kSampledList, kGreyValueList, kGradientList, kGeometricList, kPresetList, kListCount };

struct PMParametersData {
  std::array<OptionList, kListCount> lists;

  void Exchange(PropertyExchange& exchange);
};

inline constexpr ExtraInfoClass kPMParametersClass{
    .id = MakeGuid("6E6059E9-9439-4768-BD5F-D83F80E91DEE"),
    .version = 0x180000,
    .tooNew = kMatchDataTooNew,
    .learntFromPixels = true,
    .kind = kInfoCustomData};
using PMParametersExtraInfo = PXExtraInfo<kPMParametersClass, std::shared_ptr<PMParametersData>>;

// Whether the image carries a pattern template or an edge-point template.
bool ImageHasTemplateInfo(const GRImage_struct* image);

bool HasPMParameters(const GRImage_struct* image);
// Five empty lists when there are none. An image that has some must be U8, I16 or U16.
PMParametersData GetPMParameters(const GRImage_struct* image);
// Whether the presets have (0, 3), that of one application: it rules matching by gradients and by
// edge points out for the host, and has sample matches report half pixels.
bool HasExclusivePreset(const GRImage_struct* image);
// They and the template outlast the current write lock.
void StorePMParameters(GRImage_struct* image, PMParametersData parameters);
// For learners: stored parameters become five empty lists, and an image without any gets none.
void ResetPMParameters(GRImage_struct* image);

// Throws kPatternBadPreset.
PMParametersData ExpandPresetRecords(OptionSpan records);
// Without records nothing changes.
void SetPresetMatchOptionsImpl(GRImage_struct* image, OptionSpan records);

// Replaces one of the first four lists, if there are options for it, and drops all that came from
// presets. Geometric options have their id raised by kGeometricOptionBase.
inline constexpr uint16_t kGeometricOptionBase = 300;
void SetAdvancedPMOptionsImpl(GRImage_struct* image, uint32_t list, OptionSpan options);
// Whether edge-point matching takes these options, and if not, why. It is defined there.
Status ValidateGHTOptionList(OptionSpan options);

// Applies options to the stored setup of feature-based geometric matching, where it is defined.
Status ParseGPMAdvancedMatchSetup(TypedArray1D<uint8_t>& setup, OptionSpan options);

// The options of a pattern match by `algorithm`: the caller's, unless the template has stored
// lists, even empty ones, and the caller gives none of 0 to 8 and 100 to 115. Then the stored ones,
// and the caller's 200.
OptionList GetMatchPattern4Options(const GRImage_struct* image, uint32_t algorithm,
                                   OptionSpan options);

// What an edge-point match applies on top of a setup that has these options: its 0 to 9, 14 and 28
// and then the stored list. Nothing if it has any of 10 to 13 and 15 to 27, or none are stored.
OptionList GetTemplateAndAdvancedOptions(const GRImage_struct* image, OptionSpan options);

}  // namespace PMParameters
