/*
 * Offers the one-label reader and the label search as plain C functions, both to callers in C and
 * to a host that keeps its arrays behind handles. An entry point gives its argument checks and a
 * lambda to a call wrapper; the lambda runs the engine and copies the readings into memory for the
 * caller or the host. The host names symbologies by index and the C callers by bit, so indexes
 * become bits on the way in. Grades are worked out from the finished barcodes after the search and
 * travel as one run of letters in the order of the labels.
 */
#include <bit>

#include "codes/linear/grading/grading.h"
#include "codes/linear/reader.h"
#include "codes/linear/scan/first_reader.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/barcodes.h"

using namespace barcode;

namespace {

constexpr uint32_t kCFunctionId = 475, kHostFunctionId = 50;
// Lets GW_ReadBarcode3 share SearchForHost, which demands a grading request. With the flag 0 the
// handle for grades is not touched, so a null one may go with it.
constexpr BarcodeGradingRequest kNoGrading{.gradeFlag = 0, .lineCount = 1};

using Barcodes = std::vector<DecodedBarcode>;

// Ten for each label.
std::string GradeLetters(const GRImage_struct* image, const Barcodes& barcodes,
                         const BarcodeReadOptions& options, int lineCount) {
  std::string letters;
  for (const DecodedBarcode& one : barcodes) {
    // A grade is an index from 0 for F to 4 for A. Nothing separates the labels: grade g of label
    // i stands at 10 * i + g.
    for (const int grade : GradeBarcode(image, one, options, lineCount)) letters += "FDCBA"[grade];
  }
  return letters;
}

// Serves the result records of both C readers. The terminating zero is copied but not counted:
// "A123B" takes six characters and has the length 5.
void CopyText(const Reading& reading, auto& result) {
  result.text = CopyToCaller<char>({reading.text.c_str(), reading.text.size() + 1}).release();
  result.length = uint32_t(reading.text.size());
}

void FillResults(const Barcodes& barcodes, auto& list) {
  // Without labels nothing is allocated, and the list stays as NewResult made it.
  if (barcodes.empty()) return;
  list.results =
      NewResult<BarcodeResult2, &BarcodeResult2::text, &BarcodeResult2::bounds>(barcodes.size())
          .release();
  // A reading marks a character it does not have with 0, and the list shows that as a space.
  // ovraReadBarcode passes the 0 on unchanged.
  const auto orSpace = [](char character) { return character ? character : ' '; };
  for (const DecodedBarcode& one : barcodes) {
    // The count doubles as the index of the next record, so it must be 0 on entry. It includes a
    // record from the moment its filling starts.
    BarcodeResult2& result = list.results[list.count++];
    CopyText(one, result);
    result.firstCharacter = orSpace(one.firstCharacter);
    result.secondCharacter = orSpace(one.secondCharacter);
    // There is room for the first check character alone; the host's record takes the whole check
    // text.
    result.checkCharacter = orSpace(one.checkText[0]);
    result.type = one.symbology->type;
    result.confidence = float(one.confidence);
    const Outline outline = OutlineOf(one.box);
    result.bounds = CopyToCaller<PointFloat>(outline).release();
    result.boundsCount = outline.size();
  }
}

// Index 5 gives 1 << 4 = 16. Index 0 wraps to the largest number and fails the comparison as 33
// does, so both give 0, and no shift reaches the 32 places that would be undefined.
uint32_t TypeOfIndex(uint32_t index) { return index - 1 < 32 ? 1u << (index - 1) : 0; }

// GW_BarcodeResult and GW_BarcodeGrades, with their handles as arrays.
struct HostResult {
  // The fields must stand in the order of GW_BarcodeResult, because the host reads these same
  // bytes. The assertion below compares sizes alone and does not notice two swapped fields.
  TypedArray1D<char> text, firstCharacter, secondCharacter, checkText;
  uint32_t typeIndex;
  float confidence;
  TypedArray1D<PointFloat> bounds;

  // Names the members that have handles of their own and leaves out the two plain numbers. A
  // further array member belongs in this list too.
  auto Arrays() { return std::tie(text, firstCharacter, secondCharacter, checkText, bounds); }
};
static_assert(sizeof(HostResult) == sizeof(GW_BarcodeResult));

// Each grade is an array of its own with one letter in it, since the host's record holds a handle
// for every grade.
struct HostGrades {
  std::array<TypedArray1D<char>, OVRA_BARCODE_GRADE_COUNT> letters;

