// From the first side of what may be a symbol to the other three.

#include "codes/matrix/datamatrix/second/stages.h"
#include "geometry/lines/lines.h"

namespace {

// A side through an edge of each of two parallel searches.
struct FoundSide {
  // Starts on an edge of the search from `starts.start` and ends on one of the search from
  // `starts.end`.
  LineFloat line;
  // Counted from 1, in the order that RankEdges leaves the edges in.
  size_t rank;  // the worse of the two
  // Of the weaker of the two edges.
  uint32_t strength;
};

// Finds the opposite side first, then lower and upper sides between the two, and tries the
// quadrilateral that each such choice closes. Run, CloseQuadrilaterals and TryQuadrilateral are
// nested in that order. They share one EdgeSearch, whose width depends on the step, so it has to
// be set before the FindSides calls that rely on it. The side and the limit are held by reference
// and must outlive the search.
class QuadrilateralSearch {
 public:
  QuadrilateralSearch(DataMatrixReadState& state, const FirstSide& side, RankWindow ranks,
                      const std::atomic<uint32_t>& limit)
      : state_(state),
        side_(side),
        ranks_(ranks),
        limit_(limit),
        first_(side.line),
        search_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL, 1,
                                   float(state.search.edgeThreshold / 2))) {
    search_.interpolation = kBilinear;
    search_.lineGap = 1;
    search_.polarity = LeavingEdgePolarity(side.polarity);
    search_.pairs = state.pairs;
  }

  // False if a search had more edges than `ranks.last`, so that a wider window of ranks could
  // bring new sides.
  bool Run() {
    constexpr float kMargin = 3;  // before the nearest and beyond the farthest opposite side
    // The last `| 1` makes the width odd. A minSize of 54 gives 13 for a square, and 26, thus 27,
    // for a rectangle.
    search_.width = std::max(kLeastWidth, state_.minSize / 4) * (state_.square ? 1 : 2) | 1;
    const auto [nearest, farthest] = OppositeSideRange();
    // With 54 as the nearest distance the search begins 51 pixels inwards of the first side.
    const PointFloat offset = std::trunc(nearest - kMargin) * side_.inwards;
    for (const FoundSide& opposite :
         FindSides({first_.start + offset, first_.end + offset}, side_.inwards,
                   std::trunc(farthest - nearest + 2 * kMargin), /*parallel=*/true)) {
      // The candidates are already listed at this point, so after a find or at the limit the rest
      // are passed over.
      if (MayGoOn()) CloseQuadrilaterals(opposite);
    }
    return !leftEdgesOut_;
  }

 private:
  static constexpr int kLeastWidth = 7;  // of a search for a side, in pixels

  // The limit is read anew at each call, so that a change by another thread takes effect between
  // two quadrilaterals.
  bool MayGoOn() const {
    return !state_.found && state_.attempts < limit_.load(std::memory_order_relaxed);
  }

  // The distances from the first side at which the opposite one may lie. A square, or rotation
  // mode 0, leaves the full range of sizes; otherwise the elongation narrows it from one end.
  std::pair<float, float> OppositeSideRange() const {
    const auto least = float(state_.minSize), most = float(state_.maxSize);
    if (state_.square || state_.search.rotationMode == 0) return {least, most};
    const float elongation = Elongation(state_, kLeastElongation);
    return IsStanding(state_) ? std::pair(least, most / elongation)
                              : std::pair(least * elongation, most);
  }

  // How long the first side may be when the opposite one is this far from it.
  std::pair<float, float> SideLengthRange(float depth) const {
    constexpr float kLeastAspect = 0.8f;  // of a module that is not known, or its reciprocal
    const float ratio = state_.given.aspectRatio != 0 ? state_.given.aspectRatio : kLeastAspect;
    // The ratio may apply either way round: a depth of 100 and a ratio of 0.8 give 80 to 125.
    float least = std::min(depth * ratio, depth / ratio);
    float most = std::max(depth * ratio, depth / ratio);
    const bool anyTurn = state_.search.rotationMode == 0;
    if (!state_.square) {
      const float small = Elongation(state_, kLeastElongation);
      const float large = Elongation(state_, kGreatestElongation);
      least = IsStanding(state_) ? least * small : least / large;
      most = anyTurn || IsStanding(state_) ? most * large : most / small;
    }
    // The size limits are applied to the length just for rotation mode 0; in the other modes the
    // computed range stands.
    const auto limited = [&](float length) {
      return anyTurn ? Limited(length, float(state_.minSize), float(state_.maxSize)) : length;
    };
    return {limited(least), limited(most)};
  }

  // Leaves the edges in search_.edges in order of rank, cut off after `ranks_.last`, so that index
  // 0 is rank 1.
  void RankEdges(PointFloat start, PointFloat direction, float length) {
    FindEdgesAlong(search_, state_.image, start, direction, length, state_.roi);
    OrderFoundEdges(search_.edges, 0, float(state_.quietZoneWidth));
    if (search_.edges.size() > ranks_.last) {
      search_.edges.resize(ranks_.last);
      leftEdgesOut_ = true;
    }
  }

  // Searches from both ends of `starts`, for sides parallel or at right angles to the first.
  std::vector<FoundSide> FindSides(const LineFloat& starts, PointFloat direction, float length,
                                   bool parallel) {
    RankEdges(starts.start, direction, length);
    if (search_.edges.empty()) return {};
    // The second search fills search_.edges again, so the first result is put aside. A swap lets
    // both buffers be used again.
    std::swap(firstEdges_, search_.edges);
    RankEdges(starts.end, direction, length);

    // The list is the caller's own, because CloseQuadrilaterals searches for upper sides while it
    // still walks through the lower ones, and that overwrites both edge buffers.
    std::vector<FoundSide> sides;
    for (size_t i = 0; i < firstEdges_.size(); ++i) {
      for (size_t j = 0; j < search_.edges.size(); ++j) {
        const EdgeRecord &a = firstEdges_[i], &b = search_.edges[j];
        // Parallel lines may meet at nearly 0 or nearly 180 degrees. An angle of 178 becomes 2 and
        // then 88, which passes as a right angle if the skew allows 2 degrees.
        const double angle = std::abs(IntersectLines(first_, {a.point, b.point}).angle);
        if (!state_.IsRightAngle(parallel ? 90 - std::min(angle, 180 - angle) : angle)) continue;
        // The first edge of one search with the third of the other makes a side of rank 3.
        sides.push_back(
            {{a.point, b.point}, std::max(i, j) + 1, std::min(WholeStrength(a), WholeStrength(b))});
      }
    }
    return sides;
  }

  void CloseQuadrilaterals(const FoundSide& opposite) {
    const float depth = SegmentLength(MidpointF32(first_.start, first_.end),
                                      MidpointF32(opposite.line.start, opposite.line.end));
    // The width now follows the distance between the two sides, about a quarter of it, and is
    // again made odd.
    search_.width = std::max(Saturate<int>(depth / 4), kLeastWidth * (state_.square ? 1 : 2)) | 1;
    const auto [least, most] = SideLengthRange(depth);
    // Adds a tenth for tolerance, in whole pixels: 47.3 becomes 47 + 4 = 51.
    const auto andATenth = [](float length) {
      return std::round(length) + std::trunc(std::round(length) / 10);
    };
    constexpr float kLeastWindow = 10;  // pixels
    const float middle = std::trunc((least + most) / 2);
    // For lengths from 80 to 125 the middle is 102 and the spread 45 becomes 49, which is more
    // than 10 and a tenth of the middle, so the window is 49 pixels.
    const float window =  // in which the upper side is searched for
        std::max({andATenth(std::abs(most - least)), std::trunc(middle / 10), kLeastWindow});

    const PointFloat down = UnitDirection(first_.end, first_.start);
    const PointFloat across = opposite.line.start - first_.start;
    // Puts the start of the upper search half a window short of the middle length: 102 - 24 = 78
    // pixels from the lower side, so that 49 pixels reach to 127 and cover 80 to 125.
    const PointFloat back = -(middle - std::trunc(window / 2)) * down;
    // The two searches run at a quarter and three quarters of the way across, which keeps them off
    // both the first side and the opposite one.
    for (const FoundSide& lower :
         FindSides({first_.start + 0.25f * across, first_.start + 0.75f * across}, down,
                   andATenth(std::max(least, most)), /*parallel=*/false)) {
      if (!MayGoOn()) return;
      for (const FoundSide& upper :
           FindSides({lower.line.start + back, lower.line.end + back}, -down, window,
                     /*parallel=*/false)) {
        // Combinations whose worst rank is within `tried` belong to an earlier window. With
        // `tried` 2, the ranks 2, 1, 2 are skipped and 2, 3, 1 are tried.
        if (std::max({opposite.rank, lower.rank, upper.rank}) > ranks_.tried)
          TryQuadrilateral(opposite, lower, upper);
        if (!MayGoOn()) return;
      }
    }
  }

  void TryQuadrilateral(const FoundSide& opposite, const FoundSide& lower, const FoundSide& upper) {
    // The sign of `inwards.x` tells on which hand the first side lies, so the corners come out in
    // one order for both cases: upper left, upper right, lower right, lower left.
    const LineFloat& left = side_.inwards.x > 0 ? first_ : opposite.line;
    const LineFloat& right = side_.inwards.x > 0 ? opposite.line : first_;
    const LineIntersection meetings[] = {
        IntersectLines(left, upper.line), IntersectLines(right, upper.line),
        IntersectLines(right, lower.line), IntersectLines(left, lower.line)};
    SymbolCorners corners;
    for (int i = 0; i < 4; ++i) {
      // One corner that is too skewed or not finite rejects the quadrilateral before any sampling.
      if (!state_.IsRightAngle(meetings[i].angle) || !IsFinitePoint(meetings[i].point)) return;
      corners[i] = meetings[i].point;
    }
    if (state_.IsOn(OVRA_DATA_MATRIX_REFINE_CORNERS)) {
      // If the refinement gives no result, the corners from the intersections are kept.
      corners =
          RefineSymbolCorners(state_, corners, side_.polarity, state_.search.edgeThreshold / 4)
              .value_or(corners);
    }
    SampleAndDecodeDataMatrix(state_, corners, side_.polarity, side_.strength);
    if (!state_.found) return;
    // Sampling was told the strength of the first side alone; once the symbol is read, the weakest
    // of the four sides replaces it.
    state_.result.minEdgeStrength =
        std::min({side_.strength, opposite.strength, lower.strength, upper.strength});
  }

  DataMatrixReadState& state_;
  const FirstSide& side_;
  const RankWindow ranks_;
  const std::atomic<uint32_t>& limit_;
  const LineFloat& first_;
  EdgeSearch search_;
  // Of the search from `starts.start`, while search_.edges holds those from `starts.end`.
  std::vector<EdgeRecord> firstEdges_;
  bool leftEdgesOut_ = false;  // some were beyond `ranks.last`
};

}  // namespace

// The call itself counts as an attempt, even if nothing is searched. False means either that the
// limit was reached at once or that edges beyond `ranks.last` were left out.
bool LocateDataMatrixFromSide(DataMatrixReadState& state, const FirstSide& side, RankWindow ranks,
                              const std::atomic<uint32_t>& limit) {
  ++state.attempts;
  return state.attempts < limit && QuadrilateralSearch(state, side, ranks, limit).Run();
}
