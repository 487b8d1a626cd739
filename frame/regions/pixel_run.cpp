/*
 * Counts all pixels, then takes off the columns that runs share with the row above: 0 to 5 over 2
 * to 4 gives 7 - 2 = 5.
 */
#include "frame/regions/pixel_run.h"

#include <algorithm>

int64_t CountVerticalSegments(PixelRuns runs) {
  int64_t count = 0;
  for (const PixelRun& run : runs) count += run.length();
  // Without diagonals touching runs share a column, so no difference is negative.
  ForEachContact(runs, /*diagonally=*/false, [&](uint32_t run, uint32_t first, uint32_t last) {
    const PixelRun& lower = runs[run];
    for (const PixelRun& upper : runs.subspan(first, last - first + 1))
      count -= std::min(upper.end, lower.end) - std::max(upper.begin, lower.begin);
  });
  return count;
}
