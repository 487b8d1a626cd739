// A pattern of single pixels over the background or the foreground of a U8 image.
#pragma once

#include "platform/services/images/images.h"

// The pattern is 0 at the bottom right pixel and 255 beside it. Mode 0 gives it to the pixels that
// are 0; any other mode gives it to the others, and makes those that were 0 white.
Status ChessboardFill(GRImage_struct* image, int32_t mode);
