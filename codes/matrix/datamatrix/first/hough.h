// A Hough transform in which edge pixels vote for the lines along their gradient. Lines that cross
// a symbol along one of its axes collect the votes of all the module edges on their way.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "ovra/types.h"

// The lines through an image. An angle index gives their normal in steps of half a turn / kAngles
// from the x axis towards the y axis, a bin their distance from the centre.
class HoughLines {
 public:
  static constexpr int kAngles = 64, kBins = 320;
  using Votes = std::array<int32_t, kBins>;

  explicit HoughLines(GreyView image)
      : centre_{image.width / 2, image.height / 2},
        reach_(std::max(centre_.x, centre_.y)),
        scale_(double(kBins) / std::max(image.width, image.height)) {}

  static int Perpendicular(int angle) { return (angle + kAngles / 2) % kAngles; }
  double binsPerPixel() const { return scale_; }

  // Truncated to a pixel. The angles differ.
  Point_struct Intersect(int bin, int angle, int otherBin, int otherAngle) const;

  // The votes for each angle, which are the same for the image's negative.
  std::vector<Votes> Accumulate(GreyView image) const;

 private:
  Point_struct centre_;
  double reach_, scale_;
};
