// Follows the edges that a scan line crosses, all at once: each step of a trace has to wait for the
// one before it, but not for those of other traces.
#pragma once

#include "codes/matrix/support/band_search.h"

namespace qr {

struct EdgeTrace {
  PointFloat start;
  bool rising;
  int steps;
  bool isComplete = false;  // the others are set only then
  PointFloat end{};
  double strength = 0;  // at the end
};

// Follows each edge upwards, or failing that downwards, by so many steps of two rows. All start in
// the same whole row. `search` has a kernel of 5 and a width of 1; its polarity changes.
void TraceEdges(BandSearch& search, std::span<EdgeTrace> traces);

}  // namespace qr
