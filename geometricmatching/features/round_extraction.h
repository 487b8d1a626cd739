// Fits circles, ellipses and arcs to a curve. Strong and long ones absorb the corners on them.
#pragma once

#include "geometricmatching/features/containers.h"
#include "geometricmatching/features/extraction_options.h"

namespace GeometricMatching {

// Appends at most one, made of the whole of a closed curve, and returns whether it did.
bool ExtractCircleFeature(const ModelCurve& curve, std::span<Corner> corners,
                          FeatureContainers& features, const ExtractionOptionsTable& table);

// For an image's outline that gave no circle, though its partner in the template may have done: a
// notch, or a small plate, leaves little between the two. It keeps its other features.
void ExtractNotchedCircle(const ModelCurve& curve, FeatureContainers& features,
                          const ExtractionOptionsTable& table);

// `corners` are those between the curve's segments. An arc of over three quarters is appended as a
// circle.
void ExtractConstCurveFeatures(const ModelCurve& curve, std::span<Corner> corners,
                               FeatureContainers& features, const ExtractionOptionsTable& table);

// Of the arcs from `firstArc` on, those whose middle lies on a side or the base of a leg.
void RemoveArcsCoveredByLegs(std::vector<ConstCurve>& arcs, size_t firstArc,
                             std::span<const Leg> legs);

}  // namespace GeometricMatching
