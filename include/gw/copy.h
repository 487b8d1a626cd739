/* Moving pixels unchanged, for the graphical environment; ovra/copy.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraDuplicate; in place nothing happens. */
OVRA_API void GW_Copy(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                      GW_Error_struct* error);

/* Lays the source over the destination at the rectangle's top left corner. */
OVRA_API void GW_ImageToImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              const RectBounds* rectangle, GW_Error_struct* error);
/* As ovraImageToImage. The mask may name no image. */
OVRA_API void GW_ImageToImage2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                               GW_GRImage_struct* result, const RectBounds* rectangle,
                               const GW_GRImage_struct* mask, uint32_t option,
                               GW_Error_struct* error);

/* As ovraInterlaceSeparate when `separate` is not 0, else as ovraInterlaceCombine. A field may name
 * no image; a single one that is combined serves as both. */
OVRA_API void GW_Interlace(GW_GRImage_struct* frame, GW_GRImage_struct* even,
                           GW_GRImage_struct* odd, int32_t separate, GW_Error_struct* error);

/* As ovraImageToClipboard. A palette is an array of three bytes a colour: red, green and blue. */
OVRA_API void GW_ImageToClipboard(const GW_GRImage_struct* image, GWHandle palette,
                                  GW_Error_struct* error);
/* As ovraClipboardToImage. `*found` becomes 1, or 0 without a bitmap; the palette then stays. */
OVRA_API void GW_ClipboardToImage(GW_GRImage_struct* image, GWHandle palette, uint32_t* found,
                                  GW_Error_struct* error);

OVRA_END
