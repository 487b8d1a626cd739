/*
 * Decodes Code 128 from element widths that are already whole modules. DecodeCode128 matches the
 * start, the codewords and the stop, adding up how far they are from the ideal patterns, and
 * verifies the checksum before ExpandCode128Codewords turns codewords into text. The expansion is
 * a small state machine, since the meaning of a codeword depends on the current code set and on a
 * shift before it.
 */
#include <utility>

#include "codes/linear/decoders/decoders.h"
#include "codes/linear/decoders/patterns.h"

namespace barcode {
namespace {

// The index is the value of the codeword, and the digits are the widths of its three bars and
// three spaces, 11 modules in all. The order must not change.
constexpr Pattern kCodewords[] = {
    212222, 222122, 222221, 121223, 121322, 131222, 122213, 122312, 132212, 221213, 221312, 231212,
    112232, 122132, 122231, 113222, 123122, 123221, 223211, 221132, 221231, 213212, 223112, 312131,
    311222, 321122, 321221, 312212, 322112, 322211, 212123, 212321, 232121, 111323, 131123, 131321,
    112313, 132113, 132311, 211313, 231113, 231311, 112133, 112331, 132131, 113123, 113321, 133121,
    313121, 211331, 231131, 213113, 213311, 213131, 311123, 311321, 331121, 312113, 312311, 332111,
    314111, 221411, 431111, 111224, 111422, 121124, 121421, 141122, 141221, 112214, 112412, 122114,
    122411, 142112, 142211, 241211, 221114, 413111, 241112, 134111, 111242, 121142, 121241, 114212,
    124112, 124211, 411212, 421112, 421211, 212141, 214121, 412121, 111143, 111341, 131141, 114113,
    114311, 411113, 411311, 113141, 114131, 311141, 411131};
// In the order of CodeSet, as the index becomes the set and, added to kStartA, the start's value
// in the checksum.
constexpr Pattern kStarts[] = {211412, 211214, 211232};
constexpr Pattern kStop = 2331112, kStopBackwards = 2111332;

enum CodeSet { kSetA, kSetB, kSetC };
constexpr int kFnc3 = 96, kFnc2 = 97, kShift = 98, kCodeC = 99, kCodeB = 100, kCodeA = 101,
              kFnc1 = 102;
constexpr int kStartA = 103;

CodeSet IdentifyCode128Start(const int* modules, int& mismatches) {
  const auto distanceTo = [&](const Pattern& start) { return Distance({modules, 6}, start); };
  const Pattern* const nearest = std::ranges::min_element(kStarts, {}, distanceTo);
  mismatches += distanceTo(*nearest);
  return CodeSet(nearest - kStarts);
}

// 0 for a codeword that is no function character.
char FunctionNumber(int codeword, CodeSet set) {
  if (codeword == kFnc1) return 1;
  if (set == kSetC) return 0;
  // The codeword that would select the set already in force stands for function 4 instead.
  if (codeword == (set == kSetA ? kCodeA : kCodeB)) return 4;
  if (codeword == kFnc2) return 2;
  return codeword == kFnc3 ? 3 : 0;
}

Status ExpandCode128Codewords(std::span<const int> codewords, CodeSet set, Reading& reading) {
  reading.firstCharacter = FunctionNumber(codewords[0], set);
  bool shifted = false;
  // Skips a leading function character, which has been recorded above. The caller guarantees at
  // least one codeword.
  for (const int codeword : codewords.subspan(reading.firstCharacter != 0)) {
    // A shift holds for one codeword and swaps sets A and B, as kSetB - set maps 0 to 1 and 1 to
    // 0. It cannot arise in set C, where 98 is a pair of digits.
    const CodeSet current = std::exchange(shifted, false) ? CodeSet(kSetB - set) : set;
    if (current == kSetC && codeword < kCodeB) {
      // Codeword 7 gives "07": the leading zero counts.
      reading.text += {char('0' + codeword / 10), char('0' + codeword % 10)};
    } else if (codeword < kFnc3) {
      // In set A, codewords 64 to 95 are the control characters 0 to 31. Otherwise 33 gives 65, an
      // "A".
      reading.text += char(current == kSetA && codeword >= 64 ? codeword - 64 : codeword + 32);
    } else if (codeword == kFnc1) {
      continue;  // it ends a field
    } else if (FunctionNumber(codeword, current) != 0) {
      return kBarcodeBadCode128Codeword;
    } else if (codeword == kShift) {
      shifted = true;
    } else {
      set = codeword == kCodeC ? kSetC : codeword == kCodeB ? kSetB : kSetA;
    }
  }
  return kSuccess;
}

}  // namespace

bool IsCode128ScanReversed(std::span<const int> modules) {
  int toStart = 0;
  IdentifyCode128Start(modules.data(), toStart);
  // A reversed scan begins with the seven elements of the stop pattern, last one first. A tie
  // counts as forward.
  return Distance({modules.data(), 7}, kStopBackwards) < toStart;
}

Status DecodeCode128(UnitWidths& units, bool, Decoding& decoding) {
  const int* const modules = units.elements.data();
  // The stop has seven elements and the others six, so the division ignores the extra one. A
  // start, one codeword, the check and the stop make 25 elements: 25 / 6 - 1 = 3, and the stop
  // begins at element 18.
  const size_t stop = units.elements.size() / 6 - 1;
  if (stop < 3) return kBarcodeBadCode128;
  decoding.mismatches = Distance({modules + 6 * stop, 7}, kStop);
  const CodeSet set = IdentifyCode128Start(modules, decoding.mismatches);

  std::vector<int> codewords(stop - 1);
  for (size_t i = 1; i < stop; ++i) {
    codewords[i - 1] = MatchCharacter({modules + 6 * i, 6}, kCodewords, decoding.mismatches);
    if (codewords[i - 1] == kNoMatch) return kBarcodeBadCode128Codeword;
  }
  const int check = codewords.back();
  codewords.pop_back();
  size_t sum = kStartA + set;
  // Weights count from 1 after the start. Start B and codeword 33 give 104 + 1 * 33 = 137, so the
  // check must be 137 % 103 = 34.
  for (size_t i = 0; i < codewords.size(); ++i) sum += (i + 1) * codewords[i];
  if (int(sum % 103) != check) return kBarcodeBadChecksum;
  if (check != 0) decoding.checkText = char(check);
  return ExpandCode128Codewords(codewords, set, decoding);
}

}  // namespace barcode
