// Finds the particles of a binary image that have a template's shape; ovra/similarity.h has the
// rules.
#pragma once

#include "frame/objects/typed_array.h"
#include "gw/similarity.h"
#include "ovra/similarity.h"
#include "platform/services/images/images.h"

struct ShapeMatchOptions {
  bool eightConnected;
  double tolerance;  // 0 to infinity, relative to the length of the template's invariants
  bool scaleInvariant;
};

// Report k describes the pixels that get the number k + 1 in `destination`, or the largest that its
// type holds. The source's border is cleared. Any of the images may be the same. `Report` is
// ShapeReport_struct, ShapeReport2_struct or ShapeMatchReport2.
template <class Report>
Status MatchShapeImpl(GRImage_struct* source, const GRImage_struct* templateImage,
                      GRImage_struct* destination, const ShapeMatchOptions& options,
                      TypedArray1D<Report>& reports);
