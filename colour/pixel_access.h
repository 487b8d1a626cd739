// Pixels and lines of colour images, as stored.
//
// RGB32 and HSL32 images use the arguments of 32 bits, RGB-U64 images the wide ones. Another type,
// or a null pointer where the type needs one, is kTypeNotSupported.
#pragma once

#include <cstdint>
#include <span>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/raster.h"

// `*value` is 0 unless it is read. A point outside the image is kOutsideImage.
Status GetColorPixelValueImpl(const GRImage_struct* image, int x, int y, uint32_t* value,
                              RGBU64_struct* wideValue);
// A point outside the image is ignored.
Status SetColorPixelValueImpl(GRImage_struct* image, int x, int y, uint32_t value,
                              const RGBU64_struct* wideValue);

// The line is clipped to the image. If nothing of it remains, both lists become empty.
Status GetColorPixelLineImpl(const GRImage_struct* image, RasterLine line,
                             TypedArray1D<uint32_t>* values,
                             TypedArray1D<RGBU64_struct>* wideValues);
// Writes as far as both the clipped line and the list reach.
Status SetColorPixelLineImpl(GRImage_struct* image, RasterLine line,
                             std::span<const uint32_t> values,
                             std::span<const RGBU64_struct> wideValues);

// The image takes the array's size and cells. An RGB32 or HSL32 image loses calibration and
// overlays when its write lock ends.
Status ArrayToColorImageImpl(GRImage_struct* image, const Array2D* array);
