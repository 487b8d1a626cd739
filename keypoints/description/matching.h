// Pairs the keypoints of two sets; see ovraFeatureMatching. Failures are thrown.
#pragma once

#include "geometry/fits/projection.h"
#include "keypoints/description/description.h"

namespace Description {

// A caller's set, not yet checked.
struct FeatureSetView {
  std::span<const PointFloat> keypoints;
  std::vector<const uint8_t*> descriptors;  // null where one is missing or short
};

struct FeatureMatches {
  std::vector<FeatureMatch_struct> matches;
  std::vector<double> distances;
  ProjectiveMatrix transform;
};

FeatureMatches MatchFeatureSets(const FeatureSetView& set1, const FeatureSetView& set2,
                                double distanceLimit, double tolerance);

}  // namespace Description
