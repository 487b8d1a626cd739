// Pixel formats of MIPI CSI-2 cameras.
#include <cstring>
#include <numeric>
#include <type_traits>

#include "platform/services/images/image_arrays.h"
#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"
#include "platform/services/runtime/locks.h"

namespace {

enum DataType : uint32_t {
  kRGB888 = 0x24,
  kRaw6 = 0x28,
  kRaw7,
  kRaw8,
  kRaw10,
  kRaw12,
  kRaw14,
  kRaw16
};

// A group is the least number of pixels that fills whole bytes. Up to 8 bits, pixels follow each
// other from the lowest bit on. Deeper ones send their high bytes first, then their low bits so.
// Four pixels a, b, c, d of 10 bits are these five bytes, the highest bit on the left:
//
//   aaaaaaaa bbbbbbbb cccccccc dddddddd ddccbbaa
template <int kBits>
struct RawFormat {
  using Pixel = std::conditional_t<(kBits > 8), PixelU16, PixelU8>;
  static constexpr int kDepth = kBits;
  static constexpr int kPixels = 8 / std::gcd(kBits, 8), kBytes = kPixels * kBits / 8;

  KERNEL_INLINE static ValueOf<Pixel> Unpack(const uint8_t* group, int i) {
    constexpr int kHighBytes = kBits > 8 ? kPixels : 0, kLowBits = kBits > 8 ? kBits - 8 : kBits;
    uint64_t packed = 0;
    for (int k = kHighBytes; k < kBytes; ++k) packed |= uint64_t{group[k]} << 8 * (k - kHighBytes);
    const auto low = ValueOf<Pixel>(packed >> i * kLowBits & ((1u << kLowBits) - 1));
    return kBits > 8 ? group[i] << kLowBits | low : low;
  }
};

struct RGB888Format {
  using Pixel = PixelRGB32;
  static constexpr int kDepth = 0, kPixels = 1, kBytes = 3;

  KERNEL_INLINE static RGB_struct Unpack(const uint8_t* group, int) {
    return {group[0], group[1], group[2], 0};
  }
};

// Two groups of RAW10 at once; the compiler finds no vector code for groups of five bytes.
// Reads 16 bytes.
KERNEL_INLINE void UnpackEightRaw10(const uint8_t* in, uint16_t* out) {
  using Bytes [[gnu::vector_size(16)]] = uint8_t;
  using Words [[gnu::vector_size(16)]] = uint16_t;
  Bytes bytes;
  std::memcpy(&bytes, in, sizeof bytes);
  // Each pixel's high byte above its group's byte of low bits.
  const auto pairs =
      Words(__builtin_shufflevector(bytes, bytes, 4, 0, 4, 1, 4, 2, 4, 3, 9, 5, 9, 6, 9, 7, 9, 8));
  const Words low = pairs * Words{64, 16, 4, 1, 64, 16, 4, 1} >> 6 & 3;
  const Words pixels = pairs >> 8 << 2 | low;
  std::memcpy(out, &pixels, sizeof pixels);
}

template <class Format, class T>
KERNEL void UnpackRow(const uint8_t* __restrict in, size_t width, T* __restrict out) {
  if constexpr (std::is_same_v<Format, RawFormat<10>>) {
    for (; width >= 16; width -= 8, in += 10, out += 8) UnpackEightRaw10(in, out);
  }
  const size_t groups = width / Format::kPixels;
  for (size_t g = 0; g < groups; ++g, in += Format::kBytes, out += Format::kPixels) {
    for (int i = 0; i < Format::kPixels; ++i) out[i] = Format::Unpack(in, i);
  }
  for (size_t i = 0; i < width % Format::kPixels; ++i) out[i] = Format::Unpack(in, int(i));
}

// Every row is a packet of its own, so its last group is whole.
template <class Format>
void UnpackImage(const uint8_t* bytes, uint64_t count, GRImage_struct* image) {
  using P = typename Format::Pixel;
  const size_t rowBytes = DivideRoundingUp<size_t>(image->width, Format::kPixels) * Format::kBytes;
  ThrowUnless(count >= rowBytes * image->height, kDataEndEarly);
  ShapeForWriting(image, P::kType, image->width, image->height);
  ThrowIfError(SetBitDepth(image, Format::kDepth));
  const auto out = WritablePixelsOf<P>(image);
  SpreadRows(out.height, 2 * rowBytes, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      UnpackRow<Format>(bytes + y * rowBytes, out.width, out.row(y));
    }
  });
}

auto* UnpackerOf(uint32_t dataType) {
  static constexpr decltype(&UnpackImage<RGB888Format>) kRawUnpackers[] = {
      UnpackImage<RawFormat<6>>,  UnpackImage<RawFormat<7>>,  UnpackImage<RawFormat<8>>,
      UnpackImage<RawFormat<10>>, UnpackImage<RawFormat<12>>, UnpackImage<RawFormat<14>>,
      UnpackImage<RawFormat<16>>};
  if (dataType == kRGB888) return &UnpackImage<RGB888Format>;
  ThrowUnless(dataType >= kRaw6 && dataType <= kRaw16, kTypeNotSupported);
  return kRawUnpackers[dataType - kRaw6];
}

}  // namespace

Status ByteStreamToImage(GRImage_struct* image, int32_t format, uint32_t dataType,
                         const void* bytes, uint64_t count) {
  if (!IsImage(image)) return kNotAnImage;
  if (!bytes) return kNullPointer;
  if (format != 0) return kTypeNotSupported;
  return WithImagesLocked({{image, Access::kWrite}}, [&] {
    AttachmentsOf(image).NoteInfoWritten();  // a refused payload must not cost the templates
    UnpackerOf(dataType)(static_cast<const uint8_t*>(bytes), count, image);
  });
}
