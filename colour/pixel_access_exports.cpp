/*
 * The host's entry points for colour pixels, lines and arrays. Each passes its images and pointers
 * to GWCall as guards, and the body then hands the opened image to the matching function of
 * colour/pixel_access. The first versions serve images of 32 bits only, while the second ones
 * carry an argument for either width and let the image's type decide. Both versions of a call pass
 * the same number to GWCall.
 */
#include "colour/pixel_access.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/pixels.h"
#include "platform/services/images/colour_rows.h"
#include "platform/services/images/pixel_types.h"

extern "C" void GW_GetColorPixelValue(const GW_GRImage_struct* image, int32_t x, int32_t y,
                                      uint32_t* colour, GW_Error_struct* error) {
  // The null stands for the wide argument, so an RGB-U64 image is refused with kTypeNotSupported
  // when the point lies inside it.
  GWCall(153, error, {Read(image)},
         [&](auto* from) { return GetColorPixelValueImpl(from, x, y, colour, nullptr); });
}

extern "C" void GW_GetColorPixelValue_v2(const GW_GRImage_struct* image, int32_t x, int32_t y,
                                         uint32_t* colour, RGBU64_struct* wideColour,
                                         GW_Error_struct* error) {
  GWCall(153, error, {Read(image)},
         [&](auto* from) { return GetColorPixelValueImpl(from, x, y, colour, wideColour); });
}

extern "C" void GW_SetColorPixelValue(GW_GRImage_struct* image, int32_t x, int32_t y,
                                      uint32_t colour, GW_Error_struct* error) {
  GWCall(158, error, {Write(image)},
         [&](auto* to) { return SetColorPixelValueImpl(to, x, y, colour, nullptr); });
}

extern "C" void GW_SetColorPixelValue_v2(GW_GRImage_struct* image, int32_t x, int32_t y,
                                         uint32_t colour, const RGBU64_struct* wideColour,
                                         GW_Error_struct* error) {
  // `colour` is ignored for an RGB-U64 image, and `wideColour` may be null for the others.
  GWCall(158, error, {Write(image)},
         [&](auto* to) { return SetColorPixelValueImpl(to, x, y, colour, wideColour); });
}

extern "C" void GW_GetColorPixelLine(const GW_GRImage_struct* image, const PixelLine* line,
                                     GWHandle colours, GW_Error_struct* error) {
  // The body reads `line` without a check of its own and relies on NotNull here.
  GWCall(152, error, {Read(image), NotNull(line)}, [&](auto* from) {
    // GetColorPixelLineImpl does not look at the type when the line misses the image. This check
    // refuses a wide image in that case too.
    RequireColour32(from);
    const CZRGWArray<uint32_t> values(colours);
    return GetColorPixelLineImpl(from, {line->start, line->end}, &*values, nullptr);
  });
}

extern "C" void GW_GetColorPixelLine_v2(const GW_GRImage_struct* image, const PixelLine* line,
                                        GWHandle colours, GWHandle wideColours,
                                        GW_Error_struct* error) {
  GWCall(152, error, {Read(image), NotNull(line)}, [&](auto* from) {
    // Both lists are opened whatever the type, because a line outside the image empties both.
    const CZRGWArray<uint32_t> values(colours);
    const CZRGWArray<RGBU64_struct> wideValues(wideColours);
    return GetColorPixelLineImpl(from, {line->start, line->end}, &*values, &*wideValues);
  });
}

extern "C" void GW_SetColorPixelLine(GW_GRImage_struct* image, const PixelLine* line,
                                     GWHandle colours, GW_Error_struct* error) {
  GWCall(157, error, {Write(image), NotNull(line)}, [&](auto* to) {
    // The empty wide list below is not a null pointer, so nothing further down would refuse an
    // RGB-U64 image. Without this check the call would succeed and write nothing.
    RequireColour32(to);
    return SetColorPixelLineImpl(to, {line->start, line->end},
                                 HostElements<const uint32_t>(colours), {});
  });
}

extern "C" void GW_SetColorPixelLine_v2(GW_GRImage_struct* image, const PixelLine* line,
                                        GWHandle colours, GWHandle wideColours,
                                        GW_Error_struct* error) {
  GWCall(157, error, {Write(image), NotNull(line)}, [&](auto* to) {
    // Only the list that fits the image's type is written, so the other handle may be null.
    return SetColorPixelLineImpl(to, {line->start, line->end},
                                 HostElements<const uint32_t>(colours),
                                 HostElements<const RGBU64_struct>(wideColours));
  });
}

extern "C" void GW_ArrayToColorImage(GW_GRImage_struct* image, GWHandle colours,
                                     GW_Error_struct* error) {
  GWCall(142, error, {Write(image)}, [&](auto* to) {
    RequireColour32(to);
    // The temporary wrapper lives until the end of the return statement, so the pointer from get()
    // stays valid throughout the copy.
    return ArrayToColorImageImpl(to, CZRGWArray2D<uint32_t>(colours)->get());
  });
}

extern "C" void GW_ArrayToColorImage_v2(GW_GRImage_struct* image, GWHandle colours,
                                        GWHandle wideColours, GW_Error_struct* error) {
  GWCall(142, error, {Write(image)}, [&](auto* to) {
    // Only the handle that fits the type is opened. An image that is not a colour image takes the
    // 32-bit path and is refused by ArrayToColorImageImpl.
    if (to->type == OVRA_IMAGE_RGBU64)
      return ArrayToColorImageImpl(to, CZRGWArray2D<RGBU64_struct>(wideColours)->get());
    return ArrayToColorImageImpl(to, CZRGWArray2D<uint32_t>(colours)->get());
  });
}
