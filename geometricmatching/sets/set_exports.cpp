/*
 * Lets C callers and the host learn, match, save, load and close sets of several templates. The
 * sets live in kSets; C callers hold a pointer to one, the host a reference number that kSets.Of
 * turns into that pointer. Most exports pass their checks, with HoldSet among them where a set
 * already exists, and a body to a call wrapper. Both ways of matching take the label of a match
 * from the set's entry at its templateIndex.
 */
#include "frame/calls/image_lists.h"
#include "frame/objects/session_handles.h"
#include "geometricmatching/sets/feature_records.h"
#include "geometricmatching/sets/template_set.h"
#include "platform/services/regions/roi.h"

using namespace GeometricMatching;

// Adds nothing to the model, so a model in braces is enough to make a set.
struct MultipleGeometricPattern_struct : MultipleTemplateModel {};

namespace {

using Set = MultipleGeometricPattern_struct;

// closeFunction must stay equal to the name of the export at the end.
constexpr SessionHandles<Set, kNotAMultiTemplate> kSets{
    {.name = "OVRAGMMultipleTemplate",
     .olderComponent = "OVRALumeno",
     .olderName = "OVRAGMMultipleTemplate",
     .closeFunction = "GW_GMMultipleTemplateClose"}};

// Reading is the default; a caller that changes the set must ask for write access.
Step HoldSet(const Set* set, Access access = Access::kRead) { return kSets.Hold(set, access); }

MultipleTemplateModel Learn(ImageList images, std::span<const std::string> names) {
  MultipleTemplateModel model;
  // The locked call deals in status codes, so StatusOf turns an exception into one inside it and
  // ThrowIfError throws again outside. The model is returned only after that check.
  ThrowIfError(RunWithImagesLocked(images, {}, [&] {
    return StatusOf([&] { model = LearnMultipleGeometricPatternsImpl(images, names); });
  }));
  return model;
}

// copy() cuts the text at kLongestSetText, adds no terminator and returns the count copied, which
// is where the terminator goes: "ab" puts it at field[2]. The field needs room for kLongestSetText
// + 1 characters.
void CopyText(std::string_view text, char* field) {
  field[text.copy(field, kLongestSetText)] = '\0';
}

std::vector<std::string> HostStrings(GWHandle list) {
  std::vector<std::string> strings;
  for (const GWHandle text : HostElements<GWHandle>(list)) strings.emplace_back(HostString(text));
  return strings;
}

std::vector<MatchOptions> HostMatchOptions(GWHandle list) {
  std::vector<MatchOptions> options;
  for (const auto& entry : HostElements<TemplateMatchOptionsEntry>(list))
    options.push_back(BuildMatchOptions(entry));
  return options;
}

}  // namespace

extern "C" Set* ovraLearnMultipleGeometricPatterns(GRImage_struct* const* templateImages,
                                                   uint32_t count, const char* const* labels) {
  return CCallReturning(
      606, {NotNull(templateImages, labels), Require(count != UINT32_MAX, kCapacityExceeded)}, [&] {
        std::vector<std::string> names;
        // A std::string must not be made from a null pointer, so a null label becomes an empty
        // name.
        for (const char* label : std::span(labels, count)) names.emplace_back(label ? label : "");
        return kSets.New({Learn({templateImages, count}, names)});
      });
}

extern "C" int ovraSetMultipleGeometricPatternsOptions(
    Set* set, const char* label, const CurveOptions* curveOptions,
    const GeometricMatchOptions_struct* options, const GPMAdvancedMatchOptions2_struct* advanced) {
  return CCall(607, {HoldSet(set, Access::kWrite), NotNull(label)}, [&] {
    // Converted before the entry is touched, so a failure here leaves the set as it was. The
    // result replaces all the entry's options: null match options bring back one match and a score
    // of 800, not the earlier values.
    const MatchOptions converted = ConvertMatchOptions(curveOptions, options, advanced);
    set->entries[set->IndexOf(label)].options = converted;
  });
}

