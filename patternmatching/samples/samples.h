// What the learners and matchers of the first two generations have in common.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdint>
#include <vector>

#include "ovra/match_records.h"
#include "patternmatching/samples/sample_kernels.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/status.h"

namespace PatternMatching {

enum class Generation { kFirst, kSecond };

using GreyPlane = Plane<const uint8_t>;
// From the template's top left pixel.
using SamplePoints = std::vector<Point_struct>;

// The bits of learn modes and match modes.
inline constexpr uint32_t kShiftBit = 1, kRotationBit = 2;

inline MatchPatternOptions_struct OptionsOrDefault(const MatchPatternOptions_struct* options) {
  constexpr MatchPatternOptions_struct kDefaults{.mode = kShiftBit,
                                                 .minimumContrast = 10,
                                                 .subpixel = 0,
                                                 .angleRanges = nullptr,
                                                 .angleRangeCount = 0,
                                                 .matchCount = 1,
                                                 .matchFactor = 0,
                                                 .minimumScore = 800};
  return options ? *options : kDefaults;
}

// The learn mode 0 has both.
constexpr bool Learns(uint32_t learnMode, uint32_t bit) {
  return learnMode == 0 || (learnMode & bit) != 0;
}
constexpr bool IsLearnMode(uint32_t mode) { return Learns(mode, kShiftBit | kRotationBit); }
constexpr bool IsMatchMode(uint32_t mode) { return !(mode & kShiftBit) != !(mode & kRotationBit); }
inline void ValidateMatchMode(uint32_t mode) { ThrowUnless(IsMatchMode(mode), kBadMatchMode); }

inline void CheckMinimumTemplateSize(int width, int height) {
  ThrowUnless(width >= 8 && height >= 8, kTemplateTooSmall);
}

inline bool IsUnturned(RotationAngleRange range) {
  return std::abs(range.lower) < FLT_EPSILON && std::abs(range.upper) < FLT_EPSILON;
}

constexpr bool IsSingleAngle(RotationAngleRange range) { return range.lower == range.upper; }

// Of degrees and ranges within one turn. A range that falls leads through 0. A single angle allows
// all up to a ring sector away, as hardly any match lies exactly there.
inline bool IsInAnyRange(double degrees, std::span<const RotationAngleRange> ranges) {
  constexpr double kSector = 360.0 / kRingSize;
  return std::ranges::any_of(ranges, [=](RotationAngleRange range) {
    if (IsSingleAngle(range))
      return std::abs(std::remainder(degrees - range.lower, 360)) <= kSector;
    const bool fromLower = degrees >= range.lower, toUpper = degrees <= range.upper;
    return range.lower < range.upper ? fromLower && toUpper : fromLower || toUpper;
  });
}

// The whole number that brings centred values with this sum of squares to a norm of about 16384.
// The dot product of two such vectors is about 2^28 times their correlation.
inline int32_t FixedPointFactor(uint32_t squares, Generation generation) {
  const double norm = std::sqrt(double(std::max(squares, 1u)));
  return int32_t(16384 / (generation == Generation::kFirst ? std::trunc(norm) : norm));
}

// Centres the grey values and multiplies them by that factor. Returns the result's sum of squares.
inline int32_t NormalizeSamplesQ14(std::span<const uint16_t> greys, std::span<int16_t> values,
                                   Generation generation) {
  const uint32_t squares = SubtractMean(greys, values);
  const uint32_t factor = FixedPointFactor(squares, generation);
  for (int16_t& value : values.first(greys.size())) value = int16_t(value * factor);
  return int32_t(squares * factor * factor);
}

// A mask leaves out the pixels at which it is not 0; an empty one none.
inline bool IsMasked(GreyPlane mask, int x, int y) { return !mask.empty() && mask(x, y) != 0; }

// The points lie inside.
inline std::vector<uint16_t> GreyValuesAt(GreyPlane pixels, std::span<const Point_struct> points) {
  std::vector<uint16_t> values;
  values.reserve(points.size());
  for (const auto [x, y] : points) values.push_back(pixels(x, y));
  return values;
}

}  // namespace PatternMatching
