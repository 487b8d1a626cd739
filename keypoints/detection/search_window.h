// Where a detector searches.
#pragma once

#include "keypoints/detection/detection.h"
#include "platform/function_ref.h"
#include "platform/services/regions/roi.h"

namespace Detection {

// The whole image, or the bounds of the region without the image's last column and row, and without
// `inset` columns and rows at the left and top. All 0 where nothing is left. Throws kNoPixels and
// kBadRegion.
RectBounds SearchWindow(const GRImage_struct* image, const ROI_struct* roi, int inset);

// Counts the positions from the image's corner instead of the window's, and drops those outside a
// rotated rectangle.
void LeaveSearchWindow(const RectBounds& window, const ROI_struct* roi, Corners& corners);

// Spreads search(begin, end) over the cores as ParallelRows does, and joins its results in order.
Corners SearchInBands(int rows, size_t bytesPerRow, FunctionRef<Corners(int, int)> search);

}  // namespace Detection
