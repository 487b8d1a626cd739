/* Moving pixels unchanged: between images, between a video frame and its fields, over the clipboard
 * and from a camera's byte stream. Unless it says otherwise, a function returns 1, or 0 with the
 * reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The destination takes the source's type, size, pixels and all that it carries, and the wider of
 * the two borders. */
OVRA_API int ovraDuplicate(GRImage_struct* destination, const GRImage_struct* source);

/* Copies a rectangle of the source to `position` in the destination, clipped to both. They have
 * one type and may be one image. Width and height are 0 or more. */
OVRA_API int ovraCopyRect(GRImage_struct* destination, const GRImage_struct* source,
                          Rect_struct rectangle, Point_struct position);

/* `result` becomes `first` with `second` laid over it at the rectangle's top left corner; NULL is
 * (0, 0). The three have one type. `mask` is NULL, or a U8 image that lies over `second` at its
 * offset and lets it through where it is not 0. The rectangle's size and `option` have no effect.
 */
OVRA_API int ovraImageToImage(GRImage_struct* first, const GRImage_struct* second,
                              GRImage_struct* result, const Rect_struct* rectangle,
                              const GRImage_struct* mask, uint32_t option);

/* The frame takes rows 0, 2, 4, ... from the even field and the others from the odd one, as far as
 * both reach. The three have one type. The frame loses its calibration and overlays. */
OVRA_API int ovraInterlaceCombine(GRImage_struct* frame, const GRImage_struct* odd,
                                  const GRImage_struct* even);
/* The inverse; an odd last row is dropped. A field may be NULL or the frame itself. The fields lose
 * their calibration and overlays. */
OVRA_API int ovraInterlaceSeparate(const GRImage_struct* frame, GRImage_struct* odd,
                                   GRImage_struct* even);

/* Puts an image that is not complex on the clipboard, which belongs to the process. A grey one goes
 * as 8 bits with the 256 colours of `palette`; NULL is the grey ramp. */
OVRA_API int ovraImageToClipboard(const GRImage_struct* image, const RGB_struct* palette);
/* Reads the clipboard into a U8 or RGB32 image; returns -1 when it holds no bitmap. The image loses
 * its calibration and overlays even then. `palette` is NULL or receives 256 colours, the grey ramp
 * when there are none; with it a U8 image gets the bitmap's indexes, without it their lightness. */
OVRA_API int ovraClipboardToImage(GRImage_struct* image, RGB_struct* palette);

/* Unpacks `count` bytes of MIPI CSI-2 payload, rows without gaps, into an image that has the size
 * already. `dataType` 0x28 to 0x2A (RAW6 to RAW8) makes it U8, 0x2B to 0x2E (RAW10 to RAW16) U16
 * with that bit depth, and 0x24 (RGB888) RGB32. */
OVRA_API int ovraMipiCsi2ByteStreamToImage(GRImage_struct* image, uint32_t dataType,
                                           const void* bytes, uint64_t count);

OVRA_END
