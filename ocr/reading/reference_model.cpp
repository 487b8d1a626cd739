/*
 * Splits a reference into two complementary sides, strokes and gaps, and scores a shape by what it
 * loses of either. The constructor works out distances, run weights and totals once, and Score
 * reads them without changing them. Line by line, MatchRowRuns prices the lost pixels of both
 * sides, and Score crosses the results: strokes joined through a lost gap are charged in full, and
 * so are gaps joined through a lost stroke.
 */
#include "ocr/reading/reference_model.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "filters/morphology/simple_distance.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

namespace Ocr {
namespace {

constexpr uint8_t kLargestTolerance = 4;

// `end` lies outside.
uint32_t BitsBetween(int begin, int end) { return uint32_t((1ull << end) - (1ull << begin)); }

void ForEachRun(uint32_t bits, auto visit) {
  while (bits) {
    // Bits 0b11100110 give the runs 1 to 3 and 5 to 8, `end` outside. A run up to the top bit ends
    // at 32, hence the 64-bit shifts in BitsBetween.
    const int begin = std::countr_zero(bits), end = begin + std::countr_one(bits >> begin);
    visit(begin, end);
    bits &= ~BitsBetween(begin, end);
  }
}

Masks Inverted(Masks masks) {
  for (uint32_t& word : masks) word = ~word;
  return masks;
}

// Spreads the upper end of the likeness, where all readable print lies, over the whole scale.
int Graded(double likeness) {
  // The pieces meet: 750 becomes 500 by either formula and 900 stays 900. Below, the curve drops
  // fast: 375 gives 21.
  if (likeness >= 900) return int(likeness);
  if (likeness >= 750) return int(likeness * 400 / 150 - 1500);
  return std::max(0, int(std::exp(std::log(501.0) * likeness / 750) - 1));
}

}  // namespace

ReferenceModel::Side::Side(const Masks& bits) : masks(bits) {
  const AutoGRImage half(OVRA_IMAGE_U8, 0, 0, /*border=*/1);
  // Runs on through both passes, so that the distances of the columns follow those of the rows, in
  // the order of `masks`.
  auto row = tolerance.begin();
  for (const HalfMasks words : {RowsOf(bits), ColumnsOf(bits)}) {
    DrawMaskWords(words, half);
    ThrowIfError(SimpleDistanceImpl(half, half, {}));
    for (int y = 0; y < kMaskLines; ++y, ++row) {
      std::ranges::transform(PixelsOf<PixelU8>(half).line(y), row->begin(), [](uint8_t distance) {
        return std::min(distance, kLargestTolerance);
      });
    }
  }
  for (size_t y = 0; y < masks.size(); ++y) {
    ForEachRun(masks[y], [&](int begin, int end) {
      const uint8_t largest =
          *std::max_element(tolerance[y].data() + begin, tolerance[y].data() + end);
      // A run with the distances 1, 2, 1 weighs 2 at each pixel and adds 6 to the total.
      std::fill(penalty[y].data() + begin, penalty[y].data() + end, largest);
      total += largest * (end - begin);
    });
  }
}

ReferenceModel::ReferenceModel(const Masks& reference)
    : strokes_(reference), gaps_(Inverted(reference)) {}

ReferenceModel::Loss ReferenceModel::MatchRowRuns(const Side& side, int row, uint32_t lost) {
  const uint8_t* tolerance = side.tolerance[row].data();
  const uint32_t other = ~side.masks[row];
  bool allLost = lost != 0 && lost == side.masks[row];
  Loss loss;
  ForEachRun(lost, [&](int begin, int end) {
    // The lengths of the other side's runs that this one touches.
    const int before = begin > 0 ? std::countl_one(other << (kMaskSamples - begin)) : 0;
    const int after = end < kMaskSamples ? std::countr_one(other >> end) : 0;
    // A loss inside a run, touching neither end, is a hole: its pixels cost their own distances
    // and join nothing.
    if (before == 0 && after == 0) {
      std::copy(tolerance + begin, tolerance + end, loss.penalty.data() + begin);
      return;
    }
    const uint8_t largest = *std::max_element(tolerance + begin, tolerance + end);
    std::fill_n(loss.penalty.data() + begin, end - begin, largest);
    // A loss one pixel deep merely shifts the outline, so it neither joins its neighbours nor
    // counts towards a line lost as a whole.
    if (largest == 1) {
      allLost = false;
    } else if (before > 0 && after > 0) {
      loss.joined |= BitsBetween(begin - before, begin) | BitsBetween(end, end + after);
    }
  });
  if (allLost) loss.joined = other;
  return loss;
}

int ReferenceModel::Score(const Masks& character) const {
  int strokePenalty = 0, gapPenalty = 0;
  for (int y = 0; y < int(character.size()); ++y) {
    const Loss filled = MatchRowRuns(gaps_, y, gaps_.masks[y] & character[y]);
    const Loss missing = MatchRowRuns(strokes_, y, strokes_.masks[y] & ~character[y]);
    for (int x = 0; x < kMaskSamples; ++x) {
      strokePenalty += filled.joined >> x & 1 ? strokes_.penalty[y][x] : missing.penalty[x];
      gapPenalty += missing.joined >> x & 1 ? gaps_.penalty[y][x] : filled.penalty[x];
    }
  }
  // A side without pixels cannot lose any and counts as kept. A quarter of the stroke weight lost
  // and no gap gives 375 + 500 = 875, graded 833.
  const auto kept = [](double penalty, int total) { return total > 0 ? 1 - penalty / total : 1; };
  return Graded(kept(strokePenalty, strokes_.total) * 500 + kept(gapPenalty, gaps_.total) * 500);
}

}  // namespace Ocr
