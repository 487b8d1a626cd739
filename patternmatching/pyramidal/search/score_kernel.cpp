/*
 * Correlates the samples of a template level with the image at many neighbouring positions at
 * once. ScorePositions has the number of lanes chosen, ScoreWithLanes picks the kind of values by
 * the tables that are set, and ScoreInBlocks covers the score plane with blocks of a few rows.
 * Each Block adds up products, and for grey values also sums and squares, in chunks of runs small
 * enough for 32-bit lanes. The totals of the chunks are kept as doubles, which are then
 * normalised, limited and written.
 */
#include "patternmatching/pyramidal/search/score_kernel.h"

#include <cmath>
#include <cstring>

#include "patternmatching/candidates/pair_products.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {
namespace {

// Bytes use the 32-bit tables of sums and words the 64-bit ones. Gradients use none, as no mean is
// taken from them.
enum class Values { kBytes, kWords, kGradients };

// The positions that are scored together.
template <Values kValues, int kLanes, int kRows>
class Block {
 public:
  Block(const ScoreField& field, std::ptrdiff_t origin) : field_(field), origin_(origin) {}

  // To be called once for a block, since the totals start at 0 and are only added to.
  void Score(const LevelPattern& pattern, Plane<double> scores) {
    const int16_t* samples = pattern.samples;
    for (std::span<const LevelRun> rest = pattern.level->runs; !rest.empty();) {
      // Moves `samples` past the runs it took. The tables below must be read for exactly the same
      // runs.
      const size_t taken = AddProducts(rest, samples);
      const std::span<const LevelRun> runs = rest.first(taken);
      if constexpr (kValues == Values::kBytes) {
        AddAlongRuns(runs, field_.sums8, sums_);
        AddAlongRuns(runs, field_.squares8, squares_);
      } else if constexpr (kValues == Values::kWords) {
        AddAlongRuns(runs, field_.sums16, sums_);
        AddAlongRuns(runs, field_.squares16, squares_);
      }
      rest = rest.subspan(taken);
    }
    if constexpr (kValues == Values::kGradients) {
      ScaleGradients(pattern);
    } else {
      NormaliseGreyValues(pattern);
    }
    for (int row = 0; row < kRows; ++row) {
      LANES for (int x = 0; x < kLanes; ++x) {
        // Negative correlations become 0.
        scores(x, row) = Limited(products_[row * kLanes + x], 0.0, 1.0);
      }
    }
  }

 private:
  static constexpr int kSize = kRows * kLanes;
  // The squares of so many bytes come to at most 255 * 255 * 32768 = 2130739200, just below 2^31.
  static constexpr int kMostPoints = 1 << 15;  // whose sums fit 32 bits
  using Lanes = Vector<uint32_t, kLanes>;
  using SignedLanes = Vector<int32_t, kLanes>;

  // Takes as many runs as 32-bit sums bear, and returns how many. `nextSample` moves past theirs.
  // Large products are added twice: whole, which wraps, and without their low 16 bits, which tells
  // by how much.
  size_t AddProducts(std::span<const LevelRun> runs, const int16_t*& nextSample) {
    Lanes wrapped[kRows] = {};
    SignedLanes high[kRows] = {};
    const std::ptrdiff_t step = field_.step;
    const auto add = [&](const uint32_t* cell, const int16_t* values, size_t count) {
      uint32_t weights = 0;
      // With a single value the other half of `weights` stays 0, so the second pixel of the cell
      // adds nothing.
      std::memcpy(&weights, values, count * sizeof *values);
#pragma GCC unroll 8
      for (int row = 0; row < kRows; ++row) {
        Lanes products;
        std::memcpy(&products, cell + row * step, sizeof products);
        MultiplyPairs(products, weights);
        wrapped[row] += products;
        // Each addend lies between -32768 and 32767, so even 32768 of them stay within 2^30.
        if constexpr (kValues != Values::kBytes) high[row] += SignedLanes(products) >> 16;
      }
    };
    constexpr int kPointsPerCell = kValues == Values::kGradients ? 1 : 2;
    const int16_t* samples = nextSample;
    size_t taken = 0;
    int points = 0;
    do {
      const LevelRun run = runs[taken];
      const uint32_t* cell = field_.cells + origin_ + run.y * step + run.x;
      int left = run.length;
      // A grey run of 5 pixels takes the cells 0 and 2 with two samples each, and then cell 4 with
      // one. A gradient run takes two samples for every cell and leaves no rest.
      for (; left >= kPointsPerCell; left -= kPointsPerCell, cell += kPointsPerCell, samples += 2)
        add(cell, samples, 2);
      if (left > 0) add(cell, samples++, 1);
      // The first run is taken whatever its length, so no single run may be longer than
      // kMostPoints.
      points += run.length;
    } while (++taken < runs.size() && points + runs[taken].length <= kMostPoints);
    nextSample = samples;

    for (int row = 0; row < kRows; ++row) {
      // What remains is the sum of the low halves, at most 65535 * 32768 and so exact in an
      // unsigned lane. A single product of -1 has the high part -1 and the low part 65535, and
      // 65535 - 65536 is -1 again. For bytes `high` stays 0, and the whole sum is read as signed.
      const Lanes low = wrapped[row] - (Lanes(high[row]) << 16);
      if constexpr (kValues == Values::kBytes) {
        AddLanes<int32_t>(low, 1, products_, row);
      } else {
        AddLanes<uint32_t>(low, 1, products_, row);
        AddLanes<int32_t>(high[row], 0x1p16, products_, row);
      }
    }
    return taken;
  }

