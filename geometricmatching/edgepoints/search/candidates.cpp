// The coarse search over the poses, and the refinement of its candidates from level to level.
#include <atomic>
#include <mutex>

#include "frame/parallel.h"
#include "geometricmatching/edgepoints/search/voting.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching::GHT {
namespace {

// Neighbouring rows of the pose grid differ by a tenth of the learnt size.
constexpr double kScalePerRow = 0.1;
// A rough cost for each voter and pose, from which the parallel loops judge how to divide their
// work.
constexpr size_t kWorkOfAVoter = 200;

// The poses of a level by scale row and angle.
class PoseGrid {
 public:
  // Keeps a reference to the level, which must outlive the grid.
  PoseGrid(const Search& search, const GHTTemplateLevel& level)
      : level_(level),
        learnt_(AngleMaskOf(search.model.angleRanges)),
        scaleInvariant_(search.setup.ScaleInvariant()) {
    // The place of an angle is the number of learnt angles before it. If 0 to 20 are learnt and
    // then 330 onward, 330 has place 21. An angle that is not learnt gets the place of the next
    // learnt one, so At needs a learnt angle to give the pose asked for.
    for (int angle = 0, place = 0; angle < 360; place += learnt_[angle++]) places_[angle] = place;
  }

  const AngleMask& learnt() const { return learnt_; }
  PoseTables At(int row, int angle) const {
    return level_.Pose(size_t(row) * level_.angleCount + places_[angle]);
  }
  float Scale(int row) const {
    return float((row * kScaleStep + level_.minimumScaleUnits) * 0.0125);
  }

  // The first and the last row for a range of scale factors.
  std::pair<int, int> Rows(double low, double high) const {
    // Rounds to whole rows, so 0.93 counts as 9 tenths. Without scale invariance any factor maps
    // to the unit scale.
    const auto units = [&](double scale) {
      return scaleInvariant_ ? RoundHalfAway(scale / kScalePerRow) * kScaleStep : kUnitScale;
    };
    const int least = level_.minimumScaleUnits, most = level_.maximumScaleUnits;
    // Ranges that merely overlap the learnt scales are accepted and cut to them. With 0.7 to 1.2
    // learnt, a request for 0.5 to 1.04 gives rows 0 to 3.
    ThrowUnless(units(low) <= most && units(high) >= least, kGeometricBadScaleRange);
    return {(std::max(units(low), least) - least) / kScaleStep,
            (std::min(units(high), most) - least) / kScaleStep};
  }

