/*
 * Lets C and host callers make setups for learning and matching, adjust a match setup and learn a
 * contour template. A setup crosses the boundary as bytes: it is loaded from them on the way in
 * and saved to them on the way out, and no bytes stand for the default. C callers hold a record
 * that owns its bytes, the host an array. The template image needs its contour before a learn
 * setup is derived from it or a template is learnt.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/extraction/contour_extraction.h"
#include "geometricmatching/contours/list_results.h"
#include "geometricmatching/contourtemplates/contour_templates.h"

using namespace GeometricMatching;

namespace {

// The bytes are copied into memory that belongs to the record, so they live and go with it.
CallerResult<SetupData_struct> NewSetupData(auto setup) {
  auto record = NewResult<SetupData_struct, &SetupData_struct::data>();
  FillResultList(Lumeno::SaveToBytes(setup), record->data, record->size);
  return record;
}

}  // namespace

extern "C" SetupData_struct* ovraContourSetupLearnPattern(
    const GRImage_struct* templateImage, const AdvancedSetupDataOption_struct* options,
    uint32_t optionCount) {
  return CCallReturning(40587, {Read(templateImage), Require(options, kBadLearnSetup)}, [&] {
    return NewSetupData(SetupContourLearn(templateImage, {options, optionCount}));
  });
}

extern "C" void GW_ContourSetupLearnPattern(GW_GRImage_struct* templateImage, GWHandle setup,
                                            GWHandle options, GW_Error_struct* error) {
  GWCall(40456, error, {Read(templateImage)}, [&](auto* image) {
    WriteSetup(*CZRGWArray<uint8_t>(setup),
               [&] { return SetupContourLearn(image, HostOptions(options)); });
  });
}

// The record must be given, though it may be empty. The write lock is the one that
// LearnContourTemplate expects. The setup that was used is not handed back here, unlike in the
// host function.
extern "C" int ovraContourLearn(GRImage_struct* templateImage, const SetupData_struct* learnSetup,
                                const GRImage_struct* mask) {
  return CCall(40586, {Write(templateImage), ReadIfGiven(mask), NotNull(learnSetup)}, [&] {
    LearnContourTemplate(templateImage, CallerElements(learnSetup->data, learnSetup->size), mask);
  });
}

extern "C" void GW_ContourLearn(GW_GRImage_struct* templateImage, GWHandle setup,
                                GW_GRImage_struct* mask, GW_Error_struct* error) {
  GWCall(40449, error, {Write(templateImage), ReadIfGiven(mask)}, [&](auto* image, auto* edits) {
    const SetupSpan given = HostElements<uint8_t>(setup);
    GHTLearnSetup used = LearnContourTemplate(image, given, edits);
    // A setup that the host supplied is left alone. `given` is a view of the array that is
    // assigned here, so it must not be read afterwards.
    if (given.empty()) FillHostList(Lumeno::SaveToBytes(used), setup);
  });
}

extern "C" SetupData_struct* ovraContourSetupMatchPattern(
    const ContourMatchMode* mode, uint32_t subpixel, const CurveParameters* parameters,
    uint32_t useLearnCurveParameters, const MatchRangeEntry* ranges, uint32_t rangeCount) {
  // No pointer is required here, as null has a default below. The two integer switches become
  // bools, so 2 counts as on just like 1.
  return CCallReturning(40489, {}, [&] {
    return NewSetupData(SetupContourMatch(
        mode ? *mode : ContourMatchMode{.rotation = 1, .scale = 0, .occlusion = 0}, subpixel,
        parameters ? *parameters : kDefaultCurveParameters, useLearnCurveParameters,
        CallerElements(ranges, rangeCount)));
  });
}

extern "C" void GW_ContourSetupMatchPattern(const ContourMatchMode* mode, uint32_t subpixel,
                                            const CurveParameters* parameters,
                                            uint32_t useLearnCurveParameters, GWHandle setup,
                                            GWHandle ranges, GW_Error_struct* error) {
  // Unlike the C function, this one has no defaults for the mode and the parameters.
  GWCall(40457, error, {NotNull(mode, parameters)}, [&] {
    WriteSetup(*CZRGWArray<uint8_t>(setup), [&] {
      return SetupContourMatch(*mode, subpixel, *parameters, useLearnCurveParameters,
                               HostElements<const MatchRangeEntry>(ranges));
    });
  });
}

// Loads the setup, applies the options and saves it back into the same record. All that can throw
// comes before the record is changed, so after a failure the old setup is still whole.
extern "C" int ovraContourAdvancedSetupMatchPattern(SetupData_struct* matchSetup,
                                                    const AdvancedSetupDataOption_struct* options,
                                                    uint32_t optionCount) {
  return CCall(40491, {NotNull(matchSetup)}, [&] {
    const std::span<uint8_t> old = CallerElements(matchSetup->data, matchSetup->size);
    auto setup =
        WithOptions(LoadSetup<GHT_MatchSetupData>(old), CallerElements(options, optionCount));
    const SetupBytes bytes = Lumeno::SaveToBytes(setup);
    // Only an empty setup, or one of an older version, grows.
    if (bytes.size() > old.size()) {
      // The new block is allocated before the exchange, and the old one is freed at the end of
      // this scope. From then on `old` points to freed memory and must not be read.
      const CallerResult<uint8_t> outgrown(
          std::exchange(matchSetup->data, NewResult<uint8_t>(bytes.size()).release()));
    }
    std::ranges::copy(bytes, matchSetup->data);
    // A setup that shrinks keeps its block: 100 bytes written over 120 leave a size of 100.
    matchSetup->size = uint32_t(bytes.size());
  });
}
