// Sample points next to the edges of a template, which tell its position sharply.
#pragma once

#include "patternmatching/samples/grey_classes.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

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
