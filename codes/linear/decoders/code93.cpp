// start | data ... | check character C | check character K | stop
#include "codes/linear/decoders/decoders.h"
#include "codes/linear/decoders/patterns.h"

namespace barcode {
namespace {

// The index of a row is the character's value: 0 to 42 stand for kAlphanumerics, 43 to 46 for the
// shifts. The number of rows, 47, is also the modulus of both check characters, so neither order
// nor count may change.
constexpr Pattern kCharacters[] = {
    131112, 111213, 111312, 111411, 121113, 121212, 121311, 111114, 131211, 141111, 211113, 211212,
    211311, 221112, 221211, 231111, 112113, 112212, 112311, 122112, 132111, 111123, 111222, 111321,
    121122, 131121, 212112, 212211, 211122, 211221, 221121, 222111, 112122, 112221, 122121, 123111,
    121131, 311112, 311211, 321111, 112131, 113121, 211131, 121221, 312111, 311121, 122211};
constexpr Pattern kStart = 111141, kStop = 1111411;

enum Shift { kControl = 43, kPercent, kSlash, kLowerCase };
constexpr int kLetterA = 10, kLetterZ = 35;

// `letter` counts from A.
char Shifted(int shift, int letter) {
  // Read by index, so the NUL at U, letter 20, does not cut it short. It needs an entry for each
  // of the 26 letters.
  constexpr char kAfterPercent[] = "\x1B\x1C\x1D\x1E\x1F;<=>?[\\]^_{|}~\x7F\0@`\x7F\x7F\x7F";
  if (shift == kPercent) return kAfterPercent[letter];
  if (shift == kSlash) return char('!' + letter);
  return char((shift == kControl ? '\x01' : 'a') + letter);
}

Status ExpandShifts(std::span<const int> values, std::string& text) {
  for (size_t i = 0; i < values.size(); ++i) {
    const int value = values[i];
    // A negative value would index before the string, so DecodeCode93 rejects kNoMatch before it
    // calls this.
    if (value < kControl) {
      text += kAlphanumerics[value];
    } else if (++i < values.size() && values[i] >= kLetterA && values[i] <= kLetterZ) {
      // The condition has already moved `i` to the letter, so kSlash followed by 10 adds the
      // single character '!'.
      text += Shifted(value, values[i] - kLetterA);
    } else {
      return kBarcodeBadCode93Shift;
    }
  }
  return kSuccess;
}

// Whether the last value checks those before it, whose weights count up from the right.
bool EndsInItsCheck(std::span<const int> values, size_t largestWeight) {
  // For the data A, C is 1 * 10 = 10 and K is 1 * 10 + 2 * 10 = 30, which gives the check text AU.
  size_t sum = 0;
  for (size_t i = 0; i + 1 < values.size(); ++i)
    sum += (i % largestWeight + 1) * values[values.size() - 2 - i];
  return int(sum % std::size(kCharacters)) == values.back();
}

}  // namespace

Status DecodeCode93(UnitWidths& units, bool, Decoding& decoding) {
  constexpr size_t kElements = 6;  // of a character; the stop has one more
  const auto elementsOf = [&](size_t character) { return &units.elements[kElements * character]; };
  // One data character makes 5 * 6 + 1 = 31 elements and stop = 31 / 6 - 1 = 4, the least that
  // leaves room for data, C and K.
  const size_t stop = units.elements.size() / kElements - 1;
  if (stop < 4) return kBarcodeBadCode93;
  decoding.mismatches = Distance({elementsOf(0), kElements}, kStart) +
                        Distance({elementsOf(stop), kElements + 1}, kStop);

  std::vector<int> values(stop - 1);
  for (size_t i = 1; i < stop; ++i) {
    int distance = 0;
    values[i - 1] = MatchCharacter({elementsOf(i), kElements}, kCharacters, distance);
    if (values[i - 1] == kNoMatch) return kBarcodeBadCode93;
    if (i + 1 < stop) decoding.mismatches += distance;  // those of K do not count
  }
  const std::span<const int> all = values;
  // Runs before the checks, so a misplaced shift is reported as such even where the checksum is
  // wrong too.
  if (const Status status = ExpandShifts(all.first(stop - 3), decoding.text)) return status;
  if (!EndsInItsCheck(all.first(stop - 2), /*largestWeight=*/20) ||
      !EndsInItsCheck(all, /*largestWeight=*/15)) {
    return kBarcodeBadChecksum;
  }
  constexpr std::string_view kShiftsAsText = "+,-.";
  for (const int check : all.last(2))
    decoding.checkText +=
        check < kControl ? kAlphanumerics[check] : kShiftsAsText[check - kControl];
  return kSuccess;
}

}  // namespace barcode
