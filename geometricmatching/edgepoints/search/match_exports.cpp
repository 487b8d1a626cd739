/*
 * Runs the geometric matcher for outside callers through four entry points. Three of them turn
 * option structs or id-value entries into one option list, lay it over the setup made from the
 * match and curve options, and go through MatchForC, which returns an array of results. The fourth
 * loads a stored setup from the host's bytes and fills two host lists instead. In all of them the
 * setup is made inside the wrapped call, so that an error raised while reading options is handled
 * like one raised while matching.
 */
#include "frame/calls/export.h"
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/match_records.h"
#include "patternmatching/store/parameters.h"
#include "platform/services/images/pixel_types.h"

using namespace GeometricMatching;
using namespace GeometricMatching::GHT;

namespace {

using Result = CalibratedGeometricMatchResult_struct;

// Callers share the layout of these structs in memory. A field added or resized would shift what
// they read and write, so the build stops here.
static_assert(sizeof(Result) == 116 && sizeof(GHTAdvancedMatchOptions2_struct) == 104);

// The two lists run in parallel: entry i of both is the same match, so `calibrated` must be as
// long as `pixel`.
CallerResult<Result> NewResults(const GHTMatches& matches) {
  auto results = NewResult<Result>(matches.pixel.size());
  for (size_t i = 0; i < matches.pixel.size(); ++i) {
    results.get()[i].pixel = ResultOf(matches.pixel[i]);
    AddCalibratedMatchFields(matches.calibrated[i], results.get()[i]);
  }
  return results;
}

// A pointer to the function, so calls through it must pass every argument, even one with a
// default.
constexpr auto SetupOf = GHT_MatchSetupData::FromRecords;

// The ids, not the order, tie a value to its option, so a wrong number would set another option.
// Null gives an empty list, which overrides nothing.
OptionList ListOf(const GHTAdvancedMatchOptions_struct* o) {
  if (!o) return {};
  return {Entry(9, o->computeCorrelationScore),
          Entry(13, o->candidateListSize),
          Entry(11, o->refinementIterations),
          Entry(12, o->refinementConvergence),
          Entry(14, o->computeEdgeProximityScore),
          Entry(15, o->duplicateDistance),
          Entry(16, o->duplicateAngle),
          Entry(17, o->duplicateScale),
          Entry(18, o->duplicateOverlap),
          Entry(19, o->skipPoseRefinement),
          Entry(20, o->useCalibration),
          Entry(21, o->contrastMode),
          Entry(22, o->searchMode),
          Entry(23, o->candidateFactor),
          Entry(24, o->resultFactor)};
}

// The 15 shared entries come first, then three more. The null check has to precede taking the
// address of `common`.
OptionList ListOf(const GHTAdvancedMatchOptions2_struct* o) {
  if (!o) return {};
  OptionList list = ListOf(&o->common);
  list.insert(list.end(),
              {Entry(25, o->contourIterations), Entry(26, o->scoreMode), Entry(27, o->angleStep)});
  return list;
}

// The last entry of each known id; all but the real numbers lose their fraction before the check.
OptionList LenientList(OptionSpan entries) {
  OptionList list;
  // Ids above 28 are dropped, and the list comes out in ascending order with at most one entry per
  // id.
  for (uint16_t id = 0; id <= 28; ++id) {
    // Searching backwards finds the last entry first: of (21, 0) and (21, 1), the second counts.
    const auto last = std::ranges::find(entries.rbegin(), entries.rend(), id,
                                        &AdvancedSetupDataOption_struct::id);
    // Under id 11, 2.9 becomes 2, while 0.75 under id 17 stays as it is.
    const bool real = id == 12 || (id >= 15 && id <= 18);
    if (last != entries.rend()) list.push_back({id, real ? last->value : std::trunc(last->value)});
  }
  return list;
}

void CheckBitDepths(const GRImage_struct* image, const GRImage_struct* templateImage) {
  // Only a 16-bit template sets a condition. A signed and an unsigned image go together if their
  // bit depths are equal; with any other template the image is not looked at.
  if (IsOneOf<PixelI16, PixelU16>(templateImage->type))
    ThrowUnless(
        IsOneOf<PixelI16, PixelU16>(image->type) && BitDepthOf(image) == BitDepthOf(templateImage),
        kPatternBitDepthsDiffer);
}

// The default of `name` is evaluated where the call stands, so it is the name of the entry point.
// A helper put between the two would pass on its own name instead.
Result* MatchForC(uint32_t id, const GRImage_struct* image, const GRImage_struct* templateImage,
                  const GeometricMatchOptions_struct* options, const ROI_struct* roi,
                  uint64_t* count, FunctionRef<GHT_MatchSetupData()> setup,
                  const char* name = __builtin_FUNCTION()) {
  // Set before anything can fail, so that a failed call leaves 0 and not the caller's old value.
  SetIfGiven(count, 0);
  const auto match = [&] {
    // Without options, one match with a score of at least 800 is sought.
    const GHTMatches matches =
        MatchGHTTemplate(image, templateImage, setup(), options ? int32_t(options->matchCount) : 1,
                         options ? options->minimumScore : 800, roi);
    auto results = NewResults(matches);
    // Follows the making of the results, so the count never announces an array that could not be
    // made.
    SetIfGiven(count, matches.pixel.size());
    return results;
  };
  return CCallReturning(id, {Read(image), Read(templateImage)}, match, name);
}

}  // namespace

