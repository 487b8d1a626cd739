/*
 * Sets, checks and stores the learning and matching options of the two kinds of template. Each
 * options type is described by a list of fields, whose order gives the numeric ids and whose
 * entries hold the allowed ranges. Options that come as pairs of id and value go through Apply,
 * which checks each value before writing it. Options that come from stored data are read straight
 * into the members and checked afterwards against the same lists. Further functions settle which
 * curve options hold when templates are searched for, alone or together.
 */
#include "geometricmatching/setup/options.h"

#include <cfloat>
#include <variant>

namespace GeometricMatching {
namespace {

// A byte is a flag, and takes any value.
struct Field {
  // Points into the options object that the list was made from, so a list must not outlive that
  // object.
  std::variant<uint8_t*, uint32_t*, double*> place;
  double low = 0, high = 0;
  // With only a place given, the range is 0 to 0 but the refusal is kSuccess, which ThrowIfError
  // lets pass. That is how flags accept any value.
  Status refusal = kSuccess;
  bool whole = false;

  // A value that is not a number fails the comparisons and is refused. The cast to an integer
  // comes after the range test, so it sees only values within the limits; 1.5 becomes 1 there,
  // differs, and is refused for a whole field.
  void Check(double value) const {
    if (value >= low && value <= high && (!whole || value == uint32_t(value))) return;
    ThrowIfError(refusal);
  }
  // Checking first keeps the conversion within the range of the member. A flag is compared with 0
  // and not cast, so 0.5 turns it on; a plain cast would give 0. Integers that need not be whole
  // lose their fraction, 2.7 becoming 2.
  void Set(double value) const {
    Check(value);
    std::visit([&]<class T>(T* to) { *to = sizeof(T) == 1 ? T(value != 0) : T(value); }, place);
  }
};

// By id, from the first after the curve options.
using Fields = std::vector<Field>;

// The place in the list is the id less kCurveOptionCount, so fields may only be added at the end.
// With nine curve options, id 12 is the fourth field, maximumAngle.
Fields FieldsOf(GHTLearnOptions& o) {
  return {{&o.minimumScale, 10, 1000, kEdgePointBadMinScale},
          {&o.maximumScale, 10, 1000, kEdgePointBadMaxScale},
          {&o.minimumAngle, -360, 360, kEdgePointBadMinAngle},
          {&o.maximumAngle, -360, 360, kEdgePointBadMaxAngle},
          {&o.subsamplingFactor, 0, UINT32_MAX, kBadSubsampling},
          {&o.useAllEdgePoints, 0, 1, kEdgePointBadUseAllPoints}};
}

// The first field has id 9 and the last, polylineMinLength, has id 16.
Fields FieldsOf(GPMLearnOptions& o) {
  return {{&o.option9, 1, INT32_MAX, kGeometricBadLearnOption9},
          {&o.option10, 0.01, 1, kGeometricBadLearnOption10},
          {&o.option11, 1, INT32_MAX, kGeometricBadLearnOption11},
          {&o.option12, 1, INT32_MAX, kGeometricBadLearnOption12},
          {&o.minFeatureStrength, 0, 1, kGeometricBadFeatureStrength},
          {&o.maxFeatureCount, 1, INT32_MAX, kGeometricBadMaxFeatures},
          {&o.polylineTolerance, 0, INT32_MAX, kGeometricBadPolylineTolerance},
          {&o.polylineMinLength, 0, INT32_MAX, kInternalError}};
}

// Puts the four duplicate limits between two groups of fields, since their ids lie in the middle.
// After the six fields of GHTMatchOptions they get 15 to 18, after the eight of GPMMatchOptions 17
// to 20. Each limit also admits -1.
Fields WithDuplicateLimits(Fields before, DuplicateLimits& limits, const Fields& after) {
  before.insert(before.end(), {{&limits.distance, -1, DBL_MAX, kGeometricBadDuplicateDistance},
                               {&limits.angle, -1, 360, kGeometricBadDuplicateAngle},
                               {&limits.scale, -1, DBL_MAX, kGeometricBadDuplicateScale},
                               {&limits.overlap, -1, 100, kGeometricBadDuplicateOverlap}});
  before.insert(before.end(), after.begin(), after.end());
  return before;
}

// The second group starts at id 19. The two mode fields take only 0, 1 or 2, as they are marked
// whole.
Fields FieldsOf(GHTMatchOptions& o) {
  return WithDuplicateLimits(
      {{&o.computeCorrelationScore},
       {&o.option10},
       {&o.refinementIterations, 10, UINT32_MAX, kGeometricBadIterations},
       {&o.refinementConvergence, 0, DBL_MAX, kGeometricBadConvergence},
       {&o.candidateListSize, 5, UINT32_MAX, kGeometricBadCandidateCount},
       {&o.computeEdgeProximityScore}},
      o.duplicates,
      {{&o.skipPoseRefinement},
       {&o.useCalibration},
       {&o.contrastMode, 0, 2, kEdgePointBadContrastMode, /*whole=*/true},
       {&o.searchMode, 0, 2, kBadSearchStrategy, /*whole=*/true},
       {&o.candidateFactorOverride, 0, UINT32_MAX, kBadMatchFactorOrScoreMode},
       {&o.resultFactorOverride, 0, UINT32_MAX, kBadMatchFactorOrScoreMode},
       {&o.contourIterations, 0, UINT32_MAX, kEdgePointBadMatchOption},
       {&o.scoreMode, 0, UINT32_MAX, kBadMatchFactorOrScoreMode},
       {&o.angleStepOverride, 0, 180, kGeometricBadAngleStepOrScoreMap},
       {&o.prepareScoreMap, 0, 1, kGeometricBadAngleStepOrScoreMap}});
}

// The second group starts at id 21, so useCalibration is 23 here but 20 in the list above.
Fields FieldsOf(GPMMatchOptions& o) {
  return WithDuplicateLimits(
      {{&o.searchFeatureCount, 1, INT32_MAX, kGeometricBadSearchFeatures},
       {&o.requiredFeatureCount, 0, INT32_MAX, kGeometricBadRequiredFeatures},
       {&o.correlationScoreEnabled},
       {&o.option12},
       {&o.refinementIterations, 10, INT32_MAX, kGeometricBadIterations},
       {&o.refinementConvergence, 0, DBL_MAX, kGeometricBadConvergence},
       {&o.hypothesisListSize, 5, INT32_MAX, kGeometricBadCandidateCount},
       {&o.edgeProximityScoreEnabled}},
      o.duplicates, {{&o.refinementDisabled}, {&o.smoothCurves}, {&o.useCalibration}});
}

void Apply(CurveOptions& curves, const Fields& fields, OptionSpan options, FilterCoding coding,
           Status unknown) {
  // Entries are applied in order, so the last one for an id wins. The subtraction below relies on
  // SetCurveOption taking all ids under kCurveOptionCount; ids past the end of the list are
  // refused with the caller's status.
  for (const auto& [id, value] : options) {
    if (SetCurveOption(curves, id, value, coding)) continue;
    ThrowUnless(id < kCurveOptionCount + fields.size(), unknown);
    fields[id - kCurveOptionCount].Set(value);
  }
}

// For values that were read straight into the members and so never passed through Set.
void CheckFields(const Fields& fields) {
  for (const Field& field : fields)
    std::visit([&](auto* value) { field.Check(*value); }, field.place);
}

// Called once all values are in, because a pair may be out of order halfway. Going from 50..60 to
// 100..200 passes through 100..60 when the minimum comes first. Equal limits are allowed.
void CheckGHTLearnRanges(const GHTLearnOptions& o) {
  ThrowUnless(o.minimumScale <= o.maximumScale, kGeometricBadScaleRange);
  ThrowUnless(o.minimumAngle <= o.maximumAngle, kEdgePointAnglesReversed);
}

using Scope = PropertyExchangeVersionScope;
using CurveWords = std::array<int32_t, kCurveOptionCount>;

void ExchangeCurveOptions(PropertyExchange& exchange, CurveOptions& options) {
  const Scope scope(exchange, 0x71010, kDataTooNew);
  // The options are exchanged as one block of 32-bit words, so the order of the members in
  // CurveOptions is part of the stored data.
  exchange.ExchangeBlock(&options, sizeof(CurveWords));
  ThrowIfError(ValidateCurveOptions(options));
}

void ExchangeLimits(PropertyExchange& exchange, DuplicateLimits& limits) {
  exchange(limits.distance, limits.angle, limits.scale, limits.overlap);
}

}  // namespace

// The GHT types read the filter option with the plain coding and the GPM types with the swapped
// one. Mixing them up would choose another filter without an error.
void ApplyOptions(GHTLearnOptions& o, OptionSpan options) {
  Apply(o.curveOptions, FieldsOf(o), options, FilterCoding::kPlain, kBadLearnSetup);
  CheckGHTLearnRanges(o);
}
void ApplyOptions(GPMLearnOptions& o, OptionSpan options) {
  Apply(o.curveOptions, FieldsOf(o), options, FilterCoding::kSwapped, kBadLearnSetup);
}
void ApplyOptions(GHTMatchOptions& o, OptionSpan options) {
  Apply(o.curveOptions, FieldsOf(o), options, FilterCoding::kPlain, kBadMatchSetup);
}
void ApplyOptions(GPMMatchOptions& o, OptionSpan options) {
  Apply(o.curveOptions, FieldsOf(o), options, FilterCoding::kSwapped, kBadMatchSetup);
}

void ExchangeOptions(PropertyExchange& exchange, GHTLearnOptions& o) {
  constexpr int32_t kWithAllEdgePoints = 0x90004;
  const Scope outer(exchange, kWithAllEdgePoints, kDataTooNew);
  {
    // The data holds two versions, one inside the other, and the inner scope must close before
    // useAllEdgePoints. That member belongs to the outer version, and data too old to have it
    // leaves the member as it was.
    const Scope inner(exchange, kWithAllEdgePoints, kDataTooNew);
    ExchangeCurveOptions(exchange, o.curveOptions);
    exchange(o.minimumScale, o.maximumScale, o.minimumAngle, o.maximumAngle, o.subsamplingFactor);
  }
  if (exchange.IsVersionAtLeast(kWithAllEdgePoints)) exchange(o.useAllEdgePoints);
  CheckFields(FieldsOf(o));
  CheckGHTLearnRanges(o);
}

void ExchangeOptions(PropertyExchange& exchange, GPMLearnOptions& o) {
  // Both scopes stay open to the end, unlike in the GHT learning options. The entries of fixed are
  // in no field list, so the two that need limits are checked by hand below: fixed[11] may equal
  // fixed[9] but not exceed it.
  const Scope outer(exchange, 0x71010, kDataTooNew), inner(exchange, 0x71010, kDataTooNew);
  ExchangeCurveOptions(exchange, o.curveOptions);
  exchange(o.option9, o.option10, o.option11, o.option12, o.minFeatureStrength, o.maxFeatureCount,
           o.polylineTolerance, o.polylineMinLength, o.fixed[9], o.fixed[10], o.fixed[11],
           o.fixed[7]);
  // The samples and the highest order of the search for symmetry.
  ThrowUnless(o.fixed[9] >= 2 && o.fixed[9] <= 3600 && o.fixed[11] <= o.fixed[9], kBadLearnSetup);
  CheckFields(FieldsOf(o));
}

void ExchangeOptions(PropertyExchange& exchange, GHTMatchOptions& o) {
  const Scope scope(exchange, 0x180000, kDataTooNew);
  ExchangeCurveOptions(exchange, o.curveOptions);
  // The stored order differs from the order of the ids: computeEdgeProximityScore is third here
  // and sixth in the field list. Neither order can be changed to suit the other.
  exchange(o.computeCorrelationScore, o.option10, o.computeEdgeProximityScore,
           o.refinementIterations, o.refinementConvergence, o.candidateListSize);
  ExchangeLimits(exchange, o.duplicates);
  exchange(o.skipPoseRefinement, o.useCalibration, o.contrastMode, o.searchMode,
           o.candidateFactorOverride, o.resultFactorOverride);
  // Members added by later versions, in rising order. Data of version 0x121000 holds the first
  // two, and the last two then keep the values they had before loading.
  if (exchange.IsVersionAtLeast(0x101000)) exchange(o.contourIterations);
  if (exchange.IsVersionAtLeast(0x121000)) exchange(o.scoreMode);
  if (exchange.IsVersionAtLeast(0x170000)) exchange(o.angleStepOverride);
  if (exchange.IsVersionAtLeast(0x180000)) exchange(o.prepareScoreMap);
  CheckFields(FieldsOf(o));
}

void ExchangeOptions(PropertyExchange& exchange, GPMMatchOptions& o) {
  const Scope scope(exchange, 0x80000, kDataTooNew);
  ExchangeCurveOptions(exchange, o.curveOptions);
  exchange(o.searchFeatureCount, o.requiredFeatureCount, o.correlationScoreEnabled, o.option12,
           o.edgeProximityScoreEnabled, o.refinementIterations, o.refinementConvergence,
           o.hypothesisListSize);
  ExchangeLimits(exchange, o.duplicates);
  // Here useCalibration comes before smoothCurves, the reverse of their ids.
  exchange(o.refinementDisabled, o.useCalibration, o.smoothCurves);
  CheckFields(FieldsOf(o));
}

// Bit number id of kept says that the caller's own word stays; all other words come from the
// options the template was learnt with. A kept of 5, binary 101, keeps words 0 and 2. The bit
// casts compile only while CurveOptions is exactly kCurveOptionCount words long.
void TakeTemplateCurveOptions(CurveOptions& options, uint32_t kept, const CurveOptions& learnt) {
  auto words = std::bit_cast<CurveWords>(options);
  for (int id = 0; id < kCurveOptionCount; ++id) {
    if (!(kept >> id & 1)) words[id] = std::bit_cast<CurveWords>(learnt)[id];
  }
  options = std::bit_cast<CurveOptions>(words);
}

// Widens a until one extraction of curves can serve both sets of options: the lower thresholds and
// finer steps, the larger gap, and closed curves only if both ask for that. Edge thresholds of 75
// and 40 give 40. No single mode or filter size could serve two different ones, so these must be
// equal, and they are checked before a is changed.
void CombineCurveOptions(CurveOptions& a, const CurveOptions& b) {
  ThrowUnless(a.mode == b.mode, kGeometricExtractionModesDiffer);
  ThrowUnless(a.filterSize == b.filterSize, kGeometricFilterSizesDiffer);
  a.edgeThreshold = std::min(a.edgeThreshold, b.edgeThreshold);
  a.minimumLength = std::min(a.minimumLength, b.minimumLength);
  a.rowStep = std::min(a.rowStep, b.rowStep);
  a.columnStep = std::min(a.columnStep, b.columnStep);
  a.maximumEndGap = std::max(a.maximumEndGap, b.maximumEndGap);
  a.closedOnly = a.closedOnly && b.closedOnly;
  a.subpixel = a.subpixel || b.subpixel;
}

}  // namespace GeometricMatching
