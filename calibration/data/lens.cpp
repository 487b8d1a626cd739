/*
 * Adds or removes the distortion of a lens in place; a lens of neither form leaves the points as
 * they are. The rational form has a closed formula for each direction. The polynomial one has it
 * only for Distort, and Undistort approaches the result in rounds.
 */
#include "calibration/data/lens.h"

#include "calibration/data/map_points.h"
#include "geometry/points.h"

namespace Calibration {
namespace {

constexpr int kUndistortionRounds = 5;

KERNEL_INLINE PointDouble Normalised(const Lens& lens, PointDouble p) {
  return {(p.x - lens.centre.x) / lens.scale.x, (p.y - lens.centre.y) / lens.scale.y};
}

KERNEL_INLINE PointDouble DistortedByPolynomial(const Lens& lens, PointDouble p) {
  const PointDouble moved = lens.polynomial.Displacement(Normalised(lens, p));
  return {p.x + lens.scale.x * moved.x, p.y + lens.scale.y * moved.y};
}

KERNEL_INLINE PointDouble UndistortedByPolynomial(const Lens& lens, PointDouble p) {
  const PointDouble seen = Normalised(lens, p);
  // The distorted point is the first guess. Each round takes the distortion at the latest guess
  // out of `seen`; the number of rounds is fixed, with no test of convergence.
  PointDouble q = seen;
#pragma GCC unroll 5
  for (int round = 0; round < kUndistortionRounds; ++round) {
    const double r2 = SquaredLength(q);
    q = (seen - lens.polynomial.Tangential(q, r2)) / (1 + lens.polynomial.Radial(r2));
  }
  return {q.x * lens.scale.x + lens.centre.x, q.y * lens.scale.y + lens.centre.y};
}

}  // namespace

void Lens::Distort(std::span<PointDouble> points) const {
  if (form == LensForm::kPolynomial) {
    MapPoints(points, [*this](PointDouble p) { return DistortedByPolynomial(*this, p); });
  } else if (form == LensForm::kRational) {
    MapPoints(points, [*this](PointDouble p) {
      const PointDouble d = p - centre;
      // Inverts the formula in Undistort: length 2 with k = 0.04 gives 4 / (1 + 0.6) = 2.5, and
      // 2.5 / 1.25 is 2 again. With the root in the divisor, k = 0 needs no special case.
      return centre + 2 * d / (1 + std::sqrt(1 - 4 * k * SquaredLength(d)));
    });
  }
}

void Lens::Undistort(std::span<PointDouble> points) const {
  if (form == LensForm::kPolynomial) {
    MapPoints(points, [*this](PointDouble p) { return UndistortedByPolynomial(*this, p); });
  } else if (form == LensForm::kRational) {
    MapPoints(points, [*this](PointDouble p) {
      const PointDouble d = p - centre;
      return centre + d / (1 + k * SquaredLength(d));
    });
  }
}

}  // namespace Calibration
