#include "codes/matrix/datamatrix/decode/convolutional.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <initializer_list>

namespace {

// For each input bit of a step, how many steps ago the bits of the sum came in.
constexpr uint32_t Taps(std::initializer_list<std::initializer_list<int>> delaysOfInputs) {
  uint32_t taps = 0;
  int input = 0;
  for (const auto& delays : delaysOfInputs) {
    for (const int delay : delays) taps |= 1u << (delay * int(delaysOfInputs.size()) + input);
    ++input;
  }
  return taps;
}

// After so many moves back, a path below the hopeless metric ends the search.
constexpr int kPatientBackMoves = 1000, kHopelessMetric = -9;
// A good start followed by noise keeps the metric up while the search grows exponentially.
constexpr int kMostBackMoves = 20000;

struct Node {
  uint32_t history = 0;
  int metric = 0;
  int rank = 0;  // among its siblings, the best being 0
};

Node RankedChild(const bcrCCoderECC050140& coder, const Node& parent, uint32_t received, int rank) {
  constexpr int kMostBranches = 8;
  const int branches = 1 << coder.inputBits;
  int keys[kMostBranches];  // agreeing bits, then the input
  for (int input = 0; input < branches; ++input) {
    const int wrong = std::popcount(coder.Output(coder.Advance(parent.history, input)) ^ received);
    keys[input] = (coder.outputBits - wrong) * kMostBranches + input;
  }
  int* best = std::max_element(keys, keys + branches);
  for (int skipped = 0; skipped < rank; ++skipped) {
    *best = -1;
    best = std::max_element(keys, keys + branches);
  }
  const int right = *best / kMostBranches, wrong = coder.outputBits - right;
  return {coder.Advance(parent.history, *best % kMostBranches),
          parent.metric + right - wrong * coder.mismatchPenalty, rank};
}

// Fano's search through the tree of all inputs. It follows the best branch for as long as the
// metric of the path stays above a threshold. Below that it goes back, to the nearest node with a
// branch left to try; where every branch fails, it lowers the threshold by a step and goes forward
// again.
//
// Fills `path`, whose first node is the root, with a node for each received symbol.
bool SearchPath(const bcrCCoderECC050140& coder, std::span<const uint32_t> symbols,
                std::span<Node> path) {
  const int step = coder.thresholdStep, lastRank = (1 << coder.inputBits) - 1;
  int threshold = 0, backMoves = 0;
  bool retreating = false;
  for (size_t t = 0; t < symbols.size();) {
    const int metric = path[t].metric;
    if (backMoves >= (metric < kHopelessMetric ? kPatientBackMoves : kMostBackMoves)) return false;
    const auto parentBelow = [&](int bound) { return t == 0 || path[t - 1].metric < bound; };
    if (retreating ? parentBelow(threshold) : metric >= threshold) {
      if (retreating) {
        threshold -= step;
      } else if (parentBelow(threshold + step)) {  // the first visit
        threshold = metric - metric % step;
      }
      path[t + 1] = RankedChild(coder, path[t], symbols[t], 0);
      ++t;
      retreating = false;
    } else if (retreating && path[t].rank < lastRank) {
      path[t] = RankedChild(coder, path[t - 1], symbols[t - 1], path[t].rank + 1);
      retreating = false;
    } else {
      --t;
      ++backMoves;
      retreating = true;
    }
  }
  return true;
}

}  // namespace

// clang-format off
constexpr std::array<bcrCCoderECC050140, 4> kConvolutionalCoders{{
    {50, 57358, 3, 4, 31, 20,
     {Taps({{0}, {3}, {1, 2, 3}}),
      Taps({{2, 3}, {0, 1, 3}, {}}),
      Taps({{1, 2, 3}, {1}, {0, 1}}),
      Taps({{0, 1}, {0, 1, 2}, {0, 1, 3}})}},
    {80, 465934, 2, 3, 16, 11,
     {Taps({{0, 1, 3, 5, 6, 7, 10}, {3, 7, 8, 11}}),
      Taps({{1, 4, 5, 8, 9, 10}, {0, 3, 6, 8, 9}}),
      Taps({{0, 5, 6, 7}, {0, 1, 2, 4, 7, 9, 11}})}},
    {100, 523278, 1, 2, 8, 6,
     {Taps({{0, 2, 5, 6, 7, 8, 9, 10, 15}}),
      Taps({{0, 1, 3, 4, 6, 11, 13, 14, 15}})}},
    {140, 517006, 1, 4, 4, 1,
     {Taps({{0, 4, 7, 10, 12, 13}}),
      Taps({{0, 3, 4, 7, 8, 9, 10, 11, 13}}),
      Taps({{0, 1, 2, 4, 5, 7, 9, 11, 12, 13}}),
      Taps({{0, 1, 2, 4, 5, 7, 9, 10, 11, 12, 13}})}},
}};
// clang-format on

uint32_t bcrCCoderECC050140::Output(uint32_t history) const {
  uint32_t output = 0;
  for (int bit = 0; bit < outputBits; ++bit) output |= __builtin_parity(history & taps[bit]) << bit;
  return output;
}

std::optional<FanoResult> FanoDecode(const bcrCCoderECC050140& coder,
                                     std::span<const uint8_t> received) {
  std::vector<uint32_t> symbols(received.size() / coder.outputBits);
  const int usedBits = int(symbols.size()) * coder.outputBits;
  for (int i = 0; i < usedBits; ++i) {
    symbols[i / coder.outputBits] |= received[i] << i % coder.outputBits;
  }
  std::vector<Node> path(symbols.size() + 1);
  if (!SearchPath(coder, symbols, path)) return std::nullopt;

  FanoResult result{{}, (usedBits - path.back().metric) / (coder.mismatchPenalty + 1)};
  result.bits.reserve(symbols.size() * coder.inputBits);
  for (const Node& node : std::span(path).subspan(1)) {
    for (int bit = 0; bit < coder.inputBits; ++bit) result.bits.push_back(node.history >> bit & 1);
  }
  return result;
}
