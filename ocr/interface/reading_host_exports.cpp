/*
 * Offers reading, training and verification to a host that passes handles to its own arrays, and
 * writes the results into those arrays instead of returning new memory. Each export packs its
 * common arguments into a Call and gives it to ReadInto, Train or Verify; these pass their work to
 * Call::Run, which finds the session, locks the objects and converts the region. No option records
 * are taken here, so the work uses the settings already in the session. Reads do overwrite the
 * session's expected line count, and training its file version.
 */
#include "frame/objects/host_array.h"
#include "ocr/interface/calls.h"
#include "ocr/interface/reports.h"
#include "ocr/reading/training.h"
#include "ocr/reading/verification.h"

using namespace Ocr;

namespace {

// The host's reports, with typed arrays for their handles.
struct Report1 {
  // Elements of this type are written straight into the host's array, so the order and types of
  // the members are part of the host's layout and must not be rearranged.
  TypedArray1D<char> character;
  TypedArray1D<PointFloat> corners;
  uint32_t score;
  float lowerThreshold, upperThreshold;

  // Names the members that hold arrays of their own; a new TypedArray1D member belongs in this
  // list too.
  auto Arrays() { return std::tie(character, corners); }
};

struct Report2 {
  TypedArray1D<char> character;
  TypedArray1D<PointFloat> corners;
  uint32_t classificationScore, verificationScore, referenceFound;
  float lowerThreshold, upperThreshold;

  auto Arrays() { return std::tie(character, corners); }
};

// Has no corners: character positions are given as a bounding box here and as outlines through a
// separate argument of ReadInto. FillReports notices the missing member at compile time.
struct Report3 {
  TypedArray1D<char> character;
  uint32_t classificationScore, verificationScore, referenceFound;
  float lowerThreshold, upperThreshold;
  int32_t left, top, width, height;
  uint32_t pixelCount;

  auto Arrays() { return std::tie(character); }
};

// Compares sizes only. Two swapped members of equal size would still pass, so the order has to be
// checked by eye.
static_assert(sizeof(Report1) == sizeof(GW_CharacterReport1) &&
              sizeof(Report2) == sizeof(GW_CharacterReport2) &&
              sizeof(Report3) == sizeof(GW_CharacterReport3));

// What every call here starts with.
struct Call {
  // The exports fill these members by position in braces, so their order matters. The thresholded
  // image may be null, which WriteIfGiven allows for; the exports without a mask argument pass
  // null.
  uint32_t id;
  const uint32_t* session;
  const GW_GRImage_struct* image;
  GW_GRImage_struct* thresholded;
  const GW_ROI* roi;
  Orientation orientation;
  GW_Error_struct* error;
  const char* name = __builtin_FUNCTION();

