// How well the solid L, the quiet zone along it and the clock tracks were printed.
#pragma once

#include "codes/matrix/datamatrix/decode/sizes.h"
#include "codes/matrix/grading/grade_scale.h"
#include "ovra/code_grading.h"

namespace DataMatrixGrading {

// `cells` are those of the upright symbol and of a ring of its quiet zone. The value is the mean
// grade of the two sides, their quiet zones and the worst clock track.
GradedValue GradeFixedPatternDamage(const LevelGrid& cells, const DataMatrixSymbolGeometry& size,
                                    const ModulationReference& reference, bool lightFinder);

}  // namespace DataMatrixGrading
