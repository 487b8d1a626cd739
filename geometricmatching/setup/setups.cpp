/*
 * Checks and converts what callers ask for into learn and match setups, and reads and writes their
 * stored form. A match setup is built from a MatchRequest, directly or through FromRecords, may
 * then be changed by Apply, and passes through Exchange for both saving and loading.
 * curveOptionsSetMask goes along with the curve options and records which of them the caller
 * chose, until SetLearnOptions fills in the rest from the template. Failed checks throw; the
 * PMParameters functions at the end turn that into a Status.
 */
#include "geometricmatching/setup/setups.h"

#include "frame/objects/host_array.h"
#include "patternmatching/store/parameters.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

constexpr int32_t kFirstVersion = 0x71010;
constexpr uint32_t kFourthMode = 8;

template <class Block>
constexpr bool kOfEdgePoints =
    std::is_same_v<Block, GHTLearnOptions> || std::is_same_v<Block, GHTMatchOptions>;

void ExchangeSetupHeader(PropertyExchange& exchange, const GUID& kind, Status otherKind) {
  // Starts as `kind` so that a save writes the right id; a load overwrites it, and the comparison
  // then refuses a setup of another kind. The version scope closes on return, so each caller opens
  // its own for the body.
  GUID stored = kind;
  exchange.ExchangeBlock(&stored, sizeof stored);
  ThrowUnless(stored == kind, otherKind);
  const PropertyExchangeVersionScope scope(exchange, kFirstVersion, kDataTooNew);
}

CurveOptions Validated(const CurveOptions* options) {
  if (!options) return kDefaultCurveOptions;
  ThrowIfError(ValidateCurveOptions(*options));
  return *options;
}

// Turns a caller's range into clockwise intervals within 0 to 360 by negating and swapping its
// ends. 10 to 50 becomes 310 to 350; -30 to 30 gives start 330 and end 30, which crosses zero and
// is split into 330 to 360 and 0 to 30.
void AppendAngleRange(std::vector<FloatInterval>& ranges, double low, double high) {
  ThrowUnless(std::isfinite(low) && std::isfinite(high), kBadMatchSetup);
  // Adding 0.0 turns a minus zero, as from negating 0, into plain zero.
  const double start = WithinOneTurn(-high) + 0.0, end = WithinOneTurn(-low) + 0.0;
  // Ends that differ but wrap to the same angle mean a whole turn, as with 360 to 0. Equal ends,
  // as with 0 to 0, stay a single angle.
  if (high - low >= 360 || (start == end && low != high)) {
    ranges.emplace_back(0, 360);
  } else if (start > end) {
    ranges.insert(ranges.end(), {{start, 360}, {0, end}});
  } else {
    ranges.emplace_back(start, end);
  }
}

bool LiesInOrder(double low, double high, double limit) {
  // Comparisons with NaN are false, so NaN is refused too.
  return low >= 0 && low <= high && high <= limit;
}

// Runs on loaded setups as well, since stored ranges have not passed through the constructor.
// Scale is in factors here and has no upper limit.
void CheckRanges(const auto& setup) {
  for (const auto& [low, high] : setup.angleRanges)
    ThrowUnless(LiesInOrder(low, high, 360), kBadMatchSetup);
  ThrowUnless(LiesInOrder(setup.scaleRange.first, setup.scaleRange.second, HUGE_VAL),
              kGeometricBadScaleRange);
  ThrowUnless(LiesInOrder(setup.occlusionRange.first, setup.occlusionRange.second, 100),
              kGeometricBadOcclusionRange);
}

uint32_t ModeOf(bool rotation, bool scale, bool occlusion) {
  return rotation * OVRA_GEOMETRIC_ROTATION + scale * OVRA_GEOMETRIC_SCALE +
         occlusion * OVRA_GEOMETRIC_OCCLUSION;
}

}  // namespace

template <class Block>
LearnSetup<Block>::LearnSetup(const CurveOptions* curveOptions) {
  options.curveOptions = Validated(curveOptions);
}

