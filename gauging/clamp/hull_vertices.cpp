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

constexpr double kBorder = 1.5;  // pixels; this near, a point lies on it

enum class Place {
  kInside,
  kOnBorder,
  kOnJawSide  // the left or right side of the region, away from its corners
};

Place PlaceInRegion(const Scene& scene, PointDouble pixel) {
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
  if (!(length > kTiny)) return false;  // the points of subpixel curves can be close
  const double reach = 0.5 * std::min(length, 10.);
  const float threshold = 0.65f * scene.edgeThreshold * (reach < 1 ? 0.5f : 1);
  const PointDouble step = std::max(reach, 1.) / length * (b - a);
  EdgeSearch search(scene.image->type);
  return search.MeasureLineScore(scene.image, {ToFloat(a), ToFloat(a + step)}) > threshold ||
         search.MeasureLineScore(scene.image, {ToFloat(b - step), ToFloat(b)}) > threshold;
}

double AngleBetween(double a, double b) { return std::abs(std::remainder(a - b, 360)); }

// How the top and the bottom of the region run in the hull's plane, where a perspective turns them
// against its left and right.
double BorderAngleAt(const Scene& scene, PointDouble pixel) {
  const PointDouble half = kDirectionReach * DirectionAt(scene.angle);
  return AngleOfVectorDegrees(scene.plane.FromPixels(pixel + half) -
                              scene.plane.FromPixels(pixel - half));
}

// A cut side says nothing of the object. It is turned to the direction of the jaws, if the vertex
// has that direction and not the border's; otherwise it becomes the real side.
void SnapVertexAngles(HullVertex& vertex, double jaw, double border, double cutLength) {
  constexpr double kAngleError = 1.5;
  // The cut runs as the border does, but both ends need only be near it.
  const double cutError = std::max(kAngleError, ToDegrees(kBorder / cutLength));
  double& cut = vertex.inIsReal ? vertex.out : vertex.in;
  const double real = vertex.inIsReal ? vertex.in : vertex.out;
  const auto spans = [&](double angle) {
    return CircularLE(vertex.in, angle) && CircularLE(angle, vertex.out);
  };
  const auto spansClearly = [&](double angle) {
    return AngleBetween(cut, angle) > cutError && AngleBetween(real, angle) > kAngleError &&
           spans(angle);
  };
  if (!spans(jaw)) jaw = OppositeAngle(jaw);
  const bool snaps = spans(jaw) && !spansClearly(border) && !spansClearly(OppositeAngle(border)) &&
                     AngleBetween(cut, jaw) > 0.25;
  // Past the real side, by however little, the vertex would have no angles.
  const bool isRealSide = CircularLE(jaw, real) && CircularLE(real, jaw);
  cut = snaps && !isRealSide ? jaw : real;
}

bool IsSpike(const HullVertex& vertex) {
  double turn = vertex.out - vertex.in;
  if (turn < 0) {
    turn += 360;
  } else if (turn > 270) {
    turn = 360 - turn;
  }
  return turn > 160 && turn < 180;
}

}  // namespace

std::vector<HullVertex> BuildHullVertices(const Scene& scene, std::vector<PointDouble> points) {
  ThrowUnless(points.size() >= 4, kClampNoEdges);
  const auto hull = ConvexHull<Turning::kCounterClockwise>(std::move(points), /*leastTurn=*/0.01);
  ThrowUnless(hull.size() >= 3 && IsSpreadBothWays(hull), kClampNoEdges);

  struct Side {
    double angle, length;
    bool isReal;
  };
  const auto sideAfter = [&](size_t i) -> Side {
    const PointDouble next = hull[(i + 1) % hull.size()], pixel = scene.plane.ToPixels(hull[i]);
    return {AngleOfVectorDegrees(hull[i] - next), PointLength(hull[i] - next),
            PlaceInRegion(scene, pixel) == Place::kInside ||
                HasContrastNearSegmentEnds(scene, pixel, scene.plane.ToPixels(next))};
  };
  std::vector<HullVertex> vertices;
  Side in = sideAfter(hull.size() - 1);
  for (size_t i = 0; i < hull.size(); ++i) {
    const Side out = sideAfter(i);
    HullVertex vertex{hull[i], in.angle, out.angle, in.isReal, out.isReal};
    const PointDouble pixel = scene.plane.ToPixels(hull[i]);
    const bool onJawSide = PlaceInRegion(scene, pixel) == Place::kOnJawSide;
    if (!onJawSide && in.isReal != out.isReal) {
      SnapVertexAngles(vertex, WrappedOnce(scene.angle + 90), BorderAngleAt(scene, pixel),
                       in.isReal ? out.length : in.length);
    }
    if (onJawSide || IsSpike(vertex)) vertex.inIsReal = vertex.outIsReal = false;
    vertices.push_back(vertex);
    in = out;
  }
  return vertices;
}

}  // namespace Clamp
