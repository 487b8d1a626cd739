// From an edge on a scan line to a first side, and from that side to the other three.

#include "codes/matrix/datamatrix/second/stages.h"
#include "geometry/lines/lines.h"

namespace {

// Columns over rows of a rectangular symbol of unknown size.
constexpr float kLeastElongation = 2.16f, kGreatestElongation = 4;

float Elongation(const DataMatrixReadState& state, float unknown) {
  return state.IsSizeGiven() ? float(state.given.columns) / float(state.given.rows) : unknown;
}
// Whether a rectangle is known to stand on a short side.
bool IsStanding(const DataMatrixReadState& state) {
  return state.search.rotationMode == 2 || state.search.rotationMode == 4;
}

// A piece of a straight edge.
struct SideCandidate {
  LineFloat line;  // from its lower end upwards
  uint32_t strength;
};

// Follows the edge at a seed to parallel lines above and below it, and beyond.
class SideCandidateFinder {
 public:
  SideCandidateFinder(const DataMatrixReadState& state, const EdgeSearchSettings& scan)
      : state_(state), along_(scan), across_(scan) {
    across_.interpolation = kBilinear;
    reach_ = float(std::max(7, state.minSize / 4));
    if (!state.square && IsStanding(state))
      reach_ = std::trunc(reach_ * Elongation(state, kLeastElongation));
    length_ = state.search.rotationMode == 0 ? 2 * reach_ : std::trunc(0.2f * reach_ + 20);
  }

  std::vector<SideCandidate> FindSideCandidates(const EdgeRecord& seed) {
    along_.polarity = across_.polarity = seed.rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
    std::vector<SideCandidate> candidates;
    for (const bool below : {true, false}) {
      const PointFloat start =
          seed.point + PointFloat{-std::trunc(length_ / 2), below ? reach_ : -reach_};
      for (const EdgeRecord& edge : FindEdgesAlong(along_, state_.image, start,
                                                   ScanLines::kDirection, length_, state_.roi)) {
        AddCandidates(seed, edge, below, candidates);
      }
    }
    return candidates;
  }

 private:
  void AddCandidates(const EdgeRecord& seed, const EdgeRecord& edge, bool alsoBack,
                     std::vector<SideCandidate>& candidates) {
    const float distance = SegmentLength(seed.point, edge.point);
    const PointFloat forward = UnitDirection(seed.point, edge.point);
    const PointFloat normal =
        forward.y < 0 ? PointFloat{-forward.y, forward.x} : PointFloat{forward.y, -forward.x};
    across_.width = Saturate<uint32_t>(distance) | 1;
    const auto firstEdgeAt = [&](PointFloat point) {
      const auto& edges =
          FindEdgesAlong(across_, state_.image, point - 5 * normal, normal, 10, state_.roi);
      return edges.empty() ? std::nullopt : std::optional(edges.front());
    };
    const auto add = [&](PointFloat from, float lengths) {
      const auto a = firstEdgeAt(from);
      const auto b = a ? firstEdgeAt(from + lengths * distance * forward) : a;
      if (!b) return;
      candidates.push_back(
          {a->point.y > b->point.y ? LineFloat{a->point, b->point} : LineFloat{b->point, a->point},
           std::min(
               {WholeStrength(seed), WholeStrength(edge), WholeStrength(*a), WholeStrength(*b)})});
    };
    add(MidpointF32(seed.point, edge.point), 1.5f);
    if (alsoBack) add(edge.point, -2);
  }

