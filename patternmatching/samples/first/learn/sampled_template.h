// The learnt record of the first generation. Failures are thrown.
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
inline constexpr int kLowestHarmonic = 2, kHighestHarmonic = 17;

// Template values, as NormalizeSamplesQ14 leaves them.
struct SampleValues {
  std::span<const int16_t> values;
  int32_t sumOfSquares;  // no score exceeds it

  // Against as many grey values.
  int32_t ScoreOf(std::span<const uint16_t> greys) const;
  int32_t ScoreOf(int32_t dot, uint32_t squares) const;
};

// Region samples about which a window of this size is uniform.
struct SampleWindowRecord {
  int32_t width, height, firstSample, lastSample, sumOfSquares;
};

// The region samples come first, then those next to edges.
struct ShiftSampleSet {
  int32_t regionCount = 0, windowCount = 0, edgeCount = 0, regionTotal = 0, sumOfSquares = 0;
  std::array<SampleWindowRecord, 4> windows{};  // learning fills one
  std::array<int16_t, 1024> regionValues{};
  std::array<int16_t, kMostSamples> values{};
  std::array<uint8_t, kMostSamples> greys{};
  std::array<Point_struct, kMostSamples> points{};
  PhaseTables refinement;
};

// A point of the ring's profile, with fractions in 1/2048.
struct ProfilePoint {
  int32_t x, y;
  uint32_t fractionX, fractionY;
};

struct RingProfile {
  std::array<int16_t, kDegrees> values;  // centred, clockwise on the screen
  int32_t factor;
};

struct RotationRingSet {
  SampleRing ring;
  int32_t regionCount, count, regionSumOfSquares, sumOfSquares;
  // The samples, turned about the ring's centre by each whole degree.
  std::array<std::array<Point_struct, kMostSamples>, kDegrees> points;
  std::array<int16_t, kMostSamples> values;
  std::array<int16_t, kMostRegionSamples> regionValues;

  RotatedPhaseTables refinement;  // of the square of twice the radius at centre - radius
  std::array<ProfilePoint, kDegrees> profilePoints;
  std::array<int16_t, 3 * kDegrees> profile;  // three times around
  uint16_t profileFactor;
  int32_t harmonic;  // the profile's strongest
  std::array<Phasor, kDegrees> harmonicTable, angleReference;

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

// Attaches what it learns; after a failure the image has no pattern templates at all. `setup` is
// empty, for shifts alone, or holds the learn mode.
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
