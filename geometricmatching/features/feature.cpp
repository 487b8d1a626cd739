/*
 * By default a feature finds its targets by kind and bounding box alone, whatever the match
 * options say.
 */
#include "geometricmatching/features/feature.h"

#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {

void Feature::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions&,
                                     const MatchRegion& region, FeatureList& found) const {
  target.CollectInBox(kind, region.box, found);
}

}  // namespace GeometricMatching
