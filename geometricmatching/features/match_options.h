// Whether the options of a match admit what a pair of features proposes.
#pragma once

#include "geometricmatching/setup/setups.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {

// By this much a feature's scale and angle may miss the ranges of the options.
inline constexpr double kFeatureScaleTolerance = 0.3;
inline constexpr double kFeatureAngleTolerance = ToRadians(5);

// Both compare in single precision.
bool AngleAdmittedRadians(const MatchOptions& options, double angle,
                          double tolerance = kFeatureAngleTolerance);
bool ScaleAdmitted(const MatchOptions& options, double scale,
                   double tolerance = kFeatureScaleTolerance);

}  // namespace GeometricMatching
