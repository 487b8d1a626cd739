// What steers a search of the second generation, and its 1088 stored bytes. A setup that is refused
// throws kBadMatchSetup, a mode argument kBadMatchMode, and a range that is NaN kBadAngleRange.
#pragma once

#include "frame/objects/match_records.h"
#include "frame/objects/property_exchange.h"
#include "private/sample_matching.h"

namespace PatternMatching {

using AngleRanges = std::span<const RotationAngleRange>;

struct MatchSetup2 : GW_MatchSetup2 {
  int32_t keepsScoreMap = 0;

  // Shifted, with no angle marked as allowed.
  MatchSetup2();
  MatchSetup2(uint32_t matchMode, int32_t contrast, int32_t subpixelWish, AngleRanges angleRanges);

  void Exchange(PropertyExchange& exchange);

  // A size or angle steps of 0 are not compared with.
  void Validate(int width = 0, int height = 0, int coarseAngleStep = 0,
                int fineAngleStep = 0) const;
  // From 0 to 360.
  bool Allows(double angle) const;
};

// Without bytes it is the default. The values are not checked.
MatchSetup2 LoadMatchSetup2(std::span<const uint8_t> bytes);

MatchSetup2 AdvancedMatchSetup2(std::span<const uint8_t> bytes, OptionSpan shift,
                                OptionSpan rotation, bool allowsPrivate);
MatchSetup2 MatchSetup2FromOptions(const MatchPatternOptions_struct& options,
                                   const MatchPatternAdvancedOptions_struct* advanced);
// From the arguments of ovraMatchPattern4.
MatchSetup2 BuildMatchSetup2FromAngleRanges(AngleRanges ranges, OptionSpan options);

}  // namespace PatternMatching
