/*
 * Turns two sets of masks into one weighted count of the sample groups in which they differ.
 * Distance picks a resolution by the feature mode, SumAt a measure, and Sum then walks the 25
 * pairs of lines: Differences gives the differing bits, Folded reduces them to one bit a group,
 * and the weights from the constant tables are added through popcounts. The order of the arguments
 * matters, since the coarse comparison treats the character and the trained one differently.
 */
#include "ocr/reading/distances.h"

#include <bit>
#include <cstring>

#include "ovra/ocr.h"

namespace Ocr {
namespace {

// The groups of one weight, each by its lowest bit, in both halves of a pair of lines.
struct WeightClass {
  // Bit n and bit n + 32 are set together, so it does not matter which line of a pair lands in
  // which half.
  uint64_t groups = 0;
  int weight = 0;
};
using WeightClasses = std::array<WeightClass, 4>;

constexpr WeightClasses ClassesOf(std::initializer_list<int> weights) {
  WeightClasses classes{};
  size_t bit = 0;
  for (const int weight : weights) {
    // Equal weights share an entry, and the first entry of weight 0 is free. There is room for
    // four distinct weights; a fifth would run past the array, which a constant expression does
    // not allow.
    WeightClass* same = classes.data();
    while (same->weight != 0 && same->weight != weight) ++same;
    *same = {same->groups | 0x1'0000'0001ull << bit, weight};
    // Eight weights step by 32 / 8 = 4 bits, the group size of kCoarse.
    bit += kMaskSamples / weights.size();
  }
  return classes;
}

// Pair 12 joins the last row to the first column, since each half of the masks has an odd 25
// lines.
constexpr int kPairs = std::tuple_size_v<Masks> / 2;
using PairWeights = std::array<int, kPairs>;

constexpr PairWeights PairWeightsOf(int scale, int before, int middle, int after) {
  PairWeights weights;
  // Only the stressed pairs grow with `scale`; the others stay at 48.
  weights.fill(48);
  weights[0] = weights[1] = weights[23] = weights[24] = 96 * scale;
  weights[before] = weights[after] = 64 * scale;
  weights[middle] = 128 * scale;
  return weights;
}

struct Resolution {
  int groupSize;
  WeightClasses plain, outline;
  PairWeights shape;
  uint32_t shapeGroups;
};

// 0x7FFFFFFF leaves the last sample out of the shape.
constexpr Resolution kFine{1, ClassesOf({4, 4, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 3, 3,
                                         3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 3, 3, 4, 4}),
                           ClassesOf({32, 32, 32, 32, 4, 4, 4, 4, 4, 4, 4, 4, 16, 16, 24, 24,
                                      24, 24, 16, 16, 4, 4, 4, 4, 4, 4, 4, 4, 32, 32, 32, 32}),
                           PairWeightsOf(1, 6, 7, 8), 0x7FFFFFFF};
constexpr Resolution kMedium{2, ClassesOf({8, 6, 2, 2, 2, 2, 2, 6, 6, 2, 2, 2, 2, 2, 6, 8}),
                             ClassesOf({64, 64, 8, 8, 8, 8, 32, 48, 48, 32, 8, 8, 8, 8, 64, 64}),
                             PairWeightsOf(2, 6, 7, 8), 0x55555555};
constexpr Resolution kCoarse{4, ClassesOf({16, 4, 4, 4, 12, 4, 4, 12}),
                             ClassesOf({128, 16, 16, 64, 96, 16, 16, 128}),
                             PairWeightsOf(4, 6, 8, 9), 0x11111111};

// The lowest bit of each group tells whether any of its bits is set.
template <int kGroupSize>
KERNEL_INLINE uint64_t Folded(uint64_t bits) {
  // The shifts also smear bits across group borders, but not into the lowest bit of another group,
  // and the masks of the weights drop the rest.
  if constexpr (kGroupSize >= 2) bits |= bits >> 1;
  if constexpr (kGroupSize >= 4) bits |= bits >> 2;
  return bits;
}

// The bits in which a pair of lines differs. The coarse comparison holds one line of the character
// against both trained ones, unless the second line agrees with them.
template <const Resolution& kAt, Measure kMeasure>
KERNEL_INLINE uint64_t Differences(const uint32_t* character, const uint32_t* trained) {
  const uint32_t either = trained[0] | trained[1];
  if constexpr (kAt.groupSize == kCoarse.groupSize) {
    constexpr int kLine = kMeasure == Measure::kPlain ? 0 : 1;
    return character[1] == either ? 0 : character[kLine] ^ either;
  } else if constexpr (kMeasure == Measure::kShape) {
    return (character[0] | character[1]) ^ either;
  } else {
    uint64_t ours, theirs;
    std::memcpy(&ours, character, sizeof ours);
    std::memcpy(&theirs, trained, sizeof theirs);
    return ours ^ theirs;
  }
}

template <const Resolution& kAt, Measure kMeasure>
KERNEL_INLINE int Sum(const Masks& character, const Masks& trained) {
  constexpr WeightClasses kClasses = kMeasure == Measure::kPlain ? kAt.plain : kAt.outline;
  int sum = 0;
  for (int pair = 0; pair < kPairs; ++pair) {
    const uint64_t groups =
        Folded<kAt.groupSize>(Differences<kAt, kMeasure>(&character[2 * pair], &trained[2 * pair]));
    if constexpr (kMeasure == Measure::kShape) {
      sum += kAt.shape[pair] * std::popcount(groups & kAt.shapeGroups);
    } else {
      for (const WeightClass& each : kClasses)
        sum += each.weight * std::popcount(groups & each.groups);
    }
  }
  return sum;
}

template <const Resolution& kAt>
KERNEL_INLINE int SumAt(const Masks& character, const Masks& trained, Measure measure) {
  using enum Measure;
  if (measure == kPlain) return Sum<kAt, kPlain>(character, trained);
  return measure == kOutline ? Sum<kAt, kOutline>(character, trained)
                             : Sum<kAt, kShape>(character, trained);
}

}  // namespace

KERNEL __attribute__((flatten)) int Distance(const Masks& character, const Masks& trained,
                                             int featureMode, Measure measure) {
  // Any mode other than coarse and medium gets the fine comparison.
  if (featureMode == OVRA_OCR_COARSE) return SumAt<kCoarse>(character, trained, measure);
  return featureMode == OVRA_OCR_MEDIUM ? SumAt<kMedium>(character, trained, measure)
                                        : SumAt<kFine>(character, trained, measure);
}

}  // namespace Ocr
