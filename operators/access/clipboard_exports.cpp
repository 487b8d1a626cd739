/*
 * Lets C callers and the host reach the same two clipboard functions. The C side passes colour
 * tables as RGB_struct and folds `found` into the return value; the host side passes handles and
 * gets `found` and the error through pointers.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/copy.h"
#include "io/file_options.h"
#include "operators/access/clipboard.h"
#include "ovra/copy.h"

extern "C" int ovraImageToClipboard(const GRImage_struct* image, const RGB_struct* palette) {
  return CCall(346, {Read(image)}, [&] { return ImageToClipboardImpl(image, PaletteOf(palette)); });
}

// Gives -1 when the call succeeds but the clipboard holds no bitmap, which keeps that case apart
// from a failure.
extern "C" int ovraClipboardToImage(GRImage_struct* image, RGB_struct* palette) {
  uint32_t found = 0;
  const int succeeded = CCall(347, {Write(image)}, [&] {
    TypedArray1D<PaletteEntry_struct> colours;
    // A failure leaves the lambda here, so the caller's table is not written.
    ThrowIfError(ClipboardToImageImpl(image, palette ? &colours : nullptr, &found));
    if (!palette) return;
    // Without a bitmap no colours were assigned, and the caller gets the grey ramp instead of an
    // unset table.
    if (colours.empty()) colours.Assign(GreyPalette());
    StoreColourTable(colours, palette);
  });
  return succeeded && !found ? -1 : succeeded;
}

extern "C" void GW_ImageToClipboard(const GW_GRImage_struct* image, GWHandle palette,
                                    GW_Error_struct* error) {
  GWCall(40014, error, {Read(image)}, [&](auto* from) {
    return ImageToClipboardImpl(from, HostElements<const PaletteEntry_struct>(palette));
  });
}

extern "C" void GW_ClipboardToImage(GW_GRImage_struct* image, GWHandle palette, uint32_t* found,
                                    GW_Error_struct* error) {
  GWCall(40013, error, {Write(image)}, [&](auto* to) {
    const CZRGWArray<PaletteEntry_struct> colours(palette);
    return ClipboardToImageImpl(to, palette ? &*colours : nullptr, found);
  });
}
