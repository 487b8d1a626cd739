/*
 * Builds, loads and checks the setup that steers learning. Each builder starts from
 * DefaultLearnSetup2, puts stored bytes, option lists or option structures over it, and as a rule
 * ends in Finished, which sets the mode and checks the values. ExchangeFields fixes the order of
 * the stored fields. The template's size is not known at that stage, so LearnPattern2Impl repeats
 * the check with it.
 */
#include "patternmatching/samples/second/learn/learn_setup.h"

#include "patternmatching/samples/samples.h"
#include "patternmatching/samples/second/option_fields.h"

void ExchangeFields(PropertyExchange& exchange, LearnSetup2& setup) {
  // Each gap stands for four bytes of padding. With learnMode at 0 and a gap at 4, `window` lies
  // at 8, `firstCount` at 12 and the double `firstFraction` at 16, a multiple of 8. Stored setups
  // depend on this order.
  int32_t gap = 0;
  LearnPatternShiftOptions& shift = setup.shift.given;
  exchange(setup.learnMode, gap, shift.window, shift.firstCount, shift.firstFraction,
           shift.edgeCount, gap, shift.edgeFraction, shift.subpixelCount, gap,
           shift.subpixelFraction, setup.shift.roundsCounts, gap, setup.shift.reserved);
  LearnPatternRotationOptions& turn = setup.rotation.given;
  exchange(turn.searchLevel, turn.window, turn.firstCount, gap, turn.firstFraction,
           turn.coarseAngleStep, turn.edgeCount, turn.edgeFraction, turn.fineAngleStep,
           turn.subpixelCount, turn.subpixelFraction, setup.rotation.roundsCounts, gap,
           setup.rotation.reserved);
}

