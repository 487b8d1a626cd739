// The learnt record of the first generation of sample-based matching. Failures are thrown.
#pragma once

#include <memory>

#include "frame/objects/property_exchange.h"
#include "patternmatching/samples/first/learn/phase_tables.h"
#include "patternmatching/samples/ring.h"
#include "platform/services/images/images.h"

namespace PatternMatching::First {

inline constexpr int kMostRegionSamples = 256, kMostEdgeSamples = 200;
inline constexpr int kMostSamples = kMostRegionSamples + kMostEdgeSamples;
inline constexpr int kLargestUniformWindow = 7;
inline constexpr int kLowestHarmonic = 2, kHighestHarmonic = 17;  // of a ring's profile

// Template values, as NormalizeSamplesQ14 leaves them.
struct SampleValues {
  std::span<const int16_t> values;
  int32_t sumOfSquares;  // no score exceeds it

  // Against as many grey values, or against what these give once their mean is subtracted: the dot
  // product with the template's, and the sum of their squares.
  int32_t ScoreOf(std::span<const uint16_t> greys) const;
  int32_t ScoreOf(int32_t dot, uint32_t squares) const;
};

// Region samples about which a window of this size is uniform, the last one included.
struct SampleWindowRecord {
  int32_t width, height, firstSample, lastSample, sumOfSquares;
};

// The region samples, in the middle of uniform windows, come first, then those next to edges.
struct ShiftSampleSet {
  int32_t regionCount = 0, windowCount = 0, edgeCount = 0;
  int32_t regionTotal = 0;                      // the region samples of all windows: regionCount
  int32_t sumOfSquares = 0;                     // of `values`
  std::array<SampleWindowRecord, 4> windows{};  // learning fills one
  std::array<int16_t, 1024> regionValues{};     // the region samples, normalised without the others
  std::array<int16_t, kMostSamples> values{};   // all samples, normalised together
  std::array<uint8_t, kMostSamples> greys{};
  std::array<Point_struct, kMostSamples> points{};
  PhaseTables refinement;
};

// A ring's profile is its grey values at each whole degree, taken between pixels. This is where one
// of them lies, with fractions in 1/2048.
struct ProfilePoint {
  int32_t x, y;
  uint32_t fractionX, fractionY;
};

struct RingProfile {
  std::array<int16_t, kDegrees> values;  // centred, clockwise on the screen
  int32_t factor;                        // the FixedPointFactor of these
};

struct RotationRingSet {
  SampleRing ring;
  // The samples of a ShiftSampleSet, `regionCount` of them region samples, and where they lie when
  // the template is turned about the ring's centre by each whole degree.
  int32_t regionCount, count, regionSumOfSquares, sumOfSquares;
  std::array<std::array<Point_struct, kMostSamples>, kDegrees> points;
  std::array<int16_t, kMostSamples> values;
  std::array<int16_t, kMostRegionSamples> regionValues;

  RotatedPhaseTables refinement;  // of the square around the ring
  std::array<ProfilePoint, kDegrees> profilePoints;
  std::array<int16_t, 3 * kDegrees> profile;  // three times around
  uint16_t profileFactor;
  int32_t harmonic;                             // the profile's strongest
  std::array<Phasor, kDegrees> harmonicTable;   // FourierTable(harmonic, kDegrees)
  std::array<Phasor, kDegrees> angleReference;  // its coefficient at each degree of turn

  // With the template's top left pixel at `origin`. Points outside count as 0.
  RingProfile ProfileAt(GreyPlane pixels, Point_struct origin) const;
};

}  // namespace PatternMatching::First

struct SampledPatternTemplate {
  int32_t versionMajor = 1, versionMinor = 0;
  uint32_t learnMode = 1;
  int32_t width = 0, height = 0, lineWidth = 0, pixelNormSquared = 0, greyRange = 0;
  std::vector<int16_t> normalizedPixels;  // stored, but not used
  PatternMatching::First::ShiftSampleSet shift;
  std::unique_ptr<PatternMatching::First::RotationRingSet> rotation;  // null unless learnt

  // What is loaded is also validated, but for its version.
  void Exchange(PropertyExchange& exchange);
  void Validate() const;
};

namespace PatternMatching::First {

using SharedTemplate = std::shared_ptr<const SampledPatternTemplate>;

// Of a U8 image. The mode is a learn mode.
SharedTemplate LearnSampledTemplate(const GRImage_struct* image, uint32_t learnMode);

// Attaches what it learns; after a failure, but for a lack of memory, the image has no pattern
// templates at all. `setup` is empty, for shifts alone, or holds the learn mode.
void LearnPatternImpl(GRImage_struct* image, std::span<const uint8_t> setup);

// kNoPatternTemplate without one.
SharedTemplate GetFirstGenerationTemplate(const GRImage_struct* image);
void AttachSampledPatternTemplate(GRImage_struct* image, SharedTemplate learnt);

// A saving pass is given the template, and a loading pass makes it, for an image of that size.
void ExchangeSampledTemplate(PropertyExchange& exchange, SharedTemplate& learnt, int width,
                             int height);

void LoadPatternImpl(GRImage_struct* image, const char* path);
void SavePatternImpl(const char* path, const GRImage_struct* image);

}  // namespace PatternMatching::First
