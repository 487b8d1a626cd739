/*
 * Proposes whole positions and angles at which a turned template may lie. One path scans a grid
 * with a few coarse angles, seeks a finer angle by a pruned search and ranks the rest with turned
 * sample points; the other starts from a ring of samples and goes through two tables of turned
 * points. Both hand one list from stage to stage, thinning it before the costlier ones. A stage
 * searches just around the pose it was given, so the order of the stages matters. The caller's
 * least score plays no part yet.
 */
#include "patternmatching/samples/second/search/turned_candidates.h"

#include "patternmatching/candidates/thinning.h"
#include "patternmatching/samples/ring_scan.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

// The result can equal the number of angles: 358 degrees at a step of 5 give 71.6, thus 72, which
// is the row of angle 0. The users therefore wrap the index.
int NearestIndex(double degrees, int angleStep) { return RoundHalfAway(degrees / angleStep); }

double RowScore(double inverseNorm, float rowWeight, int64_t dot) {
  return Limited(float(inverseNorm) * rowWeight * float(dot), 0.f, 1.f);
}

// A flag for each row.
std::vector<bool> AllowedCoarseAngles(const MatchSetup2& setup,
                                      const MultiAngleSampleTable& table) {
  // Without ranges all rows are allowed from the start, and the loop below can add nothing.
  std::vector<bool> allowed(table.rows.size(), !setup.hasRanges);
  // The flags for sectors fit when the table has one row for each sector. Otherwise a row is
  // allowed as soon as one of its degrees is: at a step of 30, row 1 covers 30 to 59. The table
  // needs rows for the whole circle, since the index goes up to 359 / step.
  const bool bySectors = allowed.size() == std::size(setup.sectors);
  for (int degree = 0; degree < 360; ++degree) {
    const int row = degree / table.angleStep();
    if (bySectors ? setup.sectors[row] : setup.degrees[degree]) allowed[row] = true;
  }
  return allowed;
}

Candidates ScanWindow(const SampledSearch& search, const MultiAngleSampleTable& table, int step) {
  const std::vector<bool> allowed = AllowedCoarseAngles(search.setup, table);
  std::vector<GridRow> rows;
  for (size_t i = 0; i < allowed.size(); ++i) {
    const SampleRow& row = table.rows[i];
    // The angle goes along with the row, because the index in the shortened list no longer tells
    // it.
    if (allowed[i]) rows.push_back({row.values, row.inverseNorm, row.angle});
  }
  const auto score = [](const GridFit& fit) {
    return RowScore(1 / std::sqrt(fit.squares), fit.row.weight, fit.dot);
  };
  return ScanGrid(
      {search.pixels(), table.points, rows, step, search.LeastContrast(table.smallestRange), score},
      search.Grid(step), search.Capacity());
}

void KeepSurvivors(Candidates& candidates, const SampledSearch& search) {
  const int factor = search.setup.reductionFactor != 0 ? search.setup.reductionFactor : 3;
  SortByScore(candidates);
  // Sorting comes first, as the cut goes by order. With a factor of 3 and at least 10 to carry, 90
  // candidates become 30, 12 become 10 and 6 stay 6, so the list can't grow.
  candidates.resize(
      std::max(candidates.size() / factor, std::min(candidates.size(), search.FewestCarried())));
}

