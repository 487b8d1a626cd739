/*
 * Settles how many rows and columns a located symbol has by resampling it at each likely size and
 * scoring how well its border fits. An estimate from the resampled symbol is snapped to a
 * permitted size, and the border score then decides between the candidates. The winner turns the
 * corners and fills in the attempt. When the size is already known, only the scoring runs. Both
 * ways work in the images kept in the read state, so each resampling replaces the one before.
 */
#include "codes/matrix/datamatrix/decode/sizes.h"
#include "codes/matrix/datamatrix/second/stages.h"
#include "codes/matrix/sampling/classification.h"
#include "codes/matrix/sampling/clock_tracks.h"

namespace {

// In percent. Nothing can beat it, so reaching it ends the loops over grids, filters and sizes
// early.
constexpr float kPerfect = 100;
// Only the outermost modules are scored; they are compared with two rings of neighbours.
constexpr int kSampledRings = 3;

// Tries an evenly spaced grid and, if that falls short, one measured from the clock tracks, with
// each filter of the inclusive range. On equal scores the earlier try stays.
FinderScore ScoreBorder(DataMatrixReadState& state, const DataMatrixAttempt& attempt,
                        ModuleCounts size, int moduleSize, std::pair<int, int> filters) {
  SymbolSamplingImages& images = state.images;
  // For 20 by 20 modules of 4 pixels this asks for 80 by 80 pixels, with rings 3 * 4 = 12 pixels
  // deep.
  ResampleSymbolRegion(attempt.symbol.corners, state.image, images, size.rows * moduleSize,
                       size.columns * moduleSize, kSampledRings * moduleSize);
  FinderScore best;
  // Also records the score, and answers for the best so far rather than for this grid alone.
  const auto isPerfect = [&](CellSampler& grid, int filter) {
    const int32_t mean = grid.SampleCellGrid(filter, images.cells);
    PrepareSymbolImage(images.cells, mean, attempt.symbol.polarity, /*band=*/1, mean,
                       images.modules);
    const FinderScore score = ScoreFinderPattern(images.modules, state.search.rotationMode == 0);
    if (score.percent > best.percent) best = score;
    return best.percent == kPerfect;
  };

  CellSampler uniform(images.levels, CellBoundaries::Uniform(size.rows, size.columns, moduleSize),
                      kSampledRings);
  std::optional<CellSampler> measured;
  for (int filter = filters.first; filter <= filters.second; ++filter) {
    if (isPerfect(uniform, filter)) break;
    // The boundaries don't depend on the filter, so they are looked for once. If none are found,
    // later filters use the even grid alone.
    if (filter == filters.first) {
      if (auto boundaries = FindClockTrackEdges(images.work, attempt.minEdgeStrength, moduleSize,
                                                size.rows, size.columns)) {
        measured.emplace(images.levels, std::move(*boundaries), kSampledRings);
      }
    }
    if (measured && isPerfect(*measured, filter)) break;
  }
  return best;
}

// Of two estimates for a square, those that are square or, failing that, a count they agree on.
void ReconcileForSquare(ModuleCounts& first, ModuleCounts& second) {
  const auto isSquare = [](ModuleCounts size) { return size.rows == size.columns; };
  // With 18 by 22 and 21 by 30, columns 22 and rows 21 differ by one; the even one wins, so the
  // first becomes 22 by 22 and the second is emptied. Without agreement the side stays 0 and both
  // end up empty.
  if (!isSquare(first) && !isSquare(second)) {
    const auto evenOf = [](int a, int b) { return a % 2 == 0 ? a : b; };
    int side = 0;
    if (std::abs(first.columns - second.rows) < 2) {
      side = evenOf(first.columns, second.rows);
    } else if (std::abs(first.rows - second.columns) < 2) {
      side = evenOf(first.rows, second.columns);
    }
    first = {side, side};
  }
  if (!isSquare(first)) first = {};
  if (!isSquare(second)) second = {};
}

// By mode; one that is not asked for or adds nothing is empty.
std::array<ModuleCounts, 2> EstimateSizes(DataMatrixReadState& state, const SymbolCorners& corners,
                                          int depth) {
  constexpr int kResampledSide = 250;
  ResampleSymbolRegion(corners, state.image, state.images, kResampledSide, kResampledSide, depth);
  std::array<ModuleCounts, 2> sizes = EstimateModuleCounts(state.images.levels, depth);
  // A given fill is itself the index of its estimate, so the other one is dropped.
  if (state.given.cellFill != OVRA_CODE_AUTO) {
    sizes[1 - state.given.cellFill] = {};
  } else {
    if (sizes[0] == sizes[1]) sizes[0] = {};
    if (state.square) ReconcileForSquare(sizes[1], sizes[0]);
  }
  return sizes;
}

// Prefers an even count: 22 by 21 gives 22. Of two odd counts the smaller is taken, of two even
// ones the columns.
ModuleCounts SquareOfEitherCount(ModuleCounts size) {
  const bool byRows = size.columns % 2 == 1 && (size.rows % 2 == 0 || size.rows <= size.columns);
  const int side = byRows ? size.rows : size.columns;
  return {side, side};
}

// Nearest by the summed difference of both counts: 13 by 27 is 1 + 1 = 2 away from 12 by 26. On a
// tie the earlier entry stays, unturned before turned.
ModuleCounts NearestRectangle(ModuleCounts size, bool anyTurn) {
  if (size.rows == 0 || size.columns == 0) return {};
  ModuleCounts nearest;
  int least = kHighest<int>;
  for (int turned = 0; turned <= int(anyTurn); ++turned) {
    for (const DataMatrixSymbolGeometry& legal : kDataMatrixRectangles) {
      const ModuleCounts symbol =
          turned ? ModuleCounts{legal.cols, legal.rows} : ModuleCounts{legal.rows, legal.cols};
      const int distance =
          std::abs(size.rows - symbol.rows) + std::abs(size.columns - symbol.columns);
      if (distance < least) least = distance, nearest = symbol;
    }
  }
  return nearest;
}

// An empty estimate stays empty, which the caller's minimum then rejects.
ModuleCounts Snapped(const DataMatrixReadState& state, ModuleCounts estimate) {
  constexpr int kLargestCount = 64;
  estimate = {std::min(estimate.rows, kLargestCount), std::min(estimate.columns, kLargestCount)};
  return state.square ? SquareOfEitherCount(estimate)
                      : NearestRectangle(estimate, state.search.rotationMode == 0);
}

}  // namespace

