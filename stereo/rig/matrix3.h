// The 3 x 3 arithmetic of a rig. Matrices go by rows.
#pragma once

#include <cfloat>

#include "calibration/lens/pose.h"
#include "geometry/solvers/svd.h"

namespace Stereo {

using Calibration::Vector3;

// Nine doubles, element (row, column) at 3 * row + column. The base array allows brace
// initialisation and passing to code that takes plain lists, such as AllFinite.
struct Matrix3 : std::array<double, 9> {
  MatrixView view() { return {data(), 3, 3}; }
  ConstMatrixView view() const { return {data(), 3, 3}; }

  Matrix3 Transposed() const {
    Matrix3 result;
    TransposeMatrix(view(), result.view());
    return result;
  }
  // Inverts a copy, so the matrix itself stays intact, and an error from InvertMatrix leaves as an
  // exception instead of a result.
  Matrix3 Inverted() const {
    Matrix3 result = *this;
    ThrowIfError(InvertMatrix(result.view()));
    return result;
  }
  Matrix3 operator*(const Matrix3& other) const {
    Matrix3 result;
    MultiplyMatrices(result.view(), view(), other.view());
    return result;
  }
  KERNEL_INLINE Vector3 operator*(const Vector3& v) const {
    const auto row = [&](const double* m) { return m[0] * v[0] + m[1] * v[1] + m[2] * v[2]; };
    return {row(data()), row(data() + 3), row(data() + 6)};
  }
  // As a perspective mapping; a point at infinity is left undivided.
  KERNEL_INLINE PointDouble Map(PointDouble p) const {
    const Vector3 mapped = *this * Vector3{p.x, p.y, 1};
    // Mapped (4, 6, 2) gives (2, 3); with a last element near 0 the first two are returned as they
    // are.
    const double w = std::abs(mapped[2]) < DBL_EPSILON ? 1 : mapped[2];
    return {mapped[0] / w, mapped[1] / w};
  }
};

inline constexpr Matrix3 kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};

// Maps x to focalLength * x + centre. Given 1 / f and -c / f it is its own inverse mapping, which
// StereoCamera::Rectification uses.
inline Matrix3 CameraMatrix(PointDouble focalLength, PointDouble centre) {
  return {{focalLength.x, 0, centre.x, 0, focalLength.y, centre.y, 0, 0, 1}};
}

}  // namespace Stereo
