/*
 * Measures edges in a grey image: how strong they are, which way they face and where they run
 * between the pixels. To place a point, the fall of brightness around its pixel gives a direction,
 * seven samples along it give a profile, and the steepest place of the profile gives a shift of at
 * most one pixel. That exists twice, for one point and for eight at a time, and MoveOntoEdge picks
 * between them. The two must change together. CurveOfPixels ties the steps into a finished curve.
 */
#include "geometricmatching/curves/edge_points.h"

#include <algorithm>
#include <cstring>

#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

KERNEL_INLINE int Bilinear(int a, int b, int c, int d, double fx, double fy) {
  // The weights add up to 1, so the result stays within the range of the four values; 0.5 turns
  // the cut into rounding. With 10 on the left, 20 on the right and fx = 0.25, 12.5 becomes 13.
  return int(a * (1 - fx) * (1 - fy) + b * fx * (1 - fy) + c * (1 - fx) * fy + d * fx * fy + 0.5);
}

// Rounded to a grey level. Neighbours without weight are not read. Around a plane that is part of a
// larger one, positions may be negative.
int SampleBilinear(GreyPlane pixels, PointDouble at) {
  // The cast cuts towards zero, so negative fractions need one less: -0.25 is cut to 0 and
  // corrected to -1, which leaves fx = 0.75.
  const auto floor = [](double value) { return int(value) - (value < int(value)); };
  const int x = floor(at.x), y = floor(at.y);
  const double fx = at.x - x, fy = at.y - y;
  const uint8_t* p = &pixels(x, y);
  // An offset of 0 reads the same pixel again, so a point exactly on the last column or row needs
  // nothing beyond it.
  const ptrdiff_t right = fx > 0, down = fy > 0 ? pixels.step : 0;
  return Bilinear(p[0], p[right], p[down], p[down + right], fx, fy);
}

// Ten times the fall of the line that best fits five values; the middle one has no weight.
KERNEL_INLINE double Fall(int a, int b, int d, int e) { return 2 * (a - e) + b - d; }
// Along a row with a step of 1, down a column with that of the plane. Positive where it gets
// darker along the step: 50, 40, 30, 20, 10 gives 2 * 40 + 20 = 100, a fall of 10 per pixel.
KERNEL_INLINE double Fall(const uint8_t* p, ptrdiff_t step) {
  return Fall(p[-2 * step], p[-step], p[step], p[2 * step]);
}

// Where the parabola through the slopes of a profile has its vertex, from the middle.
KERNEL_INLINE double ShiftOfEdge(const int (&profile)[7]) {
  const auto& [a, b, c, d, e, f, g] = profile;
  // Three windows of five values overlap in the seven, one pixel apart. Slopes of 60, 100 and 80
  // give -20 / -120, a shift of 1/6 towards the greater neighbour. If the slopes lie on a line the
  // divisor is 0, and the infinity or NaN must fail the callers' test for at most 1.
  const double before = Fall(a, b, d, e), here = Fall(b, c, e, f), after = Fall(c, d, f, g);
  return (before - after) / (2 * (before - 2 * here + after));
}

bool LiesOn(GreyPlane pixels, PointDouble p) {
  return p.x >= 0 && p.x <= pixels.width - 1 && p.y >= 0 && p.y <= pixels.height - 1;
}

constexpr int kLanes = 8;
constexpr int kLaneMargin = 4;  // a profile reaches 3 pixels far, and reads one more

// LocateEdgeAlongGradient for kLanes points that are no nearer to a border than the margin.
KERNEL void LocateInLanes(GreyPlane pixels, PointDouble* points) {
  int x[kLanes], y[kLanes];
  double downX[kLanes], downY[kLanes];
  for (int i = 0; i < kLanes; ++i) {
    x[i] = int(points[i].x), y[i] = int(points[i].y);
    const uint8_t* pixel = &pixels(x[i], y[i]);
    downX[i] = Fall(pixel, 1), downY[i] = Fall(pixel, pixels.step);
  }
  LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
    const double squared = downX[i] * downX[i] + downY[i] * downY[i];
    const double length = std::sqrt(squared > 0 ? squared : 1);  // even ground stays even
    downX[i] /= length, downY[i] /= length;
  }
  constexpr int kSamples = 7;
  double fx[kSamples][kLanes], fy[kSamples][kLanes];
  int columns[kSamples][kLanes], rows[kSamples][kLanes], profiles[kSamples][kLanes];
  for (int k = 0; k < kSamples; ++k) {
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
      // The margin keeps u and v positive, so here a plain cast rounds down, as the floor in
      // SampleBilinear does.
      const double u = x[i] + (k - 3) * downX[i], v = y[i] + (k - 3) * downY[i];
      columns[k][i] = int(u), rows[k][i] = int(v);
      fx[k][i] = u - int(u), fy[k][i] = v - int(v);
    }
  }
  // In a loop of its own: a vector that is read right after its elements were written must wait.
  uint16_t upper[kSamples][kLanes], lower[kSamples][kLanes];  // two neighbours each
  for (int k = 0; k < kSamples; ++k) {
    for (int i = 0; i < kLanes; ++i) {
      // Both pixels of a pair are read even if one has no weight, unlike in SampleBilinear. That
      // is why the margin is one more than the reach of the profile.
      const uint8_t* pixel = &pixels(columns[k][i], rows[k][i]);
      std::memcpy(&upper[k][i], pixel, 2), std::memcpy(&lower[k][i], pixel + pixels.step, 2);
    }
  }
  for (int k = 0; k < kSamples; ++k) {
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
      // The low byte is the left pixel of the pair, which holds where the low byte comes first in
      // memory.
      profiles[k][i] = Bilinear(upper[k][i] & 255, upper[k][i] >> 8, lower[k][i] & 255,
                                lower[k][i] >> 8, fx[k][i], fy[k][i]);
    }
  }
  LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
    const double shift =
        ShiftOfEdge({profiles[0][i], profiles[1][i], profiles[2][i], profiles[3][i], profiles[4][i],
                     profiles[5][i], profiles[6][i]});
    // On even ground the seven samples are equal and the shift is 0 / 0. NaN fails the comparison,
    // so the point stays on its pixel, as with the early return in LocateEdgeAlongGradient.
    const double kept = std::abs(shift) <= 1 ? shift : 0;
    points[i] = {x[i] + kept * downX[i], y[i] + kept * downY[i]};
  }
}

}  // namespace

