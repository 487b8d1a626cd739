// A part whose distinctive features, but for corners, arcs and slots, lie about the middle of a
// circle, as on a disc with a notch or a gear. Their places do not tell its turn; only what lies
// off the circle does.
#pragma once

#include "geometricmatching/matching/hypothesis_heap.h"
#include "geometricmatching/matching/template_data.h"

namespace GeometricMatching {

struct RoundPart {
  struct Marks {
    PointDouble middle;              // from the reference point
    std::vector<PolarPoint> points;  // the edge's that lie on none of the circles, from the middle
  };

  std::vector<size_t> circles;  // about that middle, among the sorted features; also long arcs
  // A mark draws the middle of a circle feature to or from itself, in the image as in the template.
  // So one goes with the middle of a feature, and the other with that of an exact pose.
  Marks rough, exact;

  // The last one in a chain of hypotheses that has such a circle, or null.
  const HypothesisNode* CircleIn(const HypothesisNode* leaf) const;
};

// Of a circle or a long arc; 0 for all else.
double RadiusOfCircle(const Feature& feature);

// Nothing for other parts, and for discs and rings, which look the same in every turn.
std::optional<RoundPart> RoundPartOf(const ImageTemplateModelData& data);

}  // namespace GeometricMatching
