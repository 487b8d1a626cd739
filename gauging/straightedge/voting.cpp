// Straight edges by the votes of the edges of a rake, each for the lines through its pixel.
#include <numbers>

#include "gauging/straightedge/methods.h"
#include "geometry/lines/lines.h"

namespace {

// The edges that vote, with their whole coordinates in the plane of the search.
struct Voters {
  // Keeps pointers into the edge lists of the rake, so the rake must outlive the voters and its
  // lists must not move. The three vectors grow together: one index means the same voter in each.
  Voters(const TypedArray1D<SearchLineReport>& rake, const StraightPlane& plane, double minSNR) {
    // Where a calibration does not hold, an edge lies anywhere.
    constexpr float kFarthest = 1 << 20;
    size_t most = 0;
    for (const SearchLineReport& line : rake) most += line.found.edges.size();
    sources.reserve(most), x.reserve(most), y.reserve(most);
    // Halves go down: 2.5 becomes ceil(2.0) = 2, while 2.6 becomes ceil(2.1) = 3.
    const auto nearestPixel = [](float at) { return int32_t(std::ceil(at - 0.5f)); };
    for (const SearchLineReport& line : rake) {
      for (const EdgeInfo& edge : std::span(line.found.edges)) {
        const PointFloat point = plane.PointOf(edge);
        const float distance = std::abs(point.x) + std::abs(point.y);
        // The negated comparison also drops a NaN distance. The bound keeps the casts to int32_t
        // in range and limits the table of votes, whose length is twice the reach plus one.
        if (!(distance < kFarthest) || !ReachesSignalToNoise(edge, minSNR)) continue;
        sources.push_back({&edge, line.found.conversionOk});
        x.push_back(nearestPixel(point.x));
        y.push_back(nearestPixel(point.y));
        // The sum of the absolute coordinates bounds x * cos + y * sin at every angle, so one
        // table size serves all angles.
        reach = std::max(reach, std::abs(x.back()) + std::abs(y.back()));
      }
    }
  }

  struct Source {
    const EdgeInfo* edge;
    uint32_t conversionOk;
  };
  std::vector<Source> sources;
  std::vector<int32_t> x, y;
  int reach = 0;  // no line through a voter is farther from the origin
};

// The default range is empty, so clearing a row that was not filled yet touches nothing.
struct CellRange {
  int first = 0, last = -1;
};

// The cell of each voter is the distance of its line from the origin, rounded, plus the reach.
KERNEL CellRange FindCells(const Voters& voters, PointDouble normal, int* cells) {
  const int32_t *x = voters.x.data(), *y = voters.y.data();
  const size_t count = voters.x.size();
  // The added half turns the truncation of the cast into rounding, as the sum is not negative.
  // With a reach of 100, distances of -100, 0.4 and 100 give the cells 0, 100 and 200.
  const double offset = voters.reach + 0.5;
  // Without voters, first would stay at INT32_MAX and be useless as an index; Run returns before
  // that can happen.
  int first = INT32_MAX, last = 0;
  LANES for (size_t i = 0; i < count; ++i) {
    const int cell = cells[i] = int(y[i] * normal.y + x[i] * normal.x + offset);
    first = std::min(first, cell), last = std::max(last, cell);
  }
  return {first, last};
}

struct HoughPeak {
  uint32_t votes;
  int cell, angleStep;
};

struct Candidate {
  LineFloat segment;
  double score;
  HoughPeak peak;
};

class Ballot {
 public:
  // Members are initialised in the order of their declaration, and later ones use earlier ones:
  // the plane comes from the scorer, the voters from the plane, the cells from the voters. The
  // rake needs at least one search line.
  Ballot(const GRImage_struct* image, const ROI_struct* roi, const StraightEdgeSearch& search,
         const TypedArray1D<SearchLineReport>& rake)
      : image_(image),
        roi_(roi),
        search_(search),
        options_(search.options),
        rake_(rake),
        scorer_(image, search.edgeOptions),
        plane_(scorer_.calibration),
        first_(plane_.FromPixels(rake[0].path)),
        last_(plane_.FromPixels(rake.end()[-1].path)),
        voters_(rake, plane_, options_.minSNR),
        cells_(voters_.x.size()),
        step_(options_.angleTolerance < 360 ? options_.angleTolerance : 360) {}

