/*
 * Builds, amends and unpacks the learn and match setups, which callers hold as host byte arrays.
 * The setup calls write fresh bytes without reading the old ones; the advanced calls load the
 * bytes, apply an option list and write the result back, starting from the defaults if the bytes
 * are empty. The Priv_ calls go the other way and copy stored values into C records. Exports
 * ending in _v2 and GW_ContourAdvancedSetupMatchPattern serve the GHT matcher, the other setup
 * calls GPM.
 */
#include "frame/calls/export.h"
#include "geometricmatching/setup/setups.h"

using namespace GeometricMatching;

// C callers pass these records by pointer, so a block or record that grows would shift what they
// read. The build stops here when a total size changes; members swapped within the same size go
// unnoticed.
static_assert(sizeof(GHTLearnOptions) == 80 && sizeof(GPMLearnOptions) == 128);
static_assert(sizeof(GW_GHTMatchSetup) == 176 && sizeof(GW_GPMMatchSetup) == 240);

namespace {

using HostBytes = CZRGWArray<uint8_t>;

template <class Setup>
void SetUpLearning(const CurveOptions* curveOptions, GWHandle setup) {
  // The constructor runs inside the lambda so that refused curve options also empty the array,
  // instead of leaving the former setup behind.
  WriteSetup(*HostBytes(setup), [&] { return Setup(curveOptions); });
}

template <class Setup>
void SetUpMatching(const SearchStrategyFlags& flags, bool subpixel,
                   const CurveOptions* curveOptions, bool useLearnCurveOptions, GWHandle setup,
                   GWHandle ranges) {
  // The braces fill a MatchRequest by position, so their order must follow its members.
  WriteSetup(*HostBytes(setup), [&] {
    return Setup({flags, subpixel, curveOptions, useLearnCurveOptions,
                  HostElements<const MatchRangeEntry>(ranges)});
  });
}

template <class Block>
void Show(const LearnSetup<Block>& setup, GW_GeometricLearnFlags& rest) {
  std::ranges::copy(setup.flags, rest.flags);
  rest.value = setup.value;
}

template <class Block>
void Show(const MatchSetup<Block>& setup, GW_GeometricMatchRanges& rest) {
  // Values leave in stored units, not in those of the setup call: a scale of 80 percent shows as
  // 0.8, and angles are clockwise.
  const auto shown = [](FloatInterval range) { return GW_FloatRange{range.first, range.second}; };
  const CZRGWArray<GW_FloatRange> angles(&rest.angles);
  // Must come before begin() is taken, because the transform writes through that iterator and
  // needs room for each range. No ranges give an empty array, which stands for all angles.
  angles->Resize(setup.angleRanges.size());
  std::ranges::transform(setup.angleRanges, angles->begin(), shown);
  rest.mode = setup.mode;
  rest.subpixel = setup.subpixel;
  rest.curveOptionsSetMask = setup.curveOptionsSetMask;
  rest.scale = shown(setup.scaleRange);
  rest.occlusion = shown(setup.occlusionRange);
}

// Fills a C record from setup bytes. The default argument takes the name of the calling function,
// so GWCall gets the name of the export and not of this helper. Returns the error's code if its
// status is set; otherwise, or without an error record, 0.
template <class Setup>
int Parse(GWHandle bytes, auto* record, GW_Error_struct* error,
          const char* name = __builtin_FUNCTION()) {
  const auto parse = [&] {
    // Loaded into a local first, so bytes that fail to load leave the record untouched. Unlike
    // LoadSetup, this does not take empty bytes for the defaults but hands them to the loader.
    Setup setup;
    Lumeno::LoadFromBytes(HostElements<const uint8_t>(bytes), setup);
    record->options = setup.options;
    Show(setup, record->rest);
  };
  GWCall(40181, error, {NotNull(record)}, parse, name);
  return error && error->status ? error->code : 0;
}

}  // namespace

extern "C" void GW_AdvancedSetupLearnGeometricPattern(GWHandle setup, GWHandle options,
                                                      GW_Error_struct* error) {
  GWCall(40343, error, {}, [&] {
    const HostBytes bytes(setup);
    WriteSetup(*bytes, [&] {
      constexpr uint16_t kPrivateOption = 16;
      auto amended = LoadSetup<GPMLearnSetup>(*bytes);
      // Options go in one at a time so that the first bad entry of the list decides the error: one
      // ahead of id 16 fails in Apply before the private id is met. Changes made by then are lost
      // with `amended`, and WriteSetup empties the bytes.
      for (const auto& option : HostOptions(options)) {
        ThrowUnless(option.id != kPrivateOption, kBadLearnSetup);
        amended.Apply({&option, 1});
      }
      return amended;
    });
  });
}

extern "C" void GW_AdvancedSetupMatchGeometricPattern_v2(GWHandle setup, GWHandle options,
                                                         GW_Error_struct* error) {
  GWCall(1094, error, {}, [&] {
    const HostBytes bytes(setup);
    WriteSetup(*bytes, [&] {
      const OptionSpan list = HostOptions(options);
      auto amended = WithOptions(LoadSetup<GHT_MatchSetupData>(*bytes), list);
      // The block gathers the options of successive calls, but this list is replaced: after lists
      // A and B the block holds both, advancedOptions only B. The entries are copied because the
      // span does not own them.
      amended.advancedOptions.assign(list.begin(), list.end());
      return amended;
    });
  });
}