  // Gives the work four ready arguments: the session, the source image, the converted region and
  // the mask. Anything the work throws is raised inside GWCall, which holds the locks and the
  // host's error record.
  void Run(FunctionRef<void(Session&, const GRImage_struct*, const ROI_struct*, GRImage_struct*)>
               work) const {
    Session* set = SessionOf(session);
    // Receives the two images in the order they have in the list below. The region is converted
    // inside the guarded call, and the temporary that holds it lasts until work returns, so the
    // work must not keep the pointer.
    const auto run = [&](auto* source, auto* mask) {
      work(*set, source, AutoROI::OrEmpty(roi), mask);
    };
    GWCall(id, error, {Read(image), WriteIfGiven(thresholded), Changing(set)}, run, name);
  }
};

// Makes the host's array exactly as long as the reading, then fills each element in turn. A
// reading without characters leaves an empty array.
template <class Report>
void FillReports(TypedArray1D<Report>& reports, const Reading& reading, const TextRegion& region) {
  reports.Resize(reading.characters.size());
  // Fetched after Resize, because resizing may move the elements.
  Report* report = reports.data();
  for (const ReadCharacter& character : reading.characters) {
    report->character.Assign(character.match.text);
    if constexpr (requires { report->corners; }) {
      // The first corner is repeated at the end, so the host gets five points that form a closed
      // outline.
      const auto [first, second, third, fourth] = CornersOf(character, region);
      report->corners.Assign(std::array{first, second, third, fourth, first});
    }
    // The pointer moves on only here, after the element's arrays have been assigned.
    FillNumbers(*report++, character);
  }
}

// The report type selects the generation, and the optional outputs default to null so that older
// exports can leave them out.
template <class Report>
void ReadInto(const Call& call, GWHandle text, GWHandle reports, GW_ROI* outlines = nullptr,
              uint32_t expectedLines = 1, uint32_t* lineCount = nullptr) {
  call.Run([&](Session& set, auto* image, auto* roi, auto* thresholded) {
    const TextRegion region = TextRegion::Of(image, roi, call.orientation);
    // Written on every read. Exports that do not pass a number put it back to 1, unlike the C
    // reads, which keep the session's value when none is given.
    set.expectedLines = expectedLines;
    // Only Report1 asks for first-generation reading. The mask is passed on so that the read can
    // fill it.
    const Reading reading =
        ReadText(set, region, RequestOf(set, std::is_same_v<Report, Report1>), thresholded);
    // The outputs are touched only after the read has succeeded, and then one after another: if
    // the outlines cannot be converted, the text and the reports have already been replaced.
    CZRGWArray<char>(text)->Assign(reading.text);
    FillReports(*CZRGWArray<Report>(reports), reading, region);
    // The conversion returns a status and does not throw, so it is turned into an exception here
    // for GWCall to report.
    if (outlines) ThrowIfError(ConvertToGWROI(OutlinesOf(reading, region), outlines));
    SetIfGiven(lineCount, reading.lineCount);
  });
}

// A plain index converts to an optional that always has a value, so it stands for exactly that
// position. Only an optional without a value can ask for something else, which is why it matters
// whether an export calls OneOrAll. The mask parameter is unnamed because training does not use
// it.
void Train(const Call& call, const char* text, std::optional<int32_t> index, FileVersion version) {
  call.Run([&](Session& set, auto* image, auto* roi, auto*) {
    set.versionToWrite = version;
    TrainFromImage(set, image, roi, call.orientation, text, index);
  });
}

// Accepts the expected text either as one string or as an array of patterns, and writes the scores
// to the host's array once verification has succeeded.
void Verify(const Call& call, const char* text, GWHandle patterns, GWHandle scores) {
  call.Run([&](Session& set, auto* image, auto* roi, auto* thresholded) {
    ExpectedValues expected = BytesOf(text);
    // The string takes precedence: with "AB" and three patterns given, the patterns are not looked
    // at. They count only when the string yields no values.
    if (expected.empty()) {
      for (const GWHandle pattern : HostElements<const GWHandle>(patterns))
        expected.push_back(HostString(pattern));
    }
    CZRGWArray<int32_t>(scores)->Assign(
        VerifyText(set, image, roi, call.orientation, expected, thresholded));
  });
}

}  // namespace

extern "C" void GW_ReadText(const uint32_t* session, const GW_GRImage_struct* image,
                            const GW_ROI* roi, GWHandle text, GWHandle reports,
                            GW_Error_struct* error) {
  ReadInto<Report1>({1067, session, image, nullptr, roi, kNoAnnulus, error}, text, reports);
}

// Differs from GW_ReadText only in the mask image; the error id is the same, while the reported
// name is this function's own. The other _Private exports follow the same pattern.
extern "C" void GW_ReadText_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                    GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                    GWHandle text, GWHandle reports, GW_Error_struct* error) {
  ReadInto<Report1>({1067, session, image, thresholded, roi, kNoAnnulus, error}, text, reports);
}

extern "C" void GW_ReadText2(const uint32_t* session, const GW_GRImage_struct* image,
                             const GW_ROI* roi, GWHandle text, GWHandle reports,
                             GW_Error_struct* error) {
  ReadInto<Report2>({1066, session, image, nullptr, roi, kNoAnnulus, error}, text, reports);
}

extern "C" void GW_ReadText2_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                     GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                     GWHandle text, GWHandle reports, GW_Error_struct* error) {
  ReadInto<Report2>({1066, session, image, thresholded, roi, kNoAnnulus, error}, text, reports);
}

// From this generation on the caller chooses the orientation; the two before it use kNoAnnulus.
extern "C" void GW_ReadText3(const uint32_t* session, const GW_GRImage_struct* image,
                             const GW_ROI* roi, uint32_t orientation, GWHandle text,
                             GWHandle reports, GW_ROI* outlines, GW_Error_struct* error) {
  ReadInto<Report3>({1086, session, image, nullptr, roi, orientation, error}, text, reports,
                    outlines);
}

