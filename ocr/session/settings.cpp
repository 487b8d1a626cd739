/*
 * Checks and stores the settings of a character set. A table gives each listed setting its
 * property number, its bounds and the form in which it is kept; Settings::Set looks a setting up
 * there, brings the value into that form, compares it with the bounds and then writes it. A bound
 * can be the present value of another setting, so the order in which paired limits are set
 * matters, and LowerLimits clears the way for it. The rest keeps the valid characters by position
 * and moves text between string views and fixed fields.
 */
#include "ocr/session/settings.h"

#include <algorithm>
#include <cstring>

namespace Ocr {
namespace {

using S = Settings;

// One end of what a setting accepts: a number, or the value of another setting.
struct Bound {
  Status refusal = kSuccess;  // none: no bound
  int32_t number = 0;
  Setting other = nullptr;

  // Reads the other setting at the moment of the check, so a bound moves with its partner: with
  // maxSize at 500, minSize takes 1 to 500.
  int32_t In(const Settings& settings) const { return other ? settings.*other : number; }
};
constexpr Bound Number(int32_t number, Status refusal) { return {refusal, number}; }
constexpr Bound Other(Setting other, Status refusal) { return {refusal, 0, other}; }

// Shared by the settings that have no property number; SettingOfProperty refuses it.
constexpr uint32_t kNoProperty = UINT32_MAX;

struct Rule {
  // The two flag forms differ for values beyond 0 and 1: a 2 is kept as 1 by kTrueUnlessZero and
  // as 0 by kTrueIfOne.
  enum Form { kNumber, kByte, kTrueUnlessZero, kTrueIfOne };

  Setting setting;
  uint32_t property;
  Bound least{}, most{};
  Form form = kNumber;

