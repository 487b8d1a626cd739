// Reading a U8, I16 or U16 image under a template that lies at a pose. Any thread may sample;
// another type is kTypeNotSupported.
#pragma once

#include <optional>
#include <span>

#include "patternmatching/levels/level_run.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

struct Pose {
  double x, y;
  double radians = 0;  // counter-clockwise on the screen
};

// Samples are whole numbers: the nearest pixel, or the truncated bilinear value. Less than a pixel
// beside the image they are those of its edge, as a part at the rim is rarely placed exactly.
// Farther out they are 0, unless the window is kEverywhere.
struct PoseSampler {
  const GRImage_struct* image;
  PointDouble pivot;  // the template point that lies on the pose, counted like the points
  bool bilinear = true;
  // Within the image: only what falls on its pixels counts, or beside those at the image's edge.
  std::optional<RectBounds> window = {};
  static constexpr RectBounds kEverywhere{kBottom<int32_t>, kBottom<int32_t>, kTop<int32_t>,
                                          kTop<int32_t>};

  void SampleAtPoints(Pose pose, std::span<const Point_struct> points, float* samples) const;
  void SampleAlongRuns(Pose pose, std::span<const LevelRun> runs, float* samples) const;
};

// Gives whole-numbered samples the mean 0 and, unless all are equal, the norm 1. `centred` is null
// or gets them before they are scaled. Returns their mean.
double NormalizeSamplesF32(std::span<float> samples, float* centred = nullptr);

}  // namespace PatternMatching
