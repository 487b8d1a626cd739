#include "gauging/clamp/stages.h"
#include "gauging/edgesearch/edge_search.h"
#include "geometry/convex_hull.h"
#include "geometry/solvers/directions.h"

namespace Clamp {
namespace {

bool IsSpreadBothWays(std::span<const PointDouble> hull) {
  constexpr double kLeastSpread = 2;
  const auto count = double(hull.size());
  PointDouble sum{}, spread{};
  for (const PointDouble p : hull) sum = sum + p;
  for (const PointDouble p : hull)
    spread = spread + PointDouble{std::abs(p.x - sum.x / count), std::abs(p.y - sum.y / count)};
  return spread.x / count >= kLeastSpread && spread.y / count >= kLeastSpread;
}

enum class Place {
  kInside,
  kOnBorder,
  kOnJawSide  // the left or right side of the region, away from its corners
};

Place PlaceInRegion(const Scene& scene, PointDouble pixel) {
  constexpr double kBorder = 1.5;
  const PointDouble* corners = scene.shape.corners;
  const auto distanceTo = [&](int from, int to) {
    const PointDouble side = corners[to] - corners[from];
    return std::abs(Cross(side, pixel - corners[from])) / PointLength(side);
  };
  const double toTopOrBottom = std::min(distanceTo(0, 1), distanceTo(3, 2));
  if (std::min(distanceTo(1, 3), distanceTo(2, 0)) < kBorder) {
    const double corner = std::clamp(0.05 * PointLength(corners[1] - corners[0]), 1., 5.);
    return toTopOrBottom > corner ? Place::kOnJawSide : Place::kOnBorder;
  }
  return toTopOrBottom < kBorder ? Place::kOnBorder : Place::kInside;
}

bool HasContrastNearSegmentEnds(const Scene& scene, PointDouble a, PointDouble b) {
  const double length = PointLength(b - a);
  if (!(length + kTiny >= 1)) return false;
  const double reach = 0.5 * std::min(length, 10.);
  const float threshold = 0.65f * scene.edgeThreshold * (reach < 1 ? 0.5f : 1);
  const PointDouble step = std::max(reach, 1.) / length * (b - a);
  EdgeSearch search(scene.image->type);
  return search.MeasureLineScore(scene.image, ToFloat(a), ToFloat(a + step)) > threshold ||
         search.MeasureLineScore(scene.image, ToFloat(b - step), ToFloat(b)) > threshold;
}

// A cut side says nothing of the object. It is turned to the direction of the jaws, if the vertex
// has that direction and not the region's; otherwise it becomes the real side.
void SnapVertexAngles(HullVertex& vertex, double regionAngle) {
  const auto spans = [&](double angle) {
    return CircularLE(vertex.in, angle) && CircularLE(angle, vertex.out);
  };
  const auto spansClearly = [&](double angle) {
    return std::abs(vertex.out - angle) > 1.5 && std::abs(vertex.in - angle) > 1.5 && spans(angle);
  };
  double jaw = WrappedOnce(regionAngle + 90);
  if (!spans(jaw)) jaw = OppositeAngle(jaw);
  double& cut = vertex.inIsReal ? vertex.out : vertex.in;
  const bool snaps = spans(jaw) && !spansClearly(regionAngle) &&
                     !spansClearly(OppositeAngle(regionAngle)) && std::abs(cut - jaw) > 0.25;
  cut = snaps ? jaw : vertex.inIsReal ? vertex.in : vertex.out;
}

bool IsSpike(const HullVertex& vertex) {
  double turn = vertex.out - vertex.in;
  turn = turn < 0 ? turn + 360 : turn > 270 ? 360 - turn : turn;
  return turn > 160 && turn < 180;
}

}  // namespace

std::vector<HullVertex> BuildHullVertices(const Scene& scene, std::vector<PointDouble> points) {
  ThrowUnless(points.size() >= 4, kClampNoEdges);
  const auto hull = ConvexHull<Turning::kCounterClockwise>(std::move(points), /*leastTurn=*/0.01);
  ThrowUnless(hull.size() >= 3 && IsSpreadBothWays(hull), kClampNoEdges);

  const PointDouble lastPixel = scene.plane.ToPixels(hull.back());
  HullVertex vertex{};
  vertex.out = AngleOfVectorDegrees(hull.back() - hull[0]);
  vertex.outIsReal = PlaceInRegion(scene, lastPixel) == Place::kInside ||
                     HasContrastNearSegmentEnds(scene, scene.plane.ToPixels(hull[0]), lastPixel);
  std::vector<HullVertex> vertices;
  for (size_t i = 0; i < hull.size(); ++i) {
    const PointDouble next = hull[(i + 1) % hull.size()], pixel = scene.plane.ToPixels(hull[i]);
    const Place place = PlaceInRegion(scene, pixel);
    const bool real = place == Place::kInside ||
                      HasContrastNearSegmentEnds(scene, pixel, scene.plane.ToPixels(next));
    vertex = {hull[i], vertex.out, AngleOfVectorDegrees(hull[i] - next), vertex.outIsReal, real};
    if (place != Place::kOnJawSide && vertex.inIsReal != vertex.outIsReal)
      SnapVertexAngles(vertex, scene.angle);
    if (place == Place::kOnJawSide || IsSpike(vertex)) vertex.inIsReal = vertex.outIsReal = false;
    vertices.push_back(vertex);
  }
  return vertices;
}

}  // namespace Clamp
