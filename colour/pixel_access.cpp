/*
 * Reads and writes single pixels, lines and whole arrays of colour images in their stored form.
 * Each function turns exceptions into a Status through StatusOf. The pixel and line functions
 * check the position first and then let ForColourArgument choose the 32-bit or the wide argument
 * by the image's type.
 */
#include "colour/pixel_access.h"

#include "calibration/view/invalidate.h"
#include "operators/access/pixel_lines.h"
#include "platform/services/images/image_arrays.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Calls body(narrow) or body(wide), whichever the image's type asks for.
void ForColourArgument(const GRImage_struct* image, auto narrow, auto wide, const auto& body) {
  ThrowUnless(IsColour(image->type), kTypeNotSupported);
  image->type == OVRA_IMAGE_RGBU64 ? body(wide) : body(narrow);
}

// Applied only to the argument that the type selects, so the other one may be null.
template <class T>
T& Given(T* argument) {
  ThrowUnless(argument, kTypeNotSupported);
  return *argument;
}

}  // namespace

Status GetColorPixelValueImpl(const GRImage_struct* image, int x, int y, uint32_t* value,
                              RGBU64_struct* wideValue) {
  return StatusOf([&] {
    // Comes before every check, so the value is also 0 after a failure and for an RGB-U64 image.
    SetIfGiven(value, 0);
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsInside(image, {x, y}), kOutsideImage);
    ForColourArgument(image, value, wideValue,
                      [&]<class T>(T* out) { Given(out) = PixelsOf<PixelBits<T>>(image)(x, y); });
  });
}

Status SetColorPixelValueImpl(GRImage_struct* image, int x, int y, uint32_t value,
                              const RGBU64_struct* wideValue) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    // Precedes the check of the type, so a point outside succeeds even on an image that is not a
    // colour image.
    if (!IsInside(image, {x, y})) return;
    ForColourArgument(image, &std::as_const(value), wideValue, [&]<class T>(const T* in) {
      // The right side of an assignment is evaluated first, so a null `wideValue` throws before
      // the pixels are opened for writing.
      WritablePixelsOf<PixelBits<T>>(image)(x, y) = Given(in);
    });
  });
}

Status GetColorPixelLineImpl(const GRImage_struct* image, RasterLine line,
                             TypedArray1D<uint32_t>* values,
                             TypedArray1D<RGBU64_struct>* wideValues) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    // Nothing is left to read, so this succeeds whatever the type is, and a null list is merely
    // skipped.
    if (!ClipLine(image, line)) {
      if (values) values->Reset();
      if (wideValues) wideValues->Reset();
      return;
    }
    ForColourArgument(image, values, wideValues,
                      [&](auto* list) { ReadAlongLine(image, line, Given(list)); });
  });
}

Status SetColorPixelLineImpl(GRImage_struct* image, RasterLine line,
                             std::span<const uint32_t> values,
                             std::span<const RGBU64_struct> wideValues) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    if (!ClipLine(image, line)) return;
    ForColourArgument(image, values, wideValues,
                      [&](auto list) { WriteAlongLine(image, line, list); });
  });
}

Status ArrayToColorImageImpl(GRImage_struct* image, const Array2D* array) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsColour(image->type), kTypeNotSupported);
    // An error leaves here, so the invalidation below only follows a successful copy.
    ThrowIfError(CopyFromArray(image, array));
    if (image->type != OVRA_IMAGE_RGBU64) InvalidateCalibrationAndOverlays(image);
  });
}
