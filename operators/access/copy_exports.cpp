/*
 * Hands copying, overlaying and byte stream decoding on to the image services. Each function names
 * its images and argument checks in the braces, and the lambda then does the work with the
 * arguments put in the order the service takes. C functions name the destination first and return
 * an int; GW functions name the source first and fill an error struct. In the GW functions a blank
 * destination means that the source, or the first image, is overwritten.
 */
#include "frame/calls/export.h"
#include "frame/calls/rectangle_arguments.h"
#include "gw/copy.h"
#include "ovra/copy.h"
#include "platform/services/images/image_arrays.h"

extern "C" int ovraDuplicate(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(359, {Read(source), Write(destination)},
               [&] { return DuplicateImage(source, destination); });
}

extern "C" int ovraCopyRect(GRImage_struct* destination, const GRImage_struct* source,
                            Rect_struct rectangle, Point_struct position) {
  // A negative height or width is turned down as kBadRectangle before the copy starts.
  return CCall(360, {Read(source), Write(destination), NotNegative(rectangle)},
               [&] { return CopyImageRect(source, BoundsOf(rectangle), destination, position); });
}

extern "C" int ovraImageToImage(GRImage_struct* first, const GRImage_struct* second,
                                GRImage_struct* result, const Rect_struct* rectangle,
                                const GRImage_struct* mask, uint32_t /*option*/) {
  // Without a rectangle the bounds are all zero, which lays the second image at the top left
  // corner of the first.
  const RectBounds bounds = rectangle ? BoundsOf(*rectangle) : RectBounds{};
  return CCall(40565, {Read(first), Read(second), Write(result), ReadIfGiven(mask)},
               [&] { return ImageToImage(first, second, result, bounds, mask); });
}

extern "C" int ovraMipiCsi2ByteStreamToImage(GRImage_struct* image, uint32_t dataType,
                                             const void* bytes, uint64_t count) {
  return CCall(40664, {},
               [&] { return ByteStreamToImage(image, /*format=*/0, dataType, bytes, count); });
}

extern "C" void GW_Copy(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        GW_Error_struct* error) {
  GWCall(95, error, {Read(source), WriteOrInPlace(destination)},
         [](auto* from, auto* to) { return DuplicateImage(from, to); });
}

extern "C" void GW_ImageToImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                const RectBounds* rectangle, GW_Error_struct* error) {
  // The destination is both the lower image and the result, so its pixels outside the overlaid
  // area stay. `rectangle` is checked because the lambda dereferences it.
  GWCall(106, error, {Read(source), WriteOrInPlace(destination), NotNull(rectangle)},
         [&](auto* from, auto* to) { return ImageToImage(to, from, to, *rectangle, nullptr); });
}

extern "C" void GW_ImageToImage2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                 GW_GRImage_struct* result, const RectBounds* rectangle,
                                 const GW_GRImage_struct* mask, uint32_t /*option*/,
                                 GW_Error_struct* error) {
  GWCall(581, error,
         {Read(first), Read(second), WriteOrInPlace(result), ReadIfGiven(mask), NotNull(rectangle)},
         [&](auto* below, auto* above, auto* to, auto* within) {
           // With a blank result, `to` is the first image, which is then changed in place.
           return ImageToImage(below, above, to, *rectangle, within);
         });
}