namespace PatternMatching {
namespace {

constexpr size_t kStoredSize = 256;
static_assert(sizeof(LearnSetup2) == kStoredSize);

// What both blocks have.
bool AreSamplesValid(const auto& block, int64_t side, int64_t area) {
  const auto& given = block.given;
  // A fraction that is not a number fails both comparisons and is refused too.
  const auto isNumber = [&](int32_t count, double fraction) {
    return count >= 0 && count <= area && fraction >= 0 && fraction <= 1;
  };
  return IsWindowSize(given.window) && given.window < side && block.roundsCounts <= 1 &&
         isNumber(given.firstCount, given.firstFraction) &&
         isNumber(given.edgeCount, given.edgeFraction) &&
         isNumber(given.subpixelCount, given.subpixelFraction);
}

void ApplyLearnOptions(LearnSetup2& setup, OptionSpan shiftOptions, OptionSpan rotationOptions,
                       bool allowsPrivate) {
  // The last field of each block is private.
  const auto apply = [&](OptionSpan options, std::initializer_list<OptionField> fields) {
    // Without the private field the span is one shorter, so its id lies beyond the table and
    // ApplyOptions throws. For the shift that is id 7, for the rotation id 10.
    ApplyOptions(options, {fields.begin(), fields.size() - !allowsPrivate}, kBadLearnSetup);
  };
  LearnPatternShiftOptions& shift = setup.shift.given;
  // A field's place in the list is its option id, so fields can't be moved or inserted without
  // changing what callers' options mean.
  apply(shiftOptions, {&shift.window, &shift.firstCount, &shift.firstFraction, &shift.edgeCount,
                       &shift.edgeFraction, &shift.subpixelCount, &shift.subpixelFraction,
                       &setup.shift.roundsCounts});
  LearnPatternRotationOptions& turn = setup.rotation.given;
  apply(rotationOptions,
        {&turn.searchLevel, &turn.window, &turn.firstCount, &turn.firstFraction,
         &turn.coarseAngleStep, &turn.edgeCount, &turn.edgeFraction, &turn.fineAngleStep,
         &turn.subpixelCount, &turn.subpixelFraction, &setup.rotation.roundsCounts});
}

LearnSetup2 Finished(LearnSetup2 setup, bool shiftAlone) {
  setup.learnMode = shiftAlone ? kShiftBit : 0;
  ThrowUnless(IsValidLearnSetup2(setup), kBadLearnSetup);
  return setup;
}

}  // namespace

LearnSetup2 DefaultLearnSetup2(uint32_t learnMode) {
  LearnSetup2 setup{};
  setup.learnMode = IsLearnMode(learnMode) ? learnMode : 0;
  // The rotation's window stays 0, for which LearnRotationStage2 takes 5 at search level 2.
  setup.shift.given.window = 7;
  setup.rotation.given.searchLevel = 2;
  setup.rotation.given.coarseAngleStep = 6;
  setup.rotation.given.fineAngleStep = 1;
  setup.shift.roundsCounts = setup.rotation.roundsCounts = 1;
  return setup;
}

LearnSetup2 LoadLearnSetup2(std::span<const uint8_t> bytes) {
  LearnSetup2 setup = DefaultLearnSetup2();
  ThrowUnless(bytes.empty() || bytes.size() == kStoredSize, kBadLearnSetup);
  if (!bytes.empty()) Lumeno::LoadFromBytes(bytes, setup);
  return setup;
}

bool IsValidLearnSetup2(const LearnSetup2& setup, int width, int height) {
  // Without a size the limits are so high that only the rules that hold for every template remain.
  const bool sized = width != 0 && height != 0;
  const int64_t side = sized ? std::min(width, height) : INT64_MAX;
  const int64_t area = sized ? int64_t{width} * height : INT64_MAX;
  const LearnPatternRotationOptions& turn = setup.rotation.given;
  return IsLearnMode(setup.learnMode) && AreSamplesValid(setup.shift, side, area) &&
         AreSamplesValid(setup.rotation, side, area) && turn.searchLevel >= 1 &&
         turn.searchLevel <= 3 && IsAngleStep(turn.coarseAngleStep) &&
         IsAngleStep(turn.fineAngleStep) && (!sized || turn.fineAngleStep <= turn.coarseAngleStep);
}

LearnSetup2 AdvancedLearnSetup2(std::span<const uint8_t> bytes, OptionSpan shift,
                                OptionSpan rotation, bool allowsPrivate) {
  LearnSetup2 setup = LoadLearnSetup2(bytes);
  ApplyLearnOptions(setup, shift, rotation, allowsPrivate);
  // A block is asked for by its own options or by the mode of stored bytes. The mode of a mere
  // default doesn't count, so shift options without bytes give a setup for the shift alone.
  const auto asksFor = [&](OptionSpan options, uint32_t bit) {
    return !options.empty() || (!bytes.empty() && Learns(setup.learnMode, bit));
  };
  return Finished(setup, asksFor(shift, kShiftBit) && !asksFor(rotation, kRotationBit));
}

LearnSetup2 LearnSetup2FromOptions(uint32_t learnMode, const LearnPatternAdvancedOptions* options) {
  LearnSetup2 setup = DefaultLearnSetup2(learnMode);
  // With neither block there is nothing to check, and the mode asked for stays as it is.
  if (!options || (!options->shift && !options->rotation)) return setup;
  // The whole block is replaced, so a field the caller left at 0 does not get its default back.
  if (options->shift) setup.shift.given = *options->shift;
  if (options->rotation) setup.rotation.given = *options->rotation;
  return Finished(setup, !options->rotation && !Learns(setup.learnMode, kRotationBit));
}

// Id 5, the number of edge samples, reaches the rotation as 5 and the shift as 3. The list from 0
// to 9 changes no number but drops higher ids, which ApplyLearnOptions would otherwise refuse.
LearnSetup2 LearnSetup2FromAngleRange(RotationAngleRange angles, OptionSpan options) {
  LearnSetup2 setup = DefaultLearnSetup2();
  // They are numbered as for the rotation, and the shift has some of them too.
  ApplyLearnOptions(setup, Renumbered(options, {1, 2, 3, 5, 6, 8, 9}),
                    Renumbered(options, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}), /*allowsPrivate=*/false);
  return Finished(setup, IsUnturned(angles));
}

}  // namespace PatternMatching
