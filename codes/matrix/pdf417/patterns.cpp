// A pattern is known by the widths of its bars and spaces, in modules:
//
//   start  ########.#.#.#...    8 1 1 1 1 1 1 3
//   stop   #######.#...#.#..#   7 1 1 3 1 1 1 2 1
//
// Ink that spreads makes each bar wider and each space narrower, but leaves the distance from one
// bar's left edge to the next one's as it is. So where the widths do not fit, those of neighbours
// taken together may: 9 2 2 2 2 2 4 for the start pattern, of which the last is not compared. All
// of these are written as hexadecimal numbers with a digit for each.
#include "codes/matrix/pdf417/patterns.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <vector>

namespace pdf417 {
namespace {

constexpr int kPerfect = 65536;

// How runs of one element, a bar or a space, or of two are rounded to whole modules. A size may
// miss its range, in a start or stop pattern by up to three modules, at the cost of `clampedError`.
struct RunRule {
  int elements;             // in a run: 1 or 2. Runs of two overlap
  int count;                // of runs
  int least, most;          // modules; other sizes are moved to these
  int leastFine, mostFine;  // 1/256 module; other sizes fail
  int clampedError = 1;     // of a size that was moved, in 1/256 module
};
constexpr RunRule kStartWidths{1, 8, 1, 8, 64, 2816}, kStartPairs{2, 6, 2, 9, 128, 3072};
constexpr RunRule kStopWidths{1, 8, 1, 7, 64, 2560}, kStopPairs{2, 7, 2, 8, 128, 2816};
constexpr RunRule kCodewordWidths{1, 8, 1, 6, 0, INT32_MAX};
constexpr RunRule kCodewordPairs{2, 7, 2, 9, 0, INT32_MAX, /*clampedError=*/0};

struct Runs {
  uint32_t sizes = 0;  // a digit each; 0 when the edges do not fit the rule
  int quality = kPerfect;
};

Runs MeasureRuns(Edges edges, const RunRule& rule) {
  const int module = ModuleWidthOf(edges);
  if (module <= 0) return {};
  Runs runs;
  for (int i = 0; i < rule.count; ++i) {
    const auto fine = int(int64_t{edges[i + rule.elements] - edges[i]} * 256 / module);
    if (fine < rule.leastFine || fine > rule.mostFine) return {};
    const int rounded = (fine + 127) >> 8;  // halves go down
    const int size = std::clamp(rounded, rule.least, rule.most);
    const int error = size == rounded ? std::abs(size * 256 - fine) : rule.clampedError;
    runs.sizes = runs.sizes << 4 | size;
    runs.quality = runs.quality * (128 - error) >> 7;  // half a module off leaves nothing
  }
  return runs;
}

std::optional<int> Match(Edges edges, const RunRule& rule, uint32_t sizes) {
  const Runs runs = MeasureRuns(edges, rule);
  return runs.sizes == sizes ? std::optional(runs.quality) : std::nullopt;
}

// No two characters share their first six pairs, so these serve as a key. It is hashed, for a table
// that stays in the cache.
class CharacterIndex {
 public:
  // The first six pairs of eight widths: 51111125 gives 622223.
  static uint32_t PairsOf(uint32_t widths) { return (widths + (widths >> 4)) >> 4 & 0xFFFFFF; }

  static std::optional<Codeword> Find(uint32_t pairs, int quality) {
    static const CharacterIndex index;
    const Entry& entry = index.entries_[index.SlotOf(pairs)];
    if (entry.pairs == 0) return {};
    return Codeword{entry.cluster, entry.value, quality};
  }

 private:
  static constexpr int kBits = 13;  // for 2787 characters: two slots in three stay empty
  struct Entry {
    uint32_t pairs;
    uint16_t cluster, value;
  };

  CharacterIndex() {
    for (uint16_t cluster = 0; cluster < kClusters; ++cluster) {
      for (uint16_t value = 0; value < kCodewordValues; ++value) {
        const uint32_t pairs = PairsOf(kSymbolCharacters[cluster][value]);
        entries_[SlotOf(pairs)] = {pairs, cluster, value};
      }
    }
  }

