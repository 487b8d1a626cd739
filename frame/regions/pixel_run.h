// Sets of pixels as runs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct PixelRun {
  int32_t begin, end, y;  // `end` lies outside
  int32_t length() const { return end - begin; }
};

// In raster order; runs of one row have a gap between them.
using PixelRuns = std::span<const PixelRun>;

inline int64_t PixelCountOf(PixelRuns runs) {
  int64_t count = 0;
  for (const PixelRun& run : runs) count += run.length();
  return count;
}

// Of a particle: then it has neither holes nor branches.
inline bool HasOneRunPerRow(PixelRuns particle) {
  return std::ssize(particle) == particle.back().y - particle.front().y + 1;
}

// Calls visit(run, first, last), in raster order, for each run that touches the runs `first` to
// `last` of the row above. Runs touch when they share a column or, if `diagonally`, a corner.
void ForEachContact(PixelRuns runs, bool diagonally, auto visit) {
  const int reach = diagonally;
  uint32_t first = 0;
  for (uint32_t run = 0; run < runs.size(); ++run) {
    const auto [begin, end, y] = runs[run];
    while (runs[first].y < y - 1 || (runs[first].y < y && runs[first].end <= begin - reach))
      ++first;
    uint32_t next = first;
    while (runs[next].y < y && runs[next].begin - reach < end) ++next;
    if (next > first) visit(run, first, next - 1);
  }
}

// The pixels that have none of the set straight above them.
int64_t CountVerticalSegments(PixelRuns runs);
