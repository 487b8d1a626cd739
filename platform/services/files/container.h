// An image with its attributes as a PNG. Failures are thrown.
//
//   zrHD  OwnHeader, before the pixels
//   zrXI  one learnt object         zrOV  the overlay
//   zrCD  one entry of custom data  zrDB  a caller's descriptor
#pragma once

#include "platform/services/files/codecs.h"

namespace ImageFiles {

// `flags` are those of OwnHeader.
FileBytes EncodeContainer(const GRImage_struct* image, FilePalette palette, uint32_t flags = 0,
                          ByteView descriptor = {});

// Lets the own header of a decoded PNG correct what the picture says of itself.
void ApplyOwnHeader(Picture& picture);

// Gives `image`, which has its pixels, the attributes of a picture that has an own header, and
// returns the descriptor. Uses the chunks up.
Bytes RestoreAttributes(Picture& picture, GRImage_struct* image);

}  // namespace ImageFiles
