/*
 * Finds where in a window, and at which turn, a template's ring fits best. Scan lays a coarse grid
 * over the positions and hands ScanGrid one row of weights for each allowed shift.
 * SearchNeighbourhoods then tries every pixel of a candidate's grid cell, so its candidates should
 * come from a scan with the same ring and window. Both score with RingScore, which keeps their
 * results comparable.
 */
#include "patternmatching/samples/ring_scan.h"

#include <algorithm>
#include <cmath>

namespace PatternMatching {
namespace {

constexpr float kNorm = 16384;
constexpr int kDegreesPerShift = 360 / kRingSize;

// The 60 values from index s on are the ring turned by s steps, so no shift has to wrap around.
std::array<int16_t, 2 * kRingSize> TwiceAround(const SampleRing& ring) {
  std::array<int16_t, 2 * kRingSize> twice;
  std::ranges::copy(ring.values, std::ranges::copy(ring.values, twice.begin()).out);
  return twice;
}

// The first generation's truncated norm can overshoot: 8 squares give a factor of 8192 instead of
// 5792. The cap keeps such a score at that of a perfect match.
double RingScore(const SampleRing& ring, int32_t dot, uint32_t squares) {
  const double factor = FixedPointFactor(squares, ring.generation);
  return std::min<double>(factor * dot, ring.sumOfSquares);
}

}  // namespace

// Negative where the centre is farther in than the radius: radius 10 and centre 15 give -5.
Point_struct RingSearch::FirstPosition() const {
  return {ring.radius - ring.centre.x, ring.radius - ring.centre.y};
}

// In a window 100 wide that ring ends at 99 - 10 - 15 = 74. If the ring does not fit, the last
// position precedes the first and the loops do nothing.
Point_struct RingSearch::LastPosition() const {
  return {window.width - 1 - ring.radius - ring.centre.x,
          window.height - 1 - ring.radius - ring.centre.y};
}

Candidates RingSearch::Scan(size_t capacity) const {
  const Point_struct first = FirstPosition(), last = LastPosition();
  std::vector<GridLine> lines;
  for (int y = first.y; y <= last.y; y += ring.gridStep) lines.push_back({y, first.x, last.x});
  return Scan(lines, capacity, TieOrder::kColumns);
}

Candidates RingSearch::Scan(std::span<const GridLine> lines, size_t capacity, TieOrder ties) const {
  const auto twice = TwiceAround(ring);
  // The first generation divides by a truncated norm, which is at least half the true one.
  const float weight = ring.generation == Generation::kFirst ? 2 * kNorm : kNorm;
  // The rows are views into `twice`, which must outlive the scan.
  std::vector<GridRow> rows;
  for (int shift = 0; shift < kRingSize; ++shift) {
    if (shifts.empty() || shifts[shift])
      rows.push_back({{&twice[shift], kRingSize}, weight, double(shift * kDegreesPerShift)});
  }
  const auto score = [&](const GridFit& fit) { return RingScore(ring, fit.dot, fit.squares); };
  return ScanGrid({window, ring.points, rows, ring.gridStep, leastContrast, score, ties}, lines,
                  capacity);
}

Candidates RingSearch::SearchNeighbourhoods(const Candidates& candidates) const {
  const int reach = ring.gridStep / 2;
  if (reach == 0) return candidates;
  const auto twice = TwiceAround(ring);
  std::array<std::ptrdiff_t, kRingSize> offsets;
  std::ranges::transform(ring.points, offsets.begin(), [&](Point_struct point) {
    return (point.y - ring.centre.y) * window.step + point.x - ring.centre.x;
  });
  const auto tryPosition = [&](int x, int y, Candidate& best) {
    std::array<uint16_t, kRingSize> greys;
    const uint8_t* centre = &window(x + ring.centre.x, y + ring.centre.y);
    _Pragma("GCC unroll 12") for (int i = 0; i < kRingSize; ++i) greys[i] = centre[offsets[i]];
    if (int(RangeOfU16(greys)) < leastContrast) return;
    std::array<int16_t, kRingSize> centred;
    const uint32_t squares = SubtractMean(greys, centred);
    const auto [shift, dot] = BestRingShift(twice, centred, shifts);
    const double score = RingScore(ring, dot, squares);
    // Equal scores keep the first position tried, the lowest x and then the lowest y, as in the
    // column order of Scan.
    if (score > best.score) best = {float(x), float(y), score, double(shift * kDegreesPerShift)};
  };
  const Point_struct first = FirstPosition(), last = LastPosition();
  Candidates moved;
  for (const Candidate& candidate : candidates) {
    // With a grid step of 3, x = 7 covers 6 to 8, so neighbouring cells meet without overlapping.
    const auto left = int(candidate.x) - reach, top = int(candidate.y) - reach;
    Candidate best{.score = kBottom<double>};
    for (int x = std::max(left, first.x); x <= std::min(left + 2 * reach, last.x); ++x) {
      for (int y = std::max(top, first.y); y <= std::min(top + 2 * reach, last.y); ++y)
        tryPosition(x, y, best);
    }
    if (best.score > kBottom<double>) moved.push_back(best);
  }
  SortByScore(moved);
  return moved;
}

}  // namespace PatternMatching
