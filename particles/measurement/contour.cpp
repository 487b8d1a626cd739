/*
 * Turns a walk along the ends of a particle's runs into the list of pixel corners on that
 * boundary, one unit step at a time.
 */
#include "particles/measurement/contour.h"

std::span<const Point_struct> CornerTracer::Trace(PixelRuns runs, const RunGraph& graph,
                                                  RunEnd start) {
  const PixelRun& first = runs[start.run()];
  corners_.clear();
  int x = first.begin + 1;  // the first step leads to the corner where the walk starts
  const auto moveAlongRow = [&](int target, int y) {
    for (const int step = target < x ? -1 : 1; x != target;) corners_.push_back({x += step, y});
  };
  graph.Walk(start, [&](RunEnd place, RunEnd next) {
    const PixelRun& run = runs[place.run()];
    const bool left = place.left();
    // Left ends are passed downwards and right ends upwards, so the walk arrives on a row's upper
    // edge for a left end and on its lower edge for a right one.
    moveAlongRow(left ? run.begin : run.end, run.y + !left);
    corners_.push_back({x, run.y + left});
    if (left && next == RunEnd::Right(place.run())) corners_.push_back({x, run.y + 1});
  });
  moveAlongRow(first.begin, first.y);
  return corners_;
}
