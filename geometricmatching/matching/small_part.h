// A part of up to about 75 pixels. Its features change with its pose: the same plate is now a
// rectangle, and now an ellipse or the end of a bar. Its outline as a whole always shows.
#pragma once

#include "geometricmatching/matching/target_model.h"
#include "geometricmatching/matching/template_data.h"
#include "geometricmatching/scoring/turn_counts.h"

namespace GeometricMatching {

// An outline in the image that may be the part's.
struct OutlinePlace {
  PointDouble middle;
  float scale;
};

// The points of all edges, also of small holes, about the middle of the outline.
struct SmallPart : PointsAboutMiddle {
  double size = 0;  // of the outline, as in ClosedCurveFeature

  // How closely the points meet the image's edges, from 0 to 1. Whole parts reach 0.88.
  double FitOf(const GeometricMatch& match, const EdgePointIndex& edges) const;
  // Nothing for an outline of another size.
  std::optional<OutlinePlace> PlaceOn(const ModelCurve& curve, const MatchOptions& options) const;
  // That of the outline on which the match lies, or else its own.
  OutlinePlace PlaceUnder(const GeometricMatch& match, const TargetModelData& target,
                          const MatchOptions& options) const;
};

// Nothing for larger parts, and for those without a closed outline.
std::optional<SmallPart> SmallPartOf(const ImageTemplateModelData& data);

// Rough poses on the outlines in the image that may be the part's. It leaves out those about the
// middles in `found`.
Matches PlaceOnOutlines(const SmallPart& part, std::span<const PointDouble> found,
                        const TargetModelData& target, const MatchOptions& options);

}  // namespace GeometricMatching
