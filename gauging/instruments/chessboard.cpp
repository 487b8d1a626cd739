#include "gauging/instruments/chessboard.h"

#include "platform/services/images/pixel_types.h"

Status ChessboardFill(GRImage_struct* image, int32_t mode) {
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  const bool onBackground = mode == 0;
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  for (int y = 0; y < pixels.height; ++y) {
    const std::span<uint8_t> row = pixels.line(y);
    const uint8_t first = (pixels.width ^ pixels.height ^ y) & 1;
    for (size_t x = 0; x < row.size(); ++x) {
      const uint8_t pattern = (uint8_t(x) ^ first) & 1 ? 255 : 0;
      const uint8_t elsewhere = onBackground ? row[x] : 255;
      // Every pixel is stored: with a branch around it the loop takes 25 times as long.
      row[x] = (row[x] == 0) == onBackground ? pattern : elsewhere;
    }
  }
  return kSuccess;
}