  const DataMatrixReadState& state_;
  EdgeSearch along_, across_;
  float reach_, length_;
};

// Edges are ranked from 1. A combination has none beyond `last`, and one beyond `tried`.
struct RankWindow {
  size_t tried, last;
};

// A side through an edge of each of two parallel searches.
struct FoundSide {
  LineFloat line;
  size_t rank;  // the worse of the two
  uint32_t strength;
};

class QuadrilateralSearch {
 public:
  explicit QuadrilateralSearch(DataMatrixReadState& state)
      : state_(state),
        search_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL, 1,
                                   float(state.search.edgeThreshold / 2))) {
    search_.interpolation = kBilinear;
    search_.lineGap = 1;
  }

  // `inwards` is the unit vector across the side.
  void LocateDataMatrixFromSide(const SideCandidate& side, PointFloat inwards, int32_t polarity,
                                RankWindow ranks) {
    ++state_.attempts;
    if (!state_.MayGoOn()) return;
    first_ = side.line, firstStrength_ = side.strength;
    inwards_ = inwards, polarity_ = polarity, ranks_ = ranks;
    search_.polarity = LeavingEdgePolarity(polarity);
    search_.width = std::max(7, state_.minSize / 4) * (state_.square ? 1 : 2) | 1;

    const auto [nearest, farthest] = OppositeSideRange();
    const PointFloat offset = std::trunc(nearest - 3) * inwards;
    for (const FoundSide& opposite : FindSides({first_.start + offset, first_.end + offset},
                                               inwards, std::trunc(farthest - nearest + 6), true)) {
      if (state_.MayGoOn()) CloseQuadrilaterals(opposite);
    }
  }

 private:
  std::pair<float, float> OppositeSideRange() const {
    const auto least = float(state_.minSize), most = float(state_.maxSize);
    if (state_.square || state_.search.rotationMode == 0) return {least, most};
    const float elongation = Elongation(state_, kLeastElongation);
    return IsStanding(state_) ? std::pair(least, most / elongation)
                              : std::pair(least * elongation, most);
  }

  // How long the first side may be when the opposite one is this far from it.
  std::pair<float, float> SideLengthRange(float depth) const {
    const float given = state_.given.aspectRatio;
    const float ratio = given != 0 ? given : state_.square ? 0.8f : 1;
    float least = std::min(depth * ratio, depth / ratio);
    float most = std::max(depth * ratio, depth / ratio);
    const bool anyTurn = state_.search.rotationMode == 0;
    if (!state_.square) {
      const float small = Elongation(state_, kLeastElongation);
      const float large = Elongation(state_, kGreatestElongation);
      least = IsStanding(state_) ? least * small : least / large;
      most = anyTurn || IsStanding(state_) ? most * large : most / small;
    }
    const auto limited = [&](float length) {
      return anyTurn ? Limited(length, float(state_.minSize), float(state_.maxSize)) : length;
    };
    return {limited(least), limited(most)};
  }

  void RankEdges(PointFloat start, PointFloat direction, float length) {
    FindEdgesAlong(search_, state_.image, start, direction, length, state_.roi);
    OrderFoundEdges(search_, 0, float(state_.quietZoneWidth));
    if (search_.sortedEdges.size() > ranks_.last) search_.sortedEdges.resize(ranks_.last);
  }

  // Searches from both ends of `starts`, for sides parallel or at right angles to the first.
  std::vector<FoundSide> FindSides(const LineFloat& starts, PointFloat direction, float length,
                                   bool parallel) {
    RankEdges(starts.start, direction, length);
    if (search_.sortedEdges.empty()) return {};
    std::swap(firstEdges_, search_.sortedEdges);
    RankEdges(starts.end, direction, length);

    std::vector<FoundSide> sides;
    for (size_t i = 0; i < firstEdges_.size(); ++i) {
      for (size_t j = 0; j < search_.sortedEdges.size(); ++j) {
        const EdgeRecord &a = firstEdges_[i], &b = search_.sortedEdges[j];
        const double angle = std::abs(IntersectLines(first_, {a.point, b.point}).angle);
        if (!state_.IsRightAngle(parallel ? 90 - std::min(angle, 180 - angle) : angle)) continue;
        sides.push_back(
            {{a.point, b.point}, std::max(i, j) + 1, std::min(WholeStrength(a), WholeStrength(b))});
      }
    }
    return sides;
  }

  void CloseQuadrilaterals(const FoundSide& opposite) {
    const float depth = SegmentLength(MidpointF32(first_.start, first_.end),
                                      MidpointF32(opposite.line.start, opposite.line.end));
    search_.width = std::max(Saturate<int>(depth / 4), state_.square ? 7 : 14) | 1;
    const auto [least, most] = SideLengthRange(depth);
    const auto andATenth = [](float length) {
      return std::round(length) + std::trunc(std::round(length) / 10);
    };
    const float middle = std::trunc((least + most) / 2);
    const float window =
        std::max({andATenth(std::abs(most - least)), std::trunc(middle / 10), 10.f});

    const PointFloat down = UnitDirection(first_.end, first_.start);
    const PointFloat across = opposite.line.start - first_.start;
    const PointFloat back = -(middle - std::trunc(window / 2)) * down;
    for (const FoundSide& lower :
         FindSides({first_.start + 0.25f * across, first_.start + 0.75f * across}, down,
                   andATenth(std::max(least, most)), false)) {
      for (const FoundSide& upper :
           FindSides({lower.line.start + back, lower.line.end + back}, -down, window, false)) {
        if (std::max({opposite.rank, lower.rank, upper.rank}) > ranks_.tried)
          TryQuadrilateral(opposite, lower, upper);
        if (!state_.MayGoOn()) return;
      }
    }
  }

  void TryQuadrilateral(const FoundSide& opposite, const FoundSide& lower, const FoundSide& upper) {
    const LineFloat& left = inwards_.x > 0 ? first_ : opposite.line;
    const LineFloat& right = inwards_.x > 0 ? opposite.line : first_;
    const LineIntersection meetings[] = {
        IntersectLines(left, upper.line), IntersectLines(right, upper.line),
        IntersectLines(right, lower.line), IntersectLines(left, lower.line)};
    SymbolCorners corners;
    for (int i = 0; i < 4; ++i) {
      if (!state_.IsRightAngle(meetings[i].angle) || !IsFinitePoint(meetings[i].point)) return;
      corners[i] = meetings[i].point;
    }
    if (state_.IsOn(OVRA_DATA_MATRIX_REFINE_CORNERS)) {
      corners = RefineSymbolCorners(state_, corners, polarity_, state_.search.edgeThreshold / 4)
                    .value_or(corners);
    }
    SampleAndDecodeDataMatrix(state_, corners, polarity_, firstStrength_);
    if (!state_.found) return;
    state_.result.minEdgeStrength =
        std::min({firstStrength_, opposite.strength, lower.strength, upper.strength});
  }

  DataMatrixReadState& state_;
  EdgeSearch search_;
  std::vector<EdgeRecord> firstEdges_;
  LineFloat first_{};
  uint32_t firstStrength_ = 0;
  PointFloat inwards_{};
  int32_t polarity_ = 0;
  RankWindow ranks_{};
};

