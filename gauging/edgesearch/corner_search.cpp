/*
 * Searches a path again about its corners and adds the edges that a search along the sides left
 * out. For each bend that is gentle enough, Run lays points from one side over the corner to the
 * other and lets a second EdgeSearch with the same settings work along them. AddIfMissing turns a
 * find's place in that short profile into a position on the whole path. The edges already found
 * must be in ascending order of position, which the insertion keeps.
 */
#include "gauging/edgesearch/corner_search.h"

#include "gauging/edgesearch/segments.h"

namespace {

using Points = std::vector<PointFloat>;

constexpr double kStepsFromCorner = 1.5;  // what the sides leave out lies nearer
constexpr int kStepsBesideKernel = 8;     // extrema that merge mostly lie nearer
constexpr int kStepsOfBend = 3;           // tell the directions also on a staircase of pixels
// Lets bends of up to 60 degrees pass.
constexpr float kCosineOfGentleBend = 0.5f;
constexpr double kOneEdge = 3.5;  // pixels between two finds of the same edge, or its shoulder

class CornerSearch {
 public:
  CornerSearch(EdgeSearch& found, const Points& corners)
      : found_(found),
        corners_(corners),
        last_(std::ssize(corners) - 1),
        closed_(corners.front() == corners.back()),
        reach_(int(found.kernelSize / 2) + kStepsBesideKernel),
        around_(found.settings()),
        convert_{found.calibration},
        walked_(corners.size()),
        realWalked_(corners.size()) {
    // Running totals: corners at (0, 0), (3, 4) and (3, 10) give 0, 5 and 11. realWalked_ holds
    // the same between converted points.
    for (int64_t i = 1; i <= last_; ++i) {
      walked_[i] = walked_[i - 1] + SegmentLength(corners[i - 1], corners[i]);
      realWalked_[i] = realWalked_[i - 1] + RealLength(corners[i - 1], corners[i]);
    }
  }

  void Run(const GRImage_struct* image) {
    // The ends of an open path are no corners. On a closed one the last corner stands for the
    // first as well.
    for (int64_t i = 1; i < last_ + closed_; ++i) {
      if (corners_[i] == corners_[i - 1]) continue;
      // StepsFrom goes outwards from the corner, hence the reversal. The corner ends up at index
      // reach_, from which BendsGently and AddIfMissing count: with a kernel of 5 that is 10 of 21
      // points.
      Points points = StepsFrom(i, -1);
      std::ranges::reverse(points);
      points.push_back(corners_[i]);
      std::ranges::copy(StepsFrom(i, 1), std::back_inserter(points));
      if (!BendsGently(points)) continue;
      around_.FindEdgesAlongPointPath(image, points);
      for (size_t k = 0; k < around_.edges.size(); ++k) {
        if (!IsShoulder(k)) AddIfMissing(k, i);
      }
    }
  }

 private:
  double RealLength(PointFloat from, PointFloat to) {
    return SegmentLength(convert_.ToRealWorld(from), convert_.ToRealWorld(to));
  }

  // Points about a pixel apart from a corner over those that follow it, or with a `turn` of -1 over
  // those before it; where the path ends, straight on.
  Points StepsFrom(int64_t corner, int turn) const {
    const size_t count = reach_;
    PointFloat direction{};
    Points steps;
    while (steps.size() < count) {
      const PointFloat start = corners_[corner];
      // A closed path repeats its first corner at last_, so the remainder steps over the copy:
      // after last_ comes 1, and before 0 comes last_ - 1.
      const int64_t next = closed_ ? PositiveRemainder(corner + turn, last_) : corner + turn;
      if (next < 0 || next > last_) {
        for (float k = 1; steps.size() < count; ++k)
          steps.push_back(MovedAlong(start, direction, k));
        break;
      }
      const auto side = SearchSegment::Between(start, corners_[next]);
      // Whole steps that end on the next corner: a side of 5.7 gets 5 of 1.14 each. A side shorter
      // than a pixel gets none, and the walk goes on to the next.
      const float sideSteps = std::floor(side.length);
      for (float k = 1; k <= sideSteps && steps.size() < count; ++k)
        steps.push_back(MovedAlong(start, side.direction, side.length * k / sideSteps));
      if (side.length > 0) direction = side.direction;
      corner = next;
    }
    return steps;
  }

