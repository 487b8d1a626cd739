// What a search leaves on the image that it searched, so that defect maps can be made of its
// matches. Failures are thrown.
#pragma once

#include <optional>
#include <vector>

#include "COMSupport/px_extra_info.h"
#include "frame/objects/image_holder.h"

// The samples are the template's pixels, row by row, as the search compares them: less their mean,
// and perhaps scaled. With a mask, the masked ones may be left out.
struct PatternSearchInputs {
  int32_t templateWidth = 0, templateHeight = 0;
  std::vector<float> templateSamples;
  int32_t matchCount = 0;
  std::vector<float> matchSamples;  // match after match: the image under the template, likewise
  std::vector<PointFloat> matchPositions;  // of the template's centre
  std::vector<double> matchAngles;         // degrees, counter-clockwise on the screen
  // Both are borrowed and have the template's size; null or without pixels for none.
  const GRImage_struct* weightImage = nullptr;  // float: the larger, the less a difference counts
  const GRImage_struct* maskImage = nullptr;    // U8: not 0 on the pixels that do not count
};

// The inputs with copies of their images. Copies of the searched image and threads share it.
class ScoreMapCalculator {
 public:
  explicit ScoreMapCalculator(PatternSearchInputs inputs);
  const PatternSearchInputs& inputs() const { return inputs_; }

 private:
  PatternSearchInputs inputs_;
  std::optional<AutoGRImage> weights_, mask_;
};

inline constexpr ExtraInfoClass kScoreMapClass{
    .id = MakeGuid("1DC1DFA6-F129-4A0D-8632-4A3229E1044E"),
    .version = 0x170000,
    .tooNew = kMatchDataTooNew,
    .learntFromPixels = true,
    .stored = false};
using ScoreMapExtraInfo = PXExtraInfo<kScoreMapClass, std::shared_ptr<const ScoreMapCalculator>>;

// Replaces that of an earlier search; a read lock will do. The inputs are checked when they are
// used.
void AttachScoreMapCalculator(const GRImage_struct* image, PatternSearchInputs inputs);

// Never null: kDefectMapNoSearch.
std::shared_ptr<const ScoreMapCalculator> GetScoreMapCalculator(const GRImage_struct* image);