extern "C" void GW_ReadText3_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                     GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                     uint32_t orientation, GWHandle text, GWHandle reports,
                                     GW_ROI* outlines, GW_Error_struct* error) {
  ReadInto<Report3>({1086, session, image, thresholded, roi, orientation, error}, text, reports,
                    outlines);
}

// Uses the same element type as GW_ReadText3 but has its own error id, and it is the first here to
// take an expected line count and to return the number of lines.
extern "C" void GW_ReadText4(const uint32_t* session, const GW_GRImage_struct* image,
                             const GW_ROI* roi, uint32_t orientation, uint32_t expectedLines,
                             uint32_t* lineCount, GWHandle text, GWHandle reports, GW_ROI* outlines,
                             GW_Error_struct* error) {
  ReadInto<Report3>({40544, session, image, nullptr, roi, orientation, error}, text, reports,
                    outlines, expectedLines, lineCount);
}

extern "C" void GW_ReadText4_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                     GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                     uint32_t orientation, uint32_t expectedLines,
                                     uint32_t* lineCount, GWHandle text, GWHandle reports,
                                     GW_ROI* outlines, GW_Error_struct* error) {
  ReadInto<Report3>({40544, session, image, thresholded, roi, orientation, error}, text, reports,
                    outlines, expectedLines, lineCount);
}

// All four training exports report error id 1072. They differ in orientation, in file version and
// in how the index is understood.
extern "C" void GW_Train(const uint32_t* session, const GW_GRImage_struct* image, const GW_ROI* roi,
                         const char* text, int32_t index, GW_Error_struct* error) {
  Train({1072, session, image, nullptr, roi, kNoAnnulus, error}, text, index,
        FileVersion::kMoreLimits);
}

extern "C" void GW_Train2(const uint32_t* session, const GW_GRImage_struct* image,
                          const GW_ROI* roi, uint32_t orientation, const char* text, int32_t index,
                          GW_Error_struct* error) {
  Train({1072, session, image, nullptr, roi, orientation, error}, text, index,
        FileVersion::kMoreLimits);
}

// Same as GW_Train2 except for the file version left in the session.
extern "C" void GW_Train3(const uint32_t* session, const GW_GRImage_struct* image,
                          const GW_ROI* roi, uint32_t orientation, const char* text, int32_t index,
                          GW_Error_struct* error) {
  Train({1072, session, image, nullptr, roi, orientation, error}, text, index,
        FileVersion::kRecordSize);
}

// The only training export here that passes the index through OneOrAll, as the C functions do; the
// earlier ones hand it on unchanged.
extern "C" void GW_Train4(const uint32_t* session, const GW_GRImage_struct* image,
                          const GW_ROI* roi, uint32_t orientation, const char* text, int32_t index,
                          GW_Error_struct* error) {
  Train({1072, session, image, nullptr, roi, orientation, error}, text, OneOrAll(index),
        FileVersion::kStrategies);
}

// Fixes the orientation to kNoAnnulus; GW_VerifyText2 takes it from the caller.
extern "C" void GW_VerifyText(const uint32_t* session, const GW_GRImage_struct* image,
                              const char* expected, GWHandle patterns, const GW_ROI* roi,
                              GWHandle scores, GW_Error_struct* error) {
  Verify({1074, session, image, nullptr, roi, kNoAnnulus, error}, expected, patterns, scores);
}

extern "C" void GW_VerifyText_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                      GW_GRImage_struct* thresholded, const char* expected,
                                      GWHandle patterns, const GW_ROI* roi, GWHandle scores,
                                      GW_Error_struct* error) {
  Verify({1074, session, image, thresholded, roi, kNoAnnulus, error}, expected, patterns, scores);
}

extern "C" void GW_VerifyText2(const uint32_t* session, const GW_GRImage_struct* image,
                               const char* expected, GWHandle patterns, const GW_ROI* roi,
                               uint32_t orientation, GWHandle scores, GW_Error_struct* error) {
  Verify({1074, session, image, nullptr, roi, orientation, error}, expected, patterns, scores);
}

// Combines both extras, the mask image and the caller's orientation. The orientation comes after
// the region in the parameters, but Call expects it in the same relative place, before the error
// record.
extern "C" void GW_VerifyText2_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                       GW_GRImage_struct* thresholded, const char* expected,
                                       GWHandle patterns, const GW_ROI* roi, uint32_t orientation,
                                       GWHandle scores, GW_Error_struct* error) {
  Verify({1074, session, image, thresholded, roi, orientation, error}, expected, patterns, scores);
}