template <class Block>
void LearnSetup<Block>::Exchange(PropertyExchange& exchange) {
  constexpr GUID kKind = kOfEdgePoints<Block> ? MakeGuid("5F465B93-EFBC-45B6-B2F0-F21ABB3BB9A8")
                                              : MakeGuid("E07FE004-CDDE-4558-99FD-10078055B4EA");
  ExchangeSetupHeader(exchange, kKind, kNotALearnSetup);
  const PropertyExchangeVersionScope scope(exchange, kOfEdgePoints<Block> ? 0x90001 : kFirstVersion,
                                           kDataTooNew);
  ExchangeOptions(exchange, options);
  exchange(flags, value);
}

template <class Block>
MatchSetup<Block>::MatchSetup(const MatchRequest& request) : subpixel(request.subpixel) {
  options.curveOptions = Validated(request.curveOptions);
  // All bits set means that no curve option comes from the template. Otherwise the mask stays 0
  // and Apply sets bits one by one.
  if (request.curveOptions && !request.useLearnCurveOptions) curveOptionsSetMask = UINT32_MAX;
  // Holds only if scale is switched on and the request names no scale range.
  if (!kOfEdgePoints<Block>) scaleRange = {0.75f, 1.25f};
  bool hasScale = false, hasOcclusion = false;
  for (const auto& [kind, low, high] : request.ranges) {
    if (kind == OVRA_RANGE_ANGLE) {
      AppendAngleRange(angleRanges, low, high);
    } else if (kind == OVRA_RANGE_SCALE) {
      // std::exchange returns the old value, so the first range passes and a second one throws.
      ThrowUnless(!std::exchange(hasScale, true), kGeometricTooManyScaleRanges);
      ThrowUnless(LiesInOrder(low, high, HUGE_VAL), kGeometricBadScaleRange);
      // Percent become factors: 80 to 120 is stored as 0.8 to 1.2. Occlusion stays in percent.
      scaleRange = {low * 0.01, high * 0.01};
    } else {
      ThrowUnless(kind == OVRA_RANGE_OCCLUSION, kGeometricBadRangeKind);
      ThrowUnless(!std::exchange(hasOcclusion, true), kGeometricTooManyOcclusionRanges);
      ThrowUnless(LiesInOrder(low, high, 100), kGeometricBadOcclusionRange);
      occlusionRange = {low, high};
    }
  }
  const SearchStrategyFlags& flags = request.flags;
  mode =
      ModeOf(flags.rotation, flags.scale, flags.occlusion) + (flags.fourthMode ? kFourthMode : 0);
  // Done last, so ranges of a switched-off kind are still checked before they are replaced.
  // Rotation needs the explicit 0 to 0, because an empty list would mean all angles.
  if (!flags.rotation) angleRanges = {{0, 0}};
  if (!flags.scale) scaleRange = {1, 1};
  if (!flags.occlusion) occlusionRange = {0, 0};
}

template <class Block>
MatchSetup<Block> MatchSetup<Block>::FromRecords(const GeometricMatchOptions_struct* options,
                                                 const CurveOptions* curves) {
  if (!options) return MatchSetup({.curveOptions = curves});
  ThrowUnless(options->mode <= ModeOf(true, true, true), kBadMatchMode);
  // Both ranges are always passed on, so the record's limits must be in order even when the mode
  // leaves their bits out, and the default ranges do not apply.
  std::vector<MatchRangeEntry> ranges{
      {OVRA_RANGE_SCALE, options->minimumScale, options->maximumScale},
      {OVRA_RANGE_OCCLUSION, options->minimumOcclusion, options->maximumOcclusion}};
  for (const auto [low, high] : CallerElements(options->angleRanges, options->angleRangeCount))
    ranges.push_back({OVRA_RANGE_ANGLE, low, high});
  const auto has = [&](uint32_t bit) { return uint8_t(options->mode & bit); };
  return MatchSetup({{has(OVRA_GEOMETRIC_ROTATION),
                      has(OVRA_GEOMETRIC_SCALE),
                      has(OVRA_GEOMETRIC_OCCLUSION),
                      {},
                      0},
                     options->subpixel != 0,
                     curves,
                     /*useLearnCurveOptions=*/false,
                     ranges});
}

