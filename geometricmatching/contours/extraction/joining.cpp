/*
 * Joins traced curves end to end and picks the one that becomes the contour. One way takes the
 * cheapest connection in the whole network again and again from a priority queue; the other grows
 * a single chain from a given curve, choosing at each end the step that keeps to the starting
 * side. Both change the shared CurveNetwork through Join, whose returned index must replace the
 * old ones. The score list ranks connections with the same guide that steers the chain, but joins
 * nothing.
 */
#include "geometricmatching/contours/extraction/joining.h"

#include <queue>
#include <tuple>

#include "geometry/solvers/directions.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

using enum CurveEnd;

// Preferences are scaled from 0 for the best candidate to this for the worst.
constexpr double kWorstPreference = 10;

// Each end keeps only its best connection. One whose partner has gone still bounds the others from
// below, so the next best is looked for only when its turn comes.
class CheapestFirst {
 public:
  explicit CheapestFirst(CurveNetwork& network) : network_(network) {}

  void Run() {
    for (uint32_t curve = 0; curve < network_.size(); ++curve) Enter(curve);
    while (!queue_.empty()) {
      const Connection next = queue_.top();
      queue_.pop();
      // The queue cannot drop entries that have been overtaken, so they are recognised here: the
      // curve has been joined away, or the end has since found another best.
      if (!network_.Exists(next.from.curve) || Key(next) != Key(Best(next.from))) continue;
      if (network_.Exists(next.to.curve)) {
        Join(next);
      } else {
        // Suppose the best of an end cost 3 and its partner was joined elsewhere. What is left for
        // it cannot cost less than 3, so searching only now loses nothing; a new best of 5 goes
        // back into the queue and waits for its turn.
        FindBest(next.from);
      }
    }
  }

 private:
  // Cost comes first, and the rest settles ties, so that the result does not depend on the order
  // in which entries were pushed.
  static std::tuple<double, EndId, CurveEnd, uint32_t> Key(const Connection& c) {
    return {c.cost, c.from, c.to.end, c.to.curve};
  }
  // A priority_queue keeps the greatest element on top, so the comparison is reversed to bring up
  // the smallest key.
  struct Later {
    bool operator()(const Connection& a, const Connection& b) const { return Key(a) > Key(b); }
  };

  Connection& Best(EndId id) { return best_[id.curve][int(id.end)]; }

  // Keeps the offer only if it is admissible and comes before the present best; the return value
  // tells the caller that a new queue entry is due.
  bool Improve(EndId from, EndId to) {
    const Connection offer{from, to, network_.ConnectionCost(from, to)};
    if (!(offer.cost < kNotAdmissible && Key(offer) < Key(Best(from)))) return false;
    Best(from) = offer;
    return true;
  }

  void FindBest(EndId from) {
    // Forgets the old best, whose partner may be gone. As cost leads the key, the first admissible
    // offer then wins against it.
    Best(from).cost = kNotAdmissible;
    network_.ForEachPartner(from, [&](EndId to) { Improve(from, to); });
    if (Best(from).cost < kNotAdmissible) queue_.push(Best(from));
  }

  // `best_` is indexed by curve, so curves must be entered in the order of their indices, without
  // gaps. This relies on a joined curve getting the next free index.
  void Enter(uint32_t curve) {
    best_.emplace_back();
    for (const CurveEnd end : kBothEnds) FindBest({curve, end});
  }

  void Join(const Connection& connection) {
    const uint32_t joined = network_.Join(connection.from, connection.to);
    Enter(joined);
    for (const CurveEnd end : kBothEnds) {
      network_.ForEachPartner({joined, end}, [&](EndId other) {
        // Other ends may now prefer the new curve. An offer that beats a best whose partner has
        // gone is truly the best, as that cost is a lower bound; one that does not is found again
        // by FindBest when the turn of that end comes. The entry replaced stays in the queue and
        // is skipped in Run.
        if (Improve(other, {joined, end})) queue_.push(Best(other));
      });
    }
  }

  CurveNetwork& network_;
  std::vector<std::array<Connection, 2>> best_;
  std::priority_queue<Connection, std::vector<Connection>, Later> queue_;
};

struct SideApproach {
  size_t index = 0;
  double distance = kNotAdmissible;  // in whole pixels
};

SideApproach ClosestSideDistance(std::span<const PointDouble> points, const SearchPath& path) {
  SideApproach closest;
  for (size_t i = 0; i < points.size(); ++i) {
    const double distance = path.DistanceFromSide(points[i]);
    // Comparing with the truncated distance makes a later point win only by a whole pixel count.
    // Distances of 5.7, 5.2 and 4.9 give 5 at the first point, keep it at the second and end with
    // index 2 and distance 4.
    if (distance < closest.distance) closest = {i, std::trunc(distance)};
  }
  return closest;
}