EdgeStrengths ComputeEdgeStrength(GreyPlane pixels, std::span<const PointDouble> points) {
  int32_t least = INT32_MAX, most = 0;
  double sum = 0;
  for (const auto [x, y] : points) {
    // Least and most are compared as squares, which keep the order; the mean needs the root of
    // each. Without points it would divide by zero.
    const int32_t squared = CentralDifferenceMagnitude(pixels, {int(x), int(y)});
    least = std::min(least, squared);
    most = std::max(most, squared);
    sum += std::sqrt(squared);
  }
  return {std::sqrt(least), std::sqrt(most), sum / points.size()};
}

PointDouble LocateEdgeAlongGradient(GreyPlane pixels, Point_struct at, bool checkBorder) {
  const PointDouble centre = PixelCentre(at);
  // Fall reads two pixels to either side: x may run from 2 to width - 3.
  const bool inner = at.x > 1 && at.x < pixels.width - 2 && at.y > 1 && at.y < pixels.height - 2;
  if (checkBorder && !inner) return centre;
  const uint8_t* pixel = &pixels(at.x, at.y);
  const PointDouble fall = {Fall(pixel, 1), Fall(pixel, pixels.step)};
  if (fall.x == 0 && fall.y == 0) return centre;

  const PointDouble downhill = fall / PointLength(fall);
  int profile[7];
  for (int k = -3; k <= 3; ++k) {
    const PointDouble p = centre + k * downhill;
    // Samples off the image take the value of the centre pixel. At x = 2 with a level gradient,
    // one end of the profile lies at x = -1 and is filled in this way.
    const bool own = k == 0 || (checkBorder && !LiesOn(pixels, p));
    profile[k + 3] = own ? *pixel : SampleBilinear(pixels, p);
  }
  const double shift = ShiftOfEdge(profile);
  return std::abs(shift) <= 1 ? centre + shift * downhill : centre;
}

void MoveOntoEdge(GreyPlane pixels, std::span<PointDouble> points, bool checkBorder) {
  const auto isInner = [&](PointDouble p) {
    return p.x >= kLaneMargin && p.x < pixels.width - kLaneMargin && p.y >= kLaneMargin &&
           p.y < pixels.height - kLaneMargin;
  };
  while (!points.empty()) {
    // Goes by eights in the order of the curve. One point near the border sends its whole group
    // down the slow way, as does a last group of fewer than eight.
    const auto some = points.first(std::min<size_t>(kLanes, points.size()));
    if (some.size() == kLanes && std::ranges::all_of(some, isInner)) {
      LocateInLanes(pixels, some.data());
    } else {
      for (PointDouble& p : some)
        p = LocateEdgeAlongGradient(pixels, {int(p.x), int(p.y)}, checkBorder);
    }
    points = points.subspan(some.size());
  }
}

std::optional<int32_t> SobelGradientAtPoint(GreyPlane pixels, PointDouble point) {
  // Put as a negation so that NaN is turned away as well, before it is cast to an integer.
  if (!(point.x >= 1 && point.y >= 1 && point.x < pixels.width - 1 && point.y < pixels.height - 1))
    return std::nullopt;
  const uint8_t* p = &pixels(int(point.x), int(point.y));
  const auto side = [p](ptrdiff_t out, ptrdiff_t along) {
    return p[out - along] + 2 * p[out] + p[out + along];
  };
  const double degrees = ToDegrees(std::atan2(side(-1, pixels.step) - side(1, pixels.step),
                                              side(-pixels.step, 1) - side(pixels.step, 1)));
  // Rounding comes after the turn into the positive range, so 360 can occur beside 0: -0.3 becomes
  // 359.7 and then 360.
  return int32_t((degrees < 0 ? degrees + 360 : degrees) + 0.5);
}

ModelCurve CurveOfPixels(GreyPlane pixels, std::span<const Point_struct> chain, bool closed,
                         bool subpixel) {
  ModelCurve curve{std::vector<PointDouble>(chain.size()), closed};
  std::ranges::transform(chain, curve.points.begin(), PixelCentre);
  // Strength is measured on the whole pixels, before they move, so it is the same with and without
  // sub-pixel places.
  curve.strength = ComputeEdgeStrength(pixels, curve.points);
  if (subpixel) MoveOntoEdge(pixels, curve.points, /*checkBorder=*/false);
  return curve;
}

}  // namespace GeometricMatching
