// The light and the dark level of a symbol, and the threshold between them, in the values of a
// LevelGrid.
#pragma once

#include "codes/matrix/grading/grade_scale.h"

namespace DataMatrixGrading {

struct SymbolContrast {
  float percent;  // of the range
  ModulationReference reference;
};
// From the darkest and the lightest tenth of the pixels.
SymbolContrast ComputeSymbolContrastAndThreshold(const LevelGrid& pixels);

struct CellContrast {
  float ratio;      // to the light level
  float meanLight;  // a fraction of the range
  ModulationReference reference;
};
// From the split of the cells, with at least a fifth on each side, whose two variances sum to
// least.
CellContrast ComputeCellContrastReference(const LevelGrid& cells);

}  // namespace DataMatrixGrading
