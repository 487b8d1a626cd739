// The symbologies whose elements are only narrow or wide.
#include "codes/linear/decoders/decoders.h"
#include "codes/linear/decoders/patterns.h"

namespace barcode {
namespace {

// Each digit is one element, 1 for narrow and 2 for wide, from the first bar on. The index of a
// pattern is the character's value in the check sum and its place in kAlphanumerics, so the order
// must not change.
constexpr Pattern kCode39[] = {
    111221211, 211211112, 112211112, 212211111, 111221112, 211221111, 112221111, 111211212,
    211211211, 112211211, 211112112, 112112112, 212112111, 111122112, 211122111, 112122111,
    111112212, 211112211, 112112211, 111122211, 211111122, 112111122, 212111121, 111121122,
    211121121, 112121121, 111111222, 211111221, 112111221, 111121221, 221111112, 122111112,
    222111111, 121121112, 221121111, 122121111, 121111212, 221111211, 122111211, 121212111,
    121211121, 121112121, 111212121};
constexpr Pattern kCode39Guard = 121121211, kCode39GuardBackwards = 112121121;

// A character stands at the index of its pattern in kCodabar, which is also its value in the check
// sum.
constexpr std::string_view kCodabarAlphabet = "0123456789-$:/.+";
constexpr Pattern kCodabar[] = {1111122, 1111221, 1112112, 2211111, 1121121, 2111121,
                                1211112, 1211211, 1221111, 2112111, 1112211, 1122111,
                                2111212, 2121112, 2121211, 1121212};
constexpr Pattern kCodabarGuards[] = {1122121, 1212112, 1112122, 1112221};  // A to D

constexpr Pattern kTwoOfFive[] = {11221, 21112, 12112, 22111, 11212,
                                  21211, 12211, 11122, 21121, 12121};

// Needs a text that is not empty. The decoders turn away symbols that would have no data left
// beside the check character.
void MoveLastToCheckText(Reading& reading) {
  reading.checkText = reading.text.back();
  reading.text.pop_back();
}

// Every second digit, from the last but one, belongs to a number that is doubled. A digit may be as
// large as 15.
int MsiCheckSum(std::string_view digits) {
  // The doubled number is never built: its digits are added one by one with a carry. For 5090 it
  // is 59: 9 gives 18, so 8 and carry 1, then 5 gives 11, so 1 and carry 1. With the last carry
  // that makes 10, the digit sum of 118.
  int sum = 0, carry = 0;
  for (size_t i = 0; i < digits.size(); ++i) {
    const int value = digits[digits.size() - 1 - i] - '0', doubled = 2 * value + carry;
    sum += i % 2 == 1 ? doubled % 10 : value;
    if (i % 2 == 1) carry = doubled / 10;
  }
  return sum + carry;
}

Status Verdict(bool checkHolds) { return checkHolds ? kSuccess : kBarcodeBadChecksum; }

}  // namespace

Status DecodeCode39(UnitWidths& units, bool validate, Decoding& decoding) {
  // Nine elements and a gap make ten, but the last character has no gap. Three characters take 29
  // elements, so this is 2, the index of the closing guard.
  const int last = int(units.elements.size()) / 10;
  // At least one character of data must remain between the guards, besides the check character if
  // there is one.
  if (last - 1 - validate < 1) return kBarcodeBadCode39;
  const auto character = [&](int i) { return Pattern(&units.elements[10 * i], 9); };
  const auto guardMismatches = [&](const Pattern& guard) {
    return Distance(character(0), guard) + Distance(character(last), guard);
  };
  // The guard differs from its mirror image, which tells the direction of the scan. The lambdas
  // look into `units` anew at each call, so after the turn they read the turned elements.
  if (guardMismatches(kCode39Guard) - guardMismatches(kCode39GuardBackwards) >= 2) units.Reverse();
  decoding.mismatches = guardMismatches(kCode39Guard);

  int sum = 0, value = 0;
  for (int i = 1; i < last; ++i) {
    // The value is added one character late, so that the last one, the check character, stays out
    // of the sum. Values 10, 11 and 21 leave a sum of 21 and a value of 21, which holds.
    sum += value;
    value = MatchCharacter(character(i), kCode39, decoding.mismatches);
    decoding.text += kAlphanumerics[value];
  }
  if (validate) MoveLastToCheckText(decoding);
  return Verdict(!validate || sum % 43 == value);
}

Status DecodeCodabar(UnitWidths& units, bool validate, Decoding& decoding) {
  const auto match = [&](int i, std::span<const Pattern> table) {
    return MatchCharacter({&units.elements[8 * i], 7}, table, decoding.mismatches);
  };
  const int last = int(units.elements.size()) / 8;
  // The guards are matched before the length is checked, so both letters are set even if the
  // symbol is then refused as too short.
  const int start = match(0, kCodabarGuards), stop = match(last, kCodabarGuards);
  decoding.firstCharacter = char('A' + start);
  decoding.secondCharacter = char('A' + stop);
  if (last - 1 - validate < 1) return kBarcodeBadCodabar;

  // The 16 in each vanishes modulo 16, so the bare indices do. A, 1, 2, the check character : and
  // B give 0 + 1 + 2 + 12 + 1 = 16, which holds.
  int sum = start + stop;  // A to D are worth 16 to 19
  for (int i = 1; i < last; ++i) {
    const int value = match(i, kCodabar);
    sum += value;
    decoding.text += kCodabarAlphabet[value];
  }
  if (validate) MoveLastToCheckText(decoding);
  return Verdict(!validate || sum % 16 == 0);
}

Status DecodeInterleaved2of5(UnitWidths& units, bool validate, Decoding& decoding) {
  // Expects 4 elements of start guard, 10 for each pair of digits and 3 of stop guard. Without a
  // pair, `stop` lies 4 behind `start`; with one pair, 14.
  const int* const start = units.elements.data();
  const int* const stop = start + units.elements.size() - 3;
  if (stop == start + 4) return kBarcodeBadInterleaved2Of5;
  // Labels on bottles reach almost 0.5. But so few bars as those of two digits are found in many a
  // pattern.
  const double mostStray = stop == start + 14 ? 0.2 : 0.5;
  decoding.mismatches =
      Distance({start, 4}, 1111) + Distance({stop, 3}, 211) + (units.stray > mostStray);

  int sum = 0;
  for (const int* pair = start + 4; pair < stop; pair += 10) {
    // The first digit of a pair is in the five bars and the second in the five spaces between
    // them, hence the step of 2.
    const int inBars = MatchCharacter({pair, 5, 2}, kTwoOfFive, decoding.mismatches);
    const int inSpaces = MatchCharacter({pair + 1, 5, 2}, kTwoOfFive, decoding.mismatches);
    // The check digit comes last, in spaces, and so weighs 1. For 1236 the sum is 3 + 2 + 9 + 6 =
    // 20, which holds.
    sum += 3 * inBars + inSpaces;
    decoding.text += {char('0' + inBars), char('0' + inSpaces)};
  }
  if (validate) MoveLastToCheckText(decoding);
  return Verdict(!validate || sum % 10 == 0);
}

// The check digit is tested and taken off the text whatever the caller asks for.
Status DecodeMsi(UnitWidths& units, bool, Decoding& decoding) {
  const int digits = int(units.elements.size()) / 8;
  if (digits < 2) return kBarcodeBadMsi;
  constexpr double kMostStray = 0.35;  // patterns that are no label mostly reach more
  const int* bit = units.elements.data() + 2;
  decoding.mismatches = Distance({bit - 2, 2}, 21) + Distance({bit + 8 * digits, 3}, 121) +
                        (units.stray > kMostStray);

  for (int left = digits; left > 0; --left) {
    int value = 0;
    for (int i = 0; i < 4; ++i, bit += 2) {
      // A wide bar with a narrow space is a 1, a narrow bar with a wide space a 0, highest bit
      // first. Two equal widths are neither and count as a mismatch.
      value = 2 * value + (bit[0] == kWide);
      decoding.mismatches += bit[0] == bit[1];
    }
    decoding.text += char('0' + value);
  }
  const bool holds = MsiCheckSum(decoding.text) % 10 == 0;
  MoveLastToCheckText(decoding);
  return Verdict(holds);
}

}  // namespace barcode