template <class Block>
void MatchSetup<Block>::Apply(OptionSpan list) {
  ApplyOptions(options, list);
  for (const auto& option : list) {
    // Option 3, for example, sets bit 3, value 8. The ids below kCurveOptionCount are the curve
    // options.
    if (option.id < kCurveOptionCount) curveOptionsSetMask |= 1u << option.id;
  }
}

template <class Block>
void MatchSetup<Block>::Exchange(PropertyExchange& exchange) {
  constexpr GUID kKind = kOfEdgePoints<Block> ? MakeGuid("761A3B2B-8AD7-47E7-86EA-A63CD1DC9DF2")
                                              : MakeGuid("411E50FA-EC1B-4491-BBCD-CF63B7A6C29E");
  ExchangeSetupHeader(exchange, kKind, kNotAMatchSetup);
  const PropertyExchangeVersionScope scope(
      exchange, kOfEdgePoints<Block> ? kWithAdvancedOptions : kFirstVersion, kDataTooNew);
  ExchangeOptions(exchange, options);
  exchange(mode, subpixel, curveOptionsSetMask, angleRanges, scaleRange, occlusionRange);
  // GPM setups carry version 0x71010, below 0x180000, and so skip these two. Older GHT data leaves
  // them as constructed.
  if (exchange.IsVersionAtLeast(kWithAdvancedOptions)) exchange(formatVersion, advancedOptions);
  CheckRanges(*this);
}

// The members are defined in this source file, so a new block type needs its line here to link.
template struct LearnSetup<GHTLearnOptions>;
template struct LearnSetup<GPMLearnOptions>;
template struct MatchSetup<GHTMatchOptions>;
template struct MatchSetup<GPMMatchOptions>;

void CheckMatchLimits(int32_t matchCount, float minScore) {
  ThrowUnless(matchCount >= 1, kBadMatchCount);
  ThrowUnless(minScore >= 0 && minScore <= 1000, kBadMinMatchScore);
}

MatchOptions::MatchOptions(GPM_MatchSetupData setup, int32_t count, float leastScore)
    : GPM_MatchSetupData(std::move(setup)), matchCount(count), minScore(leastScore) {
  CheckMatchLimits(matchCount, minScore);
}

void MatchOptions::SetLearnOptions(const LearnOptions& learnt) {
  learnOptions = learnt;
  // The old mask says which options to keep, then all bits are set. With mask 8 only option 3
  // stays the caller's; a second call keeps everything and no longer takes curve options from its
  // template.
  TakeTemplateCurveOptions(options.curveOptions, std::exchange(curveOptionsSetMask, UINT32_MAX),
                           learnt.block.curveOptions);
}

// Has its own layout without the id header of MatchSetup::Exchange. The mode travels as three
// bools and is rebuilt on loading, so kFourthMode is not kept; the reserved values are written as
// 0 and ignored when read. Reordering the fields would break stored templates.
void MatchOptions::Exchange(PropertyExchange& exchange) {
  bool rotation = RotationInvariant(), scale = ScaleInvariant(), occlusion = OcclusionInvariant();
  uint8_t reservedMode = 0;
  uint32_t reservedValue = 0;
  exchange(matchCount, minScore);
  ExchangeOptions(exchange, options);
  exchange(angleRanges, scaleRange, occlusionRange, reservedMode, rotation, scale, occlusion,
           reservedValue, subpixel, curveOptionsSetMask);
  if (exchange.IsLoading()) mode = ModeOf(rotation, scale, occlusion);
  CheckMatchLimits(matchCount, minScore);
  CheckRanges(*this);
}

}  // namespace GeometricMatching

Status PMParameters::ValidateGHTOptionList(OptionSpan options) {
  // The list is tried on a temporary default setup, so nothing of the caller's changes.
  return StatusOf([&] { GeometricMatching::GHT_MatchSetupData().Apply(options); });
}

Status PMParameters::ParseGPMAdvancedMatchSetup(TypedArray1D<uint8_t>& setup, OptionSpan options) {
  using namespace GeometricMatching;
  // On failure `setup` is left empty, not as it was.
  return StatusOf([&] { AmendSetup<GPM_MatchSetupData>(setup, options); });
}