// Tries the neighbours on level 1's grid, at the coarse angles next to the candidate's.
void RefineCoarseLevel2(Candidates& candidates, const SampledSearch& search,
                        const MultiAngleSampleTable& table) {
  // With 4 rows, a reach of 2 would try the opposite row twice, once from each side.
  const int count = int(table.rows.size()), reach = count < 5 ? 1 : 2;
  SampleProbe probe(search.pixels());
  for (Candidate& candidate : candidates) {
    // Read before the loops, which overwrite the candidate's angle with each better find.
    const int middle = NearestIndex(candidate.angle, table.angleStep());
    candidate.score = -1;
    for (const auto [x, y] : search.Around(candidate, kLevel1Step, kLevel1Step)) {
      // The rows share one set of points, so the window is sampled once for a position, and each
      // further angle costs just a dot product.
      probe.Gather(table.points, {x, y});
      for (int i = middle - reach; i <= middle + reach; ++i) {
        const SampleRow& row = table.rows[PositiveRemainder(i, count)];
        const double score = RowScore(probe.inverseNorm(), row.inverseNorm, probe.Dot(row));
        if (score > candidate.score) candidate = {float(x), float(y), score, row.angle};
      }
    }
  }
}

// Clears the flags of values outside this range.
KERNEL void KeepWithin(double low, double high, const float* values, std::span<int32_t> flags) {
  int32_t* const flag = flags.data();
  // A plain & evaluates both comparisons without a branch, which suits a vectorized loop. Through
  // &= a flag that is once cleared stays so, and successive calls narrow the set.
  LANES for (size_t i = 0; i < flags.size(); ++i) flag[i] &=
      (values[i] >= low) & (values[i] <= high);
}

// Seeks the best of the intermediate angles without trying all: the distance of the samples from
// one angle's row rules out the rows whose own distance from that one is too different.
class AngleFinder {
 public:
  AngleFinder(const SampledSearch& search, const RotationTemplateData2& part)
      : search_(search), part_(part), rows_(part.angles.rows), probe_(search.pixels()) {
    const MatchSetup2& setup = search.setup;
    const int fineStep = part.angles.angleStep();
    // The step is counted in fine steps: 6 degrees at a fine step of 2 give a thinning of 3, and 0
    // stands for a thinning of 2. A step of the setup must be no smaller than the fine one,
    // because the thinning is a divisor below.
    const int thinning = setup.angleStep != 0 ? setup.angleStep / fineStep : 2;
    angleStep_ = fineStep * thinning;
    // The rows are so shuffled that the first ones lie about evenly around.
    for (int i = 0; i < std::ssize(rows_) / thinning; ++i)
      allowed_.push_back(!setup.hasRanges || setup.degrees[int(rows_[i].angle)]);
    if (!setup.hasRanges) return;
    for (const RotationAngleRange range : std::span(setup.ranges).first(setup.rangeCount))
      AllowRowNear(MiddleOf(range));
  }

  int angleStep() const { return angleStep_; }

  // Among the positions next to it.
  void Improve(Candidate& candidate) {
    // A distance is at most 2, so a row must lie below that to count. The value is reset for each
    // candidate but shared by its positions: a later position replaces an earlier one just when it
    // comes closer.
    least_ = 2;
    for (const auto [x, y] : search_.Around(candidate, 1)) {
      probe_.Gather(part_.angles.points, {x, y});
      if (!FindBestAngleByDistance()) continue;
      const SampleRow& row = rows_[best_];
      candidate = {float(x), float(y),
                   RowScore(probe_.inverseNorm(), row.inverseNorm, probe_.Dot(row)), row.angle};
    }
  }

 private:
  // From 0 to 540 degrees. A range that falls leads through 0.
  static double MiddleOf(RotationAngleRange range) {
    // From 350 to 10 the middle is (350 + 10 + 360) / 2 = 360, which the distance below treats
    // like 0.
    return (range.lower + range.upper + (range.upper < range.lower ? 360 : 0)) / 2;
  }

  // For a range that is too narrow to hold one of the rows. Otherwise this one is allowed already.
  void AllowRowNear(double degrees) {
    const auto distance = [=](const SampleRow& row) {
      // The remainder lies between -180 and 180, so that a row at 358 degrees is 3 away from a
      // middle of 361.
      return std::abs(std::remainder(row.angle - degrees, 360));
    };
    const auto tried = rows_.first(allowed_.size());
    allowed_[std::ranges::min_element(tried, {}, distance) - tried.begin()] = 1;
  }

