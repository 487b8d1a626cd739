/*
 * Cuts characters out of an image and appends them to the session's set with the values given in
 * the text. TrainFromImage first settles how many lines to expect, then finds the characters
 * without classifying them, and Learn turns each one wanted into a record that owns its pixels.
 */
#include "ocr/reading/training.h"

#include "ocr/reading/read_text.h"

namespace Ocr {
namespace {

// Returns how many there were.
uint32_t RemoveSeparators(std::string& text, std::string_view separator) {
  uint32_t count = 0;
  // The search goes on at the place of the removal, so "AB/CD/E" with "/" becomes "ABCDE" and
  // counts 2. The separator needs at least one byte.
  for (size_t at = 0; (at = text.find(separator, at)) != text.npos; ++count)
    text.erase(at, separator.size());
  return count;
}

TrainedCharacter Learn(const Session& session, const FoundText& found, size_t index,
                       std::string_view value) {
  CheckCharacterValue(value);
  const FoundCharacter& character = found.characters[index];
  const GreyPlane pixels = Within(found.lines[character.line].samples, character.box);
  TrainedCharacter trained{ComputeRunGrid(pixels, character.range), FeatureCodeOf(session),
                           pixels.width, pixels.height, std::string(value)};
  trained.pixels.reserve(size_t(pixels.width) * pixels.height);
  // Copied row by row, since the box is a view into its line, where other pixels lie between its
  // rows.
  for (int y = 0; y < pixels.height; ++y)
    trained.pixels.insert(trained.pixels.end(), pixels.row(y), pixels.row(y) + pixels.width);
  return trained;
}

}  // namespace

void TrainFromImage(Session& session, const GRImage_struct* image, const ROI_struct* roi,
                    Orientation orientation, const char* text, std::optional<int32_t> index) {
  ThrowUnless(text, kNullPointer);
  const std::string_view whole = text;
  std::string values = text;
  const uint32_t lines = 1 + RemoveSeparators(values, session.settings.separator());
  ThrowUnless(lines == 1 || session.settings.readLines, kOcrUnexpectedLines);
  // Must precede FindCharacters, which gets the session. A text of one byte or none sets 0 if
  // lines are read and otherwise leaves the old value. The change remains if a later check throws.
  if (whole.size() > 1 || session.settings.readLines)
    session.expectedLines = whole.size() > 1 ? lines : 0;

  const TextRegion region = TextRegion::Of(image, roi, orientation);
  Page page(region, session.settings, nullptr);
  const ValidCharacters anything;  // the set's own are for the text that is read
  const FoundText found = FindCharacters(
      session, page, {anything, /*limit=*/0, /*firstGeneration=*/true}, /*classify=*/false);
  if (index) {
    ThrowUnless(*index >= 0 && *index < std::ssize(found.characters), kOcrBadTrainingIndex);
    return session.characters.Append(Learn(session, found, *index, whole));
  }
  ThrowUnless(values.size() == found.characters.size(), kOcrTrainingCountDiffers);
  // Collected first and appended together, so a value that is refused midway leaves the set as it
  // was.
  std::vector<TrainedCharacter> trained;
  for (size_t i = 0; i < values.size(); ++i)
    trained.push_back(Learn(session, found, i, {&values[i], 1}));
  session.characters.Append(std::move(trained));
}

}  // namespace Ocr