// Leaves id 16 to ApplyOptions instead of refusing it up front.
extern "C" void GW_AdvancedSetupLearnGeometricPattern_Private(GWHandle setup, GWHandle options,
                                                              GW_Error_struct* error) {
  GWCall(40343, error, {},
         [&] { AmendSetup<GPMLearnSetup>(*HostBytes(setup), HostOptions(options)); });
}

extern "C" void GW_AdvancedSetupLearnGeometricPattern_v2(GWHandle setup, GWHandle options,
                                                         GW_Error_struct* error) {
  GWCall(1093, error, {},
         [&] { AmendSetup<GHTLearnSetup>(*HostBytes(setup), HostOptions(options)); });
}

extern "C" void GW_AdvancedSetupMatchGeometricPattern(GWHandle setup, GWHandle options,
                                                      GW_Error_struct* error) {
  GWCall(40342, error, {},
         [&] { AmendSetup<GPM_MatchSetupData>(*HostBytes(setup), HostOptions(options)); });
}

// Unlike GW_AdvancedSetupMatchGeometricPattern_v2, this keeps advancedOptions as loaded; only the
// block and curveOptionsSetMask change.
extern "C" void GW_ContourAdvancedSetupMatchPattern(GWHandle setup, GWHandle options,
                                                    GW_Error_struct* error) {
  GWCall(40458, error, {},
         [&] { AmendSetup<GHT_MatchSetupData>(*HostBytes(setup), HostOptions(options)); });
}

extern "C" void GW_SetupLearnGeometricPattern(const CurveOptions* curveOptions, GWHandle setup,
                                              GW_Error_struct* error) {
  GWCall(40262, error, {}, [&] { SetUpLearning<GPMLearnSetup>(curveOptions, setup); });
}

extern "C" void GW_SetupMatchGeometricPattern(const SearchStrategyFlags* flags, uint32_t subpixel,
                                              const CurveOptions* curveOptions,
                                              uint32_t useLearnCurveOptions, GWHandle setup,
                                              GWHandle ranges, GW_Error_struct* error) {
  // The body dereferences `flags`, hence the NotNull; null curve options are allowed and mean the
  // defaults. The integer switches turn into bool on the way, so any nonzero value counts as true.
  GWCall(40259, error, {NotNull(flags)}, [&] {
    SetUpMatching<GPM_MatchSetupData>(*flags, subpixel, curveOptions, useLearnCurveOptions, setup,
                                      ranges);
  });
}

extern "C" void GW_SetupLearnGeometricPattern_v2(const CurveOptions* curveOptions, GWHandle setup,
                                                 GW_Error_struct* error) {
  GWCall(1092, error, {}, [&] { SetUpLearning<GHTLearnSetup>(curveOptions, setup); });
}

extern "C" void GW_SetupMatchGeometricPattern_v2(const SearchStrategyFlags* flags,
                                                 uint32_t subpixel,
                                                 const CurveOptions* curveOptions,
                                                 uint32_t useLearnCurveOptions, GWHandle setup,
                                                 GWHandle ranges, GW_Error_struct* error) {
  GWCall(1091, error, {NotNull(flags)}, [&] {
    SetUpMatching<GHT_MatchSetupData>(*flags, subpixel, curveOptions, useLearnCurveOptions, setup,
                                      ranges);
  });
}

extern "C" int Priv_GetGHTLearnSetupDataFromString(GWHandle setup, GW_GHTLearnSetup* record,
                                                   GW_Error_struct* error) {
  return Parse<GHTLearnSetup>(setup, record, error);
}
// Does the same as the longer name. It calls Parse itself rather than that export, so that its own
// name is the one passed on.
extern "C" int Priv_GGHTLSDFS(GWHandle setup, GW_GHTLearnSetup* record, GW_Error_struct* error) {
  return Parse<GHTLearnSetup>(setup, record, error);
}

extern "C" int Priv_GetGHTMatchSetupDataFromString(GWHandle setup, GW_GHTMatchSetup* record,
                                                   GW_Error_struct* error) {
  return Parse<GHT_MatchSetupData>(setup, record, error);
}
extern "C" int Priv_GGHTMSDFS(GWHandle setup, GW_GHTMatchSetup* record, GW_Error_struct* error) {
  return Parse<GHT_MatchSetupData>(setup, record, error);
}

extern "C" int Priv_GetGPMLearnSetupDataFromString(GWHandle setup, GW_GPMLearnSetup* record,
                                                   GW_Error_struct* error) {
  return Parse<GPMLearnSetup>(setup, record, error);
}
extern "C" int Priv_GGPMLSDFS(GWHandle setup, GW_GPMLearnSetup* record, GW_Error_struct* error) {
  return Parse<GPMLearnSetup>(setup, record, error);
}

extern "C" int Priv_GetGPMMatchSetupDataFromString(GWHandle setup, GW_GPMMatchSetup* record,
                                                   GW_Error_struct* error) {
  return Parse<GPM_MatchSetupData>(setup, record, error);
}
extern "C" int Priv_GGPMMSDFS(GWHandle setup, GW_GPMMatchSetup* record, GW_Error_struct* error) {
  return Parse<GPM_MatchSetupData>(setup, record, error);
}
