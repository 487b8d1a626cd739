/*
 * Offers learning and matching of colour templates through two interfaces, one for C callers with
 * option structs and one for a host with handles. Both turn their parameters into a setup, an
 * array of bytes, and pass that to the same learning and search functions. The C calls check their
 * options and build the setup on the spot, while the host fills a setup in one call and hands it
 * over in a later one. Learning writes to the image that it is given, and that image then serves
 * as the template image of a match.
 */
#include "gw/colour_patterns.h"
#include "ovra/colour_patterns.h"
#include "patternmatching/colour/colour_search.h"
#include "patternmatching/samples/first/arguments.h"

using namespace PatternMatching;
using namespace PatternMatching::Colour;

namespace {

// Stands in for the options when a caller passes null.
constexpr ColorPatternLearnOptions_struct kLearnDefaults{.learnMode = 1,
                                                         .featureMode = 0,
                                                         .saturationThreshold = 80,
                                                         .ignoreMode = 0,
                                                         .colorsToIgnore = nullptr,
                                                         .colorToIgnoreCount = 0};
// One match by shift alone, with a score of at least 800 out of 1000; colour gets the middle of
// the weights from 0 to 1000.
constexpr ColorPatternMatchOptions_struct kMatchDefaults{.mode = kShiftBit,
                                                         .featureMode = 0,
                                                         .minimumContrast = 0,
                                                         .subpixel = 0,
                                                         .angleRanges = nullptr,
                                                         .angleRangeCount = 0,
                                                         .colorWeight = 500,
                                                         .sensitivity = 0,
                                                         .strategy = 1,
                                                         .matchCount = 1,
                                                         .minimumScore = 800};

// The first check that fails decides which status the caller gets, so their order is part of the
// behaviour.
std::vector<uint8_t> SetupFrom(const ColorPatternLearnOptions_struct& options) {
  ThrowUnless(options.learnMode <= 2, kColorLearnBadMode);
  ThrowUnless(options.featureMode <= 2, kColorMatchBadFeatureMode);
  ThrowUnless(options.saturationThreshold <= 255, kBadSaturationThreshold);
  ThrowUnless(options.ignoreMode <= 3, kColorLearnBadIgnoreMode);
  const int32_t count = options.colorToIgnoreCount;
  ThrowUnless(count >= 0, kCountTooLarge);
  // The list may be null only if it is empty. A negative count has to be refused before this, or
  // it would be taken for a length.
  ThrowUnless(count == 0 || options.colorsToIgnore, kNullPointer);
  std::vector<double> shares;
  for (const auto& [valueCount, values] : CallerElements(options.colorsToIgnore, count)) {
    // Each colour must bring exactly one share for every bin of the finest spectrum, because the
    // rows are joined without gaps below.
    ThrowUnless(valueCount == kMostBins && values, kColorLearnBadIgnoredColors);
    shares.insert(shares.end(), values, values + kMostBins);
  }
  // The plane only points into `shares`, one row of kMostBins values for each colour: two colours
  // make two rows. Without any colours it has no rows.
  return SetupLearnColorPatternImpl(options.learnMode, options.featureMode, options.ignoreMode,
                                    {shares.data(), kMostBins, kMostBins, count},
                                    options.saturationThreshold);
}

std::vector<uint8_t> SetupFrom(const ColorPatternMatchOptions_struct& options) {
  // One of the two bits is enough, and both together are accepted.
  ThrowUnless(options.mode & (kShiftBit | kRotationBit), kBadMatchMode);
  ThrowUnless(options.featureMode <= 2, kColorMatchBadFeatureMode);
  ThrowUnless(options.minimumContrast <= 255, kColorMatchBadMinContrast);
  ThrowUnless(options.sensitivity < kSensitivities, kBadColorSensitivity);
  // Strategy 0 is refused although the template has an entry for it, by which the fine
  // ClimbingPass compares windows.
  ThrowUnless(options.strategy >= 1 && options.strategy < kStrategies, kBadSearchStrategy);
  ThrowUnless(options.colorWeight >= 0 && options.colorWeight <= 1000, kColorMatchBadWeight);
  // The count and the least score are checked here with the other options but do not enter the
  // setup; ovraMatchColorPattern passes them to the search itself.
  ThrowUnless(options.matchCount >= 1, kBadMatchCount);
  ThrowUnless(options.minimumScore >= 0 && options.minimumScore <= 1000, kBadMinMatchScore);
  return SetupMatchColorPatternImpl(options.mode, options.featureMode, options.sensitivity,
                                    options.strategy, options.subpixel,
                                    int32_t(options.minimumContrast), options.colorWeight,
                                    CallerElements(options.angleRanges, options.angleRangeCount));
}

}  // namespace

