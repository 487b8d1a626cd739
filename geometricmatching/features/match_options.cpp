/*
 * Tests an angle or a scale against the ranges of the options, widened by a tolerance; an empty
 * list of angle ranges admits every angle.
 */
#include "geometricmatching/features/match_options.h"

#include "geometricmatching/scoring/match.h"

namespace GeometricMatching {

bool AngleAdmittedRadians(const MatchOptions& options, double angle, double tolerance) {
  const auto holds = [&](FloatInterval range) {
    return AngleInRange(float(angle), float(ToRadians(range.first)), float(ToRadians(range.second)),
                        float(tolerance));
  };
  return options.angleRanges.empty() || std::ranges::any_of(options.angleRanges, holds);
}

bool ScaleAdmitted(const MatchOptions& options, double scale, double tolerance) {
  // A range of 0.8 to 1.2 with the default tolerance of 0.3 admits about 0.5 to 1.5.
  const auto [least, most] = options.scaleRange;
  return float(scale) >= least - float(tolerance) && float(scale) <= most + float(tolerance);
}

}  // namespace GeometricMatching
