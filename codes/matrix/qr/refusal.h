// Finds out at little cost that no symbol lies at a place. To sample and decode it in all ways,
// none of which would succeed, takes a hundred times as long.
#pragma once

#include "codes/matrix/qr/reader.h"

namespace qr {

// How far the dark and the light modules of the finder pattern with these outer corners differ, in
// grey levels, or 0 if most of its modules have the wrong colour.
float FinderContrast(const GRImage_struct* image, const SymbolCorners& corners, int32_t polarity);

// The same for a place of Model 1 or 2. It comes from finder patterns, so its grid has them where
// they belong, all but one that may be hidden; otherwise the result is 0.
float FinderContrast(const GRImage_struct* image, const Hypothesis& place);

// Whether the other modules, of which `cells` has the levels, look like those of such a symbol.
bool CouldBeSymbol(const GRImage_struct* image, const Hypothesis& place, const LevelGrid& cells,
                   float finderContrast);

// Whether no symbol lies there, wherever its corner without a finder pattern may be. Asks for no
// timing or alignment pattern, which a grid with a wrong corner misses.
bool LooksEmpty(const GRImage_struct* image, const Hypothesis& place);

}  // namespace qr
