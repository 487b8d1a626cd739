/*
 * Turns a session's characters and settings into one block of bytes and back. The same exchange
 * functions serve both directions, so the order of their calls is the file format, and changing it
 * breaks stored files. Save and Load frame the block: total size, description, size of the
 * character block, characters, settings. StoredSettings holds the settings in between, and its
 * ApplyTo hands them to a session. Load needs a fresh object, since it appends to the description
 * and the characters.
 */
#include "ocr/session/extra_info.h"

#include <algorithm>
#include <cmath>

namespace Ocr {
namespace {

using Lumeno::PropertyExchange;

constexpr size_t kSettingsSize = 66496;  // the last 40 bytes are reserved, and 0
// What a character counts as beside its pixels; the 11 bytes that it does not fill end the block.
constexpr int32_t kCountedRecordSize = 552;
constexpr size_t kNoteSize = 64;
// Shares the stored word with the feature code, so no feature code may use this bit.
constexpr uint32_t kReferenceFlag = 0x100;

// A zero-terminated text in a field of fixed size. Saved blocks start as zeros.
void ExchangeText(PropertyExchange& exchange, std::string& text, size_t size, bool inUse = true) {
  // Acquired even when the text is not in use, so that the fields behind it keep their places.
  char* field = reinterpret_cast<char*>(exchange.AcquireBlock(size));
  if (!inUse) return;
  if (exchange.IsSaving()) {
    // At most size - 1 bytes are copied, so a zero of the cleared block remains as the end.
    text.copy(field, size - 1);
  } else {
    text.assign(field, strnlen(field, size));
    ThrowUnless(text.size() < size, kDataEndEarly);
  }
}

// A field that is stored in another type than it is held.
template <class Stored>
void ExchangeAs(PropertyExchange& exchange, auto&... fields) {
  const auto one = [&]<class Held>(Held& field) {
    Stored stored = Stored(field);
    exchange(stored);
    field = Held(stored);
  };
  (one(fields), ...);
}

void ExchangeSide(PropertyExchange& exchange, int& side) {
  float stored = float(side);
  exchange(stored);
  // NaN fails the comparisons, and 2^31 is the first whole float that an int cannot hold, so the
  // cast below is defined. A side of 0 is refused when saving as well.
  ThrowUnless(stored >= 1 && stored < 0x1p31f && stored == std::floor(stored), kDataEndEarly);
  side = int(stored);
}

void ExchangeCharacter(PropertyExchange& exchange, TrainedCharacter& character) {
  char valueByte = character.valueByte();
  // A value of one byte is held by valueByte alone. "ab", and also the single byte FF, set
  // isString and go into the text field.
  uint32_t hasPixels = 1, isString = valueByte == kPatternByte;
  uint32_t flags = character.featureCode | (character.reference ? kReferenceFlag : 0);
  exchange(hasPixels, valueByte, isString);
  ExchangeSide(exchange, character.height);
  ExchangeSide(exchange, character.width);
  exchange(flags);
  ExchangeText(exchange, character.value, OVRA_OCR_TEXT_SIZE, isString);
  ExchangeText(exchange, character.note, kNoteSize);
  exchange(character.masks);
  const size_t area = size_t(character.width) * character.height;
  // Checked before the resize, so a damaged size cannot ask for more memory than the block has
  // bytes left.
  exchange.Require(area);
  character.pixels.resize(area);
  exchange.ExchangeBlock(character.pixels.data(), area);
  if (!exchange.IsLoading()) return;

  // A zero byte gives an empty value, which is then refused.
  if (!isString) character.value.assign(valueByte != 0, valueByte);
  ThrowUnless(!character.value.empty(), kDataEndEarly);
  character.featureCode = flags & ~kReferenceFlag;
  if (flags & kReferenceFlag)
    character.reference = std::make_shared<const ReferenceModel>(character.masks);
}

// Two characters of 6 pixels count 2 x 558 = 1116 bytes, of which 2 x 547 are written; the other
// 22 stay zero at the end of the block.
size_t CountedSize(std::span<const TrainedCharacter> characters) {
  size_t size = 0;
  for (const TrainedCharacter& character : characters)
    size += kCountedRecordSize + character.pixels.size();
  return size;
}

std::span<uint8_t> NextBytes(PropertyExchange& exchange, size_t count) {
  return {exchange.AcquireBlock(count), count};
}

}  // namespace

StoredSettings::StoredSettings(const Settings& settings)
    : values(settings), validCount(settings.valid.count()) {
  for (size_t i = 0; i < OVRA_OCR_POSITIONS; ++i) {
    customCharacters[i] = settings.valid.CustomAt(i);
    validKinds[i] = settings.valid.KindAt(i);
  }
}

void StoredSettings::Exchange(PropertyExchange& exchange) {
  Settings& s = values;
  exchange(s.minSpacing, s.minSize, s.maxHorizontalGap, s.maxVerticalGap, s.maxWidth);
  exchange(s.thresholdMode, s.fixedRange.lower, s.fixedRange.upper, s.autoLimits.lower,
           s.autoLimits.upper, s.blockCount);
  ExchangeAs<uint8_t>(exchange, s.thresholdMethod, s.dualThreshold, s.darkCharacters,
                      s.rejectBorder);
  exchange(s.erosions);
  for (std::string& text : customCharacters) ExchangeText(exchange, text, OVRA_OCR_TEXT_SIZE);
  exchange(validKinds, validCount);
  ExchangeAs<uint8_t>(exchange, s.substitution);
  exchange(s.compareVariant, s.acceptanceLevel, s.sizeTolerance);

  if (exchange.IsVersionAtLeast(int32_t(FileVersion::kMoreLimits))) {
    exchange(s.maxSize, s.minWidth, s.minHeight, s.maxHeight);
    ExchangeAs<uint8_t>(exchange, s.cutAtWeakestColumn);
    exchange(s.featureMode);
  }
  // Not entered when saving, as Save sets the version to kStrategies; it would overwrite the
  // settings to be stored. When loading, the later bytes stay unread, and Load skips them by the
  // total size.
  if (exchange.IsVersionBelow(int32_t(FileVersion::kStrategies))) {
    s.local.deviationFactor = 0.2;  // older files stand for these, not for today's defaults
    s.spaceGap = 65535;
    return;
  }
  exchange(s.strategy, s.local.windowWidth, s.local.windowHeight, s.local.deviationFactor,
           s.local.method, s.local.objectType, s.colour.mode);
  for (ColorPlaneRange& range : s.colour.ranges) exchange(range.minimum, range.maximum);
  ExchangeAs<uint8_t>(exchange, s.readLines);
  exchange(s.lineSeparator);
  ExchangeAs<uint8_t>(exchange, s.shortestCut);
  exchange(s.spaceGap);
}

// Settings that an older file lacks are applied too, with the values that they have in `values`,
// so they do not stay as the session had them.
void StoredSettings::ApplyTo(Settings& settings) const {
  using S = Settings;
  const auto copy = [&](std::initializer_list<Setting> list) {
    for (const Setting setting : list) settings.Set(setting, values.*setting);
  };
  settings.Reset<ReadSettings>();
  settings.Reset<ThresholdSettings>();
  settings.LowerLimits();
  copy({&S::thresholdMode});
  settings.SetFixedRange(values.fixedRange);
  settings.SetAutoLimits(values.autoLimits);
  copy({&S::darkCharacters, &S::blockCount, &S::thresholdMethod, &S::dualThreshold, &S::erosions,
        &S::rejectBorder});
  settings.SetLimits(values);
  copy({&S::cutAtWeakestColumn, &S::featureMode, &S::acceptanceLevel, &S::sizeTolerance,
        &S::compareVariant, &S::substitution});
  settings.valid.SetCount(validCount);
  copy({&S::readLines, &S::lineSeparator, &S::shortestCut, &S::spaceGap, &S::strategy});
  settings.local = values.local;
  settings.colour = values.colour;
  // Positions from validCount on are stored as well, but not applied.
  for (size_t i = 0; i < validCount; ++i) settings.valid.Set(i, validKinds[i], customCharacters[i]);
}

size_t COCRSessionExtraInfo::CharacterBlockSize() const {
  return (version >= FileVersion::kRecordSize ? 8 : 4) + CountedSize(characters);
}

void COCRSessionExtraInfo::SaveCharacters(std::span<uint8_t> block) {
  Lumeno::StrPropertyExchangeSave exchange(block);
  uint32_t counted = uint32_t(CountedSize(characters));
  int32_t recordSize = kCountedRecordSize;
  exchange(counted);
  if (version >= FileVersion::kRecordSize) exchange(recordSize);
  for (TrainedCharacter& character : characters) ExchangeCharacter(exchange, character);
}

void COCRSessionExtraInfo::LoadCharacters(std::span<const uint8_t> block) {
  Lumeno::StrPropertyExchangeLoad exchange(block);
  uint32_t counted = 0;
  int32_t recordSize = kCountedRecordSize;
  exchange(counted);
  if (version >= FileVersion::kRecordSize) exchange(recordSize);
  ThrowUnless(recordSize > 0, kDataEndEarly);
  // Follows the counted size and not the position in the block: with 558 counted, a record size of
  // 552 and 6 pixels, it ends after one character.
  for (size_t sum = 0; sum < counted; sum += recordSize + characters.back().pixels.size()) {
    ExchangeCharacter(exchange, characters.emplace_back());
  }
}

HRESULT COCRSessionExtraInfo::GetSize(uint32_t* bytes, VersionMode) {
  // For the description "d" and one character of 6 pixels this is 4 + 1 + 1 + 4 + 566 + 66496 =
  // 67072.
  const size_t size = 4 + description.size() + 1 + 4 + CharacterBlockSize() + kSettingsSize;
  ThrowUnless(size <= INT32_MAX, kSignedCountTooLarge);
  *bytes = uint32_t(size);
  return S_OK;
}

HRESULT COCRSessionExtraInfo::Save(GRImage_struct*, uint8_t* block, uint8_t** end) {
  uint32_t total = 0, characterBytes = uint32_t(CharacterBlockSize());
  ThrowIfFailed(GetSize(&total, VersionMode::kWritten));
  // `*end` comes in as the limit of the block and goes out as the end of what is written, so it is
  // read here before it is overwritten. Require checks the room before the block is cleared.
  Lumeno::StrPropertyExchangeSave exchange({block, *end});
  exchange.Require(total);
  *end = std::fill_n(block, total, 0);
  exchange(total);
  ExchangeText(exchange, description, description.size() + 1);
  exchange(characterBytes);
  SaveCharacters(NextBytes(exchange, characterBytes));
  exchange.SetVersion(int32_t(FileVersion::kStrategies));  // older readers skip the later groups
  exchange(settings);
  return S_OK;
}

HRESULT COCRSessionExtraInfo::Load(GRImage_struct*, const uint8_t* block, uint32_t storedVersion,
                                   const uint8_t** end) {
  using enum FileVersion;
  version = FileVersion(storedVersion);
  ThrowUnless(version == kFirst || version == kMoreLimits || version == kRecordSize ||
                  version == kStrategies,
              kOcrBadFileVersion);
  const std::span<const uint8_t> held(block, *end);
  uint32_t total = 0, characterBytes = 0;
  Lumeno::LoadFromBytes(held, total);
  ThrowUnless(total <= held.size(), kDataEndEarly);
  // Held to the total size, so that an inner size cannot lead into data behind the block. The
  // total is then read once more to move past it.
  Lumeno::StrPropertyExchangeLoad exchange(held.first(total));
  exchange(total);
  for (char next = 0; exchange(next), next != 0; description += next) {
    ThrowUnless(description.size() < kLongestText, kDataEndEarly);
  }
  exchange(characterBytes);
  // The outer exchange passes the whole character block at once, with its unused end, so the
  // settings are found wherever LoadCharacters stops.
  LoadCharacters(NextBytes(exchange, characterBytes));
  exchange.SetVersion(int32_t(version));
  exchange(settings);
  *end = block + total;
  return S_OK;
}

}  // namespace Ocr
