/*
 * Exported entry points that find matches of a template in an image, refine given matches, or
 * prepare the stored setup that later calls read. One family takes option structs and either
 * returns records or fills an Array1D, the other takes host handles and a setup kept as bytes.
 * Both turn their arguments into a MatchSetup2 and end in RunMatchPattern2Search or
 * RefineMatchesImpl. That work runs in lambdas handed to a wrapper along with a number and the
 * images, so conversions that throw belong inside the lambda.
 */
#include "frame/calls/rectangle_arguments.h"
#include "gw/sample_matching.h"
#include "patternmatching/candidates/match_calls.h"
#include "patternmatching/samples/samples.h"
#include "patternmatching/samples/second/search/match_samples.h"
#include "patternmatching/samples/second/setup_calls.h"

using namespace PatternMatching;

namespace {

using Matches = std::vector<PatternMatchRecord>;
using Options = MatchPatternOptions_struct;
using AdvancedOptions = MatchPatternAdvancedOptions_struct;

// The record in memory up to the end of degrees, which starts at byte 732 (732 + 360 = 1092). It
// is not the size of the stored form, which LoadMatchSetup2 requires to be 1088 bytes. The
// assertion fails if a field before degrees changes the layout.
constexpr size_t kShownSetupSize = 1092;
static_assert(offsetof(GW_MatchSetup2, degrees) + 360 == kShownSetupSize);

// A null rectangle gives a default area, which stands for the whole image. A negative rectangle
// throws before its bounds are taken. The rotated part stays unset here, since a Rect_struct has
// upright sides.
SampledArea AreaOf(const Rect_struct* rectangle) {
  if (!rectangle) return {};
  ThrowIfError(NotNegative(*rectangle).failure);
  return {BoundsOf(*rectangle)};
}

// Shared by the searches that take option structs. A nonzero matchFactor is refused before a setup
// is built. The match count and least score do not enter the setup but go to the search as
// arguments of their own.
Matches MatchPattern2FromOptions(const GRImage_struct* image, const GRImage_struct* templateImage,
                                 const Options* given, const AdvancedOptions* advanced,
                                 const SampledArea& area) {
  const Options options = OptionsOrDefault(given);
  ThrowUnless(options.matchFactor == 0, kPatternBadMatchFactor);
  return RunMatchPattern2Search(image, templateImage, area,
                                MatchSetup2FromOptions(options, advanced), options.matchCount,
                                options.minimumScore);
}

// Refining reads only what goes into the setup: matchFactor, matchCount and minimumScore of the
// options are neither checked nor used on this path.
Matches RefineMatchesFromOptions(const GRImage_struct* image, const GRImage_struct* templateImage,
                                 std::span<const PatternMatchRecord> matches,
                                 const Options* options, const AdvancedOptions* advanced) {
  return RefineMatchesImpl(image, templateImage,
                           MatchSetup2FromOptions(OptionsOrDefault(options), advanced),
                           CandidatesOf(matches));
}

// A typed array is one pointer to an Array1D, so the caller's pointer can stand for one.
void ReportToArray(Array1D* array, FunctionRef<Matches()> find) {
  // The cast applies to the parameter itself, the pointer variable, and not to the array behind
  // it. The reference therefore lasts no longer than this call and must not be kept.
  ReportCandidates(reinterpret_cast<TypedArray1D<GWCandidate>&>(array), nullptr, find);
}

Matches RecordsOf(std::span<const GWCandidate> candidates) {
  // Sized in advance because transform writes through begin() and adds no elements. The order of
  // the candidates is kept.
  Matches matches(candidates.size());
  std::ranges::transform(candidates, matches.begin(), ToPatternMatchRecord);
  return matches;
}

// Empty bytes give the default setup, and a size other than the stored one throws. Call it inside
// the wrapped lambda.
MatchSetup2 HostSetup(GWHandle setup) {
  return LoadMatchSetup2(HostElements<const uint8_t>(setup));
}

// The default of name is evaluated at the place of the call, so it is the name of the exported
// function and not SetUpAdvanced. A helper put in between would change the name that RewriteSetup
// receives.
void SetUpAdvanced(GWHandle setup, GWHandle shift, GWHandle rotation, bool allowsPrivate,
                   GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto rewrite = [&](std::span<const uint8_t> bytes) {
    return AdvancedMatchSetup2(bytes, HostOptions(shift), HostOptions(rotation), allowsPrivate);
  };
  RewriteSetup(391, setup, error, rewrite, name);
}

}  // namespace