  FoundLines Run() {
    // An orientation that is not finite gives a NaN normal, which must not reach the cast to a
    // cell.
    if (cells_.empty() || !std::isfinite(NormalAt(0).x)) return {};
    std::vector<Candidate> held = DistinctCandidates(ScoredCandidates(FindPeaks()));
    double scoreLeftOut = 0;
    // DistinctCandidates returns one line more than asked for if it can. That one is not reported,
    // but LineOf sets the reported scores against its score, which stays 0 when nothing is left
    // over.
    if (held.size() > options_.lineCount) scoreLeftOut = held.back().score, held.pop_back();

    const PointDouble start =
        (ToDouble(rake_[0].path.start) + ToDouble(rake_.end()[-1].path.start));
    // Both sums are twice a midpoint, which leaves the order unchanged. The lines nearest to the
    // middle between the starts of the outer search lines come first, and ties keep the better
    // score first.
    std::ranges::stable_sort(held, {}, [&](const Candidate& c) {
      return SquaredLength(ToDouble(c.segment.start) + ToDouble(c.segment.end) - start);
    });
    FoundLines found;
    for (const Candidate& candidate : held) found.push_back(LineOf(candidate, scoreLeftOut));
    return found;
  }

 private:
  double AngleAt(int angleStep) const { return options_.orientation - angleStep * step_; }
  // The arctangent ignores which way the search line runs. A horizontal search line with
  // orientation 0 gives (1, 0), the normal of a vertical line; 10 degrees gives (cos 10, -sin 10).
  PointDouble NormalAt(int angleStep) const {
    const PointDouble along = ToDouble(first_.end) - ToDouble(first_.start);
    const double radians = (along.x == 0 ? std::numbers::pi / 2 : std::atan(along.y / along.x)) -
                           AngleAt(angleStep) * kDecimalRadiansPerDegree;
    return {std::cos(radians), std::sin(radians)};
  }

  // Past the first angle, a peak yields to no cell near it, at its own angle or the one before; so
  // two rows of the table of votes are enough.
  std::vector<HoughPeak> FindPeaks() {
    const int steps = AngleStepsToEachSide(options_, step_), near = int(scorer_.kernelSize);
    // The votes must exceed this number: 10 search lines at 50 percent give 5, so a peak needs 6.
    // Edges are counted, so two edges of one search line in the same cell are two votes.
    const auto needed = Saturate<uint32_t>(double(rake_.size()) * options_.minCoverage / 100);
    std::vector<uint32_t> votes(2 * voters_.reach + 1), votesBefore(votes.size());
    CellRange range, rangeBefore;
    const auto isPeak = [&](int cell) {
      // The upper end is left out: for cell 10 and near 3, cells 7 to 12 are compared. Equal
      // counts do not exclude each other, so tied neighbours both remain until DistinctCandidates.
      for (int i = std::max(cell - near, 0); i < std::min(cell + near, int(votes.size())); ++i) {
        if (std::max(votes[i], votesBefore[i]) > votes[cell]) return false;
      }
      return true;
    };
    std::vector<HoughPeak> peaks;
    for (int angleStep = -steps; angleStep <= steps; ++angleStep) {
      // After the swap, votes is the row of two angles ago and range the cells it used, so only
      // those are cleared. A row and its range must be swapped together.
      votes.swap(votesBefore), std::swap(range, rangeBefore);
      std::fill(votes.begin() + range.first, votes.begin() + (range.last + 1), 0);
      range = FindCells(voters_, NormalAt(angleStep), cells_.data());
      for (const int cell : cells_) ++votes[cell];
      for (int cell = range.first; cell <= range.last; ++cell) {
        if (votes[cell] > needed && (angleStep == -steps || isPeak(cell)))
          peaks.push_back({votes[cell], cell, angleStep});
      }
    }
    std::ranges::stable_sort(peaks, std::greater(), &HoughPeak::votes);
    // Zero, or a value too large for a positive int32_t, sets no limit.
    if (int32_t(options_.iterations) > 0 && options_.iterations < peaks.size())
      peaks.resize(options_.iterations);
    return peaks;
  }

