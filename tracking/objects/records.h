// What the two trackers know of an object, and what they tell of it.
#pragma once

#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "frame/objects/owned_array.h"

namespace Tracking {

inline constexpr int kFewestBins = 2, kMostBins = 256, kPerfectScore = 1000;
inline constexpr int kSmallestObject = 10;  // pixels across

// Each histogram sums to 1; a candidate may lack the background. RGB counts as HSL.
struct HistogramModel {
  std::vector<double> object, background;
  double weightSum = 0;  // only stored
  uint32_t pixelType = 0;
};

// The covariance of an object's pixels, xx, xy, xy, yy. A stored object may have none.
using ShapeCovariance = std::vector<float>;

// The weights that favour the middle of a window.
struct TrackedObjectState {
  int32_t width = 0, height = 0;
  Point_struct centre{};  // only stored
  std::vector<float> weights;
  ShapeCovariance shape;  // no search reads it
};

struct TrackedObjectRecord {
  PointDouble position{}, lastFound{};
  PointDouble offset{};  // cancels the step that a search takes where the object was learnt
  int32_t windowWidth = 0, windowHeight = 0, score = 0;
  HistogramModel model;
  std::string label;
  OwnedArray2D objectImage;
  TrackedObjectState state;
};

struct ObjectRectangle {
  double angle = 0;  // of the length, 0 to 180 degrees counter-clockwise
  int32_t length = 0, breadth = 0;
};

inline constexpr int kKalmanSize = 5;
// The centre x and y, and l11, l21 and l22 of the shape's Cholesky factor.
using KalmanState = std::array<float, kKalmanSize>;

struct KalmanFilter {
  KalmanState state{};
  std::array<float, kKalmanSize * kKalmanSize> covariance{};
};

struct ExtendedTrackedObjectRecord : TrackedObjectRecord {
  ObjectRectangle rectangle;
  ShapeCovariance shapeCovariance;
  KalmanFilter kalman;
};

struct MeanShiftOptions {
  int32_t bins = 8;
  double updateRate = 0.1;  // 0 to 1
  int32_t maxIterations = 15;
};

// Of the change from one frame to the next.
struct RectangleLimits {
  double scaleTolerance = 0, maxAngleChange = 40, aspectRatioTolerance = 0;  // fractions, degrees
};

struct MeanShiftData {
  std::vector<TrackedObjectRecord> objects;
  MeanShiftOptions options;
};

struct ExtendedMeanShiftData {
  std::vector<ExtendedTrackedObjectRecord> objects;
  MeanShiftOptions options;
  RectangleLimits limits;
};

// Where a step has found an object, in pixels.
struct Sighting {
  int32_t score;
  Point_struct centre;
  double angle;
  std::array<Point_struct, 4> corners;
};

// Halves go up. Below 0 the result may be one too high: -1 becomes 0. The value must fit.
inline Point_struct RoundedPixel(PointDouble p) { return {int(p.x + 0.5), int(p.y + 0.5)}; }

}  // namespace Tracking