extern "C" Result* ovraMatchGeometricPattern3(const GRImage_struct* image,
                                              const GRImage_struct* templateImage,
                                              const CurveOptions* curveOptions,
                                              const GeometricMatchOptions_struct* options,
                                              const GHTAdvancedMatchOptions_struct* advanced,
                                              const ROI_struct* roi, uint64_t* count) {
  // The lambda holds references to the parameters. It runs before this function returns, while
  // they are still alive.
  return MatchForC(40416, image, templateImage, options, roi, count,
                   [&] { return WithOptions(SetupOf(options, curveOptions), ListOf(advanced)); });
}

extern "C" Result* ovraMatchGeometricPattern4(const GRImage_struct* image,
                                              const GRImage_struct* templateImage,
                                              const CurveOptions* curveOptions,
                                              const GeometricMatchOptions_struct* options,
                                              const GHTAdvancedMatchOptions2_struct* advanced,
                                              const ROI_struct* roi, uint64_t* count) {
  // The type of `advanced` picks the longer option list here.
  return MatchForC(40632, image, templateImage, options, roi, count,
                   [&] { return WithOptions(SetupOf(options, curveOptions), ListOf(advanced)); });
}

extern "C" Result* ovraMatchGeometricPattern5(const GRImage_struct* image,
                                              const GRImage_struct* templateImage,
                                              const GeometricMatchOptions_struct* options,
                                              const AdvancedSetupDataOption_struct* entries,
                                              int32_t entryCount, const ROI_struct* roi,
                                              uint64_t* count) {
  return MatchForC(40640, image, templateImage, options, roi, count, [&] {
    // Comes before the entries are read, so differing bit depths are reported ahead of a faulty
    // entry.
    CheckBitDepths(image, templateImage);
    const OptionList list = LenientList(CallerElements(entries, entryCount));
    // Faulty curve options are reported before faulty ranges, as in the other forms.
    CurveOptions curves = kDefaultCurveOptions;
    // The list serves twice: here for the curve options, which start from the defaults as this
    // form takes no curve struct, and below for the match options.
    for (const auto& [id, value] : list) SetCurveOption(curves, id, value, FilterCoding::kPlain);
    auto setup = WithOptions(SetupOf(options, &curves), list);
    setup.advancedOptions = {Entry(22, setup.options.searchMode)};  // keeps stored options out
    return setup;
  });
}

extern "C" void GW_MatchGeometricPattern_v3(GW_GRImage_struct* image,
                                            GW_GRImage_struct* templateImage, GWHandle setup,
                                            int32_t matchCount, float minimumScore,
                                            const GW_ROI* roi, uint32_t* count, GWHandle matches,
                                            GWHandle calibratedMatches, GW_Error_struct* error) {
  GWCall(1089, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* learnt) {
    SetIfGiven(count, 0);
    const AutoROI region = AutoROI::OrEmpty(roi);
    CheckBitDepths(searched, learnt);
    // A template with an exclusive preset is refused before the stored setup is loaded.
    ThrowUnless(!PMParameters::HasExclusivePreset(learnt), kPatternAlgorithmNotLearned);
    const GHTMatches found = MatchGHTTemplate(
        searched, learnt, LoadSetup<GHT_MatchSetupData>(HostElements<uint8_t>(setup)), matchCount,
        minimumScore, region);
    FillHostMatches(found.pixel, matches);
    FillHostMatches(found.calibrated, calibratedMatches);
    // Set last, so the count stays 0 if filling either list fails.
    SetIfGiven(count, found.pixel.size());
  });
}
