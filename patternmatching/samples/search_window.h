// The part of an image in which the first two generations search.
#pragma once

#include "patternmatching/samples/samples.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

// The corners may come in either order. Without a pixel of the image they stand for all of it.
RectBounds ClampRectToImage(RectBounds corners, const ImageInfo* image);

// What a position's samples must span if the caller does not say: less in a window whose grey
// values span less than the template's.
int AutomaticContrast(GreyPlane window, int templateRange, int learntContrast);

// A value for each point, moved by `position`. Those outside the window count as 0; false if they
// are more than an eighth.
bool GatherOffsetPixelsU8(GreyPlane window, std::span<const Point_struct> points,
                          Point_struct position, uint16_t* greys);

}  // namespace PatternMatching
