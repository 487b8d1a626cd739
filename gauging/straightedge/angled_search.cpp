/*
 * Turns a search line about a point, searches it for edges, and climbs to the angle at which a
 * given edge is strongest. Each probe of the climb is a short search centred on the edge. All
 * searches share `search` and replace its edges, so a caller must read its results before it
 * searches or refines again.
 */
#include "gauging/straightedge/angled_search.h"

#include <utility>

AngledSearch::Line AngledSearch::SearchBandAtAngle(double angle, PointFloat centre,
                                                   double halfLength) {
  // A negative half length swaps the ends, so the same angle is searched the other way.
  const PointDouble half =
      (backwards_ ? -halfLength : halfLength) * PointDouble{std::cos(angle), std::sin(angle)};
  const SearchLine whole{ToFloat(ToDouble(centre) - half), ToFloat(ToDouble(centre) + half)};
  Line line{whole, 0, 0};
  ClipSegmentToROI(line.clipped, roi_);
  const auto [start, end] = line.clipped;
  SearchSegment segment = SearchSegment::Between(start, end);
  if (start != whole.start) {
    PointConverter convert{search.calibration};
    // Positions found count from the clipped start; adding the offset makes them comparable
    // between angles. A line from x 40 that is cut to start at 43 has an offset of 3.
    line.offset = SegmentLength(whole.start, start);
    line.realOffset = SegmentLength(convert.ToRealWorld(whole.start), convert.ToRealWorld(start));
  } else if (end == whole.end && segment.length > 0) {
    // Rounding must not change the number of samples, and with it the strengths, between angles.
    segment.length = float(2 * halfLength);
  }
  search.FindEdges(image_, segment, {.measureNoise = measureNoise_});
  return line;
}

// Of the strongest edge within a pixel of `edge`; at least 1.
double AngledSearch::StrengthAt(const EdgeInfo& edge, double angle) {
  const double halfLength = search.kernelSize * 0.5 + 1;
  const uint32_t polarity =
      std::exchange(search.polarity, edge.rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING);
  // Where the edge's own point lies on the clipped line. With a kernel of 5 the half length is
  // 3.5; if 2 pixels are cut off the start, it is at 1.5.
  const double centre = halfLength - SearchBandAtAngle(angle, edge.point, halfLength).offset;
  search.polarity = polarity;
  double strength = 1;
  for (const EdgeRecord& found : search.edges) {
    if (std::abs(found.position - centre) <= 1) strength = std::max(strength, found.strength);
  }
  return strength;
}

double AngledSearch::RefineCandidateAngle(EdgeInfo& edge, const double start, AngleWindow window,
                                          double tolerance) {
  constexpr int kMostSteps = 11;  // an edge that still grows then keeps the angle it had
  double angle = start;
  const auto probe = [&](double at) {
    // StrengthAt gives at least 1, so the 0 outside the window never wins and the climb stops at
    // its border.
    return at >= window.low && at <= window.high ? StrengthAt(edge, at) : 0;
  };
  double best = StrengthAt(edge, angle);
  const auto climb = [&](double step) {
    const double below = probe(angle - step), above = probe(angle + step);
    if (below <= best && above <= best) return angle;
    if (above <= below) step = -step;
    best = std::max(below, above);
    for (int taken = 1; taken <= kMostSteps; ++taken) {
      const double next = probe(angle + (taken + 1) * step);
      // The step before was the last that did not lose strength. Equal strengths are walked
      // across.
      if (next < best) return angle + taken * step;
      best = next;
    }
    return angle;
  };
  // A tolerance of 0.05 ends the loop after 0.01, with steps of 0.005 degrees.
  for (const double degrees : {1.0, 0.1, 0.01, 0.001}) {
    angle = climb(degrees * kDecimalRadiansPerDegree / 2);
    if (degrees <= tolerance) break;
  }
  // Measured anew, because `best` may come from a climb that was given up.
  if (angle != start) edge.strength = std::max(edge.strength, StrengthAt(edge, angle));
  return angle;
}