extern "C" ExtendedGeometricMatchRecord* ovraMatchMultipleGeometricPatterns(
    const GRImage_struct* image, const Set* set, const ROI_struct* roi, int32_t* count) {
  // Set before the checks, so that a failed call reports no matches.
  SetIfGiven(count, 0);
  return CCallReturning(608, {Read(image), HoldSet(set)}, [&] {
    const FeatureMatches matches = set->Match(image, roi);
    auto records = ConvertToExtendedMatchRecords(matches);
    // The conversion leaves the labels empty because it doesn't know the set. Records and matches
    // share their order.
    for (size_t i = 0; i < matches.size(); ++i)
      CopyText(set->entries[matches[i].templateIndex].name, records.get()[i].label);
    SetIfGiven(count, matches.size());
    return records;
  });
}

extern "C" int ovraWriteMultipleGeometricPatternFile(const Set* set, const char* path,
                                                     const char* description) {
  return CCall(40359, {HoldSet(set), NotNull(path)}, [&] {
    WriteMultipleGeometricPatternFileImpl(*set, path, description ? description : "");
  });
}

extern "C" Set* ovraReadMultipleGeometricPatternFile(const char* path, char description[256]) {
  return CCallReturning(40358, {NotNull(path)}, [&] {
    const StoredTemplateSet stored = ReadMultipleGeometricPatternFileImpl(path);
    // The caller's field is optional, and a longer description is cut to fit.
    if (description) CopyText(stored.description, description);
    return kSets.New({*stored.set});
  });
}

extern "C" void GW_LearnMultipleGeometricPatterns(GWHandle templateImages, GWHandle labels,
                                                  GWHandle options, uint32_t* set,
                                                  GW_Error_struct* error) {
  GWCall(609, error, {NotNull(set)}, [&] {
    const std::vector<std::string> names = HostStrings(labels);
    MultipleTemplateModel model = Learn(ReferencedImages(templateImages), names);
    // Without options from the host, the set keeps those it got in learning.
    if (HostCount(options)) model.OverrideOptions(HostMatchOptions(options), names);
    kSets.NewForHost({std::move(model)}, set);
  });
}

extern "C" void GW_MatchMultipleGeometricPatterns(GW_GRImage_struct* image, uint32_t refnum,
                                                  GWHandle options, GWHandle names,
                                                  const GW_ROI* roi, GWHandle matches,
                                                  GWHandle calibratedMatches, GWHandle labels,
                                                  GW_Error_struct* error) {
  // Looked up before the call because its list of checks already needs the pointer.
  const Set* stored = kSets.Of(refnum, error);
  GWCall(610, error, {Read(image), HoldSet(stored)}, [&](auto* searched) {
    const AutoROI region = AutoROI::OrEmpty(roi);
    // The host's options hold for this search only. They go into a copy, as the stored set is held
    // just for reading.
    MultipleTemplateModel set = *stored;
    set.OverrideOptions(HostMatchOptions(options), HostStrings(names));
    const FeatureMatches found = set.Match(searched, region);
    FillHostMatches(found, matches, calibratedMatches);
    const CZRGWArray<TypedArray1D<char>> texts(labels);
    // Label i belongs to match i in both match arrays.
    texts->Resize(found.size());
    for (size_t i = 0; i < found.size(); ++i)
      (*texts)[i].Assign(set.entries[found[i].templateIndex].name);
  });
}

extern "C" void GW_ReadMultipleGeometricTemplate(uint32_t* set, const char* path,
                                                 GWHandle description, GW_Error_struct* error) {
  GWCall(40360, error, {NotNull(set, path)}, [&] {
    const StoredTemplateSet stored = ReadMultipleGeometricPatternFileImpl(path);
    CZRGWArray<char>(description)->Assign(stored.description);
    kSets.NewForHost({*stored.set}, set);
  });
}

extern "C" void GW_WriteMultipleGeometricTemplate(uint32_t refnum, const char* path,
                                                  const char* description, GW_Error_struct* error) {
  const Set* set = kSets.Of(refnum, error);
  GWCall(40361, error, {HoldSet(set), NotNull(path, description)},
         [&] { WriteMultipleGeometricPatternFileImpl(*set, path, description); });
}

extern "C" void GW_DisposeMultipleGeometricTemplate(uint32_t refnum, GW_Error_struct* error) {
  // Closing has to run even if `error` already holds an earlier failure, or the set would stay
  // open.
  GWCall(40362, error, {EvenAfterError()}, [&] { kSets.Close(refnum); });
}

// The function that kSets names for closing a session; it gets the object itself, not a reference
// number.
extern "C" int GW_GMMultipleTemplateClose(void* session) {
  return DestroyThreadSafeObject(session);
}
