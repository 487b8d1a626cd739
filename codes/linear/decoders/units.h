// From the measured widths of a scan to the whole units that the decoders read.
//
// Measured widths run bar, space, bar, ..., bar.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "platform/services/runtime/status.h"

namespace barcode {

using Widths = std::span<const double>;

inline int BarCount(Widths widths) { return int(widths.size() + 1) / 2; }

inline constexpr int kNarrow = 1, kWide = 2;
inline constexpr int kPharmacodeSpace = 2, kPharmacodeWide = 3;

struct UnitWidths {
  std::vector<int> elements;  // modules, or kNarrow and kWide
  bool reversed = false;      // they run against the measured widths
  size_t skipped = 0;         // measured widths before the first of them
  int checkValue = 0;         // of a DataBar Limited
  // Of two widths: how far a bar and the space beside it together stray from the means of their
  // kinds, as a share of these, at most. 1 where the wide elements are hardly wider than the
  // narrow ones.
  double stray = 0;

  void Reverse() {
    std::ranges::reverse(elements);
    reversed = !reversed;
  }
};

// Each fills empty `units`, from as many bars as its symbology allows.
Status ConvertToNarrowWide(Widths widths, UnitWidths& units);
Status ConvertCode93(Widths widths, UnitWidths& units);
// Turns a symbol that was scanned from its end.
Status ConvertCode128(Widths widths, UnitWidths& units);
Status ConvertEanUpc(Widths widths, UnitWidths& units);
Status ConvertPharmacode(Widths widths, UnitWidths& units);
// Only the three characters, which begin with a space.
Status ConvertDataBarLimited(Widths widths, UnitWidths& units);

}  // namespace barcode