  auto& Arrays() { return letters; }
};
static_assert(sizeof(HostGrades) == sizeof(GW_BarcodeGrades));

// A failure leaves no records.
template <class Record>
void FillHostRecords(GWHandle handle, size_t count, const auto& fill) {
  const CZRGWArray<Record> records(handle);
  // Resizing lies inside the block as well, so that a failure there also ends in the reset.
  try {
    records->Resize(count);
    // The records are filled in rising order, which the running letter pointer in SearchForHost
    // depends on.
    for (size_t i = 0; i < count; ++i) fill(i, (*records)[i]);
  } catch (...) {
    records->Reset();
    // The error goes on to the call wrapper, which has the host's error record.
    throw;
  }
}

void FillHostResult(const DecodedBarcode& one, HostResult& result) {
  result.text.Assign(one.text);
  // The length is 0 or 1 by the comparison, so a missing character becomes an empty array here and
  // not a space.
  result.firstCharacter.Assign({&one.firstCharacter, one.firstCharacter != 0});
  result.secondCharacter.Assign({&one.secondCharacter, one.secondCharacter != 0});
  result.checkText.Assign(one.checkText);
  // The inverse of TypeOfIndex for a type of a single bit: 16 has a width of five bits and gives
  // index 5.
  result.typeIndex = std::bit_width(uint32_t{one.symbology->type});
  result.confidence = float(one.confidence);
  result.bounds.Assign(OutlineOf(one.box));
}

// The default for the name is evaluated where the call stands, so it is the name of the exported
// function and not of this one. The exported functions must therefore call it directly and leave
// the argument out.
void ReadOneForHost(const GW_GRImage_struct* image, uint32_t typeIndex, const GW_ROI* roi,
                    int32_t validate, GWHandle text, char* firstCharacter, char* secondCharacter,
                    double* confidence, uint32_t* typeIndexOut, GWHandle checkText,
                    GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto read = [&](auto* source) {
    std::optional<Reading> reading;
    // This engine returns its status and may deliver a reading along with an error. The host then
    // still gets text, characters and confidence, but the check text goes out on success alone.
    const Status status =
        ReadBarcodeEngine(source, AutoROI::OrEmpty(roi), TypeOfIndex(typeIndex), validate, reading);
    // Echoes the index that was asked for, before the reading is looked at, so it is set after a
    // failed reading too.
    SetIfGiven(typeIndexOut, typeIndex);
    if (!reading) return status;
    CZRGWArray<char>(text)->Assign(reading->text);
    SetIfGiven(firstCharacter, reading->firstCharacter);
    SetIfGiven(secondCharacter, reading->secondCharacter);
    SetIfGiven(confidence, reading->confidence);
    if (status == kSuccess) CZRGWArray<char>(checkText)->Assign(reading->checkText);
    return status;
  };
  GWCall(kHostFunctionId, error, {Read(image)}, read, name);
}

void SearchForHost(const GW_GRImage_struct* image, const BarcodeReadOptions* options,
                   GWHandle typeIndexes, int32_t maxCount, const GW_ROI* roi, int32_t validate,
                   const BarcodeGradingRequest* grading, GWHandle results, uint32_t* count,
                   GWHandle grades, GW_Error_struct* error,
                   const char* name = __builtin_FUNCTION()) {
  const auto read = [&](auto* source) {
    std::vector<uint32_t> types;
    // Repeated indexes do no harm, since the engine drops repeated symbologies. An empty list is
    // refused there with kBarcodeBadType, while the C functions answer kNullPointer.
    for (const uint32_t index : HostElements<const uint32_t>(typeIndexes))
      types.push_back(TypeOfIndex(index));
    const Barcodes barcodes =
        ReadBarcode2Engine(source, AutoROI::OrEmpty(roi), *options, types, maxCount, validate);
    FillHostRecords<HostResult>(results, barcodes.size(), [&](size_t i, HostResult& result) {
      FillHostResult(barcodes[i], result);
    });
    // Results and count are complete before grading starts, so a failure in grading does not undo
    // them here.
    SetIfGiven(count, barcodes.size());
    // In these cases the array of grades keeps what it held before.
    if (!grading->gradeFlag || barcodes.empty()) return;
    const std::string letters = GradeLetters(source, barcodes, *options, grading->lineCount);
    // Walks through the letters across the records: the first label takes letters 0 to 9, the
    // second 10 to 19.
    const char* next = letters.data();
    FillHostRecords<HostGrades>(grades, barcodes.size(), [&](size_t, HostGrades& record) {
      for (TypedArray1D<char>& letter : record.letters) letter.Assign({next++, 1});
    });
  };
  GWCall(kHostFunctionId, error, {Read(image), NotNull(options, grading)}, read, name);
}

}  // namespace

