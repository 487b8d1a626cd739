// Makes the features of the curves in a FeatureContainers.
#pragma once

#include "geometricmatching/features/containers.h"
#include "geometricmatching/features/extraction_options.h"

namespace GeometricMatching {

// Apart from the ideal shapes of detection, features are made only of such points.
inline bool IsWithinReach(PointDouble p) { return IsNear(p.x) && IsNear(p.y); }
void EraseWildCurves(std::vector<ModelCurve>& curves);

// Shorter curves are only tried as circles and arcs.
inline constexpr size_t kLeastSegmentedPoints = 60;

// What each curve yields alone, from those of at least `leastPoints`. When learning that includes
// parallel lines, rectangles and legs. Curves under `leastSegmentedPoints` are not segmented.
void ExtractCurveFeatures(FeatureContainers& features, const ExtractionOptionsTable& table,
                          size_t leastPoints = 0,
                          size_t leastSegmentedPoints = kLeastSegmentedPoints);

// A template leaves out shorter curves.
inline constexpr size_t kLeastTemplateCurvePoints = 30;

// All kinds.
void BuildTemplateFeatures(FeatureContainers& features, const LearnOptions& options);
void BuildTargetFeatures(FeatureContainers& features, const ExtractionOptionsTable& table);

}  // namespace GeometricMatching
