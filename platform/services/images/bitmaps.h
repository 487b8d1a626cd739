// Device-independent bitmaps, as the clipboard holds them: a header, a colour table and the rows.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"

struct BitmapInfoHeader {
  enum Coding : uint32_t { kPlain = 0, kRuns8 = 1, kRuns4 = 2, kBitFields = 3 };

  uint32_t size = 40;
  int32_t width, height;  // a negative height: the top row comes first
  uint16_t planes = 1, bits;
  uint32_t coding = kPlain, pixelBytes = 0;
  int32_t xPerMetre = 0, yPerMetre = 0;
  uint32_t colours = 0, importantColours = 0;
};

inline size_t PaddedRowBytes(int64_t width, int bits) { return (width * bits + 31) / 32 * 4; }

// A grey image gives 8 bits with the palette's colours (a grey ramp when it is empty, black beyond
// its end), a colour image 32 bits. Complex images are refused.
Status ImageToDIB(const GRImage_struct* image, std::span<const PaletteEntry_struct> palette,
                  std::vector<uint8_t>& bitmap);

// Reads 8, 24 or 32 bits into a U8 or RGB32 image, which keeps its type; a failure leaves it alone.
// `palette` may be null. It receives the bitmap's colours, or the grey ramp when there are none. A
// U8 image gets the indexes of an 8-bit bitmap when the palette is taken, else their lightness.
Status DIBToImage(std::span<const uint8_t> bitmap, GRImage_struct* image, FullPalette* palette);