  // From the first search line to the last, or else from their starts to their ends.
  LineFloat SegmentOf(const HoughPeak& peak) const {
    const PointDouble normal = NormalAt(peak.angleStep);
    // The cell less the reach is the distance from the origin, and the equation takes it negated:
    // reach 100 and cell 130 give -30.
    const LineEquation line{normal.x, normal.y, double(voters_.reach - peak.cell)};
    const auto between = [&](const LineFloat& from, const LineFloat& to) {
      return LineFloat{IntersectSegmentWithLineEquation(from, line).point,
                       IntersectSegmentWithLineEquation(to, line).point};
    };
    // A line that runs along the search lines has no usable crossing with them, so it is bounded
    // across their starts and their ends instead.
    const bool parallel =
        std::abs(Dot(normal, ToDouble(UnitDirection(first_.start, first_.end)))) < 1e-5;
    LineFloat segment =
        plane_.ToPixels(parallel ? between({first_.start, last_.start}, {first_.end, last_.end})
                                 : between(first_, last_));
    ClipSegmentToROI(segment, roi_);
    return segment;
  }

  std::vector<Candidate> ScoredCandidates(const std::vector<HoughPeak>& peaks) {
    std::vector<Candidate> candidates;
    for (const HoughPeak& peak : peaks) {
      const LineFloat segment = SegmentOf(peak);
      const double score =
          scorer_.MeasureLineScore(image_, segment, scorer_.polarity, search_.direction);
      if (IsInScoreWindow(score, options_) && std::isfinite(SegmentLength(segment)))
        candidates.push_back({segment, score, peak});
    }
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::score);
    return candidates;
  }

  // The best ones, up to one more than were asked for.
  std::vector<Candidate> DistinctCandidates(const std::vector<Candidate>& candidates) const {
    // The kernel is measured in the plane but the segments in pixels. If the first search line is
    // 200 pixels and 100 plane units long, a kernel of 3 becomes 6 pixels.
    const float near =
        float(scorer_.kernelSize) * (SegmentLength(rake_[0].path) / SegmentLength(first_));
    std::vector<Candidate> held;
    for (const Candidate& candidate : candidates) {
      const auto isTheSame = [&](const Candidate& other) {
        return SegmentLength(other.segment.start, candidate.segment.start) < near &&
               SegmentLength(other.segment.end, candidate.segment.end) < near;
      };
      // Candidates arrive with the best score first, so of two that coincide the better one is
      // held.
      if (std::ranges::none_of(held, isTheSame)) held.push_back(candidate);
      if (held.size() > options_.lineCount) break;
    }
    return held;
  }

  FoundLine LineOf(const Candidate& candidate, double scoreLeftOut) {
    const auto& [segment, score, peak] = candidate;
    const LineMeasures measures{.segment = segment,
                                .realAngle = AngleAt(peak.angleStep),
                                .score = score,
                                .fitError = 0,
                                .averageSNR = SignalToNoise(score, scoreLeftOut)};
    FoundLine found{measures.Line(), {}};
    // The cells still belong to whichever angle was handled last, so they are found again. The
    // same normal yields the same cells as in the count.
    FindCells(voters_, NormalAt(peak.angleStep), cells_.data());
    for (size_t i = 0; i < cells_.size(); ++i) {
      if (cells_[i] != peak.cell) continue;
      found.usedEdges.push_back(*voters_.sources[i].edge);
      found.line.conversionOk &= voters_.sources[i].conversionOk;
    }
    return found;
  }

  const GRImage_struct* image_;
  const ROI_struct* roi_;
  const StraightEdgeSearch& search_;
  const StraightEdgeOptions& options_;
  const TypedArray1D<SearchLineReport>& rake_;
  EdgeSearch scorer_;
  const StraightPlane plane_;
  const SearchLine first_, last_;  // in that plane
  const Voters voters_;
  // scratch for FindCells, overwritten for each angle
  std::vector<int> cells_;
  const double step_;  // degrees
};

}  // namespace

FoundLines FindStraightEdgesByVoting(const GRImage_struct* image, const ROI_struct* roi,
                                     const StraightEdgeSearch& search,
                                     const TypedArray1D<SearchLineReport>& rake) {
  return Ballot(image, roi, search, rake).Run();
}
