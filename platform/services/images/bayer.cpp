/*
 * Turns a frame with one colour sample per pixel into RGB32 by averaging the nearest samples of
 * each colour. CommonBayerDecode checks the types, brings the source to U8 and picks a pack
 * function, which DecodeFrame applies row by row. The estimates stay sums of four samples until
 * pack divides them, applies the gains and joins the bytes. Each output row depends on input rows
 * alone, so ranges of rows can be decoded independently.
 */
#include "platform/services/images/bayer.h"

#include <array>

#include "platform/services/images/colour_planes.h"
#include "platform/services/images/colour_rows.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/rows.h"
#include "platform/services/images/scratch_image.h"

namespace {

// Estimates are sums of four samples, so that they are rounded only once.
constexpr int kLargestSum = 4 * 255;
using GainTable = std::array<uint8_t, kLargestSum + 1>;

GainTable TableOf(double gain) {
  GainTable table;
  for (int sum = 0; sum <= kLargestSum; ++sum) {
    // The half makes the truncating cast round: a sum of 402 at gain 1 gives 101. Levels above 255
    // are capped, and a negative or NaN level fails the test below and becomes 0.
    const double level = sum * gain / 4 + 0.5;
    table[sum] = level > 0 ? uint8_t(std::min(level, 255.0)) : 0;
  }
  return table;
}

// Mirrors without repeating the edge, which keeps the colours of the cell in place.
int Mirrored(int i, int size) {
  // Position -1 becomes 1 and position size becomes size - 2, both of the same parity as before.
  // With a single row or column, 0 is all there is.
  if (i < 0) return std::min(1, size - 1);
  return i < size ? i : std::max(size - 2, 0);
}

struct RawRows {
  const uint8_t *above, *here, *below;
  int greenParity;  // of the columns with green samples
  bool hasRed;
};

template <class Pack>
KERNEL_INLINE uint32_t Decode(const RawRows& raw, int left, int x, int right, const Pack& pack) {
  const uint16_t centre = 4 * raw.here[x], across = raw.here[left] + raw.here[right],
                 along = raw.above[x] + raw.below[x],
                 corners = raw.above[left] + raw.above[right] + raw.below[left] + raw.below[right];
  const bool isGreen = (x & 1) == raw.greenParity;
  // Every estimate must weigh four samples, so a pair is doubled and the centre counts four times.
  // At a green pixel the row's own second colour lies left and right, and the other one above and
  // below.
  const uint16_t own = isGreen ? 2 * across : centre, green = isGreen ? centre : across + along,
                 other = isGreen ? 2 * along : corners;
  return pack(raw.hasRed ? own : other, green, raw.hasRed ? other : own);
}

template <class Pack>
KERNEL void DecodeRow(RawRows raw, int width, Pack pack, uint32_t* __restrict out) {
  for (int x = 1; x < width - 1; ++x) out[x] = Decode(raw, x - 1, x, x + 1, pack);
  // The end columns are done apart to keep the mirroring out of the long loop. At width 1 both
  // passes write the same pixel.
  for (const int x : {0, width - 1})
    out[x] = Decode(raw, Mirrored(x - 1, width), x, Mirrored(x + 1, width), pack);
}

template <class Pack>
void DecodeFrame(Plane<const uint8_t> in, Plane<uint32_t> out, int cell, Pack pack) {
  // Bit 0 is the column parity of red and bit 1 its row parity: cell 2 puts red in even columns of
  // odd rows. Green then has odd columns in those rows and even columns in the others.
  const int redColumn = cell & 1, redRow = cell >> 1;
  SpreadRows(out.height, out.width * size_t{8}, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      const bool hasRed = (y & 1) == redRow;
      const RawRows raw{in.row(Mirrored(y - 1, in.height)), in.row(y),
                        in.row(Mirrored(y + 1, in.height)), redColumn ^ hasRed, hasRed};
      DecodeRow(raw, out.width, pack, out.row(y));
    }
  });
}

}  // namespace

Status CommonBayerDecode(const GRImage_struct* source, GRImage_struct* destination, int32_t cell,
                         double redGain, double greenGain, double blueGain) {
  return StatusOf([&] {
    ThrowUnless(IsInteger(source->type) && destination->type == OVRA_IMAGE_RGB32,
                kTypeNotSupported);
    ThrowUnless(cell >= 0 && cell <= 3, kBadColorMode);
    ShapeLike(source, destination);
    if (!HasPixels(source)) return;
    // Declared out here because the converted copy must outlive the plane that reads it.
    std::optional<AutoGRImage> bytes;
    if (source->type != OVRA_IMAGE_U8)
      ThrowIfError(ConvertPixels(source, bytes.emplace(OVRA_IMAGE_U8)));
    const auto in = PixelsOf<PixelU8>(bytes ? bytes->get() : source);
    const auto out = WritableColourWords(destination);
    // Integer arithmetic gives what a table of gain 1 would: a sum of 6 becomes 2 either way.
    if (redGain == 1 && greenGain == 1 && blueGain == 1) {
      return DecodeFrame(in, out, cell, [](uint32_t red, uint32_t green, uint32_t blue) {
        return (red + 2) / 4 << 16 | (green + 2) / 4 << 8 | (blue + 2) / 4;
      });
    }
    const GainTable reds = TableOf(redGain), greens = TableOf(greenGain), blues = TableOf(blueGain);
    DecodeFrame(in, out, cell, [&](int red, int green, int blue) {
      return uint32_t(reds[red] << 16 | greens[green] << 8 | blues[blue]);
    });
  });
}
