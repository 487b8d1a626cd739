// Seeking a template's ring at any angle.
#pragma once

#include "patternmatching/samples/grid_scan.h"
#include "patternmatching/samples/ring.h"

namespace PatternMatching {

// A candidate has the position of the template's top left pixel, about which the ring lies as it
// does in the template, an angle of 6 degrees for each step of the ring's best shift, and a whole
// score up to the ring's sum of squares.
struct RingSearch {
  GreyPlane window;
  const SampleRing& ring;
  int leastContrast = 0;                  // of the 60 grey values
  std::span<const uint16_t> shifts = {};  // 60 flags of the allowed ones; empty allows all

  // The positions at which the ring lies in the window; both corners are among them.
  Point_struct FirstPosition() const;
  Point_struct LastPosition() const;

  // The best positions of the ring's grid; equal ones column by column.
  Candidates Scan(size_t capacity) const;
  // The same for lines within those positions; equal ones line by line.
  Candidates Scan(std::span<const GridLine> lines, size_t capacity,
                  TieOrder ties = TieOrder::kArrival) const;

  // Moves each to the best position of its grid cell. Those that find no contrast are dropped.
  Candidates SearchNeighbourhoods(const Candidates& candidates) const;
};

}  // namespace PatternMatching
