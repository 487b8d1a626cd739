// Sample points whose grey value bears a small shift, dark and bright ones.
#pragma once

#include "patternmatching/samples/grey_classes.h"

namespace PatternMatching {

// The selection goes on over passes with ever smaller windows.
class UniformSamples {
 public:
  static constexpr int kBothClasses = -1;

  // It takes up to `quota` points of each class, and up to `limit` in all.
  UniformSamples(GreyPlane pixels, GreyPlane mask, GreyClasses classes, int quota, int limit);

  // One pass over the sequence, for points of class 0, class 1 or both whose surroundings of
  // `window` (odd) pixels are uniform. Returns how many it found.
  int Draw(int window, int greyClass = kBothClasses);

  const SamplePoints& points() const { return points_; }
  int CountOf(int greyClass) const { return counts_[greyClass]; }
  bool IsFull(int greyClass = kBothClasses) const;
  // Not 0 on the masked pixels, the points and what they claim of their surroundings.
  GreyPlane taken() const { return {taken_.data(), pixels_.width, pixels_.width, pixels_.height}; }

 private:
  bool IsUniformAround(Point_struct point, int reach) const;
  void Take(Point_struct point, int reach);

  GreyPlane pixels_;
  GreyClasses classes_;
  int quota_, limit_, counts_[2] = {};
  std::vector<uint8_t> taken_;
  SamplePoints points_;
};

}  // namespace PatternMatching
