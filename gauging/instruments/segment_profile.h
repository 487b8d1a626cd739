// The grey levels along a line across a seven-segment display.
#pragma once

#include <vector>

#include "platform/services/images/images.h"

// Wide enough for sums and multiples of 32-bit coordinates.
struct WidePoint {
  int64_t x, y;
};

class SegmentProfile {
 public:
  // Of the part of the line that lies in the grey image, which may be none. Throws.
  SegmentProfile(const GRImage_struct* image, WidePoint from, WidePoint to);

  // Means of three; the two ends stay.
  void Smooth();
  // Means of an odd `width`, as if the ends were joined. Throws kTooFewPoints for a shorter
  // profile.
  void SmoothCircular(size_t width);
  // Whether the standard deviation is above the threshold; never for an empty profile.
  bool HasContrast(float threshold) const;

  const std::vector<double>& values() const { return values_; }

 private:
  std::vector<double> values_;
};

inline bool IsLit(double value, double level, bool brightSegments) {
  return brightSegments ? value > level : value < level;
}
