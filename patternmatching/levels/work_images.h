// Small facts about U8, I16 and U16 images, and the work images of the matchers. Failures are
// thrown; another type is kTypeNotSupported.
#pragma once

#include <memory>
#include <vector>

#include "platform/services/images/scratch_image.h"

namespace PatternMatching {

// An image that never changes again, and that any thread may read.
using SharedImage = std::shared_ptr<const AutoGRImage>;
// Pixels and attributes, of any type; null for null.
SharedImage SharedCopyOf(const GRImage_struct* image);
inline const GRImage_struct* ImageOrNull(const SharedImage& image) {
  return image ? image->get() : nullptr;
}

// Of the first and last row and column, so each corner counts twice. 0 without pixels.
float ComputeBorderMean(const GRImage_struct* image);

// The largest pixel minus the smallest; 0 without pixels.
int32_t GetImageValueRange(const GRImage_struct* image);

// 8, or the recorded depth; 16 without one, and for I16 images of 15 bits.
int GetEffectiveBitDepth(const GRImage_struct* image);

// At a depth of 16, differences of pixels would not fit a sample: the result is then `work`, which
// is given the halved pixels (truncated). Otherwise it is `source`.
const GRImage_struct* Convert16BitDepthImage(int bitDepth, const GRImage_struct* source,
                                             std::optional<AutoGRImage>& work);

struct BoxSize {
  int width, height;
};
// Of an image of that size, once it is turned.
BoxSize TurnedSize(BoxSize size, double degrees);

// Turns `source` counter-clockwise and bilinearly into `destination`, another image of its type,
// which becomes the bounding box. Pixel ((w - 1) / 2, (h - 1) / 2) of the one, rounded down, lands
// on that of the other. Pixels from outside get the low bits of `fill`.
void RotateImageToBoundingBox(const GRImage_struct* source, GRImage_struct* destination,
                              double degrees, int32_t fill);

// Appends the up to three pixels that continue the step, as far as they lie from `first` to `last`.
void AppendForwardNeighbours(Point_struct from, Point_struct to, Point_struct first,
                             Point_struct last, std::vector<Point_struct>& points);

}  // namespace PatternMatching
