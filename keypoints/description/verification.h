// Which pairs of whole pixels one perspective mapping explains, although most may be wrong.
#pragma once

#include <vector>

#include "geometry/fits/projection.h"

namespace Description {

inline constexpr ProjectiveMatrix kIdentityTransform = {1, 0, 0, 0, 1, 0, 0, 0, 1};

struct Verification {
  std::vector<int> agreeing;  // ascending
  // From first points to second ones. Where none agree: the fit of all pairs, or the identity.
  ProjectiveMatrix transform;
};

// For two lists of one length, at least 4. ovraFeatureMatching tells the rules.
Verification VerifyPairs(std::span<const PointDouble> first, std::span<const PointDouble> second,
                         double tolerance);

}  // namespace Description
