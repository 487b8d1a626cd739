// The option blocks of both geometric matchers, GHT for edge points and GPM for features: defaults,
// ids, ranges and stored forms. Failures are thrown.
#pragma once

#include "frame/objects/match_records.h"
#include "frame/objects/property_exchange.h"
#include "geometricmatching/curves/curve_options.h"
#include "private/geometric_setups.h"

namespace GeometricMatching {

inline constexpr DuplicateLimits kDefaultDuplicateLimits{
    .distance = 20, .angle = 10, .scale = 10, .overlap = 80};

template <class Block>
inline constexpr Block kDefaultOptions{};
template <>
inline constexpr GHTLearnOptions kDefaultOptions<GHTLearnOptions>{
    .curveOptions = kDefaultCurveOptions,
    .minimumScale = 100,
    .maximumScale = 100,
    .minimumAngle = 0,
    .maximumAngle = 360,
    .subsamplingFactor = 0,
    .useAllEdgePoints = 0};
// LearnOptions tells what the numbered ones are, and LearnExtractionOptions which of the fixed ones
// are read.
template <>
inline constexpr GPMLearnOptions kDefaultOptions<GPMLearnOptions>{
    .curveOptions = kDefaultCurveOptions,
    .option9 = 10,
    .option10 = 0.1,
    .option11 = 5,
    .option12 = 15,
    .minFeatureStrength = 0.5,
    .polylineTolerance = 2,
    .maxFeatureCount = 25,
    .polylineMinLength = 2,
    .fixed = {-1, 3, 5, 10, 50, 50, 994, 980, 360, 360, 1, 20}};
template <>
inline constexpr GHTMatchOptions kDefaultOptions<GHTMatchOptions>{
    .curveOptions = kDefaultCurveOptions,
    .computeCorrelationScore = 1,
    .option10 = 0,
    .refinementIterations = 20,
    .refinementConvergence = 0,
    .candidateListSize = 200,
    .computeEdgeProximityScore = 0,
    .duplicates = kDefaultDuplicateLimits,
    .skipPoseRefinement = 0,
    .useCalibration = 1,
    .contrastMode = 0,
    .searchMode = 1,
    .candidateFactorOverride = 0,
    .resultFactorOverride = 0,
    .contourIterations = 0,
    .scoreMode = 0,
    .angleStepOverride = 0,
    .prepareScoreMap = 0};
// Nothing reads `option12` and the fixed ones, but callers see them.
template <>
inline constexpr GPMMatchOptions kDefaultOptions<GPMMatchOptions>{
    .curveOptions = kDefaultCurveOptions,
    .searchFeatureCount = 5,
    .requiredFeatureCount = 5,
    .correlationScoreEnabled = 1,
    .option12 = 0,
    .refinementIterations = 20,
    .refinementConvergence = 0,
    .hypothesisListSize = 200,
    .edgeProximityScoreEnabled = 0,
    .duplicates = kDefaultDuplicateLimits,
    .refinementDisabled = 0,
    .smoothCurves = 0,
    .useCalibration = 1,
    .fixed1 = 20,
    .fixed2 = 950,
    .fixed3 = 900,
    .fixed4 = 0.25,
    .fixed5 = 200,
    .fixed6 = 1,
    .fixed7 = 20,
    .fixed8 = 0.98,
    .fixed9 = {},
    .fixed10 = 1,
    .fixed11 = 0.1f,
    .fixed12 = 0.1f,
    .fixed13 = 0.1,
    .fixed14 = 0.1};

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
