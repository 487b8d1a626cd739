// The setup of a first-generation search, as it lies in a host's byte array.
#pragma once

#include <array>
#include <span>

#include "ovra/match_records.h"
#include "patternmatching/samples/sample_kernels.h"

namespace PatternMatching::First {

struct MatchSetup {
  uint32_t mode = OVRA_MATCH_SHIFTED, leastContrast = 10, subpixel = 0, hasRanges = 0;
  std::array<uint16_t, kRingSize> sectors{};  // of 6 degrees: 1 where a match may lie
  int32_t rangeCount = 0;
  std::array<RotationAngleRange, 60> ranges{};  // one that falls leads through 0

  bool IsValid() const;
  bool Accepts(double degrees) const;
};
static_assert(sizeof(MatchSetup) == 620);

// Failures are thrown.
MatchSetup SetupMatchPatternImpl(uint32_t mode, int32_t leastContrast, int32_t subpixel,
                                 std::span<const RotationAngleRange> ranges);

}  // namespace PatternMatching::First
