/*
 * Scores the characters of an image against the references of the values expected there, without
 * classifying them. VerifyText chooses the way: in a single region the characters are searched for
 * and matched to the values in order, while several regions are taken as one character box each.
 * Both ways end in ScoreAgainstReference, and both show their thresholds in the caller's image if
 * it is given.
 */
#include "ocr/reading/verification.h"

#include "ocr/reading/read_text.h"

namespace Ocr {
namespace {

int32_t ScoreAgainstReference(const Session& session, GreyPlane character, GreyRange range,
                              std::string_view expected) {
  const ReferenceModel* reference = session.characters.ReferenceOf(expected);
  // A value without a reference scores 0, the lowest grade, and is no error.
  return reference ? reference->Score(ComputeRunGrid(character, range)) : 0;
}

std::vector<int32_t> VerifyOneRegion(const Session& session, const TextRegion& region,
                                     const ExpectedValues& expected, GRImage_struct* thresholded) {
  Page page(region, session.settings, thresholded);
  if (page.empty()) return {};
  const FoundText found = FindCharacters(
      session, page, {session.settings.valid, OVRA_OCR_POSITIONS}, /*classify=*/false);
  std::vector<int32_t> scores;
  size_t position = 0;
  for (const FoundCharacter& character : found.characters) {
    // What stands before a character uses up expected values without a score: with lengths 0, 0
    // and 1 ahead of three characters, they are compared with the values 0, 1 and 3 of four.
    position += found.Before(scores.size(), session.settings).size();
    ThrowUnless(position < expected.size(), kOcrRegionCountDiffers);
    scores.push_back(ScoreAgainstReference(session, found.PixelsOf(character), character.range,
                                           expected[position++]));
  }
  // Values left over are an error, unless no character was found at all; then the result is empty.
  ThrowUnless(scores.empty() || position == expected.size(), kOcrRegionCountDiffers);
  page.ShowThresholds();
  return scores;
}

// Each region is the box of one character. The caller's image shows the last.
std::vector<int32_t> VerifyBoxes(const Session& session, std::span<const TextRegion> regions,
                                 const ExpectedValues& expected, GRImage_struct* thresholded) {
  constexpr int kAnyContrast = 1;  // a bar that fills its box differs from paper by noise alone
  std::vector<int32_t> scores;
  for (const TextRegion& region : regions) {
    Page page(region, session.settings, &region == &regions.back() ? thresholded : nullptr,
              kAnyContrast);
    // One box without ink to measure discards the scores of all, so a result has either one score
    // per region or none.
    if (page.empty() || !page.whole().ink.hasThresholds()) return {};
    Ink ink = page.whole().ink;
    const Box box = WholeOf(ink.pixels());
    const GreyRange range = ink.AdaptTo(box);
    scores.push_back(ScoreAgainstReference(session, ink.pixels(), range, expected[scores.size()]));
    page.PaintCharacter(box, range);
    page.ShowThresholds();
  }
  return scores;
}

}  // namespace

// Null gives no values. A character encoded in several bytes becomes several values.
ExpectedValues BytesOf(const char* text) {
  ExpectedValues values;
  for (; text && *text; ++text) values.emplace_back(text, 1);
  return values;
}

std::vector<int32_t> VerifyText(const Session& session, const GRImage_struct* image,
                                const ROI_struct* roi, Orientation orientation,
                                const ExpectedValues& expected, GRImage_struct* thresholded) {
  std::vector<TextRegion> regions;
  for (const ROIContour_struct& contour : ContoursOf(roi))
    regions.emplace_back(image, &contour, orientation);
  if (regions.empty()) regions.emplace_back(image, nullptr, orientation);
  // Emptied first, so that an early return leaves no old picture behind, but not if it is the
  // image still to be read.
  if (thresholded && thresholded != image) ThrowIfError(ResizeImage(thresholded, 0, 0));
  if (regions.size() == 1) {
    return expected.empty() ? std::vector<int32_t>()
                            : VerifyOneRegion(session, regions[0], expected, thresholded);
  }
  ThrowUnless(regions.size() == expected.size(), kOcrRegionCountDiffers);
  // Has to happen before any pixels are fetched. A single region is not moved, as its characters
  // are searched for.
  for (TextRegion& region : regions) region.CentrePicture();
  return VerifyBoxes(session, regions, expected, thresholded);
}

}  // namespace Ocr
