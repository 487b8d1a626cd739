// Decides from its level whether a module is on. `polarity` is 0 where dark modules are on.
#pragma once

#include "codes/matrix/sampling/sampling_images.h"

struct CellThreshold {
  int32_t threshold;  // midway between the two
  int32_t low, high;
};
// From the quartiles of the levels, without the `excluded` ones of the finder patterns, which are
// taken to be the most clearly on.
CellThreshold EstimateCellThreshold(const LevelGrid& levels, int excluded, int32_t polarity);

// Levels within 5 % of the threshold are doubtful.
void ThresholdCellGrid(const LevelGrid& cells, int32_t threshold, int32_t polarity,
                       ModuleGrid& modules);

// Levels within 15 % of the threshold, and all if it is not positive, are compared with their
// neighbours; `spread` tells how large differences are, and is commonly the mean level. With a
// `band`, modules further from the edge are left undefined. The outermost ones are never doubtful.
void PrepareSymbolImage(const LevelGrid& cells, int32_t threshold, int32_t polarity, int band,
                        int32_t spread, ModuleGrid& modules);

// Overwrites the outermost modules with the solid L and the clock tracks of a Data Matrix.
void ImposeDataMatrixBorder(ModuleGrid& modules);
