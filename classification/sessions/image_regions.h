// How sessions read the region of an image, and the pictures that they keep. Failures are thrown.
#pragma once

#include <optional>

#include "classification/engines/training_set.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

namespace Classification {

// The bounds of a region that is one upright rectangle, which needs no mask; nothing for any other,
// and for one that is null or without contours. Throws kRegionNotClosed and kBadRegion.
std::optional<RectBounds> PlainRectangle(const ROI_struct* roi);

StoredImage StoreImage(const GRImage_struct* image);
// The region's bounds, or the whole image, reduced to at most 64 pixels a side. Null for an image
// that is null or empty.
StoredImage Thumbnail(const GRImage_struct* image, const ROI_struct* roi);
// Without a stored image the destination, which may be null, becomes empty.
void CopyImageTo(const StoredImage& stored, GRImage_struct* destination);

}  // namespace Classification
