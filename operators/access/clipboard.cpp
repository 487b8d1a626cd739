/*
 * Both functions go through a device-independent bitmap held as bytes: one encodes image and
 * palette into it, the other decodes it into the image. What is thrown on the way comes back as a
 * Status.
 */
#include "operators/access/clipboard.h"

#include <utility>
#include <vector>

#include "calibration/view/invalidate.h"
#include "platform/host/clipboard.h"
#include "platform/services/images/bitmaps.h"
#include "platform/services/images/pixel_types.h"

Status ImageToClipboardImpl(const GRImage_struct* image,
                            std::span<const PaletteEntry_struct> palette) {
  return StatusOf([&] {
    Clipboard clipboard;
    clipboard.Empty();
    std::vector<uint8_t> bitmap;
    ThrowIfError(ImageToDIB(image, palette, bitmap));
    clipboard.SetBitmap(std::move(bitmap));
  });
}

Status ClipboardToImageImpl(GRImage_struct* image, TypedArray1D<PaletteEntry_struct>* palette,
                            uint32_t* found) {
  return StatusOf([&] {
    // Cleared ahead of the checks, so a rejected image also reports nothing found.
    SetIfGiven(found, 0);
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsOneOf<PixelU8, PixelRGB32>(image->type), kTypeNotSupported);
    InvalidateCalibrationAndOverlays(image);

    const Clipboard clipboard;
    if (clipboard.bitmap().empty()) return;
    // Set before decoding, so a damaged bitmap fails with 1 in `found`, while an empty clipboard
    // succeeds with 0.
    SetIfGiven(found, 1);
    FullPalette colours;
    ThrowIfError(DIBToImage(clipboard.bitmap(), image, palette ? &colours : nullptr));
    if (palette) palette->Assign(colours);
  });
}
