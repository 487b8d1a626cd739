// Masks become regions: a boundary is walked from run to run, down the left ends and up the right
// ends, so the work grows with the outlines and not with the area.
#include <algorithm>
#include <cstring>
#include <vector>

#include "frame/regions/roi_masks.h"
#include "platform/disjoint_sets.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Which runs touch, diagonally too, and the boundaries that follow from it. Runs are named by
// index.
class RunGraph {
 public:
  struct Boundary {
    uint32_t particle;  // its first run
    bool hole;
    uint32_t run;  // one whose left end lies on the boundary
    auto operator<=>(const Boundary&) const = default;
  };

  // A place on a boundary: going down the left end of a run, or up its right end.
  struct Place {
    uint32_t run;
    bool left;
    bool operator==(const Place&) const = default;
  };

  explicit RunGraph(std::span<const MaskRun> runs)
      : runs_(runs), above_(runs.size()), below_(runs.size()), particles_(runs.size()) {
    uint32_t upper = 0;
    for (uint32_t lower = 0; lower < runs.size(); ++lower) {
      const MaskRun& run = runs[lower];
      while (runs[upper].row < run.row - 1 ||
             (runs[upper].row < run.row && runs[upper].last + 1 < run.first))
        ++upper;
      for (uint32_t i = upper; runs[i].row < run.row && runs[i].first <= run.last + 1; ++i)
        Link(i, lower);
    }
  }

  // Particle after particle, the outline before the holes.
  std::vector<Boundary> Boundaries(bool withHoles) {
    std::vector<Boundary> all;
    for (uint32_t run = 0; run < runs_.size(); ++run) {
      if (particles_.Find(run) == run) all.push_back({run, false, run});
    }
    if (!withHoles) return all;
    for (uint32_t run : holeClosers_) all.push_back({particles_.Find(run), true, TopOfChain(run)});
    std::ranges::sort(all);
    for (Boundary& boundary : all) {
      if (boundary.hole) boundary.run = TopOfHole(boundary.run);
    }
    return all;
  }

  // Onwards in the same direction, across a gap to the next run, or around the run's own tip.
  Place Next(Place place) const {
    const uint32_t run = place.run;
    if (place.left) {
      if (below_[run].empty()) return {run, false};
      const uint32_t lower = below_[run].begin;
      return above_[lower].begin == run ? Place{lower, true} : Place{run - 1, false};
    }
    if (above_[run].empty()) return {run, true};
    const uint32_t upper = above_[run].end - 1;
    return below_[upper].end - 1 == run ? Place{upper, false} : Place{run + 1, true};
  }

 private:
  struct Neighbours {
    uint32_t begin = 0, end = 0;
    bool empty() const { return begin == end; }
    bool single() const { return begin + 1 == end; }
    void Add(uint32_t run) { *this = {empty() ? run : begin, run + 1}; }
  };

  void Link(uint32_t upper, uint32_t lower) {
    below_[upper].Add(lower);
    above_[lower].Add(upper);
    const auto [kept, absorbed] = particles_.Join(upper, lower);
    if (kept == absorbed) holeClosers_.push_back(upper);
  }

  // The highest run from which `run` is reached without a fork or a junction.
  uint32_t TopOfChain(uint32_t run) const {
    while (above_[run].single() && below_[above_[run].begin].single()) run = above_[run].begin;
    return run;
  }

  // The run to the right of the hole's highest pixels; of several, the first that is met.
  uint32_t TopOfHole(uint32_t start) const {
    uint32_t top = start;
    int topRow = INT32_MAX;
    Place place{start, true};
    do {
      const Place next = Next(place);
      if (!place.left && next.left && next.run != place.run && runs_[next.run].row < topRow) {
        top = next.run;
        topRow = runs_[top].row;
      }
      place = next;
    } while (place != Place{start, true});
    return top;
  }

  std::span<const MaskRun> runs_;
  std::vector<Neighbours> above_, below_;
  DisjointSets particles_;             // of runs
  std::vector<uint32_t> holeClosers_;  // for each hole the run to the right of its bottom
};

// Collects the points of one boundary. Around a hole they lie one pixel beside the runs' ends.
class Pen {
 public:
  Pen(Point_struct start, bool hole, std::vector<Point_struct>& points)
      : at_(start), hole_(hole), points_(points) {
    points_.clear();
  }

