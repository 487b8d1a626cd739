// Cuts a turned symbol out of an image as an upright picture.
#pragma once

#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "geometry/points.h"

// The parallelogram on the three corners, sampled bilinearly a pixel apart; each row starts one
// pixel after the left side. Corners are first moved into the image, which is at least 2 x 2.
// There are no pixels if a side has no length.
class StripSampler {
 public:
  StripSampler() = default;  // has no pixels
  StripSampler(GreyView image, Point_struct bottomLeft, Point_struct bottomRight,
               Point_struct topLeft);

  int width() const { return width_; }
  int height() const { return int(lines_.size()); }

  void SampleRow(int y, std::span<uint8_t> pixels) const;
  GreyPicture SampleAll() const;

 private:
  struct Line {
    PointDouble start, end;
  };

  GreyView image_;
  int width_ = 0;
  std::vector<Line> lines_;  // from the last row up
};
