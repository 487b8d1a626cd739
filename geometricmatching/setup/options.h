// The option blocks of both geometric matchers: defaults, ids, ranges and stored forms. Failures
// are thrown.
#pragma once

#include "frame/objects/match_records.h"
#include "frame/objects/property_exchange.h"
#include "geometricmatching/curves/curve_options.h"
#include "private/geometric_setups.h"

namespace GeometricMatching {

inline constexpr DuplicateLimits kDefaultDuplicateLimits{20, 10, 10, 80};

template <class Block>
inline constexpr Block kDefaultOptions{};
template <>
inline constexpr GHTLearnOptions kDefaultOptions<GHTLearnOptions>{
    kDefaultCurveOptions, 100, 100, 0, 360, 0, 0};
template <>
inline constexpr GPMLearnOptions kDefaultOptions<GPMLearnOptions>{
    kDefaultCurveOptions,
    10,
    0.1,
    5,
    15,
    0.5,
    2,
    25,
    2,
    {-1, 3, 5, 10, 50, 50, 994, 980, 360, 360, 1, 20}};
template <>
inline constexpr GHTMatchOptions kDefaultOptions<GHTMatchOptions>{kDefaultCurveOptions,
                                                                  1,
                                                                  0,
                                                                  20,
                                                                  0,
                                                                  200,
                                                                  0,
                                                                  kDefaultDuplicateLimits,
                                                                  0,
                                                                  1,
                                                                  0,
                                                                  1,
                                                                  0,
                                                                  0,
                                                                  0,
                                                                  0,
                                                                  0,
                                                                  0};
template <>
inline constexpr GPMMatchOptions kDefaultOptions<GPMMatchOptions>{kDefaultCurveOptions,
                                                                  5,
                                                                  5,
                                                                  1,
                                                                  0,
                                                                  20,
                                                                  0,
                                                                  200,
                                                                  0,
                                                                  kDefaultDuplicateLimits,
                                                                  0,
                                                                  0,
                                                                  1,
                                                                  20,
                                                                  950,
                                                                  900,
                                                                  0.25,
                                                                  200,
                                                                  1,
                                                                  20,
                                                                  0.98,
                                                                  {},
                                                                  1,
                                                                  0.1f,
                                                                  0.1f,
                                                                  0.1,
                                                                  0.1};

inline AdvancedSetupDataOption_struct Entry(uint16_t id, double value) { return {id, value}; }

// In the order of the list. An unknown id is kBadLearnSetup or kBadMatchSetup.
void ApplyOptions(GHTLearnOptions& block, OptionSpan options);
void ApplyOptions(GPMLearnOptions& block, OptionSpan options);
void ApplyOptions(GHTMatchOptions& block, OptionSpan options);
void ApplyOptions(GPMMatchOptions& block, OptionSpan options);

// A load refuses what ApplyOptions would.
void ExchangeOptions(PropertyExchange& exchange, GHTLearnOptions& block);
void ExchangeOptions(PropertyExchange& exchange, GPMLearnOptions& block);
void ExchangeOptions(PropertyExchange& exchange, GHTMatchOptions& block);
void ExchangeOptions(PropertyExchange& exchange, GPMMatchOptions& block);

// The options whose bit in `kept` is clear become the template's.
void TakeTemplateCurveOptions(CurveOptions& options, uint32_t kept, const CurveOptions& learnt);
// Widens `options` so that one extraction serves `other` too. Mode and filter size must agree.
void CombineCurveOptions(CurveOptions& options, const CurveOptions& other);

}  // namespace GeometricMatching