extern "C" PatternMatchRecord* ovraMatchPattern2(
    const GRImage_struct* image, const GRImage_struct* templateImage, const Options* options,
    const AdvancedOptions* advanced, const Rect_struct* rectangle, int32_t* matchCount) {
  // AreaOf can throw, so it is called in the lambda and not among the arguments of ReturnMatches.
  return ReturnMatches(40272, {Read(image), Read(templateImage)}, matchCount, [&] {
    return MatchPattern2FromOptions(image, templateImage, options, advanced, AreaOf(rectangle));
  });
}

extern "C" PatternMatchRecord* ovraMatchPattern3(const GRImage_struct* image,
                                                 const GRImage_struct* templateImage,
                                                 const Options* options,
                                                 const AdvancedOptions* advanced,
                                                 const ROI_struct* roi, int32_t* matchCount) {
  // Differs from ovraMatchPattern2 in its number and in the region, which may be rotated here.
  return ReturnMatches(40471, {Read(image), Read(templateImage)}, matchCount, [&] {
    return MatchPattern2FromOptions(image, templateImage, options, advanced, SampledAreaOf(roi));
  });
}

extern "C" PatternMatchRecord* ovraRefineMatches(const GRImage_struct* image,
                                                 const GRImage_struct* templateImage,
                                                 const PatternMatchRecord* matches, int32_t count,
                                                 const Options* options,
                                                 const AdvancedOptions* advanced,
                                                 int32_t* refinedCount) {
  // count is the length of the matches passed in, while refinedCount is handed on for the result.
  return ReturnMatches(40274, {Read(image), Read(templateImage)}, refinedCount, [&] {
    return RefineMatchesFromOptions(image, templateImage, CallerElements(matches, count), options,
                                    advanced);
  });
}

extern "C" int Ord_303(const GRImage_struct* image, const GRImage_struct* templateImage,
                       const Options* options, const Rect_struct* rectangle, Array1D* matches) {
  // Without advanced options the setup keeps its defaults for them. The output array is checked
  // for null along with the images, before the search begins.
  return CCall(40181, {Read(image), Read(templateImage), NotNull(matches)}, [&] {
    ReportToArray(matches, [&] {
      return MatchPattern2FromOptions(image, templateImage, options, nullptr, AreaOf(rectangle));
    });
  });
}

extern "C" int Ord_304(const GRImage_struct* image, const GRImage_struct* templateImage,
                       const Array1D* matches, const Options* options, Array1D* refined) {
  return CCall(40181, {Read(image), Read(templateImage), NotNull(matches, refined)}, [&] {
    // Copied out before ReportToArray gets the output array, so the given matches stay whole even
    // if the caller passes one array as both input and output.
    const Matches given = RecordsOf(ElementsOf<GWCandidate>(matches));
    ReportToArray(refined, [&] {
      return RefineMatchesFromOptions(image, templateImage, given, options, nullptr);
    });
  });
}

extern "C" void GW_MatchPattern2(const GW_GRImage_struct* image, GWHandle rectangle,
                                 const GW_GRImage_struct* templateImage, GWHandle setup,
                                 int32_t requested, float minimumScore, GWHandle matches,
                                 int32_t* matchCount, GW_Error_struct* error) {
  GWCall(394, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    SampledArea area;
    // A rectangle that does not have exactly four elements is not an error: area stays at its
    // default and the whole image is searched. An empty host array is thus the way to give no
    // rectangle.
    if (HostElements<const int32_t>(rectangle).size() == 4) area.corners = HostBounds(rectangle);
    ReportCandidates(*CZRGWArray<GWCandidate>(matches), matchCount, [&] {
      return RunMatchPattern2Search(searched, pattern, area, HostSetup(setup), requested,
                                    minimumScore);
    });
  });
}

