#include "geometricmatching/features/feature.h"

#include "geometricmatching/models/target_model.h"

namespace GeometricMatching {

void Feature::CollectTargetsInRegion(const TargetModelData& target, const MatchOptions&,
                                     const MatchRegion& region, FeatureList& found) const {
  target.CollectInBox(kind, region.box, found);
}

}  // namespace GeometricMatching
