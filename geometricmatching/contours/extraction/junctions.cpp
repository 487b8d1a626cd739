#include "geometricmatching/contours/extraction/junctions.h"

#include "geometricmatching/contours/extraction/end_grid.h"

namespace GeometricMatching {
namespace {

constexpr double kTouchRadius = 1.5;  // a little more than Touch asks for
constexpr int kJunctionRadius = 4;
constexpr size_t kShortestPiece = 2;

bool Touch(PointDouble a, PointDouble b) { return SquaredLength(a - b) < 2; }

EndGrid GridOfOpenEnds(std::span<const ModelCurve> curves) {
  EndGrid grid(curves);
  for (uint32_t i = 0; i < curves.size(); ++i) {
    if (curves[i].closed) continue;
    for (const CurveEnd end : kBothEnds) grid.Insert(FromEnd(curves[i].points, end), {i, end});
  }
  return grid;
}

// Whether `point` touches one of the points up to `reach` places from `index`. The farthest come
// first: that is where a curve running alongside has got to.
bool TouchesNear(std::span<const PointDouble> points, size_t index, size_t reach,
                 PointDouble point) {
  for (size_t k = reach + 1; k-- > 0;) {
    if (k <= index && Touch(points[index - k], point)) return true;
    if (index + k < points.size() && Touch(points[index + k], point)) return true;
  }
  return false;
}

// Removes the points that follow `along` from its point `index`, which that end touches.
void TrimOverlap(std::vector<PointDouble>& points, CurveEnd end, std::span<const PointDouble> along,
                 size_t index) {
  size_t count = 1;
  while (count < points.size() && TouchesNear(along, index, count, FromEnd(points, end, count)))
    ++count;
  const auto first = end == CurveEnd::kFirst ? points.begin() : points.end() - count;
  points.erase(first, first + count);
}

// A curve that lies wholly along another is left empty, and so takes nothing from that other.
void RemoveOverlaps(std::vector<ModelCurve>& curves) {
  EndGrid grid = GridOfOpenEnds(curves);
  std::vector<EndId> touched;
  for (uint32_t own = 0; own < curves.size(); ++own) {
    const std::span<const PointDouble> along = curves[own].points;
    for (size_t i = 0; i < along.size(); ++i) {
      touched.clear();
      grid.ForEachNear(along[i], kTouchRadius, [&](EndId id) {
        const auto& points = curves[id.curve].points;
        if (points.empty()) return false;
        const bool touches = id.curve != own && Touch(FromEnd(points, id.end), along[i]);
        if (touches) touched.push_back(id);
        return !touches;
      });
      std::ranges::sort(touched);
      for (const EndId id : touched) {
        std::vector<PointDouble>& points = curves[id.curve].points;
        if (!points.empty()) TrimOverlap(points, id.end, along, i);
        if (!points.empty()) grid.Insert(FromEnd(points, id.end), id);
      }
    }
  }
}

// The indices of the inner points nearest to the ends of other curves, ascending.
std::vector<size_t> FindJunctions(std::span<const ModelCurve> curves, uint32_t own, EndGrid& grid) {
  constexpr double kTooFar = kJunctionRadius * kJunctionRadius;
  const std::span<const PointDouble> points = curves[own].points;
  std::vector<size_t> junctions;
  double lastSquared = 0;
  for (size_t i = 1; i + 1 < points.size(); ++i) {
    double squared = kTooFar;
    grid.ForEachNear(points[i], kJunctionRadius, [&](EndId id) {
      const PointDouble end = FromEnd(curves[id.curve].points, id.end);
      if (id.curve != own) squared = std::min(squared, SquaredLength(end - points[i]));
      return true;
    });
    const bool sameJunction = !junctions.empty() && i - junctions.back() <= kJunctionRadius;
    if (squared >= (sameJunction ? lastSquared : kTooFar)) continue;
    if (sameJunction) junctions.pop_back();
    junctions.push_back(i);
    lastSquared = squared;
  }
  return junctions;
}

void SplitAt(std::vector<ModelCurve>& curves, size_t own, std::vector<size_t> junctions) {
  if (junctions.empty()) return;
  if (curves[own].closed) {
    const size_t shift = curves[own].points.size() - junctions.back();
    curves.push_back(SplitModelCurveAt(curves[own], junctions.back()));
    own = curves.size() - 1;
    junctions.pop_back();
    for (size_t& index : junctions) index += shift;
  }
  for (; !junctions.empty(); junctions.pop_back())
    curves.push_back(SplitModelCurveAt(curves[own], junctions.back()));
  // Junctions lie inside and apart, so only the first piece can be too short.
  if (curves[own].points.size() < kShortestPiece) curves[own].points.clear();
}

void SplitAtJunctions(std::vector<ModelCurve>& curves) {
  EndGrid grid = GridOfOpenEnds(curves);
  std::vector<std::vector<size_t>> junctions;
  for (uint32_t i = 0; i < curves.size(); ++i) junctions.push_back(FindJunctions(curves, i, grid));
  for (size_t i = 0; i < junctions.size(); ++i) SplitAt(curves, i, std::move(junctions[i]));
}

}  // namespace

void RemoveOverlapsAndSplit(std::vector<ModelCurve>& curves) {
  RemoveOverlaps(curves);
  EraseEmptyCurves(curves);
  SplitAtJunctions(curves);
  EraseEmptyCurves(curves);
}

}  // namespace GeometricMatching
