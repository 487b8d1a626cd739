/*
 * Exports calls that read back what a learnt template image holds (levels, offsets, masks, angles,
 * options) and that change its stored match options. The ovra functions run their work through
 * CCall or CCallReturning and hand back a result, while the GW_ functions go through GWCall and
 * take an error struct. Both families meet in the shared helpers at the top, so a change there
 * reaches the two interfaces at once. The option and preset setters refuse an image without
 * template information before they store anything.
 */
#include "frame/calls/export.h"
#include "gw/pattern_learning.h"
#include "patternmatching/store/parameters.h"
#include "patternmatching/store/template_information.h"
#include "private/templates.h"

using namespace PatternMatching;
using namespace PMParameters;

namespace {

// Callers see -1 in each level when the information could not be obtained after clearing.
constexpr TemplateLevels kNoLevels{-1, -1, -1};

// Tests its own pointers because GetInformation calls it ahead of the NotNull check. If either
// pointer is null, neither output is written.
void ClearInformation(TemplateLevels* levels, TemplateOffsets* offsets) {
  if (!levels || !offsets) return;
  *levels = kNoLevels;
  *offsets = {};
}

// The options of the kind, and the presets.
std::pair<OptionList, OptionList> StoredOptionsOf(const GRImage_struct* image, int32_t kind) {
  // This test must precede the lookup, since kind - 1 becomes an index into the stored lists. A
  // kind outside the range yields two empty lists, so the presets are left out too, and nothing is
  // thrown here.
  if (kind < OVRA_LEARN_SAMPLES || kind > OVRA_LEARN_GRADIENTS) return {};
  const PMParametersData stored = GetPMParameters(image);
  return {stored.lists[kind - 1], stored.lists[kPresetList]};
}

// The count is always written, but options keeps its previous value for an empty list. For a
// filled list, release() gives up ownership of the copy, which then belongs to the caller.
void HandOut(const OptionList& list, AdvancedSetupDataOption_struct*& options, int32_t& count) {
  count = int32_t(list.size());
  if (count > 0) options = CopyToCaller(OptionSpan(list)).release();
}

// The template check comes first, for both operations. A reset ignores the presets passed in and
// stores an empty-initialised parameter set; a value that is neither reset nor apply throws before
// anything is stored.
void SetPresets(GRImage_struct* image, uint32_t operation, OptionSpan presets) {
  ThrowUnless(ImageHasTemplateInfo(image), kTemplateNotLearned);
  if (operation == OVRA_PRESETS_RESET) return StorePMParameters(image, {});
  ThrowUnless(operation == OVRA_PRESETS_APPLY, kPatternBadPresetOperation);
  SetPresetMatchOptionsImpl(image, presets);
}

// The default for name is evaluated where this helper is called, so CCall receives the name of the
// exported function rather than GetInformation.
int GetInformation(const GRImage_struct* image, GRImage_struct* mask, GRImage_struct* second,
                   int32_t kind, TemplateLevels* levels, TemplateOffsets* offsets,
                   const char* name = __builtin_FUNCTION()) {
  // Done outside CCall, so the outputs are already reset if the call fails at any point, its
  // argument checks included.
  ClearInformation(levels, offsets);
  return CCall(
      40552, {NotNull(levels, offsets), Read(image), WriteIfGiven(mask), WriteIfGiven(second)},
      [&] { GetTemplateInformationImpl(image, mask, second, kind, *levels, *offsets); }, name);
}

// Null option handles drop their lists.
void HostGetInformation(uint32_t id, const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                        GW_GRImage_struct* second, int32_t kind, TemplateLevels* levels,
                        TemplateOffsets* offsets, GWHandle kindOptions, GWHandle commonOptions,
                        GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // Works on the pointers GWCall supplies, not on the host's own structs. Clearing happens in
  // here, so levels and offsets stay untouched when GWCall never gets as far as running it. The
  // option arrays are assigned last: if GetTemplateInformationImpl throws, they keep their old
  // contents.
  const auto inform = [&](auto* learnt, auto* maskCopy, auto* secondCopy) {
    ClearInformation(levels, offsets);
    const auto [own, presets] = StoredOptionsOf(learnt, kind);
    GetTemplateInformationImpl(learnt, maskCopy, secondCopy, kind, *levels, *offsets);
    CZRGWArray<AdvancedSetupDataOption_struct>(kindOptions)->Assign(own);
    CZRGWArray<AdvancedSetupDataOption_struct>(commonOptions)->Assign(presets);
  };
  // The order of the image entries must match the parameters of inform: image, mask, second.
  // NotNull only checks and adds no parameter.
  GWCall(id, error,
         {Read(image), WriteIfGiven(mask), WriteIfGiven(second), NotNull(levels, offsets)}, inform,
         name);
}

}  // namespace