 private:
  const GHTTemplateLevel& level_;
  AngleMask learnt_;
  bool scaleInvariant_;
  std::array<int, 360> places_;
};

// Votes point to the level's centre, a whole pixel of it. The way from there to the reference point
// turns and grows with the part.
void MoveToCell(GeometricMatch& candidate, const GHTTemplateLevel& level, Point_struct cell) {
  // Reads the candidate's angle and scale, so both must be set before this call.
  const Placement place(level.factor * PixelCentre(cell), candidate.angle, candidate.scale);
  candidate.position = ToFloat(place(level.centreRemainder));
}

// The way back from MoveToCell: steps from the reference point to the level's centre under the
// candidate's pose, then divides down to a cell of this level.
Point_struct CellOf(const GeometricMatch& candidate, const GHTTemplateLevel& level) {
  const PointDouble centre = Placement(candidate)(-1.0 * level.centreRemainder) / level.factor;
  return {RoundedIndex(centre.x), RoundedIndex(centre.y)};
}

// The angles of the search's grid that lie in or near the requested ranges; all are learnt.
std::vector<int> SearchedAngles(const Search& search, const AngleMask& learnt) {
  // A range that was learnt up to 0 ends with 359.
  const int upright = learnt[0] ? 0 : 359;
  if (!search.setup.RotationInvariant()) return {upright};
  AngleMask requested = AngleMaskOf(search.setup.angleRanges);
  // Carries a request for angle 0 over to 359 if the template was learnt up to 0 from below.
  if (requested[0]) requested.set(upright);
  const int half = search.AngleStep() / 2;
  AngleMask mask = requested;
  for (int angle = 0; angle < 360; angle += requested[angle] ? half + 2 : 1) {
    // Widens the request by half a step to both sides, wrapping at 0. A grid angle just outside a
    // range can still lead to a match inside it, because refinement turns candidates by up to that
    // much.
    for (int k = -half; requested[angle] && k <= half; ++k) mask.set((angle + k + 360) % 360);
  }
  // Leaves just the learnt angles that lie on the grid of the search's step.
  mask &= AngleMaskOf(search.model.angleRanges, search.AngleStep());
  if (mask.none()) mask = requested & learnt;  // a narrow range between two angles of the grid
  std::vector<int> angles;
  for (int angle = 0; angle < 360; ++angle) {
    if (mask[angle]) angles.push_back(angle);
  }
  return angles;
}

// Twice the way of the farthest corner over half an angle step.
int ComputeGHTVoteSpread(const Search& search, PoseTables pose) {
  // The upper limit of the spread, indexed by search mode.
  constexpr double kWidestByMode[] = {15, 11, 5};
  if (search.AngleStep() < 2) return 3;
  Point_struct farthest{};
  for (const auto [x, y] : pose.All())
    farthest = {std::max(farthest.x, x), std::max(farthest.y, y)};
  const PointDouble corner = PixelCentre(farthest);
  const PointDouble way = Placement({}, -0.5 * search.AngleStep(), 1)(corner) - corner;
  // Setting the lowest bit makes the width odd: 6.8 is cut to 6 and becomes 7. The limits are odd
  // already, so none is exceeded.
  return int(Limited(2 * std::max(std::abs(way.x), std::abs(way.y)), 3.0,
                     kWidestByMode[search.Mode()])) |
         1;
}

// If there are that many, the last one is then the least.
void KeepBest(std::vector<Peak>& peaks, size_t capacity) {
  // A list of exactly `capacity` still goes through the selection, because the caller reads the
  // last peak as its new floor.
  if (peaks.size() < capacity) return;
  std::nth_element(peaks.begin(), peaks.begin() + capacity - 1, peaks.end());
  peaks.resize(capacity);
}

// Finds the best peaks of one scale over all searched angles. The angles are divided into parts
// that gather peaks on their own and share `reached`, so that a good part raises the floor of the
// others.
std::vector<Peak> BestPeaksOfRow(const Search& search, const PoseGrid& poses, int row,
                                 std::span<const int> angles, std::span<const Voter> voters,
                                 Point_struct extent, int spread, size_t capacity) {
  std::vector<Peak> all;
  std::mutex merging;
  std::atomic<int> reached = 0;  // the most that `capacity` peaks of one part have
  const auto findPeaks = [&](Accumulator& accumulator, int begin, int end) {
    std::vector<Peak> peaks;
    int floor = 0;
    for (const int angle : angles.subspan(begin, end - begin)) {
      // A peak of another part with that score may still come before those that reached it.
      floor = std::max(floor, reached - 1);
      accumulator.FindPeaks(poses.At(row, angle), angle, floor, peaks);
      // Trimming waits until the list has doubled: with a capacity of 30 it is cut at 60. This
      // avoids a selection after each angle.
      if (peaks.size() < 2 * capacity) continue;
      KeepBest(peaks, capacity);
      floor = peaks.back().score;
      const std::lock_guard lock(merging);
      // Taking the maximum reads and then writes, so it needs the lock even though `reached` is
      // atomic. Without it a lower floor could replace a higher one.
      reached = std::max<int>(reached, floor);
    }
    const std::lock_guard lock(merging);
    all.insert(all.end(), peaks.begin(), peaks.end());
  };
  ParallelRowsIn(
      [&] { return Accumulator(extent.x, extent.y, spread, voters, search.TableCount()); },
      int(angles.size()), voters.size() * kWorkOfAVoter, findPeaks);
  KeepBest(all, capacity);
  // Parts finish in any order and the selection leaves the peaks unsorted, so the order is settled
  // here.
  std::sort(all.begin(), all.end());
  return all;
}

// Unlike the coarse search, a refinement reaches the last column and row of an odd image.
Point_struct RefinedExtent(const Search& search, const GHTTemplateLevel& level) {
  // Rounds up, so a side of 101 at factor 2 gives 51 cells, where the coarse search has 50.
  return {DivideRoundingUp(search.Extent().x, int(level.factor)),
          DivideRoundingUp(search.Extent().y, int(level.factor))};
}

// Collects the voters that can reach cells near this one, leaving out the outermost pixels of the
// level. The result does not depend on angle or scale, so candidates in the same cell can share
// it.
WindowVotes VotesNear(const Search& search, const GHTTemplateLevel& level,
                      const EdgePointIndex& edges, Point_struct cell) {
  const auto [width, height] = RefinedExtent(search, level);
  const int reach = search.VoterReach() / int(level.factor);
  return WindowVotes(
      VotersIn(edges, {std::max(1, cell.x - reach), std::max(1, cell.y - reach)},
               {std::min(width - 2, cell.x + reach), std::min(height - 2, cell.y + reach)},
               search.setup.options.contrastMode));
}

// `votes` are those near the candidate's cell.
void RefineCandidate(const Search& search, const GHTTemplateLevel& level, const PoseGrid& poses,
                     const WindowVotes& votes, Point_struct at, GeometricMatch& candidate) {
  constexpr int kWidestWindow = 17;
  const GHT_MatchSetupData& setup = search.setup;
  // Reaches one stride of the coarse search to either side, which covers the scale rows that it
  // stepped over.
  const double scaleReach = search.ScaleStride() * kScalePerRow;
  const double low = std::max<double>(setup.scaleRange.first, candidate.scale - scaleReach);
  const double high = std::min<double>(setup.scaleRange.second, candidate.scale + scaleReach);
  const auto [firstRow, lastRow] = poses.Rows(low, high);
  // Scales other than 1 or a corrected view call for the widest window; otherwise it is 9 or 5
  // cells wide.
  const bool wide =
      (setup.ScaleInvariant() && (low != 1 || high != 1)) || SearchesCorrectedImage(search.view);
  const int side = wide ? kWidestWindow : search.Mode() == kBalancedSearch ? 9 : 5, half = side / 2;

  const auto [width, height] = RefinedExtent(search, level);
  uint32_t cells[kWidestWindow * kWidestWindow];
  const std::span counts(cells, side * side);
  const Point_struct corner{std::max(0, at.x - half), std::max(0, at.y - half)};
  // The width and height are cut at the image border but the row length stays `side`. Cells beyond
  // the border thus remain zero, and an index still divides into row and column.
  const Plane<uint32_t> window{cells, side, std::min(width, at.x + half + 1) - corner.x,
                               std::min(height, at.y + half + 1) - corner.y};

  const int angleReach = setup.RotationInvariant() ? search.AngleStep() / 2 : 0;
  const int middle = int(candidate.angle);
  uint32_t best = 0;
  for (int row = firstRow; row <= lastRow; ++row) {
    for (int k = -angleReach; k <= angleReach; ++k) {
      const int angle = (middle + k + 360) % 360;
      // PoseGrid::At would give another angle's tables here.
      if (!poses.learnt()[angle]) continue;
      std::ranges::fill(counts, 0);
      votes.AddTo(window, corner, poses.At(row, angle));
      // Searching from the end finds the last of several equal cells.
      const auto largest = std::max_element(counts.rbegin(), counts.rend());
      // Only a smaller count is passed over, so of poses with equal peaks the later one is kept.
      if (*largest < best) continue;
      best = *largest;
      candidate.angle = float(angle);
      candidate.scale = poses.Scale(row);
      // The pose is chosen by its fullest cell, but the score is the sum over the whole window.
      candidate.score = float(std::accumulate(counts.begin(), counts.end(), 0u));
      // In a window 9 cells wide, cell 23 lies in column 5 of row 2.
      const int cell = int(&*largest - cells);
      MoveToCell(candidate, level, {corner.x + cell % side, corner.y + cell / side});
    }
  }
}

}  // namespace

