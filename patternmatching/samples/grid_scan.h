// The first stage of every sample-based search: the grey values at some points are compared
// with one or many rows of template values, at all positions of a grid.
#pragma once

#include <functional>

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/samples/samples.h"
#include "platform/function_ref.h"

namespace PatternMatching {

struct GridRow {
  std::span<const int16_t> values;  // one for each point
  float weight;                     // positive
  double angle;                     // what a candidate gets when this row fits best
};

// The positions of one image row: first, first + step and so on, up to `last`.
struct GridLine {
  int y, first, last;
};

// From `first` on; `last` is added if they end half a step or more before it.
std::vector<int> GridSteps(int first, int last, int step);

// Such steps over the positions from (0, 0) to `last`; narrowed(line) may shorten each row.
std::vector<GridLine> GridLines(Point_struct last, Point_struct step,
                                FunctionRef<GridLine(GridLine)> narrowed = std::identity{});

// The row of the largest dot * weight, the first of equals. The image's samples are centred on
// their truncated mean.
struct GridFit {
  const GridRow& row;
  int32_t dot;
  uint32_t squares;  // of the centred samples, but at least 1
};

struct GridScan {
  GreyPlane window;  // every point lies in it at every position
  std::span<const Point_struct> points;
  std::span<const GridRow> rows;
  int step;
  int leastContrast;  // positions whose samples span less are skipped
  // Not above dot * weight / sqrt(squares) where that is positive, and else not above 0.
  FunctionRef<double(const GridFit&)> score;
  TieOrder ties = TieOrder::kArrival;
};

// The best `capacity` positions. Equals arrive as they stand in the lines.
Candidates ScanGrid(const GridScan& scan, std::span<const GridLine> lines, size_t capacity);

}  // namespace PatternMatching
