/*
 * Checks options against one table of ranges, whose row numbers are also the option ids. Setting a
 * single option and validating a whole struct both use it, so a new range needs one change. Rows
 * must keep the order of the ids.
 */
#include "geometricmatching/curves/curve_options.h"

#include <iterator>

namespace {

struct RangedOption {
  int32_t CurveOptions::*field;
  int32_t low, high;
  Status refusal;
  bool whole = false;

  // NaN fails the comparisons and is refused. The range comes first, so the cast to int32_t cannot
  // overflow.
  bool Accepts(double value) const {
    return value >= low && value <= high && (!whole || value == int32_t(value));
  }
};

// By id; the two flags follow.
constexpr RangedOption kRangedOptions[] = {
    {&CurveOptions::mode, 0, 1, kCurveBadExtractionMode, /*whole=*/true},
    {&CurveOptions::edgeThreshold, 1, 65535, kCurveBadThreshold},
    {&CurveOptions::filterSize, 0, 2, kCurveBadFilterSize, /*whole=*/true},
    {&CurveOptions::minimumLength, 0, INT32_MAX, kCurveBadMinLength},
    {&CurveOptions::rowStep, 1, 255, kCurveBadRowStep},
    {&CurveOptions::columnStep, 1, 255, kCurveBadColumnStep},
    {&CurveOptions::maximumEndGap, 0, 32767, kCurveBadEndGap}};
constexpr int kClosedOnlyId = std::size(kRangedOptions);

}  // namespace

bool SetCurveOption(CurveOptions& options, uint16_t id, double value, FilterCoding coding) {
  if (id >= kCurveOptionCount) return false;
  if (id >= kClosedOnlyId) {
    (id == kClosedOnlyId ? options.closedOnly : options.subpixel) = value != 0;
    return true;
  }
  const RangedOption& option = kRangedOptions[id];
  ThrowUnless(option.Accepts(value), option.refusal);
  // Swapped coding turns 0 into 1 and 1 into 0, while 2 keeps its meaning.
  const bool swapped =
      option.field == &CurveOptions::filterSize && coding == FilterCoding::kSwapped && value < 2;
  options.*option.field = int32_t(swapped ? 1 - value : value);
  return true;
}

Status ValidateCurveOptions(const CurveOptions& options) {
  // The flags have no row, so their values are not checked.
  for (const RangedOption& option : kRangedOptions) {
    if (!option.Accepts(options.*option.field)) return option.refusal;
  }
  return kSuccess;
}