  size_t SlotOf(uint32_t pairs) const {
    constexpr uint32_t kGoldenRatio = 0x9E3779B1;  // of 2^32; spreads keys that are alike
    size_t slot = pairs * kGoldenRatio >> (32 - kBits);
    while (entries_[slot].pairs != 0 && entries_[slot].pairs != pairs)
      slot = (slot + 1) % std::size(entries_);
    return slot;
  }

  Entry entries_[1 << kBits] = {};
};

// `left` is the start pattern and `right` the stop pattern.
std::optional<RowEnds> FindStartStopForward(Edges edges) {
  RowEnds ends{};
  for (int stray = 0; stray <= kMostStrayEdges && !ends.left; stray += 2) {
    const Edges pattern = edges.subspan(stray);
    if (const auto quality = MatchStart(pattern)) {
      ends.left = pattern[0];
      ends.quality = *quality;
      ends.moduleWidth = ModuleWidthOf(pattern);
    }
  }
  for (int stray = 0; stray <= kMostStrayEdges && !ends.right; stray += 2) {
    const Edges pattern = edges.last(kStopEdges + stray);
    if (const auto quality = MatchStop(pattern)) {
      ends.right = pattern[kStopEdges - 1];
      ends.quality = ends.left ? (ends.quality + *quality) / 2 : *quality;
      if (!ends.left) ends.moduleWidth = ModuleWidthOf(pattern);
    }
  }
  return ends.left || ends.right ? std::optional(ends) : std::nullopt;
}

}  // namespace

std::optional<int> MatchStart(Edges edges) {
  const auto quality = Match(edges, kStartWidths, 0x81111113);
  return quality ? quality : Match(edges, kStartPairs, 0x922222);
}

std::optional<int> MatchStop(Edges edges) {
  const auto quality = Match(edges, kStopWidths, 0x71131112);
  return quality ? quality : Match(edges, kStopPairs, 0x8244223);
}

std::optional<Codeword> DecodeCodewordWidths(Edges edges) {
  const auto [widths, quality] = MeasureRuns(edges, kCodewordWidths);
  const auto found = CharacterIndex::Find(CharacterIndex::PairsOf(widths), quality);
  return found && kSymbolCharacters[found->cluster][found->value] == widths ? found : std::nullopt;
}

std::optional<Codeword> DecodeCodewordPairs(Edges edges) {
  const auto [pairs, quality] = MeasureRuns(edges, kCodewordPairs);
  return CharacterIndex::Find(pairs >> 4, quality);  // the seventh is no part of the key
}

std::optional<RowEnds> FindStartStop(Edges edges) {
  if (edges.size() < kCharacterEdges + kStopEdges) return {};
  std::vector<int32_t> mirrored(edges.rbegin(), edges.rend());
  for (int32_t& edge : mirrored) edge = -edge;
  const auto forward = FindStartStopForward(edges), backward = FindStartStopForward(mirrored);
  if (!backward || (forward && forward->quality > backward->quality)) return forward;
  const auto mirror = [](std::optional<int> edge) { return edge ? -*edge : edge; };
  return RowEnds{true, mirror(backward->right), mirror(backward->left), backward->quality,
                 backward->moduleWidth};
}

int WindowPeak(std::span<const int> histogram, int window) {
  const int count = int(histogram.size()), half = window / 2;
  int first = count / 2, last = first;
  if (count <= 2 * half) return first;
  int64_t most = 0, sum = std::reduce(&histogram[0], &histogram[2 * half], int64_t{0});
  for (int centre = half; centre + half < count; ++centre) {
    sum += histogram[centre + half];
    if (sum > most) most = sum, first = centre;
    if (sum == most && sum > 0) last = centre;
    sum -= histogram[centre - half];
  }
  return (first + last) / 2;
}

}  // namespace pdf417