// Trims the candidates by count and share of the score, then makes sure that parts with weaker
// scores are not lost. Expects the best candidates first.
void KeepBestOfEachPart(const Search& search, uint32_t factor, double share, Matches& candidates) {
  const Matches all = candidates;
  KeepLeading(candidates, search.CandidateCount(factor), share);
  Matches places;
  PlaceGrid grid(search.model.size.Reach(), all.size());
  // Besides answering, this records the match as a new place, so the order of the calls decides
  // which match stands for a part.
  const auto takesNewPlace = [&](const GeometricMatch& match) {
    const auto isTaken = [&](size_t i) { return search.LieTogether(places[i], match); };
    if (grid.AnyNear(match.position, isTaken)) return false;
    places.push_back(match), grid.Add(match.position);
    return true;
  };
  // Registers the places of those kept; the answer is ignored, since several may share a place and
  // stay.
  for (const GeometricMatch& match : candidates) takesNewPlace(match);
  // Goes through the untrimmed list for places not yet taken, until there are as many as matches
  // are wanted. Candidates already kept find their own place taken and are not added twice.
  for (const GeometricMatch& match : all) {
    if (places.size() >= search.matchCount) break;
    if (takesNewPlace(match)) candidates.push_back(match);
  }
}

// Removes the candidates that are rivals of none in `leading`. Compares each with up to all of
// these, hence the limit on candidates per match.
void KeepRivals(const Search& search, const Matches& leading, Matches& candidates) {
  std::erase_if(candidates, [&](const GeometricMatch& candidate) {
    return std::ranges::none_of(leading,
                                [&](auto& better) { return search.AreRivals(better, candidate); });
  });
}

