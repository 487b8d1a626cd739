// Cutting the elements of a scan down to those of the symbol.
#pragma once

#include "codes/linear/decoders/symbologies.h"

namespace barcode {

struct NarrowWidths {
  double bar, space;
};

// The means of the five narrowest of each kind, or of as many as there are spaces: at least one.
NarrowWidths EstimateNarrowWidths(Widths widths);
// For symbologies of two widths: the mean unit, if a wide element has two.
NarrowWidths EstimateUnitWidths(Widths widths, UnitWidths& scratch);

// What lies around the middle, between spaces of so many modules; all of fewer than six spaces.
Widths IsolateSymbolAtQuietZones(Widths widths, NarrowWidths narrow, double modules = 8);

// The same for a symbol with spaces of up to eight modules.
Widths IsolateDataBarLimited(Widths widths, NarrowWidths narrow);

// The longest run of bars whose spaces are alike; empty unless its margins are far wider.
Widths IsolatePharmacode(Widths widths);

// From a start among the first five bars to an end among the last five; empty if there are none.
// All of it for a symbology without guards.
Widths TrimToGuardPatterns(Widths widths, NarrowWidths narrow, const Symbology& symbology);

}  // namespace barcode
