// The bars and spaces along a line, from its levels or from its edges.
#pragma once

#include "codes/linear/decoders/units.h"
#include "gauging/edgesearch/edge_search.h"

namespace barcode {

struct BarSpaceWidths {
  std::vector<double> elements;  // bar, space, bar, ...
  double firstTransition = 0;    // where the first bar begins

  bool EndsInBar() const { return elements.size() % 2 == 1; }
};

inline constexpr int kProfileLines = 10;  // that are averaged for a scan

// Bars are what does not lie above the profile's own trend. A run that is still open at the end is
// left out.
void ScanAveragedProfile(std::span<const double> profile, BarSpaceWidths& scan);

// Of several edges of one direction the first counts. `skipFirst` leaves out the first element.
void WidthsBetweenEdges(std::span<const EdgeRecord> edges, bool skipFirst, BarSpaceWidths& scan);

// For lines across a label: with this kernel and width, and without the weak edges.
EdgeSearch MakeScanSearch(const GRImage_struct* image, uint32_t kernelSize, uint64_t width);

}  // namespace barcode
