// Pixels to and from arrays, and from camera byte streams.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"
#include "platform/services/runtime/arrays.h"

// The image takes the array's size and cells, in the type that its header names now. Cells that are
// known to have another size are kTypesDiffer.
Status CopyFromArray(GRImage_struct* image, const Array2D* array);
// The pixels inside the bounds, clipped to the image; null is the whole image.
Status ConvertToArray(const GRImage_struct* image, Array2D* array, const RectBounds* bounds);

// Unpacks a MIPI CSI-2 payload (format 0) of the image's present size. Its rows are padded to whole
// groups, the fewest pixels that fill whole bytes: 4 for RAW10. RAW6 to RAW8 make the image U8,
// RAW10 to RAW16 U16 with that bit depth, and RGB888 RGB32. It checks and locks the image itself.
Status ByteStreamToImage(GRImage_struct* image, int32_t format, uint32_t dataType,
                         const void* bytes, uint64_t count);
