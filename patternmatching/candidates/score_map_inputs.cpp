/*
 * Collects the template's and each match's samples with their means removed, along with positions
 * and angles, and attaches them to the image.
 */
#include "patternmatching/candidates/score_map_inputs.h"

#include "patternmatching/candidates/pose_sampling.h"
#include "threshold/defectmap/score_map.h"

namespace PatternMatching {

void KeepScoreMapInputs(const GRImage_struct* image, ScoreMapTemplate model,
                        std::span<const Candidate> matches,
                        FunctionRef<void(const Candidate&, float*)> sample) {
  std::vector<float>& samples = model.samples;
  PatternSearchInputs inputs;
  inputs.templateWidth = model.size.width;
  inputs.templateHeight = model.size.height;
  inputs.weightImage = ImageOrNull(model.companion);
  inputs.maskImage = ImageOrNull(model.mask);
  inputs.matchCount = int32_t(matches.size());
  inputs.templateSamples.resize(samples.size());
  inputs.matchSamples.resize(samples.size() * matches.size());
  // The centred values go to the inputs before the loop reuses `samples` as its buffer, which
  // destroys the template's own.
  NormalizeSamplesF32(samples, inputs.templateSamples.data());
  float* centred = inputs.matchSamples.data();
  for (const Candidate& match : matches) {
    sample(match, samples.data());
    // Match i fills the part of `matchSamples` from i * samples.size() on, so the vector must have
    // its full size before.
    NormalizeSamplesF32(samples, std::exchange(centred, centred + samples.size()));
    inputs.matchPositions.push_back({match.x, match.y});
    inputs.matchAngles.push_back(match.angle);
  }
  const Status attached = StatusOf([&] { AttachScoreMapCalculator(image, std::move(inputs)); });
  ThrowUnless(attached != kOutOfMemory, attached);
}

}  // namespace PatternMatching
