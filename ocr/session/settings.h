// The settings of a character set, in three groups, each of which is reset as a whole. ovra/ocr.h
// tells what they mean. Failures are thrown.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "gw/ocr.h"
#include "ocr/box.h"
#include "platform/services/runtime/status.h"

namespace Ocr {

inline constexpr size_t kLongestText = OVRA_OCR_TEXT_SIZE - 1;
inline constexpr int32_t kNoLimit = 65536;

// What each position of a text may hold. Positions beyond the count keep what they had, unless that
// becomes 0.
class ValidCharacters {
 public:
  int count() const { return count_; }
  void SetCount(uint32_t count);
  // `kind` is a ValidCharacterClass_enum.
  void Set(size_t position, uint32_t kind, std::string_view custom);

  uint32_t KindAt(size_t position) const;
  // Empty for anything.
  std::string_view At(size_t position) const;
  std::string_view CustomAt(size_t position) const;

 private:
  struct Position {
    uint32_t kind = OVRA_OCR_ANY;
    std::string characters;
  };
  std::vector<Position> positions_;
  int count_ = 0;
};

struct ReadSettings {
  int32_t acceptanceLevel = 700, sizeTolerance = 0, compareVariant = 0;
  int32_t featureMode = OVRA_OCR_COARSE;
  int32_t substitution = '?';  // a byte
  ValidCharacters valid;
};

struct LocalStrategy {
  int32_t windowWidth = 32, windowHeight = 32;
  double deviationFactor = 0.02;  // without effect, but refused outside 0 to 1
  uint32_t method = 1;            // only kept: the background is always corrected
  uint32_t objectType = 1;        // 1 is dark
};

struct ColourStrategy {
  uint32_t mode = 0;
  std::array<ColorPlaneRange, 3> ranges{{{0, 255}, {0, 255}, {0, 255}}};
};

// Setters and files choose only between the first two.
enum ThresholdMethod { kByShare, kByHistogramTails, kBySampledHistogram, kByContrastShare };

struct ThresholdSettings {
  int32_t strategy = OVRA_OCR_GLOBAL, thresholdMode = OVRA_OCR_UNIFORM;
  GreyRange fixedRange{1, 255}, autoLimits = kAllGreys;
  int32_t blockCount = 4, thresholdMethod = kByShare, dualThreshold = false, darkCharacters = true;
  int32_t rejectBorder = false, erosions = 0;
  LocalStrategy local;
  ColourStrategy colour;
  // No setter and no file reaches these.
  bool wideMargins = false;         // the first two methods search farther
  int32_t contrastPercentage = 20;  // the share of ink that the last one aims at
};

struct SpacingSettings {
  int32_t minSize = 20, maxSize = kNoLimit;
  int32_t minSpacing = 1, maxHorizontalGap = 1, maxVerticalGap = 0;
  int32_t minWidth = 1, maxWidth = kNoLimit, minHeight = 1, maxHeight = kNoLimit;
  int32_t cutAtWeakestColumn = false, shortestCut = false, readLines = false;
  int32_t lineSeparator = OVRA_OCR_CR_LF, spaceGap = kNoLimit;
  // Drops what is too wide or too tall, instead of cutting it. No setter and no file reaches it.
  bool boundingRectangle = false;
};

struct Settings;
using Setting = int32_t Settings::*;

// Read freely; write all but `valid`, `local` and `colour` through these functions, which check a
// value before they store it.
struct Settings : ReadSettings, ThresholdSettings, SpacingSettings {
  void Set(Setting setting, int32_t value);
  void SetFixedRange(GreyRange range);
  void SetAutoLimits(GreyRange limits);
  // The limits of size, spacing, width and height, which depend on each other.
  template <class Source>
  void SetLimits(const Source& source);

  template <class Group>
  void Reset() {
    static_cast<Group&>(*this) = {};
  }
  // To where any maximum, and then any minimum below it, is accepted.
  void LowerLimits();

  std::string_view separator() const;
};

template <class Source>
void Settings::SetLimits(const Source& source) {
  LowerLimits();
  Set(&Settings::maxSize, source.maxSize);
  Set(&Settings::minSize, source.minSize);
  Set(&Settings::minSpacing, source.minSpacing);
  Set(&Settings::maxHorizontalGap, source.maxHorizontalGap);
  Set(&Settings::maxVerticalGap, source.maxVerticalGap);
  Set(&Settings::maxWidth, source.maxWidth);
  Set(&Settings::minWidth, source.minWidth);
  Set(&Settings::maxHeight, source.maxHeight);
  Set(&Settings::minHeight, source.minHeight);
}

// Of an OcrProperty_enum; null for the character count and for an unknown one.
Setting SettingOfProperty(uint32_t property);

// The text of a caller's field, which may lack its terminator.
std::string_view FieldText(const OcrText field);
// Cuts what does not fit.
void CopyToField(std::string_view text, OcrText field);

}  // namespace Ocr
