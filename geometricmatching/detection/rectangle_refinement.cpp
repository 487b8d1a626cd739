/*
 * Improves a rough rectangle in three steps. Each side is fitted to the edge points near it,
 * neighbouring sides are intersected for new corners, and the result is scored by how square it is
 * and how much of its outline lies on edges. A side that cannot be fitted well stays as it was.
 */
#include "geometricmatching/detection/rectangle_refinement.h"

#include "geometry/fits/line_fit.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi_shapes.h"

namespace GeometricMatching {
namespace {

// In radians. It bounds how far a fit may turn a side, and is also the corner deviation at which
// the squareness part of the score reaches 0.
constexpr double kLargestTurn = ToRadians(10);

// Those within `reach` pixels of the side.
std::vector<PointFloat> PointsNear(LineSegment side, double reach,
                                   const EdgePointIndex& edgePoints) {
  constexpr double kNearlyLevel = ToRadians(0.1);
  const auto [x, y] = side.Middle();
  const double half = side.Length() / 2;
  const ROIRotatedGeometry band =
      ConvertToROIRotatedRectangle({x - half, y - reach, x + half, y + reach, -side.Angle()});
  std::vector<PointFloat> points;
  const auto append = [&](const auto& edge) { points.push_back(ToFloat(edge.at)); };
  // The band of a nearly level side is an upright box, so a single query covers it. Other bands
  // are searched row by row.
  if (UndirectedDifference(side.Angle(), 0) < kNearlyLevel) {
    edgePoints.ForEachIn({band.left, band.top}, {band.right + 1, band.bottom + 1}, append);
    return points;
  }
  const PointDouble* c = band.corners;
  // Corner 3 is visited before corner 2 to go round the band, and the first is repeated to close
  // it.
  const PolygonRows rows = CalculateEdges(std::array{c[0], c[1], c[3], c[2], c[0]});
  for (int row = rows.firstRow; const auto [first, end] : rows.spans) {
    edgePoints.ForEachIn(PixelCentre({first, row}), PixelCentre({end, row + 1}), append);
    ++row;
  }
  return points;
}

// Of a side that is bowed by 3 pixels some lies out of reach. One that has no gaps is not sought
// further out, where other edges may be.
std::vector<PointFloat> PointsOfSide(LineSegment side, const EdgePointIndex& edgePoints) {
  constexpr double kReach = 3, kFurther = 5, kWithoutGaps = 0.9;  // points a pixel
  const PointDouble step = side.end - side.start;
  // Counts pixels as a raster line does: a side of 60 by 80 has 80, not 100, and 72 points suffice
  // to keep the near band.
  const double pixels = std::max(std::abs(step.x), std::abs(step.y));
  std::vector<PointFloat> points = PointsNear(side, kReach, edgePoints);
  if (double(points.size()) >= kWithoutGaps * pixels) return points;
  return PointsNear(side, kFurther, edgePoints);
}

LineSegment RefitSide(LineSegment side, const EdgePointIndex& edgePoints) {
  constexpr LineFitOptions kOptions{.minimumScore = 950, .pixelRadius = 0.75, .maxIterations = 500};
  LineFit fit;
  const Status status = FitLineImpl(PointsOfSide(side, edgePoints), kOptions, fit,
                                    /*usedPoints=*/nullptr, /*onlyOutliers=*/true);
  // Falls back to the rough side when no line is found or it turns by more than 10 degrees. The
  // fitted segment may run the other way, as only its line matters later.
  if (!HasFoundLine(status) || !fit.valid) return side;
  const LineSegment fitted{ToDouble(fit.segment.start), ToDouble(fit.segment.end)};
  return UndirectedDifference(fitted.Angle(), side.Angle()) > kLargestTurn ? side : fitted;
}

// Looks at the pixel and its eight neighbours, so a curve one pixel off still counts. Places
// outside the image are skipped.
bool EdgeMapHit(GreyPlane edgeMap, PointDouble p) {
  for (const double y : {p.y, p.y - 1, p.y + 1}) {
    if (y < 0 || y > edgeMap.height - 1) continue;
    for (const double x : {p.x, p.x - 1, p.x + 1}) {
      if (x >= 0 && x <= edgeMap.width - 1 && edgeMap(int(x), int(y))) return true;
    }
  }
  return false;
}

// The start counts twice and the end not at all.
double Coverage(GreyPlane edgeMap, PointDouble from, PointDouble to) {
  const RasterLine line{{int(from.x), int(from.y)}, {int(to.x), int(to.y)}};
  uint64_t hits = EdgeMapHit(edgeMap, from);
  for (uint64_t k = 0; k + 1 < line.size(); ++k)
    hits += EdgeMapHit(edgeMap, from + (PixelCentre(line[k]) - PixelCentre(line.start)));
  return double(hits) / line.size();
}

double ScoreOf(GreyPlane edgeMap, const Quadrilateral& corners) {
  const double skew = std::min(CornerDeviation(corners) / kLargestTurn, 1.0);
  double least = 1, sum = 0;
  for (int k = 0; k < 4; ++k) {
    const double coverage = Coverage(edgeMap, corners[k], corners[(k + 1) % 4]);
    least = std::min(least, coverage), sum += coverage;
  }
  // A square, fully covered rectangle scores 1000. With one side wholly bare it gets 1000 * (0.35
  // + 0.4 * 0.5 / 0.75 + 0) = 617. Without any cover and fully skewed it falls to -133.
  return 1000 * (0.35 * (1 - skew) + 0.4 * (sum / 4 - 0.25) / 0.75 + 0.25 * least);
}

}  // namespace

std::optional<DetectedRectangle> RefineRectangleCandidate(GreyPlane edgeMap,
                                                          const EdgePointIndex& edgePoints,
                                                          const Quadrilateral& corners) {
  std::array<LineSegment, 4> sides;
  for (int k = 0; k < 4; ++k) sides[k] = RefitSide({corners[k], corners[(k + 1) % 4]}, edgePoints);

  const double farAway = 2.0 * edgeMap.width + 2.0 * edgeMap.height;
  Quadrilateral met;
  DetectedRectangle refined;
  for (int k = 0; k < 4; ++k) {
    // Corner k is where the side before it meets side k; corner 0 comes from sides 3 and 0.
    met[k] = Intersection(sides[(k + 3) % 4], sides[k]);
    // Written as a negation so that a NaN from parallel sides is turned down too.
    if (!(PointLength(met[k]) <= farAway)) return {};
    refined.corners[k] = ToFloat(met[k]);
  }
  LineSegment width{met[1], met[2]}, height{met[0], met[1]};
  // Width is the longer side by definition, whichever corner came first.
  if (height.Length() > width.Length()) std::swap(width, height);
  refined.angle = -ToDegrees(width.Angle());
  refined.width = width.Length(), refined.height = height.Length();
  refined.score = ScoreOf(edgeMap, met);
  return refined;
}

}  // namespace GeometricMatching
