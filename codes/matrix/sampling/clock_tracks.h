// The true widths of the rows and columns of a Data Matrix, from its alternating sides.
#pragma once

#include <optional>

#include "codes/matrix/sampling/cell_sampler.h"

// `work` is the upright symbol at `moduleSize` pixels a module, and `contrast` the strength of its
// outline. Nothing when the top track lacks edges; when only the right one does, the rows are even.
std::optional<CellBoundaries> FindClockTrackEdges(const GRImage_struct* work, uint32_t contrast,
                                                  int moduleSize, int rows, int columns);
