// Reduces the pixels of each module of an upright symbol to one level.
#pragma once

#include "codes/matrix/sampling/sampling_images.h"
#include "ovra/code_sampling.h"

// Where the rows and the columns of modules begin, in pixels and not falling, and where the last
// ones end.
struct CellBoundaries {
  std::vector<int> rows, columns;

  static CellBoundaries Uniform(int rows, int columns, int moduleSize);
};

// Serves any number of filters; what they have in common is done once. The levels must outlive it.
class CellSampler {
 public:
  // With a `band`, only modules that near the symbol's edge count; the others get the level 0.
  CellSampler(const LevelGrid& levels, CellBoundaries boundaries, int band = 0)
      : levels_(levels), boundaries_(std::move(boundaries)), band_(band) {}

  // `filter` is a CellFilterMode_enum; one that is no single filter averages. Returns the mean.
  int32_t SampleCellGrid(int filter, LevelGrid& cells);

  const CellBoundaries& boundaries() const { return boundaries_; }

 private:
  template <class Visit>
  void ForEachCell(Visit visit) const;
  void RankCells();

  const LevelGrid& levels_;
  CellBoundaries boundaries_;
  int band_;
  // For each cell that counts, by filter: the results of those that need its pixels in order.
  std::vector<std::array<uint16_t, OVRA_CELL_FILTER_VERY_LOW_AVERAGE + 1>> ranked_;
};

// Calls visit(row, column) in reading order: for all modules, or those in a band along the edges.
void ForEachModuleInBand(int rows, int columns, int band, auto visit) {
  for (int row = 0; row < rows; ++row) {
    const bool whole = band == 0 || row < band || row >= rows - band;
    for (int column = 0; column < columns; ++column) {
      if (!whole && column == band) column = std::max(band, columns - band);
      visit(row, column);
    }
  }
}
