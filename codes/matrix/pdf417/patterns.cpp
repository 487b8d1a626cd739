#include "codes/matrix/pdf417/patterns.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <vector>

namespace pdf417 {
namespace {

constexpr int kPerfect = 65536;
constexpr int kMostStrayEdges = 4;

// Runs of one or two elements, and how they are rounded to whole modules.
struct RunRule {
  int elements, count;
  int least, most;          // modules; other sizes are moved to these
  int leastFine, mostFine;  // 1/256 module; other sizes fail
  int clampedError = 1;
};
constexpr RunRule kStartWidths{1, 8, 1, 8, 64, 2816}, kStartPairs{2, 6, 2, 9, 128, 3072};
constexpr RunRule kStopWidths{1, 8, 1, 7, 64, 2560}, kStopPairs{2, 7, 2, 8, 128, 2816};
constexpr RunRule kCodewordWidths{1, 8, 1, 6, 0, INT32_MAX};
constexpr RunRule kCodewordPairs{2, 7, 2, 9, 0, INT32_MAX, /*clampedError=*/0};

struct Runs {
  uint32_t sizes = 0;  // a hexadecimal digit each; 0 when the edges do not fit the rule
  int quality = kPerfect;
};

Runs MeasureRuns(Edges edges, const RunRule& rule) {
  const int module = ModuleWidthOf(edges);
  if (module <= 0) return {};
  Runs runs;
  for (int i = 0; i < rule.count; ++i) {
    const auto fine = int(int64_t{edges[i + rule.elements] - edges[i]} * 256 / module);
    if (fine < rule.leastFine || fine > rule.mostFine) return {};
    const int rounded = (fine + 127) >> 8, size = std::clamp(rounded, rule.least, rule.most);
    const int error = size == rounded ? std::abs(size * 256 - fine) : rule.clampedError;
    runs.sizes = runs.sizes << 4 | size;
    runs.quality = runs.quality * (128 - error) >> 7;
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
  static uint32_t PairsOf(uint32_t widths) { return (widths + (widths >> 4)) >> 4 & 0xFFFFFF; }

  static std::optional<Codeword> Find(uint32_t pairs, int quality) {
    static const CharacterIndex index;
    const Entry& entry = index.entries_[index.SlotOf(pairs)];
    if (entry.pairs == 0) return {};
    return Codeword{entry.cluster, entry.value, quality};
  }

 private:
  static constexpr int kBits = 13;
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
    size_t slot = pairs * 0x9E3779B1u >> (32 - kBits);
    while (entries_[slot].pairs != 0 && entries_[slot].pairs != pairs)
      slot = (slot + 1) % std::size(entries_);
    return slot;
  }

  Entry entries_[1 << kBits] = {};
};

// `left` is the start pattern and `right` the stop pattern.
std::optional<RowEnds> FindStartStopForward(Edges edges) {
  RowEnds ends{false, {}, {}, 0, ModuleWidthOf(edges)};
  for (int stray = 0; stray <= kMostStrayEdges && !ends.left; stray += 2) {
    if (const auto quality = MatchStart(edges.subspan(stray)))
      ends.left = edges[stray], ends.quality = *quality;
  }
  for (int stray = 0; stray <= kMostStrayEdges && !ends.right; stray += 2) {
    const Edges pattern = edges.last(kStopEdges + stray);
    if (const auto quality = MatchStop(pattern)) {
      ends.right = pattern[kStopEdges - 1];
      ends.quality = ends.left ? (ends.quality + *quality) / 2 : *quality;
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
  return CharacterIndex::Find(pairs >> 4, quality);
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