// Where it comes nearest to the starting side.
bool CurveRunsAlongSide(std::span<const PointDouble> points, const SearchPath& path) {
  // The curve must have at least one point, or the parts taken below would start past its end.
  const size_t index = ClosestSideDistance(points, path).index;
  const auto position = [&](std::span<const PointDouble> part, CurveEnd end) {
    return path.PositionAlongSide(part.empty() ? points[index]
                                               : MeanAtEnd(part, end, kDirectionWindow));
  };
  // Compares the stretch just after the nearest point with the one just before it. If the nearest
  // point is an end of the curve, it stands in for the part that is empty. A curve of one point
  // gives equal positions and so false.
  return position(points.subspan(index + 1), kFirst) > position(points.first(index), kLast);
}

// The smaller, the better.
double Demerit(const ModelCurve& curve, uint32_t selection) {
  // Length and strength are better when larger, so both are negated to let the callers look for a
  // minimum.
  return selection == OVRA_CONTOUR_LONGEST ? -SampledCurveLength(curve) : -curve.strength.mean;
}

struct Candidate {
  EndId to;
  double distance;
  double preference = 0;  // the smaller, the better
};
using Candidates = std::vector<Candidate>;

// Ranks the ways on from the end of a chain.
struct ChainGuide {
  CurveNetwork& network;
  uint32_t selection;
  bool mirrored;  // prefers turns to the other side

  // In the order of the list, those that meet the end `leading` first.
  Candidates Collect(EndId from, CurveEnd leading) const {
    Candidates candidates;
    network.ForEachPartner(from, [&](EndId to) {
      if (network.ConnectionCost(from, to) < kNotAdmissible)
        candidates.push_back({to, network.Distance(from, to)});
    });
    // The searches for a minimum below return the first among equals, so this order decides ties.
    std::ranges::sort(candidates, {}, [&](const Candidate& c) {
      return std::pair(c.to.end != leading, c.to.curve);
    });
    if (candidates.size() > 1) Rank(from, candidates);
    if (selection == OVRA_CONTOUR_NEAREST) DropFarEndsOfShortCurves(candidates);
    return candidates;
  }

  size_t PointCount(const Candidate& c) const { return network[c.to.curve].points.size(); }

  // The turn from the chain's direction to the way back from the first points of the candidate.
  double Turn(EndId from, EndId to, size_t window) const {
    const EndGeometry& end = network.Geometry(from);
    // Averaging over the same number of points for each candidate keeps the turns comparable; Rank
    // passes the size of the shortest one.
    const PointDouble mean = MeanAtEnd(network[to.curve].points, to.end, window);
    const double turn = AngleOfVector(end.point - mean) - AngleOfVector(end.direction);
    // Mirroring replaces a turn t by a full circle less t, so that the smallest value now lies on
    // the other side.
    return ReducedAngle(mirrored ? kTwoPi - turn : turn);
  }

  void Rank(EndId from, Candidates& candidates) const {
    size_t window = SIZE_MAX;
    for (const Candidate& c : candidates) window = std::min(window, PointCount(c));
    for (Candidate& c : candidates) {
      c.preference = selection == OVRA_CONTOUR_NEAREST ? Turn(from, c.to, window)
                                                       : Demerit(network[c.to.curve], selection);
    }
    // These are copies, so the scale stays fixed while the loop overwrites the preferences. Values
    // of 1, 2 and 3 become 0, 5 and 10; if all are equal, the division is by 1 and all become 0.
    const auto [best, worst] = std::ranges::minmax(candidates, {}, &Candidate::preference);
    const double range = worst.preference - best.preference;
    for (Candidate& c : candidates)
      c.preference = (c.preference - best.preference) / (range > 0 ? range : 1) * kWorstPreference;
  }

  // A short curve can have both ends within range. Only the nearer end is kept, and of two equally
  // near the earlier in the list.
  void DropFarEndsOfShortCurves(Candidates& candidates) const {
    for (size_t i = 0; i < candidates.size(); ++i) {
      const auto first = candidates.begin() + i;
      if (PointCount(*first) > 2 * network.rules().Reach()) continue;
      const auto twin = std::find_if(first + 1, candidates.end(), [&](const Candidate& c) {
        return c.to.curve == first->to.curve;
      });
      if (twin == candidates.end()) continue;
      const bool firstIsFarther = first->distance > twin->distance;
      candidates.erase(firstIsFarther ? first : twin);
      // When the first went, its successor has moved into place i, so the step of the loop is
      // undone. At i = 0 this wraps to the largest size_t and the increment brings it back to 0.
      i -= firstIsFarther;
    }
  }

  // Whether the best way on from the curve of `near` leads to that of `far`.
  bool LeadsTo(const Candidate& near, const Candidate& far, uint32_t chain) const {
    // Looks on from the opposite end of the nearer curve, as if it had been joined already. The
    // chain itself is left out, since it would otherwise be offered as the way back.
    Candidates onward = Collect({near.to.curve, Opposite(near.to.end)}, near.to.end);
    std::erase_if(onward, [&](const Candidate& c) { return c.to.curve == chain; });
    return !onward.empty() &&
           std::ranges::min(onward, {}, &Candidate::preference).to.curve == far.to.curve;
  }

