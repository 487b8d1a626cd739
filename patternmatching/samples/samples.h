// What the learners and matchers of the first two generations have in common.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdint>
#include <vector>

#include "ovra/match_records.h"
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
  return options ? *options : MatchPatternOptions_struct{kShiftBit, 10, 0, nullptr, 0, 1, 0, 800};
}

// The learn mode 0 has both.
constexpr bool Learns(uint32_t learnMode, uint32_t bit) {
  return learnMode == 0 || (learnMode & bit) != 0;
}
constexpr bool IsLearnMode(uint32_t mode) { return Learns(mode, kShiftBit | kRotationBit); }
constexpr bool IsMatchMode(uint32_t mode) { return !(mode & kShiftBit) != !(mode & kRotationBit); }
inline void ValidateMatchMode(uint32_t mode) { ThrowUnless(IsMatchMode(mode), kBadMatchMode); }

inline bool IsUnturned(RotationAngleRange range) {
  return std::abs(range.lower) < FLT_EPSILON && std::abs(range.upper) < FLT_EPSILON;
}

// A mask leaves out the pixels at which it is not 0; an empty one none.
inline bool IsMasked(GreyPlane mask, int x, int y) { return !mask.empty() && mask(x, y) != 0; }

inline bool IsInside(GreyPlane pixels, int x, int y) {
  return x >= 0 && y >= 0 && x < pixels.width && y < pixels.height;
}

// The points lie inside.
inline std::vector<uint16_t> GreyValuesAt(GreyPlane pixels, std::span<const Point_struct> points) {
  std::vector<uint16_t> values;
  values.reserve(points.size());
  for (const auto [x, y] : points) values.push_back(pixels(x, y));
  return values;
}

}  // namespace PatternMatching