  // The sum over a run is the table's value behind its end less that at its start. Unsigned
  // differences stay right even where the table itself has wrapped.
  template <class Sum>
  void AddAlongRuns(std::span<const LevelRun> runs, const Sum* before, double* totals) const {
    // A vector holds half as many 64-bit sums as 32-bit ones, so the lanes are then done in two
    // parts.
    constexpr int kPart = sizeof(Lanes) / sizeof(Sum);
    const std::ptrdiff_t step = field_.step;
    for (int x = 0; x < kLanes; x += kPart) {
      Vector<Sum, kPart> sums[kRows] = {};
      for (const LevelRun run : runs) {
        const Sum* start = before + origin_ + run.y * step + run.x + x;
#pragma GCC unroll 8
        for (int row = 0; row < kRows; ++row) {
          Vector<Sum, kPart> atStart, atEnd;
          std::memcpy(&atStart, start + row * step, sizeof atStart);
          std::memcpy(&atEnd, start + row * step + run.length, sizeof atEnd);
          sums[row] += atEnd - atStart;
        }
      }
      for (int row = 0; row < kRows; ++row)
        AddLanes<std::make_signed_t<Sum>>(sums[row], 1, totals + x, row);
    }
  }

  // `Lane` says how the bits of `sums` are to be read, as signed or unsigned numbers.
  template <class Lane, class Sums>
  static void AddLanes(const Sums& sums, double factor, double* totals, int row) {
    constexpr int kCount = sizeof sums / sizeof(Lane);
    Lane lanes[kCount];
    std::memcpy(lanes, &sums, sizeof sums);
    LANES_ROLLED for (int x = 0; x < kCount; ++x) {
      totals[row * kLanes + x] += double(lanes[x]) * factor;
    }
  }

  void ScaleGradients(const LevelPattern& pattern) {
    // At least 1, so that a level without samples does not divide by 0.
    const double count = std::max(pattern.level->sampleCount, 1u);
    const double factor = 1 / (count * kUnitLength * kUnitLength);
    for (double& product : products_) product *= factor;
  }

  // As if the grey values at each position were centred on their truncated mean and given their
  // NormFactorOf. The sums tell what that gives:
  //
  //   sum((grey - mean) * sample) = sum(grey * sample) - mean * sum(sample)
  //   sum((grey - mean)^2) = sum(grey^2) + mean * (count * mean - 2 * sum(grey))
  void NormaliseGreyValues(const LevelPattern& pattern) {
    const double count = std::max(pattern.level->sampleCount, 1u), share = 1 / count;
    const double sampleSum = pattern.sampleSum;
    const bool exactRoot = kValues == Values::kBytes && count < kLongVector;
    const float patternFactor = pattern.level->normFactor;
    LANES_ROLLED for (int i = 0; i < kSize; ++i) {
      const double sum = sums_[i];
      // The half keeps `share`, which is rounded, from losing a whole mean.
      const double mean = int32_t((sum + std::copysign(0.5, sum)) * share);
      // Over a flat area the sum of squares is 0, and the lower limit of 1 keeps the factor
      // finite. With the grey value 7 everywhere, the product below becomes 7 * sampleSum - 7 *
      // sampleSum, and the score is 0.
      const double root = std::sqrt(std::max(squares_[i] + mean * (count * mean - 2 * sum), 1.0));
      const float factor = float(1 / (exactRoot ? root : double(int32_t(root))));
      products_[i] = (products_[i] - mean * sampleSum) * (patternFactor * factor);
    }
  }

  const ScoreField& field_;
  std::ptrdiff_t origin_;
  double products_[kSize] = {}, sums_[kSize] = {}, squares_[kSize] = {};
};

template <Values kValues, int kLanes>
void ScoreInBlocks(const ScoreField& field, const LevelPattern& pattern, Plane<double> scores) {
  int y = 0;
  const auto takeRows = [&]<int kRows>() {
    for (; y + kRows <= scores.height; y += kRows) {
      // The last block of a row may reach beyond the width, so the plane needs room up to a
      // multiple of the lanes: a width of 10 is written as 16 columns.
      for (int x = 0; x < scores.width; x += kLanes) {
        Block<kValues, kLanes, kRows>(field, y * field.step + x)
            .Score(pattern, scores.part(x, y, kLanes, kRows));
      }
    }
  };
  // The tiles of the start level have 10 rows, and the surroundings of a candidate mostly 5 or 3.
  takeRows.template operator()<5>();
  // `y` goes on from one call to the next: 9 rows are taken as 5, 3 and 1. Blocks of one row
  // finish whatever is left.
  takeRows.template operator()<3>();
  takeRows.template operator()<1>();
}

template <int kLanes>
void ScoreWithLanes(const ScoreField& field, const LevelPattern& pattern, Plane<double> scores) {
  // The tables alone tell the kinds apart, so grey values without tables would be scored as
  // gradients.
  if (field.sums8) return ScoreInBlocks<Values::kBytes, kLanes>(field, pattern, scores);
  if (field.sums16) return ScoreInBlocks<Values::kWords, kLanes>(field, pattern, scores);
  ScoreInBlocks<Values::kGradients, kLanes>(field, pattern, scores);
}

}  // namespace

void ScorePositions(const ScoreField& field, const LevelPattern& pattern, Plane<double> scores) {
  // The lanes must suit PaddedColumns: 16 of them on a width of 5 would write past its 8 columns.
  WithWidestPairProducts([&]<int kLanes>() { ScoreWithLanes<kLanes>(field, pattern, scores); },
                         scores.width);
}

}  // namespace PatternMatching
