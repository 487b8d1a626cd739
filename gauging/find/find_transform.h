// The coordinate system of a part, from two of its straight edges; ovra/find.h describes it.
#pragma once

#include "gauging/find/find_edges.h"

struct TransformSearch {
  FindSettings settings;  // its direction is a FindTransformMode_enum
  EdgeOptions secondaryEdgeOptions;
  StraightEdgeOptions primaryOptions, secondaryOptions;
};

struct TransformOutputs {
  CoordinateSystem* reference;  // may be null
  CoordinateSystem& measurement;
  LineFloat &primaryAxis, &secondaryAxis;
};

// Without `secondaryRoi` that region is derived from the primary one. A failed search writes no
// output, and is shown all the same, with the axes that the outputs hold.
Status FindCoordSysRectsImpl(GRImage_struct* image, const ROI_struct* primaryRoi,
                             const ROI_struct* secondaryRoi, const TransformSearch& search,
                             const TransformOutputs& outputs);