// Votes on one level for the whole range of poses and returns candidates sorted by score, with
// their corners set. Peaks are found row by row, freed of repeats, merged and cut to the capacity.
Matches SearchGHTCandidates(const Search& search, const GHTTemplateLevel& level,
                            const EdgePointIndex& edges) {
  const GHTMatchOptions& options = search.setup.options;
  const PoseGrid poses(search, level);
  const auto [firstRow, lastRow] =
      poses.Rows(search.setup.scaleRange.first, search.setup.scaleRange.second);
  const std::vector<int> angles = SearchedAngles(search, poses.learnt());
  const Point_struct extent{search.Extent().x / int(level.factor),
                            search.Extent().y / int(level.factor)};
  const auto voters = VotersIn(edges, {1, 1}, {extent.x - 2, extent.y - 2}, options.contrastMode);
  // Angle 0 has place 0 whether it was learnt or not, so this reads the first learnt pose of the
  // row. With several rows the spread is simply 3.
  const int spread = firstRow == lastRow ? ComputeGHTVoteSpread(search, poses.At(firstRow, 0)) : 3;
  constexpr uint32_t kMostPerMatch = 10;  // finding rivals takes time by the square of it
  const size_t wanted =
      search.CandidateCount(std::clamp(options.candidateFactorOverride, 2u, kMostPerMatch));
  // Leaves half as many again as are wanted: 20 wanted give room for at least 30.
  const size_t capacity = std::max<size_t>(options.candidateListSize, wanted + wanted / 2);
  const double nearby = std::trunc(search.DuplicateDistance());

  Matches candidates;
  // Rows between two strides are not voted on here; refinement looks at them later.
  for (int row = firstRow; row <= lastRow; row += search.ScaleStride()) {
    Matches ofRow;
    for (const Peak& peak :
         BestPeaksOfRow(search, poses, row, angles, voters, extent, spread, capacity)) {
      // The angle and the scale go in first because MoveToCell needs them to compute the position.
      ofRow.push_back({{}, float(peak.angle), poses.Scale(row), float(peak.score)});
      MoveToCell(ofRow.back(), level, {peak.x, peak.y});
    }
    // A repeat must be close in both position and angle. Rows are treated one at a time, so
    // candidates at the same place but of different scale both remain.
    DropRepeatsWithin(nearby, ofRow, [&](const GeometricMatch& a, const GeometricMatch& b) {
      return SquaredLength(ToDouble(a.position) - ToDouble(b.position)) < nearby * nearby &&
             std::abs(SignedAngle(a.angle - b.angle)) < 2 * search.AngleStep();
    });
    candidates.insert(candidates.end(), ofRow.begin(), ofRow.end());
  }
  SortByScore(candidates);
  if (candidates.size() > capacity) candidates.resize(capacity);
  // At this size the hole or the notch that tells a part's turn may be gone, and any of the turns
  // that look alike may lead.
  Matches leading = candidates;
  // Works on a copy, which serves just to decide who leads; the function still returns
  // `candidates`.
  KeepBestOfEachPart(search, options.candidateFactorOverride, /*share=*/0.9, leading);
  if (leading.size() < candidates.size()) KeepRivals(search, leading, candidates);
  SetCandidateCorners(candidates, search.model.size);
  return candidates;
}

// Improves the candidates in place on a finer level, then sorts them again because their scores
// have changed.
void RefineGHTCandidatesOnLevel(const Search& search, const GHTTemplateLevel& level,
                                const EdgePointIndex& edges, Matches& candidates) {
  const PoseGrid poses(search, level);
  const size_t work = level.pointCount * kWorkOfAVoter * 10;
  // The turns of a part mostly share a cell, and so their voters.
  struct Placed {
    Point_struct cell;
    // Points into `candidates`, which must not grow or be reordered until the parallel loop is
    // done.
    GeometricMatch* candidate;
    auto Place() const { return std::pair(cell.y, cell.x); }
  };
  std::vector<Placed> placed;
  for (GeometricMatch& candidate : candidates)
    placed.push_back({CellOf(candidate, level), &candidate});
  // Brings candidates of one cell next to each other, so that the loop below can reuse their
  // votes.
  std::ranges::sort(placed, {}, &Placed::Place);
  ParallelRows(int(placed.size()), work, [&](int begin, int end) {
    std::optional<WindowVotes> votes;
    for (int i = begin; i < end; ++i) {
      const auto& [cell, candidate] = placed[i];
      // The first candidate of a part collects its votes anew even if it shares a cell with the
      // one before, since that belongs to another part with its own `votes`.
      if (i == begin || placed[i].Place() != placed[i - 1].Place())
        votes = VotesNear(search, level, edges, cell);
      RefineCandidate(search, level, poses, *votes, cell, *candidate);
    }
  });
  SortByScore(candidates);
  SetCandidateCorners(candidates, search.model.size);
}

}  // namespace GeometricMatching::GHT
