/*
 * Implements the C functions that read text, train characters and verify text, and hands their
 * results over as memory the caller owns. Reads pass through ReadReport, which locks the objects,
 * applies the option records, reads, and builds the report type it was instantiated for. Training
 * and verification have similar shared helpers, so an exported function mostly just chooses an
 * error id, a report type or a file version. Applied options are written into the session itself,
 * so later calls without records work with them. Results sit in owning holders until everything
 * has succeeded.
 */
#include <algorithm>

#include "frame/calls/roi_result.h"
#include "frame/objects/host_array.h"
#include "ocr/interface/calls.h"
#include "ocr/interface/options.h"
#include "ocr/interface/reports.h"
#include "ocr/reading/training.h"
#include "ocr/reading/verification.h"
#include "platform/services/runtime/threads.h"
#include "private/ocr.h"

using namespace Ocr;

namespace {

// True for report types with an outlines member. This one test decides whether a report gets
// outlines or corners for each character, and which orientation the region is given in ReadReport.
template <class Report>
constexpr bool kHasOutlines = requires(Report report) {
  report.outlines;
};

// Copies one byte more than the text so that the terminating zero comes along: "AB" takes three
// bytes, and an empty text still yields a one-byte string instead of an empty block.
char* NewText(const std::string& text) {
  return CopyToCaller(std::span(text.c_str(), text.size() + 1)).release();
}

// Builds the report from the outside in, putting each new part into the holder's report as soon as
// it exists. The member pointers passed to NewResult name the fields that hold separately
// allocated parts, so a new pointer field has to be added there too.
template <class Report>
CallerResult<Report> NewReport(const Reading& reading, const TextRegion& region) {
  using Element = std::remove_pointer_t<decltype(Report::characters)>;
  CallerResult<Report> report;
  if constexpr (kHasOutlines<Report>) {
    report = NewResult<Report, &Report::text, &Report::characters, &Report::outlines>();
    report->outlines = HandToCaller(OutlinesOf(reading, region)).release();
  } else {
    report = NewResult<Report, &Report::text, &Report::characters>();
  }
  // Report types without a lineCount member skip this at compile time.
  if constexpr (requires { report->lineCount; }) report->lineCount = reading.lineCount;
  report->text = NewText(reading.text);
  // The array has its full length at once, but count rises with each element as it is begun. If
  // the text of the third of five characters cannot be allocated, count is already 3 and covers
  // the element in progress. This relies on count starting at zero.
  report->characters = NewResult<Element, &Element::character>(reading.characters.size()).release();
  for (const ReadCharacter& character : reading.characters) {
    Element& element = report->characters[report->count++];
    element.character = NewText(character.match.text);
    FillNumbers(element, character);
    if constexpr (!kHasOutlines<Report>)
      std::ranges::copy(CornersOf(character, region), element.corners);
  }
  return report;
}

// Each export fills this with braces, and the default for name is evaluated at that place, so it
// holds the export's name for the error report. Building a ReadCall inside a helper would record
// the helper's name instead.
struct ReadCall {
  uint32_t id;
  const GRImage_struct* image;
  Session* set;
  const ROI_struct* roi;
  std::optional<uint32_t> expectedLines{};
  const char* name = __builtin_FUNCTION();
};

// Without records the set's settings stay. Success leaves the last error as it is.
template <class Report>
Report* ReadReport(const ReadCall& call, const TextReadOptions* read = nullptr,
                   const auto*... records) {
  // Declared outside the lambda so that the report survives the locked section. It stays empty if
  // anything before the assignment throws.
  CallerResult<Report> report;
  SetThreadCore(ThreadTag::kC);
  // The set is locked for changing even though this is a read, because the settings and the
  // expected line count are written to it. It is dereferenced only inside the lambda, after Given
  // has checked it.
  const Status status = RunLocked({Given(call.set), Read(call.image), Changing(call.set)}, [&] {
    Session& set = *call.set;
    // The size of the pack tells "no records" from "null records". Without this test the default
    // null for read would reset the read settings on calls such as Ord_2083, which mean to keep
    // them.
    if (sizeof...(records) > 0) Apply(read, set.settings);
    (Apply(records, set.settings), ...);
    const TextRegion region =
        TextRegion::Of(call.image, call.roi, kHasOutlines<Report> ? kTopsInwards : kNoAnnulus);
    // The number is stored in the session. After a read that expects 3 lines, a read that names no
    // number also expects 3, unless something else changes it in between.
    set.expectedLines = call.expectedLines.value_or(set.expectedLines);
    // The record's valid characters are kept in this local for one read and never reach the
    // session. It must live until ReadText returns, as the request is built from it.
    ValidCharacters given;
    // The clamp bounds the copying: a count of -1 copies nothing, and one above OVRA_OCR_POSITIONS
    // copies that many entries.
    if (read)
      ApplyValidCharacters(*read, std::clamp<int>(read->validCount, 0, OVRA_OCR_POSITIONS), given);
    const bool firstGeneration = std::is_same_v<Report, TextReadReport>;
    // The request carries the caller's count unclamped next to the clamped list. Without a read
    // record, both come from the session through RequestOf.
    const ReadRequest request = read ? ReadRequest{given, read->validCount, firstGeneration}
                                     : RequestOf(set, firstGeneration);
    report = NewReport<Report>(ReadText(set, region, request), region);
  });
  if (status == kSuccess) return report.release();
  QBX_ProcessError(status, call.id, call.name);
  return nullptr;
}

// Applies both records before training, since TrainFromImage works from the session's settings. A
// null record resets its group, so it does not mean "keep what is set"; TrainWithOwnSettings
// serves that case.
int Train(const GRImage_struct* image, Session* set, int32_t index, const char* text,
          const ROI_struct* roi, const auto* threshold, const auto* spacing, FileVersion version,
          const char* name = __builtin_FUNCTION()) {
  const auto train = [&] {
    Apply(threshold, set->settings);
    Apply(spacing, set->settings);
    // Kept in the session, so the most recent training through this helper determines the version.
    set->versionToWrite = version;
    TrainFromImage(*set, image, roi, kTopsInwards, text, OneOrAll(index));
  };
  return CCall(1079, {Read(image), Given(set), Changing(set)}, train, name);
}

// Leaves the settings and versionToWrite untouched and trains with whatever the session holds.
int TrainWithOwnSettings(Session* set, const GRImage_struct* image, const char* text, int32_t index,
                         const ROI_struct* roi, const char* name = __builtin_FUNCTION()) {
  const auto train = [&] { TrainFromImage(*set, image, roi, kTopsInwards, text, OneOrAll(index)); };
  return OrdinalCall({Read(image), Given(set), Changing(set)}, train, name);
}

// The expected values come as a callable so that the caller's strings are read inside the guarded
// call, where a failure becomes an error status. FunctionRef does not own the callable; the
// lambdas passed here live in the calling helper until this returns.
int32_t* Verify(uint32_t id, const GRImage_struct* image, Session* set,
                FunctionRef<ExpectedValues()> expected, const ROI_struct* roi, int32_t* scoreCount,
                const char* name = __builtin_FUNCTION()) {
  // Cleared first, and set again only once the scores have been copied, so a failure on the way
  // leaves 0.
  SetIfGiven(scoreCount, 0);
  const auto verify = [&] {
    const std::vector<int32_t> scores = VerifyText(*set, image, roi, kNoAnnulus, expected());
    auto result = CopyToCaller(std::span(scores));
    SetIfGiven(scoreCount, scores.size());
    return result;
  };
  return CCallReturning(id, {Given(set), Read(image), Changing(set)}, verify, name);
}

// The name is passed on explicitly; otherwise Verify's own default would report this helper and
// not the export.
int32_t* VerifyString(const GRImage_struct* image, Session* set, const char* expected,
                      const ROI_struct* roi, int32_t* scoreCount,
                      const char* name = __builtin_FUNCTION()) {
  const auto values = [&] { return BytesOf(expected); };
  return Verify(14, image, set, values, roi, scoreCount, name);
}

int32_t* VerifyPatterns(const GRImage_struct* image, Session* set, const OcrText* patterns,
                        int32_t patternCount, const ROI_struct* roi, int32_t* scoreCount,
                        const char* name = __builtin_FUNCTION()) {
  const auto values = [&] {
    ExpectedValues expected;
    for (const OcrText& pattern : CallerElements(patterns, patternCount))
      expected.push_back(FieldText(pattern));
    return expected;
  };
  return Verify(611, image, set, values, roi, scoreCount, name);
}

}  // namespace