  // Along a row, with the diagonal step first or last so that all points lie on the right side.
  void LineTo(Point_struct target, bool leftEnd) {
    const int step = at_.x > target.x ? -1 : 1, shift = !hole_ ? 0 : leftEnd ? -1 : 1;
    const bool rowFirst = ((step < 0) != (at_.y > target.y)) != hole_;
    const int row = rowFirst ? target.y : at_.y;
    for (int x = at_.x + step; (target.x - x) * step > 0; x += step)
      points_.push_back({x + shift, row});
    points_.push_back({target.x + shift, target.y});
    at_ = target;
  }

  void EndOf(const MaskRun& run, bool left, int rowsOn = 0) {
    LineTo({left ? run.first : run.last, run.row + rowsOn}, left);
  }

  // Before crossing a gap, under it from a left end and over it from a right end.
  void EnterGap(bool left) {
    const int step = left ? -1 : 1;
    at_.x += step;
    if (hole_) return;
    at_.y -= step;
    points_.push_back(at_);
  }

 private:
  Point_struct at_;
  bool hole_;
  std::vector<Point_struct>& points_;
};

void Walk(std::span<const MaskRun> runs, const RunGraph& graph, const RunGraph::Boundary& boundary,
          std::vector<Point_struct>& points) {
  const RunGraph::Place start{boundary.run, true};
  Pen pen({runs[start.run].first, runs[start.run].row}, boundary.hole, points);
  RunGraph::Place place = start;
  do {
    const MaskRun& run = runs[place.run];
    pen.EndOf(run, place.left);
    const RunGraph::Place next = graph.Next(place);
    if (next.run != place.run) {
      if (next.left != place.left) pen.EnterGap(place.left);
    } else if (boundary.hole) {
      const int beyondTip = place.left ? 1 : -1;
      pen.EndOf(run, place.left, beyondTip);
      pen.EndOf(run, next.left, beyondTip);
    }
    place = next;
  } while (place != start);
  pen.EndOf(runs[start.run], /*left=*/true);
}

void AddBoundary(ROI_struct* roi, bool hole, std::span<Point_struct> points, Point_struct offset) {
  for (auto& [x, y] : points) {
    x = Saturate<int32_t>(int64_t{x} + offset.x);
    y = Saturate<int32_t>(int64_t{y} + offset.y);
  }
  ROIContour_struct* contour = AddGrowableROIContour(roi, hole, OVRA_CONTOUR_POLYGON);
  ThrowUnless(contour, kOutOfMemory);
  ThrowIfError(AddROIContourCoordinate(contour, points));
}

std::vector<MaskRun> NonZeroRuns(const_image_matrix<PixelU8> mask) {
  std::vector<MaskRun> runs;
  for (int y = 0; y < mask.height; ++y) {
    const uint8_t* row = mask.row(y);
    for (int x = 0; (x = EndOfRun<uint8_t>(mask.line(y), x, 0)) < mask.width;) {
      const auto* zero = static_cast<const uint8_t*>(std::memchr(row + x, 0, mask.width - x));
      const int end = zero ? int(zero - row) : mask.width;
      runs.push_back({y, x, end - 1});
      x = end;
    }
  }
  return runs;
}

}  // namespace

bool TraceRuns(std::span<const MaskRun> runs, Point_struct offset, const TracingOptions& options,
               ROI_struct* roi) {
  ThrowUnless(runs.size() < UINT32_MAX, kCountTooLarge);
  RunGraph graph(runs);
  std::vector<Point_struct> points;
  size_t room = std::max(options.pointLimit, 0);
  bool fits = true;
  for (const RunGraph::Boundary& boundary : graph.Boundaries(!options.externalOnly)) {
    Walk(runs, graph, boundary, points);
    fits = points.size() <= room;
    if (!fits) points.resize(room);
    room -= points.size();
    if (!points.empty()) AddBoundary(roi, boundary.hole, points, offset);
    if (!fits) break;
  }
  UpdateROIBoundingRect(roi);
  return fits;
}

Status MaskToROIImpl(const GRImage_struct* mask, const TracingOptions& options, ROI_struct* roi,
                     uint32_t* tooManyPoints) {
  return StatusOf([&] {
    if (tooManyPoints) *tooManyPoints = 0;
    ThrowUnless(mask, kNotAnImage);
    ThrowUnless(mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(roi, kNullPointer);
    const bool complete = TraceRuns(NonZeroRuns(PixelsOf<PixelU8>(mask)),
                                    {mask->xOffset, mask->yOffset}, options, roi);
    if (tooManyPoints) *tooManyPoints = !complete;
  });
}
