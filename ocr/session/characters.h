// The trained characters of a set. Failures are thrown.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ocr/reading/reference_model.h"

namespace Ocr {

inline constexpr uint32_t kBitmapFeatures = 0x8003;
// Stands for every value of several bytes, and for itself.
inline constexpr char kPatternByte = '\xFF';

struct TrainedCharacter {
  Masks masks{};
  uint32_t featureCode = kBitmapFeatures;  // only characters of the reader's code are compared
  int width = 0, height = 0;
  std::string value;                                  // 1 to 255 bytes
  std::shared_ptr<const ReferenceModel> reference{};  // if it is its value's reference
  std::string note{};                                 // only carried from file to file
  std::vector<uint8_t> pixels{};
  mutable uint32_t uses = 0;  // as the best match, under the set's write lock; never stored

  char valueByte() const { return value.size() == 1 ? value[0] : kPatternByte; }

  // The image becomes U8.
  void DrawPixels(GRImage_struct* image) const;
  // Both masks at the character's size, into a U8 image.
  void DrawMasks(GRImage_struct* image) const;
};

// As a hyphen is, whose width tells nothing about that of other characters.
inline bool IsFlat(int width, int height, int tallest) {
  return height < 0.4 * tallest && width > 2 * height;
}

// In the order of training. An index outside is kOcrBadCharacterIndex.
class CharacterList {
 public:
  std::span<const TrainedCharacter> all() const { return characters_; }
  const TrainedCharacter& At(int32_t index) const;

  // One that comes as a reference replaces that of its value.
  void Append(TrainedCharacter character);
  // All of them or none; none is a reference.
  void Append(std::vector<TrainedCharacter> characters);
  void Delete(int32_t index);
  void Clear() { characters_.clear(); }
  void Rename(int32_t index, const char* value);
  void SetReference(int32_t index, bool isReference);

  // Null when the value has none.
  const ReferenceModel* ReferenceOf(std::string_view value) const;
  // The largest width / height, but for flat ones; 0 without characters.
  float WidestRatio() const;

 private:
  TrainedCharacter& Writable(int32_t index) { return const_cast<TrainedCharacter&>(At(index)); }
  void DropReferenceOf(std::string_view value);

  std::vector<TrainedCharacter> characters_;
};

void CheckCharacterValue(std::string_view value);

}  // namespace Ocr