extern "C" TextReadReport* ovraReadText(const GRImage_struct* image, CharSet_struct* set,
                                        const ROI_struct* roi, const TextReadOptions* read,
                                        const CharThresholdOptions* threshold,
                                        const CharSpacingOptions* spacing) {
  return ReadReport<TextReadReport>({1080, image, set, roi}, read, threshold, spacing);
}

extern "C" TextReadReport2* ovraReadText2(const GRImage_struct* image, CharSet_struct* set,
                                          const ROI_struct* roi, const TextReadOptions* read,
                                          const CharThresholdOptions* threshold,
                                          const CharSpacingOptions* spacing) {
  return ReadReport<TextReadReport2>({583, image, set, roi}, read, threshold, spacing);
}

extern "C" TextReadReport3* ovraReadText3(const GRImage_struct* image, CharSet_struct* set,
                                          const ROI_struct* roi, const TextReadOptions* read,
                                          const CharThresholdOptions* threshold,
                                          const CharSpacingOptions* spacing) {
  return ReadReport<TextReadReport3>({619, image, set, roi}, read, threshold, spacing);
}

// Shares error id 619 with the third generation, so the function name is what tells their errors
// apart.
extern "C" TextReadReport4* ovraReadText4(const GRImage_struct* image, CharSet_struct* set,
                                          const ROI_struct* roi, uint32_t expectedLines,
                                          const TextReadOptions* read,
                                          const CharThresholdOptions2* threshold,
                                          const CharSpacingOptions2* spacing) {
  return ReadReport<TextReadReport4>({619, image, set, roi, expectedLines}, read, threshold,
                                     spacing);
}

