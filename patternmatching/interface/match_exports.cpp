/*
 * Offers the search to C callers and to the host. Both forms check the images, let Match merge the
 * template's stored options with the caller's and run the search, and then convert the matches
 * with the calibration of the searched image. The C form returns one array of records that hold
 * pixel and world values side by side, while the host form fills two separate reports.
 */
#include "frame/calls/export.h"
#include "gw/pattern_match.h"
#include "ovra/pattern_match.h"
#include "patternmatching/candidates/match_report.h"
#include "patternmatching/interface/match.h"
#include "patternmatching/store/parameters.h"
#include "platform/services/images/pixel_types.h"

using namespace PatternMatching;

namespace {

// By the bit depths that the images record. The C function does not compare those of U16 images,
// and only the search by grey values then refuses two of them.
void CheckImages(const GRImage_struct* image, const GRImage_struct* templateImage,
                 bool comparesBitDepths) {
  ThrowUnless(IsInteger(templateImage->type), kTypeNotSupported);
  ThrowUnless(image->type == templateImage->type, kTypesDiffer);
  ThrowUnless(!comparesBitDepths || BitDepthOf(image) == BitDepthOf(templateImage),
              kPatternBitDepthsDiffer);
}

std::vector<PatternMatchRecord> Match(const GRImage_struct* image,
                                      const GRImage_struct* templateImage, MatchRequest request) {
  // The request only views this list, so the list has to live until the search returns.
  const OptionList options =
      PMParameters::GetMatchPattern4Options(templateImage, request.algorithm, request.options);
  request.options = options;
  // An algorithm above 3 gives no matches and no error. 0 passes this line and is refused by
  // MatchPattern4Impl as a bad setup.
  if (request.algorithm > kByGradients) return {};
  return MatchPattern4Impl(image, templateImage, request);
}

PatternMatchRecord4 SideBySide(const PatternMatchRecord& pixels, const PatternMatchRecord& world) {
  // The initialiser follows the order of the fields, pixel value before world value. The corners
  // are arrays, which cannot be initialised from other arrays, so they start empty and are copied
  // below.
  PatternMatchRecord4 record{pixels.position,
                             world.position,
                             pixels.rotation,
                             world.rotation,
                             pixels.scale,
                             world.scale,
                             pixels.score,
                             world.score,
                             {},
                             {}};
  std::ranges::copy(pixels.corner, record.corner);
  std::ranges::copy(world.corner, record.calibratedCorner);
  return record;
}
// Callers read these records from memory, so a changed field must not alter their size unnoticed.
static_assert(sizeof(PatternMatchRecord4) == 104);

}  // namespace

extern "C" PatternMatchRecord4* ovraMatchPattern4(
    const GRImage_struct* image, const GRImage_struct* templateImage, uint32_t algorithm,
    int32_t requested, float minimumScore, const RotationAngleRange* ranges, int32_t rangeCount,
    const ROI_struct* roi, const AdvancedSetupDataOption_struct* options, int32_t optionCount,
    int32_t* matchCount) {
  // Counts the records as they are written, and lives outside the lambda because the count is
  // reported after it has ended.
  int32_t found = 0;
  const auto match = [&] {
    CheckImages(image, templateImage, templateImage->type != OVRA_IMAGE_U16);
    const std::vector<PatternMatchRecord> matches =
        Match(image, templateImage,
              {algorithm, requested, minimumScore, CallerElements(ranges, rangeCount), roi,
               CallerElements(options, optionCount)});
    const ImageCalibrationView calibration(image);
    CallerResult<PatternMatchRecord4> records = NewResult<PatternMatchRecord4>(matches.size());
    for (const PatternMatchRecord& pixels : matches)
      records.get()[found++] =
          SideBySide(pixels, ConvertMatchToCalibratedReport(pixels, calibration));
    return records;
  };
  // The ranges must not be null even if their number is 0.
  PatternMatchRecord4* records =
      CCallReturning(40550, {Read(image), Read(templateImage), NotNull(ranges, matchCount)}, match);
  // On failure the count becomes 0, however many records had been written by then.
  SetIfGiven(matchCount, records ? found : 0);
  return records;
}

extern "C" void GW_MatchPattern4(const GW_GRImage_struct* image,
                                 const GW_GRImage_struct* templateImage, uint32_t algorithm,
                                 int32_t requested, float minimumScore, GWHandle ranges,
                                 const GW_ROI* roi, GWHandle options, GWHandle pixelReport,
                                 GWHandle calibratedReport, int32_t* matchCount,
                                 GW_Error_struct* error) {
  GWCall(40548, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    const AutoROI region = AutoROI::OrEmpty(roi);
    // Here U8 images are exempt from the comparison of bit depths, where the C form exempts U16.
    CheckImages(searched, pattern, pattern->type != OVRA_IMAGE_U8);
    ThrowUnless(algorithm != kByGradients || !PMParameters::HasExclusivePreset(pattern),
                kPatternAlgorithmNotLearned);
    std::vector<PatternMatchRecord> matches =
        Match(searched, pattern,
              {algorithm, requested, minimumScore, HostElements<const RotationAngleRange>(ranges),
               region, HostOptions(options)});
    // The pixel report has to be filled first, because the loop below overwrites the same records
    // with calibrated ones.
    AssignCandidates(matches, *CZRGWArray<GWCandidate>(pixelReport));
    const ImageCalibrationView calibration(searched);
    for (PatternMatchRecord& match : matches)
      match = ConvertMatchToCalibratedReport(match, calibration);
    AssignCandidates(matches, *CZRGWArray<GWCandidate>(calibratedReport));
    SetIfGiven(matchCount, matches.size());
  });
}
