/*
 * Holds the steps that the format codecs have in common. A decoder passes its header to
 * Picture::Begin, which checks the size and makes the image, and then writes through the byte view
 * of its rows; ApplyPalette can later turn indexes into greys or colours. RunCodec and
 * RunUntilJump wrap calls into codec libraries and turn their failures into a status or a bool.
 */
#include "platform/services/files/codecs.h"

#include <array>
#include <cerrno>

namespace ImageFiles {
namespace {

template <class P, class Rule>
void LookUp(const GRImage_struct* indexes, FilePalette palette, GRImage_struct* result, Rule rule) {
  // Starts as zeros, so indexes beyond a short palette come out black. A byte cannot index past
  // 256 entries, but the palette must not be longer than that.
  std::array<ValueOf<P>, 256> table{};
  std::ranges::transform(palette, table.begin(), rule);
  ThrowIfError(ResizeAndCastImage(result, indexes->width, indexes->height, P::kType));
  MapPixels(
      WritablePixelsOf<P>(result), [entries = table.data()](uint8_t i) { return entries[i]; },
      PixelsOf<PixelU8>(indexes));
}

template <class Byte>
Plane<Byte> RowsAsBytes(const ImageInfo* image, Byte* first) {
  const int size = BytesPerPixel(image->type);
  // Plane counts its width in bytes here, and that count must still fit an int.
  ThrowUnless(image->width <= INT32_MAX / size, kSignedCountTooLarge);
  return {first, std::ptrdiff_t{image->pixelsPerLine} * size, image->width * size, image->height};
}

}  // namespace

bool Picture::Begin(uint32_t type, int64_t width, int64_t height, FilePixelFormat_enum format,
                    uint64_t pixelLimit) {
  // Checked before the width is narrowed. With both sides below 2^31 the product further down
  // cannot overflow 64 bits.
  ThrowUnless(width > 0 && width <= INT32_MAX / BytesPerPixel(type), kBadFileFormat);
  ThrowUnless(height > 0 && height <= INT32_MAX, kBadFileFormat);
  info.pixelFormat = format;
  info.type = type;
  info.width = int32_t(width);
  info.height = int32_t(height);
  // The header is recorded by now, so a caller who wants only that gets it even when the pixel
  // limit would refuse the image.
  if (!image) return false;
  ThrowUnless(uint64_t(width * height) <= pixelLimit, kBadFileFormat);
  // The narrowest row takes 64 bytes of memory.
  ThrowUnless(uint64_t(height) <= std::max(uint64_t{1} << 22, pixelLimit / 64), kBadFileFormat);
  ThrowIfError(ResizeAndCastImage(image, info.width, info.height, type));
  return true;
}

FilePixelFormat_enum PixelFormatOf(uint32_t type, int bits, int channels) {
  switch (type) {
    case OVRA_IMAGE_U8:
      return FilePixelFormat_enum(std::bit_width(unsigned(bits - 1)));  // 0 to 3 for 1, 2, 4 and 8
    case OVRA_IMAGE_I16:
      return OVRA_FILE_I16;
    case OVRA_IMAGE_U16:
      return OVRA_FILE_U16;
    case OVRA_IMAGE_FLOAT:
      return OVRA_FILE_FLOAT;
    case OVRA_IMAGE_COMPLEX:
      return OVRA_FILE_COMPLEX;
    case OVRA_IMAGE_RGB32:
      return channels > 3 ? OVRA_FILE_RGB32 : OVRA_FILE_RGB24;
    case OVRA_IMAGE_HSL32:
      return OVRA_FILE_HSL32;
    default:
      return channels > 3 ? OVRA_FILE_RGB64 : OVRA_FILE_RGB48;
  }
}

Plane<const uint8_t> BytesOf(const GRImage_struct* image) {
  return RowsAsBytes(image, static_cast<const uint8_t*>(image->pixels));
}

Plane<uint8_t> WritableBytesOf(GRImage_struct* image) {
  return RowsAsBytes(image, static_cast<uint8_t*>(BeginPixelWrite(image)));
}

void UnpackBits(const uint8_t* packed, int bits, std::span<uint8_t> out) {
  if (bits == 8) return void(std::copy_n(packed, out.size(), out.begin()));
  for (size_t x = 0, bit = 0; x < out.size(); ++x, bit += bits) {
    // With 4 bits, 0x21 gives 2 (shift 4) and then 1 (shift 0). The widths divide 8, so a field
    // does not straddle two bytes.
    out[x] = packed[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
  }
}

void ApplyPalette(const GRImage_struct* indexes, FilePalette palette, GRImage_struct* result) {
  using Entry = PaletteEntry_struct;
  if (std::ranges::all_of(palette, [](Entry e) { return e.red == e.green && e.red == e.blue; })) {
    LookUp<PixelU8>(indexes, palette, result, [](Entry e) { return e.red; });
  } else {
    LookUp<PixelRGB32>(indexes, palette, result, ColourOf);
  }
}

Status RunCodec(FunctionRef<void()> codec) {
  // A value left over from an earlier call would make a damaged file look like a lack of memory.
  errno = 0;
  const Status status = StatusOf(codec);
  return status != kSuccess && errno == ENOMEM ? kOutOfMemory : status;
}

bool RunUntilJump(std::jmp_buf& exit, FunctionRef<void()> calls) {
  // Returns 0 when called directly and something else after a jump. The jump is valid only while
  // this function is still running, so `exit` must not be used once `calls` has returned.
  if (setjmp(exit)) return false;
  calls();
  return true;
}

}  // namespace ImageFiles