  // Returns whether the probe's position is the best so far.
  bool FindBestAngleByDistance() {
    const double before = least_;
    open_ = allowed_;
    // A good first guess makes least_ small early and closes more rows. With ranges it is left
    // out, as best_ may be a row that is not allowed.
    if (!search_.setup.hasRanges) Try(best_);
    for (size_t i = 0; i < open_.size(); ++i) {
      if (open_[i]) Try(int(i));
    }
    return least_ < before;
  }

  // Of the open rows, those that may still be better stay.
  void Try(int index) {
    const SampleRow& row = rows_[index];
    const float fit = float(probe_.inverseNorm()) * float(probe_.Dot(row)) * row.inverseNorm;
    // 0 for samples in proportion to the row, 1 for unrelated ones and 2 for its opposite.
    const double distance = Limited(1 - fit, 0.f, 2.f);
    if (distance < least_) {
      least_ = distance;
      best_ = index;
    }
    // With a distance of 0.5 and a least one of 0.2, the rows at 0.3 to 0.7 from this one stay
    // open. The distances form a square table with rows_.size() values for each angle, of which
    // the first open_.size() are compared.
    KeepWithin(distance - least_, distance + least_, &part_.distances[index * rows_.size()], open_);
  }

  const SampledSearch& search_;
  const RotationTemplateData2& part_;
  std::span<const SampleRow> rows_;
  SampleProbe probe_;
  int angleStep_;
  std::vector<int32_t> allowed_, open_;  // a flag for each row
  int best_ = 0;                         // outlasts the candidate, as the first guess for the next
  double least_ = 2;
};

// 0 if too many points lie outside.
double ScoreTurned(SampleProbe& probe, const RotatedSampleTables& tables, Point_struct position,
                   int index) {
  // The points are turned instead of the learnt values, so one row of values serves all angles.
  // The index may lie outside the table, on either side, and is wrapped.
  const SamplePoints& points = tables.turned[PositiveRemainder(index, std::ssize(tables.turned))];
  return probe.GatherNearEdge(points, position) ? probe.Score(tables.unturned.row) : 0;
}

void DropUnscoredAndSort(Candidates& candidates) {
  // The callers empty a candidate before they try its poses, so a score of 0 means that none of
  // them beat nothing at all.
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score == 0; });
  SortByScore(candidates);
}

// At the table's angles that lie within the step of the stage before.
void RankCandidatesFullSamples(Candidates& candidates, const SampledSearch& search,
                               const RotatedSampleTables& tables, int previousStep) {
  // Covers the angles nearer than the previous step: from 4 degrees to a table of 1 degree the
  // reach is 3. A previous step of 1 gives 0, and the given angle alone is scored.
  const int step = tables.angleStep(), reach = (previousStep - 1) / step;
  SampleProbe probe(search.pixels());
  for (Candidate& candidate : candidates) {
    const Candidate given = std::exchange(candidate, {});
    // Outwards from the given angle, so that the nearest of equal scores wins.
    for (int i = 0; i <= 2 * reach; ++i) {
      // For i from 0 to 4, this yields 0, 1, -1, 2 and -2.
      const int j = i % 2 ? (i + 1) / 2 : -i / 2;
      const double score = ScoreTurned(probe, tables, {int(given.x), int(given.y)},
                                       NearestIndex(given.angle, step) + j);
      if (score > candidate.score)
        candidate = {given.x, given.y, score, WithinOneTurn(given.angle + j * step)};
    }
  }
  DropUnscoredAndSort(candidates);
}