  std::optional<EndId> Choose(EndId from) const {
    // Among equals, an end that continues the point order of the chain comes first: a last end
    // prefers to meet a first one.
    Candidates candidates = Collect(from, Opposite(from.end));
    if (candidates.empty()) return std::nullopt;
    // Copied out, as the erase below moves the elements. The nearest curve replaces the preferred
    // one only if it is short for the gap: with a best distance of 6 it must have fewer than 9
    // points and itself lead on to the preferred curve.
    const Candidate nearest = std::ranges::min(candidates, {}, &Candidate::distance);
    const auto preferred = std::ranges::min_element(candidates, {}, &Candidate::preference);
    Candidate best = *preferred;
    candidates.erase(preferred);
    // A short piece on the way is stepped on, not jumped over.
    if (nearest.to.curve != best.to.curve && 1.5 * best.distance > PointCount(nearest) &&
        LeadsTo(nearest, best, from.curve))
      best = nearest;
    // A short chain closes on itself unless the next best step is shorter.
    if (best.to.curve == from.curve && PointCount(best) <= kDirectionWindow &&
        !candidates.empty()) {
      const Candidate second = std::ranges::min(candidates, {}, &Candidate::preference);
      if (best.distance > second.distance) best = second;
    }
    return best.to;
  }
};

ChainGuide GuideAt(CurveEnd end, bool runsAlongSide, CurveNetwork& network, uint32_t selection) {
  // The two ends look in opposite directions along the curve, so one of them has to be mirrored
  // for both to keep to the same side.
  return {network, selection, runsAlongSide == (end == kFirst)};
}

// Of the first curve's own ends there is one pairing: its first with its last.
void AppendScores(CurveNetwork& network, uint32_t first, std::vector<ConnectionScore>& scores) {
  for (uint32_t second = 0; second < network.size(); ++second) {
    // The pairing is twice the end of the first curve plus the end of the second, so 1 is first to
    // last and 2 is last to first. Three curves give 4 + 4 + 1 = 9 entries for each of them.
    for (uint32_t pairing = 0; pairing < 4; ++pairing) {
      if (first == second && pairing != 1) continue;
      ConnectionScore& score =
          scores.emplace_back(ConnectionScore{first, second, pairing, 0, -1, {-1, -1, -1, -1}});
      score.cost = network.ConnectionCost({first, CurveEnd(pairing / 2)},
                                          {second, CurveEnd(pairing % 2)}, score.measures);
    }
  }
}

}  // namespace

void JoinCheapestEnds(CurveNetwork& network) { CheapestFirst(network).Run(); }

uint32_t GrowChain(CurveNetwork& network, uint32_t curve, const SearchPath& path) {
  // Judged once, before any joining, and used for both ends. The loop then repeats the same end on
  // the new index until no admissible step is left.
  const bool along = CurveRunsAlongSide(network[curve].points, path);
  for (const CurveEnd end : kBothEnds) {
    const ChainGuide guide = GuideAt(end, along, network, OVRA_CONTOUR_NEAREST);
    while (const auto next = guide.Choose({curve, end})) curve = network.Join({curve, end}, *next);
  }
  return curve;
}

uint32_t SelectCurve(std::span<const ModelCurve> curves, uint32_t selection,
                     const SearchPath& path) {
  ThrowUnless(!curves.empty(), kNoCurveFound);
  std::vector<double> demerits;
  for (const ModelCurve& curve : curves) {
    // Whole pixels make curves at 3.2 and 3.9 equal, and the earlier one is chosen.
    demerits.push_back(selection == OVRA_CONTOUR_NEAREST
                           ? ClosestSideDistance(curve.points, path).distance
                           : Demerit(curve, selection));
  }
  return uint32_t(std::ranges::min_element(demerits) - demerits.begin());
}

std::vector<ConnectionScore> GatherConnectionScores(CurveNetwork& network, uint32_t selection,
                                                    const SearchPath& path) {
  std::vector<ConnectionScore> scores;
  for (uint32_t curve = 0; curve < network.size(); ++curve) {
    // Searching from here on leaves out the entries of earlier first curves, so second curve and
    // pairing name one entry.
    const size_t first = scores.size();
    AppendScores(network, curve, scores);
    const bool along = CurveRunsAlongSide(network[curve].points, path);
    for (const CurveEnd end : kBothEnds) {
      const ChainGuide guide = GuideAt(end, along, network, selection);
      for (const Candidate& c : guide.Collect({curve, end}, kFirst)) {
        const uint32_t pairing = 2 * uint32_t(end) + uint32_t(c.to.end);
        const auto score = std::find_if(scores.begin() + first, scores.end(), [&](const auto& s) {
          return s.secondCurve == c.to.curve && s.endPairing == pairing;
        });
        // The last end of a curve meeting its own first is not listed, so nothing is found for it.
        // Entries that are not candidates keep what AppendScores gave them.
        if (score != scores.end()) score->preference = c.preference;
      }
    }
  }
  return scores;
}

}  // namespace GeometricMatching
