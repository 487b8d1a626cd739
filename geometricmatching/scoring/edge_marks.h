// The pixels on which edge points fall: 255 there, 0 elsewhere.
#pragma once

#include "geometricmatching/curves/edge_points.h"
#include "geometricmatching/scoring/match.h"
#include "platform/services/runtime/large_lists.h"

namespace GeometricMatching {

class EdgeMarks {
 public:
  explicit EdgeMarks(TemplateSize size, std::span<const ModelCurve> curves = {})
      : size_(size), marks_(size_t(size.width) * size.height) {
    for (const ModelCurve& curve : curves) {
      for (const PointDouble point : curve.points) Mark(point);
    }
  }

  // Coordinates lose their fraction; a point outside is passed over.
  void Mark(PointDouble p) {
    if (p.x > -1 && p.y > -1 && p.x < size_.width && p.y < size_.height)
      marks_[size_t(int(p.y)) * size_.width + int(p.x)] = 255;
  }
  operator GreyPlane() const { return {marks_.data(), size_.width, size_.width, size_.height}; }

 private:
  TemplateSize size_;
  LargeVector<uint8_t> marks_;
};

}  // namespace GeometricMatching
