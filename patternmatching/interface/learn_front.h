// The engine of ovraLearnPattern4, 5 and 6; ovra/pattern_learning.h has the rules.
#pragma once

#include "frame/objects/match_records.h"
#include "ovra/pattern_learning.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

struct LearnRequest {
  GRImage_struct* image;
  const GRImage_struct *companion, *mask;  // may be null
  uint32_t learnMode;
  RotationAngleRange angles;
  OptionSpan options;
  uint32_t contentVersion;
};

// Learns the sampled core, a grey-value and a gradient template, as far as the mode asks for them,
// and attaches them to the image. Failures are thrown.
void LearnPattern4Front(const LearnRequest& request, LearnPattern4Results& results);

}  // namespace PatternMatching
