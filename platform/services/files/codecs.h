// What the encoders and decoders share. Failures are thrown, and nothing is printed.
#pragma once

#include <bit>
#include <csetjmp>
#include <optional>
#include <string>

#include "platform/function_ref.h"
#include "platform/services/files/image_files.h"
#include "platform/services/files/storage.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

namespace ImageFiles {

static_assert(std::endian::native == std::endian::little, "records are stored as they lie");

// The chunk zrHD of a PNG: what PNG cannot say about an image.
struct OwnHeader {
  static constexpr uint32_t kFormat = 1;
  enum Flags : uint32_t { kTqmx = 1, kEmpty = 2 };  // an empty image is stored as one pixel

  uint32_t format = kFormat;
  uint32_t type;
  uint32_t flags = 0;
  uint32_t bitDepth = 0;
  int32_t xOffset = 0, yOffset = 0;
  uint32_t unit = 0;
  float xStep = 1, yStep = 1;
  uint32_t stringEncoding = 0;  // 0 when none is noted
};
static_assert(sizeof(OwnHeader) == 40);

// Any other chunk of a PNG whose name begins with zr.
struct Chunk {
  std::string name;
  Bytes content;
};

// A decoder's task and its result.
struct Picture {
  // Records the header and gives the image that type and size, with pixels of 0; false when
  // nothing more is wanted. `pixelLimit` is the most that a sound file of this length can hold.
  bool Begin(uint32_t type, int64_t width, int64_t height, FilePixelFormat_enum format,
             uint64_t pixelLimit);

  GRImage_struct* image = nullptr;  // scratch, empty at first; null asks for the header only
  bool wantChunks = false;

  ImageFileInfo info{};
  uint32_t bitDepth = 0;
  std::vector<PaletteEntry_struct> palette;  // not empty: the pixels are indexes
  std::optional<OwnHeader> ownHeader;
  std::vector<Chunk> chunks;
};

// For codings that can describe any area in a few bytes: 16384 x 16384 pixels, or more in a file
// that is long enough to make them likely.
inline uint64_t CompressedPixelLimit(const Input& input) {
  return std::max(uint64_t{1} << 28, input.size() * 2048);
}

// Of a file with `channels` samples of `bits` each that is read as `type`.
FilePixelFormat_enum PixelFormatOf(uint32_t type, int bits, int channels);

void DecodeBmp(Input& input, Picture& picture);
void DecodeTiff(Input& input, Picture& picture);
void DecodeJpeg(Input& input, Picture& picture);
void DecodePng(Input& input, Picture& picture);
void DecodeJpeg2000(Input& input, Picture& picture);

// The palette is empty, or has 256 entries and belongs to a U8 image.
FileBytes Encode(const GRImage_struct* image, const BmpOptions& options, FilePalette palette);
FileBytes Encode(const GRImage_struct* image, const TiffOptions& options, FilePalette palette);
FileBytes Encode(const GRImage_struct* image, const JpegOptions& options, FilePalette palette);
FileBytes Encode(const GRImage_struct* image, const PngOptions& options, FilePalette palette);
FileBytes Encode(const GRImage_struct* image, const Jpeg2000Options& options, FilePalette palette);
// Any type, every bit of every pixel.
FileBytes EncodeExactPng(const GRImage_struct* image, FilePalette palette, const OwnHeader& header,
                         std::span<const Chunk> chunks);

template <class... Pixels>
void RequireEncodable(const GRImage_struct* image) {
  ThrowUnless(IsOneOf<Pixels...>(image->type), kTypeNotSupported);
  ThrowUnless(HasPixels(image), kNoPixels);
}

// The rows of an image of any type as bytes.
Plane<const uint8_t> BytesOf(const GRImage_struct* image);
Plane<uint8_t> WritableBytesOf(GRImage_struct* image);

// One byte for each field of 1, 2, 4 or 8 bits; the highest bits of a byte come first.
void UnpackBits(const uint8_t* packed, int bits, std::span<uint8_t> out);

// Looks the pixels of a U8 image up: `result` becomes U8 when all colours are grey, else RGB32.
// Indexes beyond the palette are black.
void ApplyPalette(const GRImage_struct* indexes, FilePalette palette, GRImage_struct* result);

// The libraries report a failed allocation like a damaged file; only `errno` tells them apart.
Status RunCodec(FunctionRef<void()> codec);

// Runs calls into a C library that leaves through `exit` when it fails; false then. No object with
// a destructor may live inside `calls` across such a call.
bool RunUntilJump(std::jmp_buf& exit, FunctionRef<void()> calls);

}  // namespace ImageFiles