  bool BendsGently(const Points& points) const {
    const PointFloat corner = points[reach_];
    const PointFloat before = UnitDirection(points[reach_ - kStepsOfBend], corner);
    const PointFloat after = UnitDirection(corner, points[reach_ + kStepsOfBend]);
    return before.x * after.x + before.y * after.y >= kCosineOfGentleBend;
  }

  static bool IsSameEdge(const EdgeRecord& a, const EdgeRecord& b, double apart) {
    return a.rising == b.rising && std::abs(apart) < kOneEdge;
  }

  // Beside a stronger edge of the same slope, which another corner or a side brings.
  bool IsShoulder(size_t index) const {
    const std::vector<EdgeRecord>& edges = around_.edges;
    const auto isBeside = [&](size_t other) {
      return other < edges.size() && edges[other].strength > edges[index].strength &&
             IsSameEdge(edges[other], edges[index], edges[other].position - edges[index].position);
    };
    // For index 0 the subtraction wraps to a huge number, which isBeside refuses as out of range.
    return isBeside(index + 1) || isBeside(index - 1);
  }

  bool IsFound(const EdgeRecord& edge, size_t place) const {
    const std::vector<EdgeRecord>& edges = found_.edges;
    const double length = walked_[last_];
    const auto isNear = [&](const EdgeRecord& other) {
      const double apart = other.position - edge.position;
      // The shorter way round counts: on a closed path of length 100, edges at 1 and 99 are 2
      // apart.
      return IsSameEdge(edge, other, closed_ ? std::remainder(apart, length) : apart);
    };
    const size_t count = edges.size();
    // In a sorted list only the neighbours of the place can be near enough to matter. The
    // remainder makes the last edge a neighbour of the first.
    return count > 0 &&
           (isNear(edges[place % count]) || isNear(edges[(place + count - 1) % count]));
  }

  void AddIfMissing(size_t index, int64_t corner) {
    EdgeRecord edge = around_.edges[index];
    // Signed steps from the corner: with a reach of 10, index 11 and an offset of 0.25 give 1.25,
    // which is kept. What lies farther off is left to the sides.
    const double steps = double(edge.profileIndex) - reach_ + edge.subPixelOffset;
    if (std::abs(steps) > kStepsFromCorner) return;
    const auto placed = [&](const std::vector<double>& walked, double fromCorner) {
      const double position = walked[corner] + std::copysign(fromCorner, steps);
      return closed_ && position >= walked[last_] ? position - walked[last_] : position;
    };
    // Measured between the points, since a step need not be one pixel long; `steps` gives just the
    // sign.
    edge.position = placed(walked_, SegmentLength(corners_[corner], edge.point));
    // The last corners of a closed path bring what lies before its start.
    if (edge.position < 0 || edge.position > walked_[last_]) return;

    std::vector<EdgeRecord>& edges = found_.edges;
    const auto next = std::ranges::lower_bound(edges, edge.position, {}, &EdgeRecord::position);
    // Kept as an index, because the insertion invalidates `next` and calibratedEdges needs its
    // entry at the same place.
    const auto place = next - edges.begin();
    if (IsFound(edge, place)) return;
    edges.insert(next, edge);
    if (!found_.calibration.IsCalibrated()) return;
    EdgeRecord real = around_.calibratedEdges[index];
    real.position = placed(realWalked_, RealLength(corners_[corner], edge.point));
    found_.calibratedEdges.insert(found_.calibratedEdges.begin() + place, real);
  }

  EdgeSearch& found_;
  const Points& corners_;
  const int64_t last_;
  const bool closed_;
  const int reach_;  // steps either way
  EdgeSearch around_;
  PointConverter convert_;
  std::vector<double> walked_, realWalked_;  // to each corner
};

}  // namespace

void AddEdgesAtCorners(EdgeSearch& search, const GRImage_struct* image, const Points& corners) {
  const auto differs = [&](PointFloat corner) { return corner != corners.front(); };
  const bool hasCorners = corners.size() > 2 && std::ranges::any_of(corners, differs);
  // Bounds the walk about each corner, which takes half a kernel and 8 steps either way.
  const bool kernelFits = search.kernelSize <= int64_t{image->width} + image->height;
  if (hasCorners && kernelFits) CornerSearch(search, corners).Run(image);
}