extern "C" BarcodeResult* ovraReadBarcode(const GRImage_struct* image, uint32_t type,
                                          const ROI_struct* roi, int32_t validate) {
  return CCallReturning(kCFunctionId, {Read(image)}, [&] {
    std::optional<Reading> reading;
    // An error ends the call here even if there is a reading, so unlike the host a caller in C
    // gets no text with a wrong check character. Past this line the reading is taken for granted.
    ThrowIfError(ReadBarcodeEngine(image, roi, type, validate, reading));
    auto result = NewResult<BarcodeResult, &BarcodeResult::text>();
    CopyText(*reading, *result);
    result->firstCharacter = reading->firstCharacter;
    result->secondCharacter = reading->secondCharacter;
    result->confidence = reading->confidence;
    result->type = type;
    return result;
  });
}

extern "C" BarcodeResultList* ovraReadBarcode2(const GRImage_struct* image,
                                               const BarcodeReadOptions* options,
                                               const uint32_t* types, uint32_t typeCount,
                                               int32_t maxCount, const ROI_struct* roi,
                                               int32_t validate) {
  // An empty list of types is reported like a missing one, before the engine could answer
  // kBarcodeBadType.
  return CCallReturning(
      kCFunctionId, {Read(image), NotNull(options, types), Require(typeCount > 0, kNullPointer)},
      [&] {
        auto list = NewResult<BarcodeResultList, &BarcodeResultList::results>();
        FillResults(
            ReadBarcode2Engine(image, roi, *options, {types, typeCount}, maxCount, validate),
            *list);
        return list;
      });
}

extern "C" BarcodeResultList3* ovraReadBarcode3(const GRImage_struct* image,
                                                const BarcodeReadOptions* options,
                                                const uint32_t* types, uint32_t typeCount,
                                                int32_t maxCount, const ROI_struct* roi,
                                                int32_t validate,
                                                const BarcodeGradingRequest* grading) {
  return CCallReturning(
      kCFunctionId,
      {Read(image), NotNull(options, types, grading), Require(typeCount > 0, kNullPointer)}, [&] {
        // Searched first and kept, because both the records and the grades are made from these
        // barcodes.
        const Barcodes barcodes =
            ReadBarcode2Engine(image, roi, *options, {types, typeCount}, maxCount, validate);
        auto list = NewResult<BarcodeResultList3, &BarcodeResultList3::results,
                              &BarcodeResultList3::grades>();
        FillResults(barcodes, *list);
        // The letters are copied without a terminating zero, so their number has to be taken from
        // the count of labels, ten for each.
        if (grading->gradeFlag)
          list->grades =
              CopyToCaller<char>(GradeLetters(image, barcodes, *options, grading->lineCount))
                  .release();
        return list;
      });
}

extern "C" void GW_ReadBarcode(const GW_GRImage_struct* image, uint32_t typeIndex,
                               const GW_ROI* roi, int32_t validate, GWHandle text,
                               char* firstCharacter, char* secondCharacter, double* confidence,
                               uint32_t* typeIndexOut, GW_Error_struct* error) {
  ReadOneForHost(image, typeIndex, roi, validate, text, firstCharacter, secondCharacter, confidence,
                 typeIndexOut, /*checkText=*/nullptr, error);
}

extern "C" void GW_ReadBarcode2(const GW_GRImage_struct* image, uint32_t typeIndex,
                                const GW_ROI* roi, int32_t validate, GWHandle text,
                                char* firstCharacter, char* secondCharacter, double* confidence,
                                uint32_t* typeIndexOut, GWHandle checkText,
                                GW_Error_struct* error) {
  ReadOneForHost(image, typeIndex, roi, validate, text, firstCharacter, secondCharacter, confidence,
                 typeIndexOut, checkText, error);
}

extern "C" void GW_ReadBarcode3(const GW_GRImage_struct* image, const BarcodeReadOptions* options,
                                GWHandle typeIndexes, int32_t maxCount, const GW_ROI* roi,
                                int32_t validate, GWHandle results, uint32_t* count,
                                GW_Error_struct* error) {
  // The shared request stands in for the one this function has no parameter for.
  SearchForHost(image, options, typeIndexes, maxCount, roi, validate, &kNoGrading, results, count,
                /*grades=*/nullptr, error);
}

extern "C" void GW_ReadBarcode4(const GW_GRImage_struct* image, const BarcodeReadOptions* options,
                                GWHandle typeIndexes, int32_t maxCount, const GW_ROI* roi,
                                int32_t validate, const BarcodeGradingRequest* grading,
                                GWHandle results, uint32_t* count, GWHandle grades,
                                GW_Error_struct* error) {
  SearchForHost(image, options, typeIndexes, maxCount, roi, validate, grading, results, count,
                grades, error);
}
