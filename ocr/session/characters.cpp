/*
 * Keeps the trained characters of a set and draws them as images. The calls that take an index
 * check it through At. A value has at most one reference, because the former one is dropped when
 * another is appended or set, so ReferenceOf can return the first that it finds.
 */
#include "ocr/session/characters.h"

#include <algorithm>

#include "ocr/session/settings.h"
#include "operators/geometric/symmetry.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/resample.h"
#include "platform/services/images/scratch_image.h"

namespace Ocr {

void TrainedCharacter::DrawPixels(GRImage_struct* image) const {
  ThrowIfError(ResizeAndCastImage(image, width, height, OVRA_IMAGE_U8));
  const auto out = WritablePixelsOf<PixelU8>(image);
  for (int y = 0; y < height; ++y) std::copy_n(&pixels[size_t(y) * width], width, out.row(y));
}

// The row half and the column half are drawn apart, the columns lying as rows until they are
// transposed. Both are brought to the character's size without interpolation, so that mask values
// stay unmixed, and then joined by a bitwise or. Unlike in DrawPixels, the image must be U8
// beforehand.
void TrainedCharacter::DrawMasks(GRImage_struct* image) const {
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypesDiffer);
  const AutoGRImage rows(OVRA_IMAGE_U8), columns(OVRA_IMAGE_U8);
  DrawMaskWords(RowsOf(masks), rows);
  DrawMaskWords(ColumnsOf(masks), columns);
  ThrowIfError(TransposeImpl(columns, columns));
  for (GRImage_struct* half : {rows.get(), columns.get()}) {
    ThrowIfError(ResampleImpl(half, half, nullptr, width, height, kResampleZeroOrder));
  }
  ThrowIfError(ResizeImage(image, width, height));
  MapPixels(WritablePixelsOf<PixelU8>(image), std::bit_or<uint8_t>(), PixelsOf<PixelU8>(rows),
            PixelsOf<PixelU8>(columns));
}

const TrainedCharacter& CharacterList::At(int32_t index) const {
  ThrowUnless(index >= 0 && index < std::ssize(characters_), kOcrBadCharacterIndex);
  return characters_[index];
}

void CharacterList::Append(TrainedCharacter character) {
  if (character.reference) DropReferenceOf(character.value);
  characters_.push_back(std::move(character));
}

void CharacterList::Append(std::vector<TrainedCharacter> characters) {
  characters_.insert(characters_.end(), std::move_iterator(characters.begin()),
                     std::move_iterator(characters.end()));
}

void CharacterList::Delete(int32_t index) {
  // At checks the index first, since erase must not get an iterator outside the list.
  characters_.erase(characters_.begin() + (&At(index) - characters_.data()));
}

void CharacterList::Rename(int32_t index, const char* value) {
  TrainedCharacter& character = Writable(index);
  // Has to come before the value is made a string_view, which must not be built from null.
  ThrowUnless(value, kNullPointer);
  CheckCharacterValue(value);
  ThrowUnless(!character.reference, kOcrCannotRenameReference);
  character.value = value;
  character.note.clear();
}

void CharacterList::SetReference(int32_t index, bool isReference) {
  TrainedCharacter& character = Writable(index);
  // The new model is built first, so a failure there leaves the present reference in place.
  auto model = isReference ? std::make_shared<const ReferenceModel>(character.masks) : nullptr;
  if (model) DropReferenceOf(character.value);
  character.reference = std::move(model);
}

const ReferenceModel* CharacterList::ReferenceOf(std::string_view value) const {
  for (const TrainedCharacter& character : characters_) {
    if (character.reference && character.value == value) return character.reference.get();
  }
  return nullptr;
}

void CharacterList::DropReferenceOf(std::string_view value) {
  for (TrainedCharacter& character : characters_) {
    if (character.reference && character.value == value) character.reference = nullptr;
  }
}

// The tallest height must be known before a character can be called flat, hence two passes. With a
// tallest of 40, a hyphen of 12 x 4 is left out, as 4 < 16 and 12 > 8; its ratio of 3 would
// otherwise outdo those of ordinary letters.
float CharacterList::WidestRatio() const {
  int tallest = 0;
  for (const TrainedCharacter& character : characters_)
    tallest = std::max(tallest, character.height);
  float widest = 0;
  for (const TrainedCharacter& character : characters_) {
    if (IsFlat(character.width, character.height, tallest)) continue;
    widest = std::max(widest, float(character.width) / float(character.height));
  }
  return widest;
}

void CheckCharacterValue(std::string_view value) {
  ThrowUnless(!value.empty(), kOcrValueEmpty);
  ThrowUnless(value.size() <= kLongestText, kOcrValueTooLong);
}

}  // namespace Ocr
