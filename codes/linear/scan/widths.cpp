/*
 * Finds where bars and spaces alternate along a line, either by comparing averaged levels with a
 * fitted trend or by walking a list of edges. Both ways refill the elements from empty, so one
 * object can serve many lines, but fewer than two levels, or no edges, leave the old
 * firstTransition in place.
 */
#include "codes/linear/scan/widths.h"

#include <utility>

#include "gauging/profiles/trend_line.h"

namespace barcode {

void ScanAveragedProfile(std::span<const double> profile, BarSpaceWidths& scan) {
  scan.elements.clear();
  if (profile.size() < 2) return;
  const TrendLine threshold = FitLineToProfile(profile);
  bool wasDark = false, started = false;
  double previous = profile[0], runStart = 0;
  for (int i = 0; i < std::ssize(profile); previous = profile[i++]) {
    const bool dark = profile[i] <= threshold(i);
    if (dark == std::exchange(wasDark, dark)) continue;
    const double change = previous - profile[i];
    // Interpolates the crossing: from 200 to 100 with a threshold of 150 it is 0.5. A profile that
    // begins dark has no change at sample 0, hence the test.
    const double fraction =
        change == 0 ? 0 : std::min(1.0, std::abs((previous - threshold(i)) / change));
    if (std::exchange(started, true)) {
      scan.elements.push_back(i + fraction - runStart);
    } else {
      scan.firstTransition = i;
    }
    runStart = i + fraction;
  }
}

void WidthsBetweenEdges(std::span<const EdgeRecord> edges, bool skipFirst, BarSpaceWidths& scan) {
  scan.elements.clear();
  if (edges.empty()) return;
  const EdgeRecord* previous = edges.data();
  scan.firstTransition = previous->position;
  for (const EdgeRecord& edge : edges) {
    // `previous` stays at the first edge of its direction, so widths are measured from there.
    if (edge.rising == previous->rising) continue;
    if (std::exchange(skipFirst, false)) {
      scan.firstTransition = edge.position;
    } else {
      scan.elements.push_back(float(edge.position) - float(previous->position));
    }
    previous = &edge;
  }
}

EdgeSearch MakeScanSearch(const GRImage_struct* image, uint32_t kernelSize, uint64_t width) {
  EdgeSearch search(image->type);
  search.SetKernelSize(kernelSize);
  search.SetWidth(width);
  search.relativeThreshold = 30;
  return search;
}

}  // namespace barcode
