// Finding and numbering the dots of a target. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

struct GridDot {
  PointDouble centre;  // of its pixels or, once refined, of the ellipse along its edge
  RectBounds bounds;
};

// The particles of a U8, I16 or U16 image whose grey values lie in `range`, cut to `roi`, which may
// be null or empty. Whole dots are no specks, and do not touch the edge of either.
std::vector<GridDot> ExtractGridDots(const GRImage_struct* image, const ROI_struct* roi,
                                     DotRange range, bool onlyWholeDots);

// Numbers the dots, which must be three or more, spreading out from the one in the middle, or from
// another where that is a blemish. It lies at (0, 0). What is no one's neighbour in a row or a
// column is left out.
PointPairList AssignGridPositions(const std::vector<GridDot>& found, PointDouble step);

// Moves the real-world origin to the first point of the leftmost column.
void NormalizeRealOrigin(PointPairList& pairs);

}  // namespace Calibration
