// Masks become regions.
#include <algorithm>

#include "frame/regions/particle_runs.h"
#include "frame/regions/roi_masks.h"
#include "frame/regions/run_graph.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Collects the points of one boundary. Around a hole they lie one pixel beside the runs' ends.
class Pen {
 public:
  // The list is borrowed and emptied, so one list serves many boundaries. The start itself is not
  // added until the first LineTo.
  Pen(Point_struct start, bool hole, LargeVector<Point_struct>& points)
      : at_(start), hole_(hole), points_(points) {
    points_.clear();
  }

  // Along a row, with the diagonal step first or last so that all points lie on the right side.
  void LineTo(Point_struct target, bool leftEnd) {
    const int step = at_.x > target.x ? -1 : 1, outwards = leftEnd ? -1 : 1;
    const int shift = hole_ ? outwards : 0;
    // An outline from (5, 0) to (2, 1) goes down first, through (4, 1) and (3, 1). From (2, 0) to
    // (5, 1) it stays up, through (3, 0) and (4, 0). Both keep to pixels of the particle; a hole
    // needs the opposite choice.
    const bool rowFirst = ((step < 0) != (at_.y > target.y)) != hole_;
    const int row = rowFirst ? target.y : at_.y;
    for (int x = at_.x + step; (target.x - x) * step > 0; x += step)
      points_.push_back({x + shift, row});
    points_.push_back({target.x + shift, target.y});
    // Kept without the shift, which depends on the end being approached and is applied as points
    // are added.
    at_ = target;
  }

  void EndOf(const PixelRun& run, bool left, int rowsOn = 0) {
    // The end of a run is exclusive, so its last pixel is at end - 1.
    LineTo({left ? run.begin : run.end - 1, run.y + rowsOn}, left);
  }

  // Before crossing a gap; an outline passes under it from a left end, over it from a right end.
  void EnterGap(bool left) {
    // From a left end the step goes left and, for an outline, one row down; from a right end it
    // goes right and one row up. A hole's boundary lies in the gap itself and needs no change of
    // row.
    const int step = left ? -1 : 1;
    at_.x += step;
    if (hole_) return;
    at_.y -= step;
    points_.push_back(at_);
  }

 private:
  Point_struct at_;
  bool hole_;
  LargeVector<Point_struct>& points_;
};

void ListPoints(PixelRuns runs, const RunGraph& graph, RunEnd start, bool hole,
                LargeVector<Point_struct>& points) {
  const PixelRun& first = runs[start.run()];
  Pen pen({first.begin, first.y}, hole, points);
  graph.Walk(start, [&](RunEnd place, RunEnd next) {
    const PixelRun& run = runs[place.run()];
    pen.EndOf(run, place.left());
    // Three cases: the same end of another run needs no extra point, the opposite end of another
    // run means a gap, and the other end of the same run is a tip.
    if (next.run() != place.run()) {
      if (next.left() != place.left()) pen.EnterGap(place.left());
    } else if (hole) {
      // A hole's boundary must go round the tip in the next row. For pixels 5 to 7 of row 3,
      // reached by the left end, it turns at (4, 4) and (8, 4).
      const int beyondTip = place.left() ? 1 : -1;
      pen.EndOf(run, place.left(), beyondTip);
      pen.EndOf(run, next.left(), beyondTip);
    }
  });
  // Draws the last stroke and so repeats the starting point.
  pen.EndOf(first, /*left=*/true);
}

void AddBoundary(ROI_struct* roi, bool hole, std::span<Point_struct> points, Point_struct offset) {
  for (auto& [x, y] : points) {
    // The points are moved in place; a sum beyond 32 bits stops at the limit instead of wrapping.
    x = Saturate<int32_t>(int64_t{x} + offset.x);
    y = Saturate<int32_t>(int64_t{y} + offset.y);
  }
  ROIContour_struct* contour = AddGrowableROIContour(roi, hole, OVRA_CONTOUR_POLYGON);
  ThrowUnless(contour, kOutOfMemory);
  ThrowIfError(AddROIContourCoordinate(contour, points));
}

// Adds each particle's outline and then its holes until the points run out; returns false if a
// boundary was cut short or left out.
bool TraceParticles(const ParticleRuns& particles, Point_struct offset,
                    const TracingOptions& options, ROI_struct* roi) {
  RunGraph graph;
  LargeVector<Point_struct> points;
  // One allowance for all boundaries together, with a negative limit taken as 0.
  size_t room = std::max(options.pointLimit, 0);
  bool fits = true;
  for (int32_t i = 0; fits && i < particles.count(); ++i) {
    const auto trace = [&](RunEnd start, bool hole) {
      ListPoints(particles[i], graph, start, hole, points);
      fits = points.size() <= room;
      // The boundary that exceeds the allowance keeps its first points. With a limit of 10, an
      // outline of 8 leaves 2 for the hole after it.
      if (!fits) points.resize(room);
      room -= points.size();
      if (!points.empty()) AddBoundary(roi, hole, points, offset);
    };
    // Must agree with the connectivity the particles were labelled with, or runs that touch
    // diagonally would stay unlinked.
    graph.Link(particles[i], /*eightConnected=*/true);
    trace(RunGraph::kStartOfOutline, /*hole=*/false);
    if (options.externalOnly) continue;
    for (const RunEnd start : graph.FindHoles()) {
      if (fits) trace(start, /*hole=*/true);
    }
  }
  UpdateROIBoundingRect(roi);
  return fits;
}

}  // namespace

bool TraceRuns(PixelRuns runs, Point_struct offset, const TracingOptions& options,
               ROI_struct* roi) {
  const ParticleRuns particles(LabelledRuns(runs, /*eightConnected=*/true));
  return TraceParticles(particles, offset, options, roi);
}

Status MaskToROIImpl(const GRImage_struct* mask, const TracingOptions& options, ROI_struct* roi,
                     uint32_t* tooManyPoints) {
  return StatusOf([&] {
    // Cleared before the checks, so a failed call leaves 0 behind.
    if (tooManyPoints) *tooManyPoints = 0;
    ThrowUnless(mask, kNotAnImage);
    ThrowUnless(mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(roi, kNullPointer);
    const ParticleRuns particles(LabelledRuns(mask, /*eightConnected=*/true));
    const bool complete = TraceParticles(particles, {mask->xOffset, mask->yOffset}, options, roi);
    // Running out of points is no error: the region keeps what fitted and the flag is set.
    if (tooManyPoints) *tooManyPoints = !complete;
  });
}