extern "C" void GW_MatchPattern3(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const GW_GRImage_struct* templateImage, GWHandle setup,
                                 int32_t requested, float minimumScore, GWHandle matches,
                                 int32_t* matchCount, GW_Error_struct* error) {
  // The region and the setup are both converted within the inner lambda, at the time
  // ReportCandidates asks for the matches.
  GWCall(40465, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    ReportCandidates(*CZRGWArray<GWCandidate>(matches), matchCount, [&] {
      return RunMatchPattern2Search(searched, pattern, SampledAreaOf(AutoROI::OrEmpty(roi)),
                                    HostSetup(setup), requested, minimumScore);
    });
  });
}

extern "C" void GW_RefineMatches(const GW_GRImage_struct* image,
                                 const GW_GRImage_struct* templateImage, GWHandle setup,
                                 GWHandle matches, GWHandle refined, const void*,
                                 GW_Error_struct* error) {
  GWCall(406, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    // As in Ord_304, the input is copied before the output array is handed on, so both handles may
    // name the same array. The unnamed pointer parameter is not read but holds its place in the
    // signature.
    const Matches given = RecordsOf(*CZRGWArray<GWCandidate>(matches));
    ReportCandidates(*CZRGWArray<GWCandidate>(refined), nullptr, [&] {
      return RefineMatchesImpl(searched, pattern, HostSetup(setup), CandidatesOf(given));
    });
  });
}

// Builds the setup from nothing: the lambda ignores the bytes it is given, so advanced options set
// earlier are lost. Call this first and the advanced setup afterwards, which starts from the
// stored bytes.
extern "C" void GW_SetupMatchPattern2(GWHandle setup, uint32_t mode, int32_t minimumContrast,
                                      int32_t subpixel, GWHandle ranges, GW_Error_struct* error) {
  RewriteSetup(402, setup, error, [&](auto) {
    // The host counts modes from 0.
    return MatchSetup2(mode + 1, minimumContrast, subpixel,
                       HostElements<const RotationAngleRange>(ranges));
  });
}

extern "C" void GW_AdvancedSetupMatchPattern2(GWHandle setup, GWHandle shiftOptions,
                                              GWHandle rotationOptions, GW_Error_struct* error) {
  SetUpAdvanced(setup, shiftOptions, rotationOptions, /*allowsPrivate=*/false, error);
}

// Here rotation option 9 sets rotationValue. In the function above the same option sets
// keepsScoreMap, as option 10 does in both.
extern "C" void GW_AdvancedSetupMatchPattern2_Private(GWHandle setup, GWHandle shiftOptions,
                                                      GWHandle rotationOptions,
                                                      GW_Error_struct* error) {
  SetUpAdvanced(setup, shiftOptions, rotationOptions, /*allowsPrivate=*/true, error);
}

// Shows the fields of GW_MatchSetup2 up to the end of degrees. keepsScoreMap is added by
// MatchSetup2 and has no place in the record.
extern "C" int Priv_GetPM2MatchSetupDataFromString(GWHandle setup, GW_MatchSetup2* record,
                                                   GW_Error_struct* error) {
  return ShowSetup<MatchSetup2>(setup, record, kShownSetupSize, error);
}

// The same call as Priv_GetPM2MatchSetupDataFromString under another exported name; change the two
// together.
extern "C" int Priv_GPMMSDFS(GWHandle setup, GW_MatchSetup2* record, GW_Error_struct* error) {
  return ShowSetup<MatchSetup2>(setup, record, kShownSetupSize, error);
}
