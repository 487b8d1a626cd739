// What a template's features measure, and the checks that keep the features worth extracting.
#pragma once

#include <algorithm>
#include <limits>
#include <optional>

#include "geometricmatching/features/angles.h"

namespace GeometricMatching {

struct MatchOptions;

struct SizeRange {
  double minimum = std::numeric_limits<double>::max();
  double maximum = std::numeric_limits<double>::min();  // next to 0, as no size is negative

  bool IsEmpty() const { return !(minimum <= maximum); }
  void Widen(double size) { Widen({size, size}); }
  void Widen(SizeRange other) {
    minimum = std::min(minimum, other.minimum), maximum = std::max(maximum, other.maximum);
  }
};

// Admits a length or a direction; a default one admits all.
class ValueCheck {
 public:
  ValueCheck() = default;
  static ValueCheck AtLeast(double bound);
  // The sizes, and the directions, that learnt ones can take on under the options.
  static ValueCheck Scaled(SizeRange learnt, const MatchOptions& options);
  static ValueCheck Turned(const AngleMask& learnt, const MatchOptions& options);

  bool operator()(double value) const {
    if (kind_ == Kind::kDirections) return mask_[AngleToMaskBit(value)];
    return kind_ == Kind::kAll || (value >= lower_ && value < upper_);
  }
  // No size from here on is admitted.
  double UpperBound() const { return upper_; }

  // Admits at least what either admits.
  friend ValueCheck Combine(const ValueCheck& a, const ValueCheck& b);

 private:
  enum class Kind { kAll, kSizes, kDirections };

  Kind kind_ = Kind::kAll;
  double lower_ = 0, upper_ = std::numeric_limits<double>::infinity();
  AngleMask mask_;
};

struct ExtractionOptionsWithMinFeatureStrength {
  ValueCheck check;
  double minFeatureStrength;

  bool PassesStrength(double strength) const { return strength >= minFeatureStrength; }

  friend ExtractionOptionsWithMinFeatureStrength Combine(
      const ExtractionOptionsWithMinFeatureStrength& a,
      const ExtractionOptionsWithMinFeatureStrength& b) {
    return {Combine(a.check, b.check), std::min(a.minFeatureStrength, b.minFeatureStrength)};
  }
};

}  // namespace GeometricMatching