extern "C" int ovraGetTemplateInformation(const GRImage_struct* image, GRImage_struct* mask,
                                          int32_t kind, TemplateLevels* levels,
                                          TemplateOffsets* offsets) {
  return GetInformation(image, mask, nullptr, kind, levels, offsets);
}

extern "C" int ovraGetTemplateInformation2(const GRImage_struct* image, GRImage_struct* mask,
                                           GRImage_struct* secondImage, int32_t kind,
                                           TemplateLevels* levels, TemplateOffsets* offsets) {
  return GetInformation(image, mask, secondImage, kind, levels, offsets);
}

extern "C" TemplateInformation3* ovraGetTemplateInformation3(const GRImage_struct* image,
                                                             GRImage_struct* mask,
                                                             GRImage_struct* secondImage,
                                                             int32_t kind) {
  using Record = TemplateInformation3;
  // The record keeps ownership of its contents until it is returned, so an exception on the way
  // leaks nothing through a raw pointer. With three options for the kind and no presets,
  // kindOptionCount becomes 3 and commonOptionCount 0, and commonOptions stays as NewResult left
  // it.
  return CCallReturning(40655, {Read(image), WriteIfGiven(mask), WriteIfGiven(secondImage)}, [&] {
    auto record = NewResult<Record, &Record::kindOptions, &Record::commonOptions>();
    const auto [own, presets] = StoredOptionsOf(image, kind);
    record->levels = kNoLevels;
    GetTemplateInformationImpl(image, mask, secondImage, kind, record->levels, record->offsets);
    HandOut(own, record->kindOptions, record->kindOptionCount);
    HandOut(presets, record->commonOptions, record->commonOptionCount);
    return record;
  });
}

extern "C" void GW_GetTemplateInformation(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                          int32_t kind, TemplateLevels* levels,
                                          TemplateOffsets* offsets, GW_Error_struct* error) {
  // The null handles mean that this variant delivers no option lists.
  HostGetInformation(40551, image, mask, nullptr, kind, levels, offsets, nullptr, nullptr, error);
}

extern "C" void GW_GetTemplateInformation2(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                           GW_GRImage_struct* secondImage, int32_t kind,
                                           TemplateLevels* levels, TemplateOffsets* offsets,
                                           GW_Error_struct* error) {
  HostGetInformation(40628, image, mask, secondImage, kind, levels, offsets, nullptr, nullptr,
                     error);
}

// The host signature places offsets before levels, with kindOptions between them, whereas
// HostGetInformation expects levels first. Keep the arguments crossed over when editing either
// one.
extern "C" void GW_GetTemplateInformation3(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                           GW_GRImage_struct* secondImage, int32_t kind,
                                           TemplateOffsets* offsets, GWHandle kindOptions,
                                           TemplateLevels* levels, GWHandle commonOptions,
                                           GW_Error_struct* error) {
  HostGetInformation(40628, image, mask, secondImage, kind, levels, offsets, kindOptions,
                     commonOptions, error);
}