class ScanSearch {
 public:
  explicit ScanSearch(DataMatrixReadState& state)
      : state_(state),
        scan_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL,
                                 state.search.searchVectorWidth,
                                 float(state.search.edgeThreshold))),
        sides_(state, scan_.settings()),
        quadrilaterals_(state) {}

  // Sweeps each line once for each window.
  void Pass(const ScanLines& lines, std::initializer_list<RankWindow> windows) {
    for (const PointFloat start : lines.starts) {
      if (!state_.MayGoOn()) return;
      FindEdgesAlong(scan_, state_.image, start, ScanLines::kDirection, lines.length, state_.roi);
      EdgeSearch::SortEdgesByStrengthFrom(scan_.edges, scan_.sortedEdges);
      candidates_.clear();
      for (const RankWindow ranks : windows) {
        if (state_.MayGoOn()) Sweep(ranks);
      }
    }
  }

 private:
  void Sweep(RankWindow ranks) {
    ++state_.attempts;
    for (size_t i = 0; i < scan_.sortedEdges.size() && state_.MayGoOn(); ++i) {
      const EdgeRecord& seed = scan_.sortedEdges[i];
      if (i == candidates_.size()) candidates_.push_back(sides_.FindSideCandidates(seed));
      for (const SideCandidate& side : candidates_[i]) TryBothWays(side, seed.rising, ranks);
    }
  }

  void TryBothWays(const SideCandidate& side, bool rising, RankWindow ranks) {
    const PointFloat down = UnitDirection(side.line.end, side.line.start);
    const PointFloat onwards{down.y, -down.x};
    for (const bool ahead : {true, false}) {
      const int32_t polarity = rising == ahead ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
      const int32_t wanted = state_.given.polarity;
      if (!state_.MayGoOn() || (wanted != OVRA_CODE_AUTO && wanted != polarity)) continue;
      quadrilaterals_.LocateDataMatrixFromSide(side, ahead ? onwards : -onwards, polarity, ranks);
    }
  }

  DataMatrixReadState& state_;
  EdgeSearch scan_;
  SideCandidateFinder sides_;
  QuadrilateralSearch quadrilaterals_;
  std::vector<std::vector<SideCandidate>> candidates_;  // of this line's edges, as far as needed
};

}  // namespace

void LocateByScanLines(DataMatrixReadState& state) {
  const ScanLines lines = PlanScanLines(state.image, state.roi, state.minSize);
  ScanSearch search(state);
  search.Pass(lines, {{0, 2}, {2, 5}});
  search.Pass(lines, {{5, 100}});
}
