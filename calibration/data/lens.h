// Lens distortion: between the pixels of an image and where an ideal lens would have put them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "ovra/types.h"
#include "platform/kernels/kernel.h"

namespace Calibration {

enum class LensForm : int32_t { kNone = -1, kPolynomial, kRational };

// Coefficients that are not in use are 0.
struct LensPolynomial {
  double k1 = 0, k2 = 0, k3 = 0, p1 = 0, p2 = 0;

  KERNEL_INLINE double Radial(double r2) const { return ((k3 * r2 + k2) * r2 + k1) * r2; }
  KERNEL_INLINE PointDouble Tangential(PointDouble q, double r2) const {
    return {2 * p1 * q.x * q.y + p2 * (r2 + 2 * q.x * q.x),
            p1 * (r2 + 2 * q.y * q.y) + 2 * p2 * q.x * q.y};
  }
  // How far the lens moves the offset `q` from its centre.
  KERNEL_INLINE PointDouble Displacement(PointDouble q) const {
    const double r2 = q.x * q.x + q.y * q.y, radial = Radial(r2);
    const PointDouble tangential = Tangential(q, r2);
    return {q.x * radial + tangential.x, q.y * radial + tangential.y};
  }
};

struct Lens {
  LensForm form = LensForm::kNone;
  PointDouble centre = {0, 0};
  PointDouble scale = {1, 1};  // the pixels that make one unit of the polynomial's offsets
  LensPolynomial polynomial = {};
  double k = 0;  // rational: seen d pixels from the centre, a point belongs at d / (1 + k d^2)

  // In place. The rational form distorts to NaN where no pixel sees the point.
  void Distort(std::span<PointDouble> points) const;
  void Undistort(std::span<PointDouble> points) const;
};

// In pixels.
struct Camera {
  PointDouble focalLength = {0, 0}, centre = {0, 0};
  bool estimate = false;    // the caller asked for a camera model
  bool valid = false;       // and got one
  bool centreFixed = true;  // the views do not tell where the optical centre lies
  double angleSpread = 0;   // between the views, in degrees
};

// From the target, whose plane lies at z = 1, to the camera.
struct ViewPose {
  std::array<double, 9> rotation = {};  // by rows
  std::array<double, 3> translation = {};
};

}  // namespace Calibration
