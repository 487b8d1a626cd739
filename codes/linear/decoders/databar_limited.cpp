// A symbol is a guard bar, a data character, the check character, a data character and a guard.
#include <numeric>
#include <optional>

#include "codes/linear/decoders/decoders.h"
#include "codes/linear/decoders/patterns.h"

namespace barcode {
namespace {

constexpr size_t kElements = 14;  // of a character, which begins with a space
constexpr int kDataModules = 26, kCheckModules = 18;
using Character = std::array<int, kElements>;

// By value, without the last two elements, which are narrow.
constexpr Pattern kCheckCharacters[] = {
    111111111133, 111111111232, 111111111331, 111111121132, 111111121231, 111111131131,
    111112111132, 111112111231, 111112121131, 111113111131, 111211111132, 111211111231,
    111211121131, 111212111131, 111311111131, 121111111132, 121111111231, 121111121131,
    121112111131, 121211111131, 131111111131, 111111112123, 111111112222, 111111112321,
    111111122122, 111111122221, 111111132121, 111112112122, 111112112221, 111112122121,
    111113112121, 111211112122, 111211112221, 111211122121, 111212112121, 111311112121,
    121111112122, 121111112221, 121111122121, 121112112121, 121211112121, 131111112121,
    111111113113, 111111113212, 111111123112, 111211113112, 121111113112, 111111211123,
    111111211222, 111111211321, 111111221122, 111211211122, 111211211221, 111211221121,
    111212211121, 111311211121, 121111211122, 121111211221, 121211211121, 111121111123,
    111121111222, 111121111321, 111121121122, 111121121221, 111122111122, 121121111122,
    121121111221, 121121121121, 121122111121, 121221111121, 131121111121, 112111111123,
    112111111222, 112111111321, 112111121122, 112111121221, 112111131121, 112112111122,
    112112111221, 112211111122, 211111111222, 211111111321, 211111121122, 211111121221,
    211111131121, 211112111221, 211112121121, 211211111221, 211111112212};

struct Group {
  int spaceModules, widestSpace, barCombinations, firstValue;
};
constexpr Group kGroups[] = {{17, 6, 28, 0},        {13, 5, 728, 183064},   {9, 3, 6454, 820064},
                             {15, 5, 203, 1000776}, {11, 4, 2408, 1491021}, {19, 8, 1, 1979845},
                             {7, 1, 16632, 1996939}};
constexpr int kWidestPair = 9;  // the widest space and the widest bar of a group
constexpr int64_t kCharacterValues = 2013571, kLinkageOffset = 2015133531096;

double ModuleWidth(const double* character, int modules) {
  return std::accumulate(character, character + kElements, 0.0) / modules;
}

// Of two neighbours together, which spreading ink does not change.
int PairModules(const double* pair, double moduleWidth) {
  return Saturate<uint8_t>((pair[0] + pair[1]) / moduleWidth + 0.5);
}

// From the sums of neighbours, and from the rule that some bar is narrow. Nothing if they do not
// add up to the character's modules.
std::optional<Character> CharacterWidths(const double* widths, int modules) {
  const double moduleWidth = ModuleWidth(widths, modules);
  Character character{1};
  for (size_t i = 1; i < kElements; ++i)
    character[i] = PairModules(&widths[i - 1], moduleWidth) - character[i - 1];
  if (std::accumulate(character.begin(), character.end(), 0) != modules) return {};
  int narrowestBar = 10;
  for (size_t i = 1; i < kElements; i += 2) narrowestBar = std::min(narrowestBar, character[i]);
  const int surplus = std::max(narrowestBar - 1, 0);
  for (size_t i = 0; i < kElements; ++i) character[i] += i % 2 == 0 ? surplus : -surplus;
  return character;
}

int CheckValueOf(const Character& character) {
  if (character[kElements - 2] != 1 || character.back() != 1) return kNoMatch;
  int distance = 0;
  const int value = MatchCharacter({character.data(), kElements - 2}, kCheckCharacters, distance);
  return distance == 0 ? value : kNoMatch;
}

// The ways in which `count` elements of `least` to `most` modules add up to `modules`.
int Combinations(int count, int modules, int least, int most) {
  const auto choose = [](int n, int k) {
    int ways = 1;
    for (int i = 1; i <= k; ++i) ways = ways * (n - k + i) / i;
    return ways;
  };
  int ways = 0;  // by inclusion and exclusion of the elements that are too wide
  for (int tooWide = 0, spare = modules - count * least; tooWide <= count && spare >= 0;
       ++tooWide) {
    ways += (tooWide % 2 ? -1 : 1) * choose(count, tooWide) * choose(spare + count - 1, count - 1);
    spare -= most - least + 1;
  }
  return ways;
}

// The rank of seven widths, every second one of `widths`, among all with their sum and limits.
std::optional<int> GetDataBarCharacterValue(const int* widths, int modules, int widest,
                                            bool needsNarrow) {
  int rank = 0;
  for (int behind = kElements / 2 - 1; behind >= 0; --behind, widths += 2) {
    if (*widths < 1 || *widths > widest) return {};
    for (int width = 1; width < *widths && behind > 0; ++width) {
      rank += Combinations(behind, modules - width, 1, widest);
      if (needsNarrow && width > 1) rank -= Combinations(behind, modules - width, 2, widest);
    }
    modules -= *widths;
    needsNarrow &= *widths > 1;
  }
  return rank;
}

std::optional<int> DataValueOf(const int* character) {
  int spaceModules = 0;
  for (size_t i = 0; i < kElements; i += 2) spaceModules += character[i];
  const Group* const group = std::ranges::find(kGroups, spaceModules, &Group::spaceModules);
  if (group == std::end(kGroups)) return {};
  const auto spaces = GetDataBarCharacterValue(character, spaceModules, group->widestSpace,
                                               /*needsNarrow=*/false);
  const auto bars = GetDataBarCharacterValue(character + 1, kDataModules - spaceModules,
                                             kWidestPair - group->widestSpace,
                                             /*needsNarrow=*/true);
  if (!spaces || !bars) return {};
  return group->firstValue + *spaces * group->barCombinations + *bars;
}

char CheckDigitOf(int64_t item) {
  int64_t sum = 0;
  for (int weight = 3; item > 0; item /= 10, weight = 4 - weight) sum += weight * (item % 10);
  return char('0' + (10 - sum % 10) % 10);
}

}  // namespace

// Each character is measured by its own modules, which narrow towards the sides of a can. The check
// value lets one wrong symbol in 89 pass, so the guards must be right, too.
Status ConvertDataBarLimited(Widths widths, UnitWidths& units) {
  for (size_t first = 1; first + 3 * kElements <= widths.size(); first += 2) {
    const double *const left = &widths[first], *const middle = left + kElements,
                        *const right = middle + kElements;
    const auto check = CharacterWidths(middle, kCheckModules);
    units.checkValue = check ? CheckValueOf(*check) : kNoMatch;
    if (units.checkValue == kNoMatch) continue;
    const auto high = CharacterWidths(left, kDataModules),
               low = CharacterWidths(right, kDataModules);
    if (!high || !low) continue;

    const bool beginsRight =
        PairModules(left - 1, ModuleWidth(left, kDataModules)) == 1 + high->front();
    const size_t end = first + 3 * kElements;
    const bool endsRight = end + 1 >= widths.size() ||  // a scan may lack the last bar
                           PairModules(&widths[end], ModuleWidth(right, kDataModules)) == 2;
    if (!beginsRight || !endsRight) continue;

    for (const Character& character : {*high, *check, *low})
      units.elements.insert(units.elements.end(), character.begin(), character.end());
    units.skipped = first;
    return kSuccess;
  }
  return kBarcodeBadDataBarLimited;
}

Status DecodeDataBarLimited(UnitWidths& units, bool, Decoding& decoding) {
  const int *const left = units.elements.data(), *const right = left + 2 * kElements;
  int sum = 0, weight = 1;
  for (const int* character : {left, right}) {
    for (size_t i = 0; i < kElements; ++i, weight = 3 * weight % 89) sum += weight * character[i];
  }
  if (sum % 89 != units.checkValue) return kBarcodeBadChecksum;
  const auto high = DataValueOf(left), low = DataValueOf(right);
  if (!high || !low) return kBarcodeBadDataBarLimited;

  int64_t item = *high * kCharacterValues + *low;
  const bool linked = item >= kLinkageOffset;
  if (linked) item -= kLinkageOffset;
  decoding.firstCharacter = linked ? '1' : '0';
  decoding.checkText = CheckDigitOf(item);
  decoding.text = std::to_string(item);
  return kSuccess;
}

}  // namespace barcode
