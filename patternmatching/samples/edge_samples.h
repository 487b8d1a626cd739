// Sample points next to the edges of a template, which tell its position sharply.
#pragma once

#include "patternmatching/samples/grey_classes.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

// Counts the inner pixels of a U8 image whose larger 3 x 3 Prewitt response, over 3, reaches the
// threshold; one below 1 is an eighth of the value range. `map` is empty or has the image's size:
// its inner pixels get that strength, or 0 where it is too small.
int ComputeEdgeStrengthMap(const GRImage_struct* image, int threshold, Plane<uint32_t> map = {});

class EdgeSamples {
 public:
  // The U8 image outlives it.
  explicit EdgeSamples(const GRImage_struct* image);

  int edgePixelCount() const { return edgePixelCount_; }

  // Up to `count` points of frequent grey levels, at which `taken` is 0. Some may come twice.
  SamplePoints Draw(int count, GreyPlane taken, Generation generation) const;

 private:
  bool IsNextToEdge(int x, int y) const;

  GreyPlane pixels_;
  GreyCounts counts_;
  std::vector<uint32_t> strengths_;
  int edgePixelCount_;
};

}  // namespace PatternMatching
