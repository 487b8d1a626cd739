// The rings of boxes around a keypoint whose mean grey values a binary descriptor compares.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace Description {

inline constexpr int kOrientations = 72;  // steps of 5 degrees
inline constexpr int kMostPoints = 64;
inline constexpr int kWidestBorder = 25;

// One number for each point, from the centre outwards. The spare points are copies of the centre.
template <class T>
using PerPoint = std::array<T, kMostPoints>;

struct PointPair {
  uint8_t first, second;
};

struct SamplingPattern {
  struct Offsets {
    PerPoint<float> x, y;
  };

  int points;
  std::array<Offsets, kOrientations> turned;
  PerPoint<float> sigma;       // half the side of the box
  PerPoint<float> scaling;     // the weight of a whole pixel, a whole number
  PerPoint<int32_t> scaling2;  // divides the weighted sum into 1024 times the mean
  int border;                  // keypoints lie further than this from the image's edges

  std::vector<PointPair> descriptionPairs;  // a bit is set where the first is brighter
  std::vector<PointPair> orientationPairs;
  std::vector<double> weightsX, weightsY;  // what the difference of each adds to the direction
  double orientationRounding;              // in steps, added before the fraction is dropped
};

// Each is built at its first use.
const SamplingPattern& FreakPattern();
const SamplingPattern& BriskPattern();

}  // namespace Description
