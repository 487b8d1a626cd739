/*
 * Widens learnt lengths and directions by the scales and turns that the options allow, into checks
 * that a target's values must pass. Sizes become a lower bound and an exclusive upper one,
 * directions a mask of whole degrees.
 */
#include "geometricmatching/features/checks.h"

#include "geometricmatching/features/match_options.h"

namespace GeometricMatching {
namespace {

// The whole degrees by which a feature may have turned.
AngleMask AllowedTurns(std::span<const FloatInterval> ranges) {
  AngleMask turns;
  if (ranges.empty()) return turns.set();
  for (const auto& [from, to] : ranges) {
    const double start = ToRadians(from - 0.5) - kFeatureAngleTolerance;
    const double end = ToRadians(to + 0.5) + kFeatureAngleTolerance;
    const size_t first = AngleToMaskBit(start), last = AngleToMaskBit(end);
    // A range just short of the full turn also ends on the bit that it starts on.
    if (end - start >= kTwoPi || first == last) return turns.set();
    // The bit at `last` stays out: a range up to 20 ends at 20.5 degrees or more, which rounds to
    // 21, so 20 is still marked.
    for (size_t bit = first; bit != last; bit = (bit + 1) % 360) turns.set(bit);
  }
  return turns;
}

}  // namespace

ValueCheck ValueCheck::AtLeast(double bound) {
  ValueCheck check;
  check.kind_ = Kind::kSizes, check.lower_ = bound;
  return check;
}

ValueCheck ValueCheck::Scaled(SizeRange learnt, const MatchOptions& options) {
  ValueCheck check = AtLeast((options.scaleRange.first - kFeatureScaleTolerance) * learnt.minimum);
  check.upper_ = (options.scaleRange.second + kFeatureScaleTolerance) * learnt.maximum;
  return check;
}

ValueCheck ValueCheck::Turned(const AngleMask& learnt, const MatchOptions& options) {
  const AngleMask turns = AllowedTurns(options.angleRanges);
  ValueCheck check;
  check.kind_ = Kind::kDirections;
  // Turns the mask round by each learnt direction; the right shift brings back what passes 359.
  // Learnt 350 with a turn of 20 gives 10.
  for (size_t bit = 0; bit < learnt.size(); ++bit)
    if (learnt[bit]) check.mask_ |= turns << bit | turns >> (360 - bit);
  return check;
}

ValueCheck Combine(const ValueCheck& a, const ValueCheck& b) {
  // Checks of different kinds have no bounds in common, so the result is the default check, which
  // admits everything.
  if (a.kind_ != b.kind_) return {};
  ValueCheck both = a;
  both.lower_ = std::min(a.lower_, b.lower_), both.upper_ = std::max(a.upper_, b.upper_);
  both.mask_ |= b.mask_;
  return both;
}

}  // namespace GeometricMatching
