// Images to and from the clipboard, as bitmaps.
#pragma once

#include <cstdint>
#include <span>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"

// `palette` colours a grey image; an empty one is the grey ramp. A failure empties the clipboard.
Status ImageToClipboardImpl(const GRImage_struct* image,
                            std::span<const PaletteEntry_struct> palette);

// The image is U8 or RGB32. `palette` may be null; it gets 256 colours when a bitmap is read.
// With or without a bitmap, calibration and overlays go when the write lock ends.
Status ClipboardToImageImpl(GRImage_struct* image, TypedArray1D<PaletteEntry_struct>* palette,
                            uint32_t* found);
