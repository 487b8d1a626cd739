// Finding a first-generation template in 8-bit pixels. Failures are thrown.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/samples/first/learn/sampled_template.h"
#include "patternmatching/samples/first/search/setup.h"

namespace PatternMatching::First {

using Matches = std::vector<PatternMatchRecord>;

struct SampledSearch {
  GreyPlane window;
  Point_struct origin;  // of the window in its image
  const SampledPatternTemplate& learnt;
  const MatchSetup& setup;  // a valid one
  int32_t requested;        // at least 1
  float minimumScore;       // 0 to 1000
  int32_t matchFactor = 0;  // per cent more candidates

  // The best first.
  Matches Run() const;

  // The candidates that a stage keeps.
  size_t Budget(size_t atLeast) const;
  // Drops what is too weak or too many. Their scores become 0 to 1000.
  void KeepReported(Candidates& candidates, int32_t perfectScore) const;
};

// The two modes of Run. Their candidates have the position of the template's top left pixel in the
// window, and whole scores.
Matches MatchShiftInvariant(const SampledSearch& search);
Matches MatchRotationInvariant(const SampledSearch& search);

// `centre` is that of the outline.
PatternMatchRecord MatchAt(PointFloat position, PointFloat centre, double degrees, double score,
                           int width, int height);

// ClampRectToImage of left, top, right and bottom; the whole image for any other number of edges.
RectBounds ClipOptionalRectangle(std::span<const int32_t> edges, const ImageInfo* image);

// `setup` is empty for the defaults, or the bytes of a MatchSetup.
Matches MatchPatternImpl(const GRImage_struct* image, std::span<const int32_t> rectangle,
                         const GRImage_struct* templateImage, std::span<const uint8_t> setup,
                         int32_t requested, int32_t matchFactor, float minimumScore);

}  // namespace PatternMatching::First
