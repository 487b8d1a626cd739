#include <optional>

#include "codes/linear/decoders/decoders.h"
#include "codes/linear/decoders/patterns.h"

namespace barcode {
namespace {

// The right half has the widths of set A, beginning with a bar.
constexpr Pattern kSetA[] = {3211, 2221, 2122, 1411, 1132, 1231, 1114, 1312, 1213, 3112};
constexpr Pattern kSetB[] = {1123, 1222, 2212, 1141, 2311, 1321, 4111, 2131, 3121, 2113};
// The sets of the left half, by the leading digit.
constexpr std::string_view kParities[] = {"AAAAAA", "AABABB", "AABBAB", "AABBBA", "ABAABB",
                                          "ABBAAB", "ABBBAA", "ABABAB", "ABABBA", "ABBABA"};
constexpr size_t kMostDigits = 12;

struct Digit {
  int value = kNoMatch, distance = 0;
};

struct Number {
  std::string digits;  // the leading one first, which is 0 for EAN-8 and UPC-A
  int mismatches;
  bool checks = false;
};

int GuardMismatches(std::span<const int> modules) {
  const auto count = [](auto guard) { return int(guard.size() - std::ranges::count(guard, 1)); };
  return count(modules.first(kEanSideGuard)) + count(modules.last(kEanSideGuard)) +
         count(modules.subspan((modules.size() - kEanCentreGuard) / 2, kEanCentreGuard));
}

// Tries the first `parityCount` rows of parities. Of those that pass the check, one must fit
// best. A flawless print with a wrong check digit is returned as such, not as the next best number.
std::optional<Number> DecodeOneDirection(std::span<const int> modules, int parityCount) {
  const size_t half = EanDigitsInHalf(modules.size());
  Digit inSetA[kMostDigits], inSetB[kMostDigits];
  for (size_t i = 0; i < 2 * half; ++i) {
    const Pattern measured(&modules[kEanSideGuard + 4 * i + (i < half ? 0 : kEanCentreGuard)], 4);
    inSetA[i].value = MatchCharacter(measured, kSetA, inSetA[i].distance);
    if (i < half && parityCount > 1)
      inSetB[i].value = MatchCharacter(measured, kSetB, inSetB[i].distance);
  }
  std::optional<Number> best;
  bool tied = false;
  const int guardMismatches = GuardMismatches(modules);
  for (int leading = 0; leading < parityCount; ++leading) {
    Number number{{char('0' + leading)}, guardMismatches};
    int sum = leading;
    for (size_t i = 0; i < 2 * half; ++i) {
      const Digit digit = i < half && kParities[leading][i] == 'B' ? inSetB[i] : inSetA[i];
      if (digit.value == kNoMatch) return {};
      number.digits += char('0' + digit.value);
      number.mismatches += digit.distance;
      sum += i % 2 == 0 ? 3 * digit.value : digit.value;
    }
    number.checks = sum % 10 == 0;
    if (number.mismatches == 0) return number;
    if (!number.checks || (best && number.mismatches > best->mismatches)) continue;
    tied = best && number.mismatches == best->mismatches;
    best = number;
  }
  return tied ? std::nullopt : best;
}

Status DecodeEanUpc(UnitWidths& units, int parityCount, Decoding& decoding) {
  std::optional<Number> number = DecodeOneDirection(units.elements, parityCount);
  if (!number || number->mismatches > 0) {
    units.Reverse();
    const std::optional<Number> backwards = DecodeOneDirection(units.elements, parityCount);
    if (backwards && (!number || backwards->mismatches < number->mismatches)) {
      number = backwards;
    } else {
      units.Reverse();
    }
  }
  if (!number || !number->checks) return kBarcodeBadChecksum;
  // UPC-A keeps the leading 0, and EAN-8 does not.
  const std::string digits = number->digits.substr(EanDigitsInHalf(units.elements.size()) == 4);
  decoding.firstCharacter = digits[0];
  decoding.secondCharacter = digits[1];
  decoding.text = digits.substr(2, digits.size() - 3);
  decoding.checkText = digits.back();
  decoding.mismatches = number->mismatches;
  return kSuccess;
}

}  // namespace

Status DecodeEan13(UnitWidths& units, bool, Decoding& decoding) {
  return DecodeEanUpc(units, /*parityCount=*/10, decoding);
}

Status DecodeEan8OrUpcA(UnitWidths& units, bool, Decoding& decoding) {
  return DecodeEanUpc(units, /*parityCount=*/1, decoding);
}

}  // namespace barcode