// Passes no records, so the read uses the session's stored settings, valid characters and expected
// line count.
extern "C" TextReadReport3* Ord_2083(const GRImage_struct* image, CharSet_struct* set,
                                     const ROI_struct* roi) {
  return ReadReport<TextReadReport3>({619, image, set, roi});
}

extern "C" TextReadReport4* Ord_3002(const GRImage_struct* image, uint32_t expectedLines,
                                     CharSet_struct* set, const ROI_struct* roi) {
  return ReadReport<TextReadReport4>({619, image, set, roi, expectedLines});
}

extern "C" int ovraTrainChars(const GRImage_struct* image, CharSet_struct* set, int32_t index,
                              const char* text, const ROI_struct* roi,
                              const CharThresholdOptions* threshold,
                              const CharSpacingOptions* spacing) {
  return Train(image, set, index, text, roi, threshold, spacing, FileVersion::kRecordSize);
}

extern "C" int ovraTrainChars2(const GRImage_struct* image, CharSet_struct* set, int32_t index,
                               const char* text, const ROI_struct* roi,
                               const CharThresholdOptions2* threshold,
                               const CharSpacingOptions2* spacing) {
  return Train(image, set, index, text, roi, threshold, spacing, FileVersion::kStrategies);
}

// Takes the set before the image and the text before the index, the reverse of ovraTrainChars in
// both pairs.
extern "C" int Ord_2082(CharSet_struct* set, const GRImage_struct* image, const char* text,
                        int32_t index, const ROI_struct* roi) {
  return TrainWithOwnSettings(set, image, text, index, roi);
}

extern "C" int Ord_3003(CharSet_struct* set, const GRImage_struct* image, const char* text,
                        int32_t index, const ROI_struct* roi) {
  SetThreadCore(ThreadTag::kC);
  return TrainWithOwnSettings(set, image, text, index, roi);
}

extern "C" int32_t* ovraVerifyText(const GRImage_struct* image, CharSet_struct* set,
                                   const char* expected, const ROI_struct* roi,
                                   int32_t* scoreCount) {
  return VerifyString(image, set, expected, roi, scoreCount);
}

extern "C" int32_t* ovraVerifyPatterns(const GRImage_struct* image, CharSet_struct* set,
                                       const OcrText* patterns, int32_t patternCount,
                                       const ROI_struct* roi, int32_t* scoreCount) {
  return VerifyPatterns(image, set, patterns, patternCount, roi, scoreCount);
}

extern "C" int32_t* Ord_2086(CharSet_struct* set, const GRImage_struct* image, const char* expected,
                             const PatternList* patterns, int32_t* scoreCount,
                             const ROI_struct* roi) {
  // Checks the set and the image with an empty body before choosing a branch. Failing here returns
  // before Verify is reached, so scoreCount is not cleared.
  if (!OrdinalCall({Given(set), Require(IsImage(image), kNotAnImage)}, [] {})) return nullptr;
  if (!patterns) return VerifyString(image, set, expected, roi, scoreCount);
  return VerifyPatterns(image, set, patterns->entries, int32_t(patterns->count), roi, scoreCount);
}

// The list goes into its holder before the entries are allocated, so it is released again if the
// second allocation throws, and the caller gets null.
extern "C" PatternList* Ord_2075(uint32_t count) {
  CallerResult<PatternList> list;
  const Status status = StatusOf([&] {
    list = NewResult<PatternList, &PatternList::entries>();
    *list = {reinterpret_cast<OcrText*>(NewResult<char>(count * sizeof(OcrText)).release()), count};
  });
  return status == kSuccess ? list.release() : nullptr;
}

extern "C" void Ord_2076(PatternList* list) { (void)DisposeObject(list); }

// Bad arguments are ignored silently. With a count of 3, index 2 is written while 3 and -1 do
// nothing.
extern "C" void Ord_2077(PatternList* list, const char* pattern, int32_t index) {
  if (list && pattern && index >= 0 && uint32_t(index) < list->count)
    CopyToField(pattern, list->entries[index]);
}

// The engine's code is the position in the table, so the order of the entries matters: 0 gives
// kOcrNotOneCharacter and 4 gives kNotAnImage. The table has eight entries, so 8 and above give
// kGeneralFailure.
extern "C" int32_t Ord_2018(uint32_t engineCode) {
  constexpr Status kCodes[] = {
      kOcrNotOneCharacter, kGeneralFailure, kOcrBadAcceptanceLevel, kOcrNotOneMultibyteCharacter,
      kNotAnImage,         kBadRegion,      kOcrTooManyPositions,   kOcrEngineFailed};
  return engineCode < std::size(kCodes) ? kCodes[engineCode] : kGeneralFailure;
}
