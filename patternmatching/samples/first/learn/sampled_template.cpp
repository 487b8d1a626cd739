/*
 * Greys under the learnt points are centred and compared with the learnt values in fixed point,
 * and a ring of greys is read between pixels for the angle. Learning and search share the ring
 * reader, so both see the same rounding. The rest attaches a finished template to an image and
 * fetches it again.
 */
#include "patternmatching/samples/first/learn/sampled_template.h"

#include "patternmatching/store/template_parts.h"
#include "platform/kernels/vector_sums.h"

namespace PatternMatching::First {

static uint16_t GreyBetweenPixels(GreyPlane pixels, int64_t x, int64_t y, const ProfilePoint& at) {
  if (x < 0 || y < 0 || x >= pixels.width || y >= pixels.height) return 0;
  const auto blend = [](uint32_t a, uint32_t b, uint32_t fraction) {
    // If b < a the unsigned difference wraps, but the sum wraps back: 200, 100 and 1024 give 150 *
    // 2048. Two blends reach at most 255 * 2048 * 2048, which fits 32 bits.
    return a * 2048 + (b - a) * fraction;
  };
  const auto along = [&](const uint8_t* row) {
    // In the last column the comparison adds 0, so the pixel is blended with itself.
    return blend(row[x], row[x + (x + 1 < pixels.width)], at.fractionX);
  };
  const uint8_t *upper = pixels.row(int(y)), *lower = pixels.row(int(y + (y + 1 < pixels.height)));
  return uint8_t(blend(along(upper), along(lower), at.fractionY) >> 22);  // 2 x 11 bits
}

int32_t SampleValues::ScoreOf(int32_t dot, uint32_t squares) const {
  return std::min(int32_t(int64_t{dot} * FixedPointFactor(squares, Generation::kFirst)),
                  sumOfSquares);
}

int32_t SampleValues::ScoreOf(std::span<const uint16_t> greys) const {
  // There must be no more greys than kMostSamples, in the order of the learnt values.
  std::array<int16_t, kMostSamples> centred;
  const uint32_t squares = SubtractMean(greys, centred);
  return ScoreOf(int32_t(DotProductI16To64(values, centred)), squares);
}

RingProfile RotationRingSet::ProfileAt(GreyPlane pixels, Point_struct origin) const {
  std::array<uint16_t, kDegrees> greys;
  std::ranges::transform(profilePoints, greys.begin(), [&](const ProfilePoint& at) {
    return GreyBetweenPixels(pixels, int64_t{origin.x} + at.x, int64_t{origin.y} + at.y, at);
  });
  RingProfile found;
  found.factor = FixedPointFactor(SubtractMean(greys, found.values), Generation::kFirst);
  return found;
}

SharedTemplate GetFirstGenerationTemplate(const GRImage_struct* image) {
  const SharedTemplate learnt = GetPatternTemplateDescriptors(image).sampledTemplate;
  ThrowUnless(learnt != nullptr, kNoPatternTemplate);
  return learnt;
}

void AttachSampledPatternTemplate(GRImage_struct* image, SharedTemplate learnt) {
  Descriptors parts;
  parts.sampledTemplate = std::move(learnt);
  AttachPatternTemplateDescriptors(image, std::move(parts));
}

}  // namespace PatternMatching::First
