// What steers the learning of sample points, and its 256 stored bytes. A setup that is refused
// throws kBadLearnSetup.
#pragma once

#include "frame/objects/match_records.h"
#include "frame/objects/property_exchange.h"
#include "private/sample_matching.h"

void ExchangeFields(PropertyExchange& exchange, LearnSetup2& setup);

namespace PatternMatching {

// A mode without either bit becomes 0.
LearnSetup2 DefaultLearnSetup2(uint32_t learnMode = 0);

// Without bytes it is the default. The values are not checked.
LearnSetup2 LoadLearnSetup2(std::span<const uint8_t> bytes);

// With a template's size, the values are also compared with it and with each other.
bool IsValidLearnSetup2(const LearnSetup2& setup, int width = 0, int height = 0);

// These two leave the mode 1 if only the shift is asked for, and otherwise 0. Without options the
// second keeps `learnMode`.
LearnSetup2 AdvancedLearnSetup2(std::span<const uint8_t> bytes, OptionSpan shift,
                                OptionSpan rotation, bool allowsPrivate);
LearnSetup2 LearnSetup2FromOptions(uint32_t learnMode, const LearnPatternAdvancedOptions* options);

// From the arguments of ovraLearnPattern4.
LearnSetup2 LearnSetup2FromAngleRange(RotationAngleRange angles, OptionSpan options);

}  // namespace PatternMatching