FinderScore SampleSymbolOfKnownSize(DataMatrixReadState& state, const DataMatrixAttempt& attempt,
                                    ModuleCounts size, int moduleSize) {
  const int filter = state.search.cellFilterMode;
  return ScoreBorder(state, attempt, size, moduleSize, {filter, filter});
}

// On failure the attempt is left as it was.
bool SampleSymbolWithSizeSearch(DataMatrixReadState& state, DataMatrixAttempt& attempt,
                                int moduleSize) {
  constexpr int kSmallestCount = 8;
  const int filter = moduleSize > 1 ? state.search.cellFilterMode : OVRA_CELL_FILTER_AVERAGE;
  const auto filters =
      filter == OVRA_CODE_AUTO ? CellFiltersToTry(filter) : std::pair(filter, filter);

  // Below any percentage, so that even a score of 0 records its size and mode.
  FinderScore best{-1};
  ModuleCounts bestSize;
  int bestMode = 0;
  std::vector<ModuleCounts> tried;
  for (const int depth : {5, 10}) {
    if (best.percent == kPerfect) break;
    const std::array<ModuleCounts, 2> estimates =
        EstimateSizes(state, attempt.symbol.corners, depth);
    // Mode 1 goes first and keeps a tie; a count agreed on for a square is also stored there.
    for (const int mode : {1, 0}) {
      const ModuleCounts size = Snapped(state, estimates[mode]);
      if (std::min(size.rows, size.columns) < kSmallestCount || best.percent == kPerfect ||
          std::ranges::count(tried, size) > 0) {
        continue;
      }
      const FinderScore score =
          ScoreBorder(state, attempt, tried.emplace_back(size), moduleSize, filters);
      if (score.percent > best.percent) best = score, bestSize = size, bestMode = mode;
    }
  }
  if (best.percent < state.given.minBorderIntegrity) return false;

  RotateSymbolCorners(attempt.symbol.corners, best.quarterTurns);
  // The size was scored against the corners before turning, so an odd number of quarter turns
  // exchanges rows and columns.
  if (best.quarterTurns % 2 == 1) std::swap(bestSize.rows, bestSize.columns);
  attempt.symbol.rows = bestSize.rows, attempt.symbol.columns = bestSize.columns;
  attempt.cellFill = bestMode;
  attempt.borderScore = best.percent;
  return true;
}
