// From two lines that may be the solid L to the corners of the symbol.

#include "codes/matrix/datamatrix/second/stages.h"
#include "gauging/edgesearch/side_contrast.h"
#include "geometry/lines/lines.h"

namespace {

struct Leg {
  PointFloat direction;  // from the corner
  float length;
};

// A possible solid L. The lengths are those of the detected lines, while the directions run from
// the point where the lines meet, which need not be an end of either.
struct LinePairCandidate {
  PointFloat corner;
  Leg a, b;
  std::optional<int32_t> contrast{};  // of the weaker leg
  double score = 0;
};

std::optional<int32_t> MeasureLegPairContrast(const DataMatrixReadState& state,
                                              const LinePairCandidate& pair) {
  // Both probes share this value. If it is still the highest number afterwards, no contrast was
  // measured on either leg.
  int32_t least = kHighest<int32_t>;
  for (const auto& [leg, other] : {std::pair(pair.a, pair.b), std::pair(pair.b, pair.a)}) {
    ThrowIfError(ProbeSideContrast(state.image, other.direction, pair.corner,
                                   pair.corner + leg.length * leg.direction,
                                   int32_t(state.search.edgeThreshold / 2), least));
  }
  return least == kHighest<int32_t> ? std::nullopt : std::optional(least);
}

double PercentOfLarger(double a, double b) { return 100 * std::min(a, b) / std::max(a, b); }

double LeastLengthScore(const DataMatrixReadState& state) {
  // A ratio and its inverse count alike: 4 and 0.25 both give 25, which lowers the usual 30. A
  // ratio that is not positive leaves the usual limit.
  const double usual = state.square ? 50 : 30, aspect = PercentOfLarger(state.given.aspectRatio, 1);
  return aspect > 0 && aspect < usual ? std::trunc(aspect) : usual;
}

std::optional<LinePairCandidate> ScorePair(const DataMatrixReadState& state, const DetectedLine& a,
                                           const DetectedLine& b) {
  double lengths = PercentOfLarger(a.length, b.length);
  // Favours legs of two to one, which score 100. Four to one scores 50, and equal legs score 0, so
  // they are rejected.
  if (!state.square) lengths = 2 * std::min(lengths, 100 - lengths);
  const auto [corner, angle] = IntersectLines({a.start, a.end}, {b.start, b.end});
  const double skew = std::abs(std::abs(angle) - 90);
  const PointFloat middleA = MidpointF32(a.start, a.end), middleB = MidpointF32(b.start, b.end);
  // 100 if lines of equal length meet at their ends. With two lines of 100 pixels and a gap of 20
  // before one of them, it is 50 / 70, or 71. Lines that cross near their middles score low.
  const double meeting =
      PercentOfLarger(std::max(SegmentLength(corner, middleA), SegmentLength(corner, middleB)),
                      std::max(a.length, b.length) / 2);
  // The negated form also rejects scores that are not numbers. A corner on the middle of a line
  // would leave that leg without a direction.
  if (!(lengths > LeastLengthScore(state) && skew < state.skewDegrees && meeting > 50 &&
        IsWithinImage(corner, state.image)) ||
      corner == middleA || corner == middleB) {
    return {};
  }

  LinePairCandidate pair{corner,
                         {UnitDirection(corner, middleA), float(a.length)},
                         {UnitDirection(corner, middleB), float(b.length)}};
  pair.contrast = MeasureLegPairContrast(state, pair);
  // 90 for an upright line and 0 for a level one. Two perpendicular lines add up to 90 however
  // they are turned: 30 and 120 degrees give 30 + 60.
  const auto steepness = [](double degrees) {
    return 90 - std::abs((degrees > 180 ? degrees - 180 : degrees) - 90);
  };
  const double range = IsOneOf<PixelI16, PixelRGBU64>(state.image->type) ? 65536 : 255;
  // Each term is about 0 to 100, so none outweighs the others. A pair without measured contrast
  // gets 0 for it but stays in the running.
  pair.score = lengths + (90 - skew) + steepness(a.angle) + steepness(b.angle) + meeting +
               100.0 * pair.contrast.value_or(0) / range;
  return pair;
}

// Clockwise, from the corner that is nearest to the image's origin.
SymbolCorners Ordered(SymbolCorners corners) {
  const auto distance = [](PointFloat p) { return SegmentLength({}, p); };
  // Rotating keeps the corners in cyclic order, and the swap reverses that order without moving
  // the first corner.
  std::ranges::rotate(corners, std::ranges::min_element(corners, {}, distance));
  if (SignedPolygonArea(corners) < 0) std::swap(corners[1], corners[3]);
  return corners;
}

// Tests one pair of lines as the solid L. It settles the polarity at the corner, searches for the
// far ends of both legs, then for points on the two open sides, and attempts a decode for each
// plausible quadrilateral. It refers to the pair and the state, so both must outlive it.
class PairVerifier {
 public:
  PairVerifier(DataMatrixReadState& state, const LinePairCandidate& pair)
      : state_(state),
        pair_(pair),
        longer_(std::max(pair.a.length, pair.b.length)),
        inset_(std::trunc(longer_ / 8)),
        threshold_(
            std::max(uint32_t(0.75 * pair.contrast.value_or(0)), state.search.edgeThreshold) / 2),
        search_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL, 5, float(threshold_))) {}

  void Verify() {
    // Must come first: it sets `polarity_` and `contrast_`, which the later steps read, and uses
    // the narrow search width from the constructor.
    if (!ProbeCorner()) return;
    search_.polarity = LeavingEdgePolarity(polarity_);
    // A quarter of the longer leg, made odd: 104 pixels give 26 and then 27.
    search_.width = Saturate<uint32_t>(longer_ / 4) | 1;
    const std::vector<EdgeRecord> endsOfB = FindLegEnds(pair_.b, pair_.a);
    for (const EdgeRecord& endA : FindLegEnds(pair_.a, pair_.b)) {
      for (const EdgeRecord& endB : endsOfB) {
        if (state_.MayGoOn()) CloseQuadrilaterals(endA, endB);
      }
    }
  }

 private:
  // Settles the polarity and the contrast by an edge on the way into the corner.
  bool ProbeCorner() {
    // Points into the symbol, so the search starts outside the corner. For perpendicular legs it
    // is about 0.71 long, which puts the start some 3.5 pixels away.
    const PointFloat bisector = MidpointF32(pair_.a.direction, pair_.b.direction);
    const PointFloat start = pair_.corner - 5 * bisector;
    FindEdgesAlong(search_, state_.image, start, bisector, 10);
    if (search_.edges.empty()) {
      // The second search reaches further than 10 pixels only if the longer leg exceeds 100.
      FindEdgesAlong(search_, state_.image, start, bisector, longer_ / 10);
    } else {
      OrderFoundEdges(search_.edges);
    }
    if (search_.edges.empty()) return false;
    const EdgeRecord& first = search_.edges.front();
    contrast_ = WholeStrength(first);
    // Seen from outside, a rise in brightness means a light symbol on a dark ground.
    polarity_ = first.rising ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
    return state_.given.polarity == OVRA_CODE_AUTO || state_.given.polarity == polarity_;
  }

  std::vector<EdgeRecord> StrongestFirst(PointFloat start, PointFloat direction, float length) {
    // The caller gets a list of its own, which later searches with `search_` do not disturb.
    std::vector<EdgeRecord> edges = FindEdgesAlong(search_, state_.image, start, direction, length);
    EdgeSearch::SortEdgesByStrengthFrom(edges);
    return edges;
  }

  // The points lie on the leg. Ends that would make it too short come last.
  std::vector<EdgeRecord> FindLegEnds(const Leg& leg, const Leg& other) {
    // The scan runs inside the symbol, parallel to the leg. With both legs at 100 it starts at 90
    // and is 42.5 long, so an end is found up to 132.5.
    const float from = 0.9f * leg.length;
    const PointFloat inside = inset_ * other.direction;
    std::vector<EdgeRecord> ends =
        StrongestFirst(pair_.corner + inside + from * leg.direction, leg.direction,
                       1.25f * std::abs(longer_ - from) + 0.3f * longer_);
    // Measured from the start of the scan. A leg of 50 beside one of 100 starts at 45 and prefers
    // ends from 85 on, since its line was probably detected too short. Legs of equal length prefer
    // ends no nearer than the detected one.
    const float likely =
        0.75f * other.length > leg.length ? 0.8f * (other.length - leg.length) : 0.1f * leg.length;
    // Stable, so that each part stays sorted by strength.
    std::ranges::stable_partition(ends, [&](auto& edge) { return edge.position >= likely; });
    for (EdgeRecord& end : ends) end.point = end.point - inside;
    return ends;
  }

  // Points on the side that starts at `end`. Where it cannot be seen, it is parallel to `other`.
  std::vector<EdgeRecord> FindOpenSide(const Leg& leg, PointFloat end, const Leg& other) {
    // The more skew is allowed, the earlier the search begins: 20 degrees give 0.6 of the leg, 10
    // degrees 0.8. It runs on for half the leg.
    const float share = Limited(1 - 2 * state_.skewDegrees / 100, 0.25f, 0.8f);
    const PointFloat start =
        pair_.corner + share * leg.length * leg.direction + other.length / 2 * other.direction;
    std::vector<EdgeRecord> edges = StrongestFirst(start, leg.direction, leg.length / 2);
    // The guess is also added when the search would leave the image, because the true side may lie
    // beyond it. It comes last, after the measured edges.
    if (edges.empty() || !IsWithinImage(start + leg.length / 2 * leg.direction, state_.image)) {
      EdgeRecord& guess = edges.emplace_back();
      guess.point = end + longer_ / 2 * other.direction;
      guess.strength = contrast_;
    }
    return edges;
  }

  void CloseQuadrilaterals(const EdgeRecord& endA, const EdgeRecord& endB) {
    const Leg a{pair_.a.direction, SegmentLength(pair_.corner, endA.point)};
    const Leg b{pair_.b.direction, SegmentLength(pair_.corner, endB.point)};
    const std::vector<EdgeRecord> sidesAtB = FindOpenSide(b, endB.point, a);
    // For each pair of leg ends, not for the whole L.
    int triesLeft = 20;
    for (const EdgeRecord& sideA : FindOpenSide(a, endA.point, b)) {
      for (const EdgeRecord& sideB : sidesAtB) {
        if (triesLeft == 0 || !state_.MayGoOn()) return;
        const auto [far, angle] =
            IntersectLines({endA.point, sideA.point}, {endB.point, sideB.point});
        if (!state_.IsRightAngle(angle) || !IsFinitePoint(far)) continue;
        // Only corners that were sampled use up a try; those that TryCorners refuses cost nothing.
        triesLeft -= TryCorners(Ordered({pair_.corner, endA.point, far, endB.point}));
        if (!state_.found) continue;
        // Replaces the strength at the corner, which the attempt was given, by the weakest of all
        // the edges that the outline rests on.
        state_.result.minEdgeStrength =
            std::min({contrast_, WholeStrength(endA), WholeStrength(endB), WholeStrength(sideA),
                      WholeStrength(sideB)});
      }
    }
  }

  // False when they were not worth an attempt.
  bool TryCorners(const SymbolCorners& corners) {
    std::optional<SymbolCorners> refined;
    if (state_.IsOn(OVRA_DATA_MATRIX_REFINE_CORNERS)) {
      refined = RefineSymbolCorners(state_, corners, polarity_, threshold_);
      // Runs only if the refinement failed. The unrefined corners are then good enough as long as
      // all four are right angles within the tolerance.
      for (int i = 0; i < 4 && !refined; ++i) {
        const LineFloat next{corners[i], corners[(i + 1) % 4]},
            last{corners[i], corners[(i + 3) % 4]};
        if (!state_.IsRightAngle(IntersectLines(next, last).angle)) return false;
      }
    }
    SampleAndDecodeDataMatrix(state_, refined.value_or(corners), polarity_, contrast_);
    return true;
  }

  DataMatrixReadState& state_;
  const LinePairCandidate& pair_;
  float longer_, inset_;
  // Half of the larger of the caller's threshold and three quarters of the contrast: a contrast of
  // 80 gives 30. `search_` is initialized from it and so must stay below it.
  uint32_t threshold_;
  EdgeSearch search_;
  int32_t polarity_ = 0;
  uint32_t contrast_ = 0;
};

}  // namespace

void LocateAtLinePairs(DataMatrixReadState& state, std::span<const DetectedLine> lines,
                       size_t firstGroup) {
  std::vector<LinePairCandidate> pairs;
  for (size_t i = 0; i < lines.size(); ++i) {
    // The groups lie one after the other, so the inner loop can stop at the boundary. With 5 lines
    // and a first group of 3, the pairs are 0-1, 0-2, 1-2 and 3-4.
    for (size_t j = i + 1; j < lines.size() && (i < firstGroup) == (j < firstGroup); ++j) {
      if (const auto pair = ScorePair(state, lines[i], lines[j])) pairs.push_back(*pair);
    }
  }
  // The best pairs go first, since the loop does no more work once the state says to stop.
  std::ranges::stable_sort(pairs, std::greater{}, &LinePairCandidate::score);
  for (const LinePairCandidate& pair : pairs) {
    if (state.MayGoOn()) PairVerifier(state, pair).Verify();
  }
}