extern "C" int ovraLearnColorPattern(GRImage_struct* image,
                                     const ColorPatternLearnOptions_struct* options) {
  return CCall(40210, {Write(image)}, [&] {
    // The setup is built inside the call, so that an option refused by SetupFrom ends as the error
    // of this function.
    LearnColorPatternImpl(image, SetupFrom(options ? *options : kLearnDefaults));
  });
}

extern "C" PatternMatchRecord* ovraMatchColorPattern(const GRImage_struct* image,
                                                     const GRImage_struct* templateImage,
                                                     const ColorPatternMatchOptions_struct* options,
                                                     const Rect_struct* rectangle,
                                                     int32_t* matchCount) {
  // Both operands are constant objects of the same type, so the reference binds to one of them
  // without a copy.
  const ColorPatternMatchOptions_struct& given = options ? *options : kMatchDefaults;
  // The rectangle reaches the search as `edges`. The records that come back belong to the caller,
  // who must release them.
  return First::CMatchCall(40211, image, templateImage, rectangle, matchCount, [&](auto edges) {
    return SearchColorPatternImpl(image, edges, templateImage, SetupFrom(given), given.matchCount,
                                  given.minimumScore);
  });
}

// The colours to ignore come as a two-dimensional array with one row for each colour, the form
// into which SetupFrom brings the C options.
extern "C" void GW_SetupLearnColorPattern(GWHandle setup, uint32_t learnMode, uint32_t featureMode,
                                          uint32_t ignoreMode, GWHandle colorsToIgnore,
                                          uint32_t saturationThreshold, GW_Error_struct* error) {
  GWCall(51, error, {}, [&] {
    const CZRGWArray<uint8_t> bytes(setup);
    // Resetting comes before the setup is computed, so it has happened even if that throws.
    bytes->Reset();
    bytes->Assign(SetupLearnColorPatternImpl(learnMode, featureMode, ignoreMode,
                                             CZRGWArray2D<double>(colorsToIgnore)->plane(),
                                             saturationThreshold));
  });
}

// Expects the bytes that GW_SetupLearnColorPattern has put into `setup`.
extern "C" void GW_LearnColorPattern(GW_GRImage_struct* image, GWHandle setup,
                                     GW_Error_struct* error) {
  GWCall(43, error, {Write(image)},
         [&](auto* learnt) { LearnColorPatternImpl(learnt, HostElements<const uint8_t>(setup)); });
}

extern "C" void GW_SetupMatchColorPattern(GWHandle setup, uint32_t mode, uint32_t featureMode,
                                          uint32_t sensitivity, uint32_t strategy, int16_t subpixel,
                                          int32_t minimumContrast, float colorWeight,
                                          GWHandle angleRanges, GW_Error_struct* error) {
  GWCall(52, error, {}, [&] {
    const CZRGWArray<uint8_t> bytes(setup);
    bytes->Reset();
    // The host counts modes and strategies from 0.
    bytes->Assign(SetupMatchColorPatternImpl(mode + 1, featureMode, sensitivity, strategy + 1,
                                             subpixel, minimumContrast, colorWeight,
                                             HostElements<const RotationAngleRange>(angleRanges)));
  });
}

// Expects a setup from GW_SetupMatchColorPattern. The count and the least score are given here and
// not there, so one setup serves for searches that differ in them.
extern "C" void GW_MatchColorPattern(const GW_GRImage_struct* image, GWHandle rectangle,
                                     const GW_GRImage_struct* templateImage, GWHandle setup,
                                     int32_t requested, float minimumScore, GWHandle matches,
                                     int32_t* matchCount, GW_Error_struct* error) {
  GWCall(47, error, {Read(image), Read(templateImage)}, [&](auto* searched, auto* pattern) {
    const First::Matches found =
        SearchColorPatternImpl(searched, HostElements<const int32_t>(rectangle), pattern,
                               HostElements<const uint8_t>(setup), requested, minimumScore);
    // The outputs are written only after the search has returned, so a search that throws leaves
    // both as they were.
    AssignCandidates(found, *CZRGWArray<GWCandidate>(matches));
    SetIfGiven(matchCount, found.size());
  });
}
