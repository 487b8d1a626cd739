// A part whose distinctive features, but for corners, arcs and slots, lie about the middle of a
// circle, as on a disc with a notch or a gear. Their places do not tell its turn; only what lies
// off the circle does.
#pragma once

#include "geometricmatching/matching/hypothesis_heap.h"
#include "geometricmatching/matching/template_data.h"
#include "geometricmatching/scoring/turn_counts.h"

namespace GeometricMatching {

struct RoundPart {
  std::vector<size_t> circles;  // about that middle, among the sorted features; also long arcs
  // The edge points that lie on none of the circles. They draw the middle of a circle feature to or
  // from themselves, in the image as in the template. So `rough` goes with the middle of a feature,
  // and `exact` with that of an exact pose.
  PointsAboutMiddle rough, exact;

  // The last one in a chain of hypotheses that has such a circle, or null.
  const HypothesisNode* CircleIn(const HypothesisNode* leaf) const;
};

// Of a circle or a long arc; 0 for all else.
double RadiusOfCircle(const Feature& feature);

// Nothing for other parts, and for discs and rings, which look the same in every turn.
std::optional<RoundPart> RoundPartOf(const ImageTemplateModelData& data);

}  // namespace GeometricMatching
