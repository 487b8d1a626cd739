// How many modules lie along the sides of a Data Matrix, from the period of its clock tracks.
#pragma once

#include <span>

#include "codes/matrix/sampling/sampling_images.h"

struct ModuleCounts {
  int rows = 0, columns = 0;  // 0 where there is no period
  bool operator==(const ModuleCounts&) const = default;
};

// From strips `depth` pixels deep along the four sides of the upright symbol. The first estimate,
// for a `cellFill` of 0, rests on the clearer repeats only, and the second on all.
std::array<ModuleCounts, 2> EstimateModuleCounts(const LevelGrid& levels, int depth);

struct FinderScore {
  float percent = 0;
  int quarterTurns = 0;  // for RotateSymbolCorners
};
// How well the outermost modules match the solid L and the clock tracks: as they lie or, with
// `anyTurn`, at their best. A rectangle may be mirrored, and ends up wider than high.
FinderScore ScoreFinderPattern(const ModuleGrid& modules, bool anyTurn);
