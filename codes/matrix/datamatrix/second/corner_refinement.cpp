#include "codes/matrix/datamatrix/second/stages.h"
#include "geometry/lines/lines.h"
#include "geometry/sampling/interpolators.h"

std::optional<SymbolCorners> RefineSymbolCorners(const DataMatrixReadState& state,
                                                 const SymbolCorners& corners, int32_t polarity,
                                                 uint32_t minThreshold) {
  constexpr float kLead = 7;
  constexpr float kSlender = 3.25f;  // 8 x 32 modules, unlike all other rectangles
  // The searches run into the symbol.
  EdgeSearch search = MakeCodeEdgeSearch(state.image->type, LeavingEdgePolarity(1 - polarity), 1,
                                         float(minThreshold));
  search.interpolation = kBilinear;

  std::array<LineFloat, 4> sides;  // from each corner to the next
  for (int i = 0; i < 4; ++i) {
    const PointFloat corner = corners[i], next = corners[(i + 1) % 4], last = corners[(i + 3) % 4];
    const float nextLength = SegmentLength(corner, next), lastLength = SegmentLength(corner, last);
    const float longer = std::max(nextLength, lastLength);
    const auto pointOnSide = [&](float length, PointFloat along, PointFloat inwards) {
      // An eighth of the longer side would be the middle of a slender symbol's shorter ones, where
      // the points from both their ends fall together.
      const bool usesOwnLength = longer > kSlender * length;
      const auto quarter = Saturate<uint32_t>((usesOwnLength ? length : longer) / 4);
      search.width = quarter | 1;
      const PointFloat start = corner - kLead * inwards + float(quarter / 2) * along;
      if (!IsWithinImage(start, state.image)) return corner;
      const auto& edges = FindEdgesAlong(search, state.image, start, inwards, 2 * kLead);
      return edges.empty() ? corner : edges.front().point;
    };
    const PointFloat toNext = UnitDirection(corner, next), toLast = UnitDirection(corner, last);
    sides[i].start = pointOnSide(nextLength, toNext, toLast);
    sides[(i + 3) % 4].end = pointOnSide(lastLength, toLast, toNext);
  }

  SymbolCorners refined;
  for (int i = 0; i < 4; ++i) {
    const LineIntersection meeting = IntersectLines(sides[(i + 3) % 4], sides[i]);
    if (!state.IsRightAngle(meeting.angle) || !IsFinitePoint(meeting.point)) return {};
    refined[i] = meeting.point;
  }
  return refined;
}
