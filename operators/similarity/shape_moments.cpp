#include "operators/similarity/shape_moments.h"

#include <cmath>

HuInvariants ShapeMoments::Invariants() const {
  // Central moments, normalised for scale.
  const double x = m10_ / m00_, y = m01_ / m00_;
  const double second = m00_ * m00_, third = second * std::sqrt(m00_);
  const double n20 = (m20_ - x * m10_) / second;
  const double n11 = (m11_ - x * m01_) / second;
  const double n02 = (m02_ - y * m01_) / second;
  const double n21 = (m21_ - 2 * x * m11_ - y * m20_ + 2 * x * x * m01_) / third;
  const double n12 = (m12_ - 2 * y * m11_ - x * m02_ + 2 * y * y * m10_) / third;
  const double n30 = (m30_ - 3 * x * m20_ + 2 * x * x * m10_) / third;
  const double n03 = (m03_ - 3 * y * m02_ + 2 * y * y * m01_) / third;

  const double a = n30 + n12, b = n21 + n03, c = n30 - 3 * n12, d = 3 * n21 - n03, e = n20 - n02;
  const double cubicA = a * (a * a - 3 * b * b), cubicB = b * (3 * a * a - b * b);
  return {n20 + n02,
          e * e + 4 * n11 * n11,
          c * c + d * d,
          a * a + b * b,
          c * cubicA + d * cubicB,
          e * (a * a - b * b) + 4 * n11 * a * b,
          c * cubicB - d * cubicA};
}
