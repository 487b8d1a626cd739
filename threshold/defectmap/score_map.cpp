/*
 * Keeps a search's inputs on the searched image as shared, constant extra info. The getter hands
 * out shared ownership, so a calculator in use outlives its replacement by a later search.
 */
#include "threshold/defectmap/score_map.h"

#include "platform/services/images/pixel_types.h"

namespace {

const GRImage_struct* CopyOf(const GRImage_struct* image, std::optional<AutoGRImage>& copy) {
  if (!image || !HasPixels(image)) return nullptr;
  ThrowIfError(CopyImagePixels(image, copy.emplace(image->type)));
  return *copy;
}

}  // namespace

ScoreMapCalculator::ScoreMapCalculator(PatternSearchInputs inputs) : inputs_(std::move(inputs)) {
  // Until here both pointers are the caller's; from now on they point to this object's own copies.
  inputs_.weightImage = CopyOf(inputs_.weightImage, weights_);
  inputs_.maskImage = CopyOf(inputs_.maskImage, mask_);
}

void AttachScoreMapCalculator(const GRImage_struct* image, PatternSearchInputs inputs) {
  ScoreMapExtraInfo::Attach(image, std::make_shared<const ScoreMapCalculator>(std::move(inputs)));
}

std::shared_ptr<const ScoreMapCalculator> GetScoreMapCalculator(const GRImage_struct* image) {
  auto calculator = ScoreMapExtraInfo::PayloadOf(image);
  ThrowUnless(calculator != nullptr, kDefectMapNoSearch);
  return calculator;
}