void RefineLevel3Final(Candidates& candidates, const SampledSearch& search,
                       const RotatedSampleTables& tables) {
  // Eleven angles at nine positions make 99 poses for each candidate, which is why FindByRing
  // shortens the list before this stage.
  constexpr int kAngleReach = 5;
  SampleProbe probe(search.pixels());
  for (Candidate& candidate : candidates) {
    const Candidate given = std::exchange(candidate, {});
    const int middle = NearestIndex(given.angle, tables.angleStep());
    for (int y = int(given.y) - 1; y <= int(given.y) + 1; ++y) {
      for (int x = int(given.x) - 1; x <= int(given.x) + 1; ++x) {
        for (int i = middle - kAngleReach; i <= middle + kAngleReach; ++i) {
          const double score = ScoreTurned(probe, tables, {x, y}, i);
          if (score > candidate.score)
            candidate = {float(x), float(y), score, WithinOneTurn<double>(i * tables.angleStep())};
        }
      }
    }
  }
  DropUnscoredAndSort(candidates);
}

std::vector<GridLine> LinesInRegion(const SampledSearch& search, const RingSearch& scan) {
  const Point_struct first = scan.FirstPosition(), last = scan.LastPosition();
  std::vector<GridLine> lines;
  for (int y = first.y; y <= last.y; y += scan.ring.gridStep)
    lines.push_back(search.InRegion({y, first.x, last.x}, scan.ring.gridStep));
  return lines;
}

Candidates ScanWithRing(const SampledSearch& search, const SampleRing& ring) {
  RingSearch scan{search.pixels(), ring, search.LeastContrast(ring.valueRange)};
  if (search.setup.hasRanges) scan.shifts = search.setup.sectors;
  const Candidates onGrid = search.region
                                ? scan.Scan(LinesInRegion(search, scan), search.Capacity())
                                : scan.Scan(search.Capacity());
  // Cleared after the grid scan, so that the contrast limit applies to grid positions but does not
  // rule out their neighbours.
  scan.leastContrast = 0;
  return scan.SearchNeighbourhoods(onGrid);
}

}  // namespace

Candidates FindByAngleTables(const SampledSearch& search) {
  const RotationTemplateData2& part = *search.learnt.rotation;
  Candidates candidates;
  if (search.setup.searchLevel == 1) {
    candidates = ScanWindow(search, part.level1, kLevel1Step);
  } else {
    // Levels other than 1 need the table of level 2 to be learnt, as it is used here without a
    // check.
    candidates = ScanWindow(search, *part.level2, kLevel2Step);
    RefineCoarseLevel2(candidates, search, part.level1);
    KeepSurvivors(candidates, search);
  }
  // One finder serves all candidates, because the best row of one is the first guess for the next.
  AngleFinder finder(search, part);
  for (Candidate& candidate : candidates) finder.Improve(candidate);
  KeepSurvivors(candidates, search);
  RankCandidatesFullSamples(candidates, search, part.fine, finder.angleStep());
  RemoveCloseMatches(candidates, kLeastSquaredDistance);
  return candidates;
}

Candidates FindByRing(const SampledSearch& search) {
  const auto& [ring, coarse, fine] = *search.learnt.rotation->level3;
  Candidates candidates = ScanWithRing(search, ring);
  // A position is a corner before the turn, so candidates with different corners and angles can
  // cover the same place. The comparison therefore needs the template's size and the pivot of the
  // turn.
  const auto removeClose = [&, pivot = ring.centre](bool keepEqualScores) {
    RemoveCloseTurnedMatches(candidates, kLeastSquaredDistance, keepEqualScores,
                             search.learnt.width, search.learnt.height, pivot);
  };
  RankCandidatesFullSamples(candidates, search, coarse, /*previousStep=*/1);
  // Equal scores may stay for now, as the finer table can still tell them apart. After the last
  // stage they are thinned too.
  removeClose(/*keepEqualScores=*/true);
  candidates.resize(
      std::min(candidates.size(), std::max(search.FewestCarried(), 2 * search.requested)));
  RefineLevel3Final(candidates, search, fine);
  removeClose(/*keepEqualScores=*/false);
  return candidates;
}

}  // namespace PatternMatching