  // Runs before the bounds are compared, so these apply to the converted value. For kByte, 321
  // becomes 65 and is accepted as a substitution, while 256 becomes 0 and is refused.
  int32_t Stored(int32_t value) const {
    switch (form) {
      case kNumber:
        return value;
      case kByte:
        return uint8_t(value);
      case kTrueUnlessZero:
        return value != 0;
      case kTrueIfOne:
        return value == 1;
    }
    return value;
  }
};

constexpr Rule Ranged(Setting setting, uint32_t property, int least, int most, Status refusal,
                      Rule::Form form = Rule::kNumber) {
  return {setting, property, Number(least, refusal), Number(most, refusal), form};
}
constexpr Rule Flag(Setting setting, uint32_t property, Rule::Form form = Rule::kTrueUnlessZero) {
  return {setting, property, {}, {}, form};
}

// Settings that limit each other name each other here, and each side has its own refusal. A bound
// left out has the refusal kSuccess, so that missing it throws nothing. An int32_t setting needs a
// row here before Set can be used on it.
constexpr Rule kRules[] = {
    Ranged(&S::acceptanceLevel, OVRA_OCR_ACCEPTANCE_LEVEL, 0, 1000, kOcrBadAcceptanceLevel),
    Ranged(&S::compareVariant, OVRA_OCR_COMPARE_VARIANT, 0, 1, kOcrBadComparison),
    Ranged(&S::featureMode, OVRA_OCR_FEATURE_MODE, 0, 2, kOcrBadFeatureMode),
    Ranged(&S::substitution, OVRA_OCR_SUBSTITUTION, 1, 254, kOcrBadSubstitution, Rule::kByte),
    Ranged(&S::strategy, OVRA_OCR_THRESHOLD_STRATEGY, 0, 2, kOcrBadThresholdStrategy),
    Ranged(&S::thresholdMode, kNoProperty, 0, 3, kOcrBadThresholdMode),
    Ranged(&S::blockCount, kNoProperty, 4, 50, kOcrBadBlockCount),
    Ranged(&S::lineSeparator, OVRA_OCR_LINE_SEPARATOR, 0, 2, kOcrBadLineSeparator),
    Flag(&S::thresholdMethod, kNoProperty),
    Flag(&S::dualThreshold, kNoProperty, Rule::kTrueIfOne),
    Flag(&S::darkCharacters, kNoProperty),
    Flag(&S::rejectBorder, OVRA_OCR_REJECT_BORDER),
    Flag(&S::cutAtWeakestColumn, OVRA_OCR_CUT_AT_WEAKEST_COLUMN, Rule::kTrueIfOne),
    Flag(&S::readLines, OVRA_OCR_READ_LINES),
    Flag(&S::shortestCut, OVRA_OCR_SHORTEST_CUT),
    {&S::spaceGap, OVRA_OCR_SPACE_GAP},
    {&S::sizeTolerance, OVRA_OCR_SIZE_TOLERANCE},
    {&S::erosions, OVRA_OCR_EROSIONS, Number(0, kOcrBadErosionCount)},
    {&S::minSize, OVRA_OCR_MIN_SIZE, Number(1, kOcrBadMinSize),
     Other(&S::maxSize, kOcrSizeRangeReversed)},
    {&S::maxSize, OVRA_OCR_MAX_SIZE, Other(&S::minSize, kOcrSizeRangeReversed)},
    {&S::minSpacing, OVRA_OCR_MIN_SPACING, Other(&S::maxHorizontalGap, kOcrSpacingTooSmall)},
    {&S::maxHorizontalGap, OVRA_OCR_MAX_HORIZONTAL_GAP, Number(0, kOcrBadHorizontalGap),
     Other(&S::minSpacing, kOcrGapTooLarge)},
    {&S::maxVerticalGap, OVRA_OCR_MAX_VERTICAL_GAP, Number(0, kOcrBadVerticalGap)},
    {&S::minWidth, OVRA_OCR_MIN_WIDTH, Number(1, kOcrBadMinWidth),
     Other(&S::maxWidth, kOcrWidthRangeReversed)},
    {&S::maxWidth, OVRA_OCR_MAX_WIDTH, Other(&S::minWidth, kOcrWidthRangeReversed)},
    {&S::minHeight, OVRA_OCR_MIN_HEIGHT, Number(1, kOcrBadMinHeight),
     Other(&S::maxHeight, kOcrHeightRangeReversed)},
    {&S::maxHeight, OVRA_OCR_MAX_HEIGHT, Other(&S::minHeight, kOcrHeightRangeReversed)},
};

// Two ends within their outer bounds and in order also put both within 0 to 255. The first failure
// decides the status: -1 to 300 is reported as too low. Equal ends are accepted.
GreyRange Checked(GreyRange range, Status tooLow, Status tooHigh, Status reversed) {
  ThrowUnless(range.lower >= 0, tooLow);
  ThrowUnless(range.upper <= 255, tooHigh);
  ThrowUnless(range.lower <= range.upper, reversed);
  return range;
}

// By ValidCharacterClass_enum.
constexpr std::string_view kClassCharacters[] = {
    "",
    "",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
    "abcdefghijklmnopqrstuvwxyz",
    "0123456789",
    "0123456789ABCDEFabcdef",
    "\xFF",
    " "};

}  // namespace

// Raising the count adds no positions; those not yet set read as OVRA_OCR_ANY. Lowering it to a
// number above 0 keeps the stored ones, so they are back when it rises again.
void ValidCharacters::SetCount(uint32_t count) {
  ThrowUnless(count <= OVRA_OCR_POSITIONS, kOcrTooManyPositions);
  if (count == 0) positions_.clear();
  count_ = int(count);
}

// Grows the list as needed but leaves the count alone. Setting position 3 of an empty list makes
// four entries, of which 0 to 2 accept anything.
void ValidCharacters::Set(size_t position, uint32_t kind, std::string_view custom) {
  ThrowUnless(kind < std::size(kClassCharacters), kOcrBadCharacterClass);
  if (position >= positions_.size()) positions_.resize(position + 1);
  // Custom text ends at its first zero byte; without one, find gives npos and substr takes the
  // whole view.
  const std::string_view characters =
      kind == OVRA_OCR_CUSTOM ? custom.substr(0, custom.find('\0')) : kClassCharacters[kind];
  // A list that is too long leaves the former one.
  if (characters.size() <= kLongestText) positions_[position].characters = characters;
  positions_[position].kind = kind;
}

uint32_t ValidCharacters::KindAt(size_t position) const {
  return position < positions_.size() ? positions_[position].kind : uint32_t{OVRA_OCR_ANY};
}

// The view points into the stored string, so it must not be kept across a later Set or SetCount.
std::string_view ValidCharacters::At(size_t position) const {
  return position < positions_.size() ? positions_[position].characters : std::string_view();
}

std::string_view ValidCharacters::CustomAt(size_t position) const {
  // The characters of a predefined class are not reported as custom text.
  return KindAt(position) == OVRA_OCR_CUSTOM ? At(position) : "";
}

// Throws before anything is written, so a refused value leaves the former one.
void Settings::Set(Setting setting, int32_t value) {
  // The result of the search is used directly, so the setting must have a row in the table.
  const Rule& rule = *std::ranges::find(kRules, setting, &Rule::setting);
  value = rule.Stored(value);
  // With no bound, In gives 0 and the comparison may well hold, but ThrowIfError(kSuccess) lets
  // the value pass.
  if (value < rule.least.In(*this)) ThrowIfError(rule.least.refusal);
  if (value > rule.most.In(*this)) ThrowIfError(rule.most.refusal);
  // The accepted values have a gap, which a pair of bounds can't express: 0 and 100 pass, 50 does
  // not.
  if (setting == &S::sizeTolerance) ThrowUnless(value == 0 || value >= 100, kOcrBadSizeTolerance);
  // The local strategy has its own copy of the polarity, where 1 is dark too; both must change
  // together.
  if (setting == &S::darkCharacters) local.objectType = value;
  this->*setting = value;
}

void Settings::SetFixedRange(GreyRange range) {
  fixedRange = Checked(range, kOcrBadLowThreshold, kOcrBadHighThreshold, kOcrThresholdsReversed);
}

void Settings::SetAutoLimits(GreyRange limits) {
  autoLimits = Checked(limits, kOcrBadLowerLimit, kOcrBadUpperLimit, kOcrLimitsReversed);
}

void Settings::LowerLimits() {
  // With the maxima at 1, SetLimits can raise a maximum to 80 and then its minimum to 20. Spacing
  // goes the other way: minSpacing is raised first, since maxHorizontalGap may not exceed it.
  minSize = maxSize = minWidth = maxWidth = minHeight = maxHeight = 1;
  minSpacing = maxHorizontalGap = maxVerticalGap = 0;
}

std::string_view Settings::separator() const {
  constexpr std::string_view kSeparators[] = {"\r\n", "\n", "\r"};
  // The index needs no check because Set accepts 0 to 2 for lineSeparator.
  return kSeparators[lineSeparator];
}

Setting SettingOfProperty(uint32_t property) {
  const Rule* rule = std::ranges::find(kRules, property, &Rule::property);
  // The search for kNoProperty would stop at the first row without a number, so that value is
  // turned away explicitly.
  return property == kNoProperty || rule == std::end(kRules) ? nullptr : rule->setting;
}

std::string_view FieldText(const OcrText field) { return {field, strnlen(field, kLongestText)}; }

void CopyToField(std::string_view text, OcrText field) {
  // copy returns how many characters it wrote, which is where the terminator goes: at index
  // kLongestText at the latest.
  field[text.copy(field, kLongestText)] = 0;
}

}  // namespace Ocr