// The mask is mandatory here, unlike in the information calls, where it may be omitted.
extern "C" void GW_GetTemplateMask(const GW_GRImage_struct* templateImage, GW_GRImage_struct* mask,
                                   GW_Error_struct* error) {
  GWCall(40426, error, {Read(templateImage), Write(mask)},
         [](auto* learnt, auto* copy) { GetTemplateMaskImpl(learnt, copy); });
}

// Does the same work as GW_GetTemplateMask under a different function id.
extern "C" void Priv_GW_GetTemplateMask(const GW_GRImage_struct* templateImage,
                                        GW_GRImage_struct* mask, GW_Error_struct* error) {
  GWCall(40181, error, {Read(templateImage), Write(mask)},
         [](auto* learnt, auto* copy) { GetTemplateMaskImpl(learnt, copy); });
}

extern "C" void GW_PrivGetPMTemplateLearnAngles(const GW_GRImage_struct* image, int32_t kind,
                                                int32_t angles[2], GW_Error_struct* error) {
  GWCall(40181, error, {Read(image), NotNull(angles)}, [&](auto* learnt) {
    // Zeroed before the lookup, so a throw from GetTemplateLearnAngles leaves 0, 0 instead of
    // stale angles.
    angles[0] = angles[1] = 0;
    const DegreeRange range = GetTemplateLearnAngles(learnt, kind);
    angles[0] = range.lower;
    angles[1] = range.upper;
  });
}

// The answer is 0 in every case.
extern "C" void GW_IsSIPMFeatureAvailable(uint32_t* available) { SetIfGiven(available, 0); }

extern "C" int ovraSetAdvancedMatchPatternOptions(GRImage_struct* image, uint32_t algorithm,
                                                  const AdvancedSetupDataOption_struct* options,
                                                  int32_t numOptions) {
  return CCall(40654, {Write(image)}, [&] {
    ThrowUnless(ImageHasTemplateInfo(image), kTemplateNotLearned);
    // The subtraction is unsigned, so one comparison covers both ends: algorithm 1 gives list 0,
    // while algorithm 0 wraps to 4294967295 and is rejected.
    ThrowUnless(algorithm - 1 <= kGradientList, kPatternBadOptionMode);
    SetAdvancedPMOptionsImpl(image, algorithm - 1, CallerElements(options, numOptions));
  });
}

// Takes the list index directly, without the shift used by ovraSetAdvancedMatchPatternOptions:
// list 0 here corresponds to algorithm 1 there.
extern "C" void GW_SetPatternMatchingAdvancedOptions(GW_GRImage_struct* image, uint32_t list,
                                                     GWHandle options, GW_Error_struct* error) {
  GWCall(40651, error, {Write(image)}, [&](auto* learnt) {
    ThrowUnless(ImageHasTemplateInfo(learnt), kTemplateNotLearned);
    SetAdvancedPMOptionsImpl(learnt, list, HostOptions(options));
  });
}

extern "C" int ovraSetPresetMatchOptions(GRImage_struct* image, uint32_t operation,
                                         const AdvancedSetupDataOption_struct* presets,
                                         int32_t numPresets) {
  // CallerElements is evaluated before SetPresets starts, so the array and its count are processed
  // even for a reset, which then ignores them.
  return CCall(40652, {Write(image)},
               [&] { SetPresets(image, operation, CallerElements(presets, numPresets)); });
}

extern "C" void GW_SetPatternMatchPresetOptions(GW_GRImage_struct* image, uint32_t operation,
                                                GWHandle presets, GW_Error_struct* error) {
  GWCall(40650, error, {Write(image)},
         [&](auto* learnt) { SetPresets(learnt, operation, HostOptions(presets)); });
}

extern "C" void GW_AdvancedSetupMatchPattern3_Private(GWHandle setupData, GWHandle options,
                                                      GW_Error_struct* error) {
  // No image takes part, hence the empty list and a lambda without parameters. The parser's result
  // is returned to GWCall rather than dropped.
  GWCall(40342, error, {}, [&] {
    return ParseGPMAdvancedMatchSetup(*CZRGWArray<uint8_t>(setupData), HostOptions(options));
  });
}
