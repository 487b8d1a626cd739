// The learnt calibration of a pair of cameras. Failures are thrown.
#pragma once

#include <vector>

#include "frame/objects/property_exchange.h"
#include "stereo/rig/matrix3.h"

namespace Stereo {

// For each pixel of one image, row after row, where it lies in another; -1 outside that.
using PositionTable = std::vector<PointFloat>;

struct ImageSize {
  uint32_t width = 0, height = 0;
};

struct StereoLens {
  enum { kK1 = 7, kK2, kK3, kP1 = 12, kP2, kCoefficients };  // the others are only carried

  uint32_t kind = 0;  // 0: polynomial; else the quotient model
  std::array<double, kCoefficients> polynomial = {};
  bool pixelUnits = false;  // of the polynomial; else it counts in focal lengths
  double quotient = 0;
};

struct StereoCamera {
  Calibration::Lens Lens() const;
  // From the pixels without distortion to those of the rectified image.
  Matrix3 Rectification() const;

  Matrix3 matrix = kIdentity;
  StereoLens lens;
  Matrix3 rotation = kIdentity;  // into the rectified camera
  std::array<double, 12> projection = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};  // of that, 3 x 4
  Rect_struct validRegion = {};
  PositionTable table;  // for the rectified image
};

struct StereoCalibrationData {
  // The tables are not stored.
  void Exchange(PropertyExchange& exchange);
  // Whether loaded values can be worked with, and in an amount of memory that a camera may need.
  bool IsPlausible() const;
  // Whether the work and memory that the learnt sizes ask for are in proportion to that image.
  bool Suits(const GRImage_struct* image) const;
  // Those that the flags ask for.
  void BuildTables();

  const StereoCamera& left() const { return cameras[0]; }

  std::array<StereoCamera, 2> cameras;
  Matrix3 R = kIdentity, E = kIdentity, F = kIdentity;
  Vector3 T = {};
  std::array<double, 16> Q = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0};
  double alpha = 0;
  ImageSize size, rectifiedSize;
  PositionTable inverseTable;  // for the left picture
  std::array<uint32_t, 2> reserved = {0, 1};
  bool calibrated = false, usesTables = false, unrectifiedGeometry = false;
};

// Between the pictures of a camera and their rectified images, in place.
class CameraMapping {
 public:
  enum Direction { kToPicture, kToRectified };
  CameraMapping(const StereoCamera& camera, Direction direction);

  // A quotient lens gives NaN where no pixel of the picture sees the point.
  void Map(std::span<PointDouble> points) const;
  void MapRow(int y, std::span<PointDouble> row) const;

 private:
  Direction direction_;
  Calibration::Lens lens_;
  Matrix3 perspective_;
};

inline constexpr int32_t kStereoVersion = 0x110000;

}  // namespace Stereo
