/*
 * Moves each side of an outline onto the nearby edge from light to dark, then intersects
 * neighbouring sides to get the corners. For a side, a probe line starts outside the symbol and is
 * shifted inwards to find one point on the edge. From that point two arms, one to each end, are
 * swung until they lie along the edge. A side that cannot be probed stays as it was, so the
 * corners can mix refined and original sides.
 */
#include "codes/matrix/datamatrix/first/sides.h"

#include "codes/matrix/datamatrix/first/pixels.h"
#include "geometry/turns.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/regions/raster.h"

namespace {

using Side = RasterLine;

double MeanAlongLine(GreyView crop, Point_struct from, Point_struct to) {
  // With both ends clamped, the pixels between them lie inside the crop too.
  const std::vector<Point_struct> line =
      BuildBresenham({ClampedInto(crop, from), ClampedInto(crop, to)});
  int64_t sum = 0;
  for (const Point_struct p : line) sum += crop(p.x, p.y);
  return double(sum) / double(line.size());
}

// The neighbour of `p` that follows it on a circle about (0, 0); `sense` 1 is clockwise on the
// screen.
Point_struct NextOnCircle(Point_struct p, int radius, int sense) {
  const auto sign = [](int value) { return (value > 0) - (value < 0); };
  // The step follows the tangent: from (5, 1) with sense 1 it is (-1, 1), so the candidates are
  // (4, 2) and (5, 2), and the one nearer to the circle is taken.
  const Point_struct step{-sense * sign(p.y), sense * sign(p.x)}, diagonal = MovedBy(p, step);
  const Point_struct straight = std::abs(p.y) >= std::abs(p.x) ? Point_struct{diagonal.x, p.y}
                                                               : Point_struct{p.x, diagonal.y};
  const auto miss = [&](Point_struct q) {
    return std::abs(SquaredLength(PixelCentre(q)) - double(radius) * radius);
  };
  return miss(diagonal) < miss(straight) ? diagonal : straight;
}

// Swings `end` about `middle` towards the symbol, to where the line between them darkens fastest.
Point_struct AlignEndpoint(GreyView crop, Point_struct middle, Point_struct end,
                           Point_struct inside) {
  constexpr double kHalfArc = 0.174;  // radians
  const PointDouble arm = WayBetween(middle, end);
  const int radius = RoundedDistance(middle, end);
  // The swing starts on the side away from `inside` and ends on the side towards it, so the light
  // surroundings come first and an edge shows as a falling mean.
  const int sense = Cross(WayBetween(middle, inside), arm) > 0 ? -1 : 1;
  const auto turned = [&](double angle) { return NearestPixel(TurnedClockwise(arm, angle)); };
  const PointDouble last = PixelCentre(turned(sense * kHalfArc));
  Point_struct p = turned(-sense * kHalfArc), previous{};
  double steepest = 0, means[2] = {};  // of the two points before
  for (int k = 0; k <= radius; ++k, p = NextOnCircle(p, radius, sense)) {
    const Point_struct point = ClampedInto(crop, MovedBy(middle, p));
    // Compares with the mean two steps back and credits the point between. Means of 200, 180, 90
    // and 80 change by -110 and then -100, so the second point wins.
    const double mean = MeanAlongLine(crop, middle, point), change = mean - means[k % 2];
    if (k >= 2 && change < steepest) steepest = change, end = previous;
    means[k % 2] = mean;
    previous = point;
    // Tested after the measurement, so the first point past the end of the arc still counts. The
    // limit of `radius` steps ends the loop in any case.
    if (sense * Cross(PixelCentre(p), last) < 0) break;
  }
  // Still the end that was passed in if the mean fell nowhere.
  return end;
}

// Copies of the line from `first` to `second`, a pixel apart on the way from `first` to `inner`.
class ProbeLines {
 public:
  ProbeLines(GreyView crop, Point_struct first, Point_struct second, Point_struct inner)
      : crop_(crop), line_(BuildBresenham({first, second})), path_{first, inner} {}

