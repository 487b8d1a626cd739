// Learning an edge-point template. Failures are thrown.
#pragma once

#include "geometricmatching/edgepoints/template.h"

namespace GeometricMatching::GHT {

struct LearnInputs {
  const GRImage_struct* mask = nullptr;
  const GRImage_struct* weightImage = nullptr;
  PointFloat originOffset{};
  double angleOffset = 0;
  int32_t formatVersion = kFormatWithStartFactors;
};

// Attaches the template to the image and empties its stored match options. Callers hold a write
// lock.
void LearnGHTTemplate(GRImage_struct* image, const GHTLearnOptions& options,
                      const LearnInputs& inputs);

}  // namespace GeometricMatching::GHT
