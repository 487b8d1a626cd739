// The pixels that contours and regions cover. A closed contour includes its outline.
#pragma once

#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi.h"

// The pixels of one contour within `clip`, in no fixed order and some of them more than once. The
// work does not grow with the area that is clipped off. Throws kBadRegion for too few words.
void ForEachContourSpan(const ROIContour_struct* contour, const RectBounds& clip, SpanSink sink);

// As width and height of a mask: just as large as the region.
inline constexpr int kSizeOfRegion = -1;

// Writes the whole U8 mask, painting the contours in list order; when none is included, all count
// as included. The mask's offset becomes (0, 0) or, with kSizeOfRegion, the region's top left
// corner. `sticksOut`, if given, tells whether pixels of the region lie beyond the mask.
Status ROIToMaskImpl2(GRImage_struct* mask, int width, int height, const ROI_struct* roi,
                      int inside, int outside, uint32_t* sticksOut = nullptr);
