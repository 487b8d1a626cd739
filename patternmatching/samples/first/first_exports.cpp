/*
 * Exports learning, matching, saving and loading to C callers and, through the GW functions, to
 * the host. Both kinds pass their argument checks and a lambda with the work to CCall, CMatchCall
 * or GWCall, and end in the same Impl functions. A C call makes its setup on the spot; the host
 * makes one first, as raw bytes in an array, and hands it to GW_LearnPattern or GW_MatchPattern
 * afterwards.
 */
#include "gw/first_patterns.h"
#include "ovra/first_patterns.h"
#include "patternmatching/samples/first/arguments.h"

using namespace PatternMatching;
using namespace PatternMatching::First;

// The mode passes through SetupLearnPatternImpl, so 4 learns for shifts here, while
// GW_LearnPattern refuses the same 4 when it arrives as raw setup bytes.
extern "C" int ovraLearnPattern(GRImage_struct* image, uint32_t learnMode) {
  return CCall(401, {Write(image)},
               [&] { LearnPatternImpl(image, BytesOf(SetupLearnPatternImpl(learnMode))); });
}

extern "C" void GW_SetupLearnPattern(GWHandle setup, uint32_t learnMode, GW_Error_struct* error) {
  GWCall(40028, error, {},
         [&] { CZRGWArray<uint8_t>(setup)->Assign(BytesOf(SetupLearnPatternImpl(learnMode))); });
}

// LearnPatternImpl gets the setup bytes as they are. A refused setup still costs the image the
// template it had.
extern "C" void GW_LearnPattern(GW_GRImage_struct* image, GWHandle setup, GW_Error_struct* error) {
  GWCall(40027, error, {Write(image)},
         [&](auto* learnt) { LearnPatternImpl(learnt, HostElements<const uint8_t>(setup)); });
}

extern "C" PatternMatchRecord* ovraMatchPattern(const GRImage_struct* image,
                                                const GRImage_struct* templateImage,
                                                const MatchPatternOptions_struct* options,
                                                const Rect_struct* rectangle, int32_t* matchCount) {
  const MatchPatternOptions_struct o = OptionsOrDefault(options);
  return CMatchCall(465, image, templateImage, rectangle, matchCount, [&](auto edges) {
    // `setup` must stay alive during the search, as BytesOf only points into it.
    const MatchSetup setup = SetupMatchPatternImpl(
        o.mode, o.minimumContrast, o.subpixel, CallerElements(o.angleRanges, o.angleRangeCount));
    return MatchPatternImpl(image, edges, templateImage, BytesOf(setup), o.matchCount,
                            o.matchFactor, o.minimumScore);
  });
}

extern "C" void GW_SetupMatchPattern(GWHandle setup, uint32_t mode, int32_t minimumContrast,
                                     int32_t subpixel, GWHandle angleRanges,
                                     GW_Error_struct* error) {
  GWCall(40030, error, {}, [&] {
    const CZRGWArray<uint8_t> bytes(setup);
    // Runs before the setup is computed: when SetupMatchPatternImpl throws, as for a NaN angle,
    // Assign is not reached and the reset is all that happened to the array.
    bytes->Reset();
    // The host counts modes from 0.
    bytes->Assign(BytesOf(SetupMatchPatternImpl(
        mode + 1, minimumContrast, subpixel, HostElements<const RotationAngleRange>(angleRanges))));
  });
}

extern "C" void GW_MatchPattern(const GW_GRImage_struct* image, GWHandle rectangle,
                                const GW_GRImage_struct* templateImage, GWHandle setup,
                                int32_t requested, float minimumScore, GWHandle matches,
                                int32_t* matchCount, GW_Error_struct* error) {
  GWCall(40029, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    ReportCandidates(*CZRGWArray<GWCandidate>(matches), matchCount, [&] {
      return MatchPatternImpl(searched, HostElements<const int32_t>(rectangle), pattern,
                              HostElements<const uint8_t>(setup), requested, /*matchFactor=*/0,
                              minimumScore);
    });
  });
}

extern "C" int ovraSavePattern(const GRImage_struct* image, const char* fileName) {
  return CCall(403, {Read(image), NotNull(fileName)}, [&] { SavePatternImpl(fileName, image); });
}

// A file from ovraWriteLumenoFile is refused with kNoPatternTemplate, and the image then keeps its
// pixels and its template.
extern "C" int ovraLoadPattern(GRImage_struct* image, const char* fileName) {
  return CCall(400, {Write(image), NotNull(fileName)}, [&] { LoadPatternImpl(image, fileName); });
}

extern "C" void GW_SaveTemplateImage(const char* path, const GW_GRImage_struct* image,
                                     GW_Error_struct* error) {
  GWCall(40032, error, {Read(image), NotNull(path)},
         [&](auto* learnt) { SavePatternImpl(path, learnt); });
}

extern "C" void GW_LoadTemplateImage(const char* path, GW_GRImage_struct* image,
                                     GW_Error_struct* error) {
  GWCall(40031, error, {Write(image), NotNull(path)},
         [&](auto* loaded) { LoadPatternImpl(loaded, path); });
}