  // The middle of the copy at which dark pixels set in most sharply.
  Point_struct FindStep() const {
    constexpr int kWindow = 5;
    const int copies = int(path_.size());
    double sum = 0, count = 0;
    for (int k = 0; k < copies; ++k) ForEachPixel(k, [&](int value) { sum += value, ++count; });
    const double mean = sum / count;
    // Running totals: entry k + kWindow holds the dark pixels of the copies before copy k.
    std::vector<int> darkBefore{0};  // from copy -kWindow on
    for (int k = -kWindow; k < copies + kWindow; ++k) {
      int dark = darkBefore.back();
      ForEachPixel(k, [&](int value) { dark += value < mean; });
      darkBefore.push_back(dark);
    }
    // The dark pixels in copies k to k + 4 less those in k - 5 to k - 1, which is why copies
    // beyond both ends of the path are counted.
    const auto step = [&](int k) {
      return darkBefore[k + 2 * kWindow] - 2 * darkBefore[k + kWindow] + darkBefore[k];
    };
    int best = 0;
    // A tie goes to the outermost copy.
    for (int k = 1; k < copies; ++k) {
      if (step(k) > step(best)) best = k;
    }
    const Point_struct a = MovedBy(line_.front(), Shift(best)),
                       b = MovedBy(line_.back(), Shift(best));
    return {(a.x + b.x) / 2, (a.y + b.y) / 2};
  }

 private:
  Point_struct Shift(int copy) const {
    const Point_struct p = path_[std::abs(copy)];
    const int sign = copy < 0 ? -1 : 1;
    return {sign * (p.x - path_.start.x), sign * (p.y - path_.start.y)};
  }

  void ForEachPixel(int copy, auto visit) const {
    const Point_struct shift = Shift(copy);
    for (const Point_struct model : line_) {
      if (const Point_struct p = MovedBy(model, shift); IsInside(crop_, p)) visit(crop_(p.x, p.y));
    }
  }

  GreyView crop_;
  std::vector<Point_struct> line_;
  RasterLine path_;
};

// `inside` is a corner of the opposite side.
Side RefineSide(GreyView crop, const Side& side, Point_struct inside, int quietWidth) {
  // Half of a narrower quiet zone is less than a pixel, and coinciding points give no direction
  // inwards.
  if (quietWidth < 2 || SamePixel(side.start, inside)) return side;
  const PointDouble along = WayBetween(side.start, side.end);
  const PointDouble inward = 0.5 * quietWidth * DirectionBetween(side.start, inside);
  const auto probe = [&](PointDouble offset) {
    return ClampedInto(crop, NearestPixel(PixelCentre(side.start) + offset));
  };
  // On a side of 90 pixels with a quiet zone of 10, the probe spans pixels 30 to 60, begins 5
  // pixels outside and ends 5 inside.
  const Point_struct first = probe(along / 3 - inward), second = probe(2 * along / 3 - inward);
  if (SamePixel(first, second)) return side;
  const Point_struct middle = ProbeLines(crop, first, second, probe(along / 3 + inward)).FindStep();
  // Both arms together cover 0.9 of the old length, which keeps them clear of the corners.
  const Point_struct ahead = NearestPixel(PixelCentre(middle) + 0.45 * along);
  if (SamePixel(ahead, middle)) return side;
  const Point_struct behind{2 * middle.x - ahead.x, 2 * middle.y - ahead.y};
  return {AlignEndpoint(crop, middle, ahead, inside), AlignEndpoint(crop, middle, behind, inside)};
}

Point_struct CornerOf(const Side& a, const Side& b) {
  const PointDouble alongA = WayBetween(a.start, a.end), alongB = WayBetween(b.start, b.end);
  const double sine = Cross(alongA, alongB);
  // Parallel sides never cross, and the division below needs a sine other than zero.
  if (sine == 0) return {0, 0};
  return NearestPixel(PixelCentre(b.start) +
                      Cross(WayBetween(a.start, b.start), alongA) / sine * alongB);
}

}  // namespace

Quadrilateral RefineOutline(GreyView crop, const SymbolOutline& outline) {
  const auto& [c, quiet] = outline;
  const Side startA = RefineSide(crop, {c[0], c[1]}, c[3], quiet[0]);
  const Side endB = RefineSide(crop, {c[1], c[2]}, c[0], quiet[1]);
  const Side endA = RefineSide(crop, {c[3], c[2]}, c[0], quiet[2]);
  const Side startB = RefineSide(crop, {c[0], c[3]}, c[1], quiet[3]);
  Quadrilateral corners{CornerOf(startA, startB), CornerOf(startA, endB), CornerOf(endB, endA),
                        CornerOf(startB, endA)};
  if (SignedPolygonArea(std::array{PixelCentre(corners[0]), PixelCentre(corners[1]),
                                   PixelCentre(corners[2]), PixelCentre(corners[3])}) < 0) {
    // Reverses the direction of the outline but leaves the first and third corners in place.
    std::swap(corners[1], corners[3]);
  }
  return corners;
}
