/*
 * Finds convex hulls from the outer ends of each row, since inner gaps can't touch the hull.
 * SpanRows first reduces the particle to one run per row; the two public methods then build a left
 * and a right chain, either through pixel ends or through pixel corners. Both overwrite the same
 * rows.
 */
#include "particles/measurement/hull.h"

#include <algorithm>

#include "geometry/convex_hull.h"
#include "geometry/points.h"

namespace {

// Calls set(y, x) for the rows between the corners of a chain that runs downwards, with x rounded
// towards the hull's inside: up for an `inwards` of 1, down for -1.
void ForRowsBetweenCorners(std::span<const Point_struct> chain, int inwards, auto set) {
  for (size_t i = 1; i < chain.size(); ++i) {
    const Point_struct from = chain[i - 1], to = chain[i];
    for (int y = from.y + 1; y < to.y; ++y) {
      // Division truncates towards 0, so a remainder pointing inwards needs one more step. From
      // (0, 0) to (5, 3), row 1 has 5 / 3: 2 for a left side, 1 for a right one.
      const int64_t product = int64_t{to.x - from.x} * (y - from.y), rows = to.y - from.y;
      set(y, int(from.x + product / rows + (product % rows * inwards > 0 ? inwards : 0)));
    }
  }
}

}  // namespace

FeretDiameter FindMaxFeretPair(std::span<const PointDouble> hull) {
  PointDouble a = hull[0], b = a;
  double largest = 0;
  for (size_t i = 0; i < hull.size(); ++i) {
    for (size_t j = i + 1; j < hull.size(); ++j) {
      const double squared = SquaredLength(hull[j] - hull[i]);
      if (squared > largest) largest = squared, a = hull[i], b = hull[j];
    }
  }
  // Fixes the direction of the pair, on which the Feret orientation relies.
  if (b.y < a.y || (b.y == a.y && b.x > a.x)) std::swap(a, b);
  return {PointLength(b - a), a, b};
}

PixelRuns HullFinder::HullParticle(PixelRuns particle) {
  SpanRows(particle);
  left_.clear();
  right_.clear();
  for (const auto [begin, end, y] : rows_) {
    ExtendHullChain<Turning::kCounterClockwise>(left_, 0, {begin, y});
    ExtendHullChain<Turning::kClockwise>(right_, 0, {end, y});
  }
  const int top = rows_[0].y;
  // Rows with a corner already hold the right value; only those between are widened.
  ForRowsBetweenCorners(left_, 1, [&](int y, int x) { rows_[y - top].begin = x; });
  ForRowsBetweenCorners(right_, -1, [&](int y, int x) { rows_[y - top].end = x; });
  return rows_;
}

std::span<const PointDouble> HullFinder::CornerHull(PixelRuns particle) {
  SpanRows(particle);
  corners_.clear();
  const int height = int(rows_.size()), top = rows_[0].y;
  // A line between two rows touches pixels of both, so the outer end of either counts; the first
  // and last line have one row only.
  const auto above = [&](int line) { return rows_[std::max(line - 1, 0)]; };
  const auto below = [&](int line) { return rows_[std::min(line, height - 1)]; };
  const auto extend = [&](size_t start, int x, int line) {
    ExtendHullChain<Turning::kCounterClockwise>(corners_, start, PixelCentre({x, top + line}));
  };
  for (int line = 0; line <= height; ++line)
    extend(0, std::min(above(line).begin, below(line).begin), line);
  // The right side starts its own chain here, so that extending it can't remove corners of the
  // left.
  const size_t rightSide = corners_.size();
  for (int line = height; line >= 0; --line)
    extend(rightSide, std::max(above(line).end, below(line).end), line);
  return corners_;
}

// From the first pixel of each row to its last.
void HullFinder::SpanRows(PixelRuns particle) {
  const int top = particle.front().y;
  rows_.resize(particle.back().y - top + 1);
  // Backwards, so that the first run of a row is written last and leaves its begin; the next loop
  // leaves the end of the last run.
  for (size_t i = particle.size(); i-- > 0;) rows_[particle[i].y - top] = particle[i];
  for (const PixelRun& run : particle) rows_[run.y - top].end = run.end;
}
