/*
 * Converts images from one pixel type to another, directly or through a table of floats.
 * ConvertPixels picks the pair of types at run time, and ConvertImage then runs ConvertPixel over
 * whole words, except between RGB and HSL, which colour.h handles. Most pairs go through GreyOf, a
 * single value for each pixel, which is then narrowed, clamped or spread over the channels. The
 * recorded bit depth of a 16-bit source decides how far its values are shifted. ConvertByLookup
 * first turns its table into finished pixels of the wanted type, so that each pixel costs one
 * load.
 */
#include "platform/services/images/convert.h"

#include <algorithm>
#include <type_traits>
#include <vector>

#include "platform/services/images/colour.h"
#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"

namespace {

// Compares the type codes, so the choice between branches is made at compile time.
template <class P, class... Pixels>
constexpr bool kIs = IsOneOf<Pixels...>(P::kType);

// Colours are handled as whole words, which vectorise far better than their channels; those of 64
// bits only where they are the result.
template <class P>
using Word = std::conditional_t<kIs<P, PixelRGB32, PixelHSL32>, uint32_t, ValueOf<P>>;
template <class P>
using ResultWord = std::conditional_t<kIs<P, PixelRGBU64>, uint64_t, Word<P>>;

// The bits that a source loses on its way to a narrower type.
struct Shifts {
  // to8 is for results of one byte a channel, to15 for RGBU64 to I16.
  int to8 = 0, to15 = 0;
};

Shifts ShiftsOf(const ImageObject& source) {
  if (!IsOneOf<PixelI16, PixelU16, PixelRGBU64>(source.type)) return {};
  const uint32_t unrecorded = source.type == OVRA_IMAGE_I16 ? 8 : 16;
  // A depth of 12 gives the shifts 4 and 0; an unrecorded U16 counts as 16 bits and gives 8 and 1.
  // An unrecorded I16 counts as 8 bits, so its values are clamped and not shifted. The limit of 24
  // keeps to8 within the 16 that ToByte accepts.
  const int depth = int(std::min(source.bitDepth ? source.bitDepth : unrecorded, 24u));
  return {std::max(depth - 8, 0), std::max(depth - 15, 0)};
}

template <class From>
KERNEL_INLINE auto GreyOf(Word<From> pixel) {
  if constexpr (kIs<From, PixelComplex>) {
    // The imaginary part is dropped.
    return pixel.real;
  } else if constexpr (kIs<From, PixelRGB32>) {
    return LightnessOf(pixel >> 16 & 255, pixel >> 8 & 255, pixel & 255);
  } else if constexpr (kIs<From, PixelHSL32>) {
    // The lightness is the lowest byte of an HSL word.
    return uint8_t(pixel);
  } else if constexpr (kIs<From, PixelRGBU64>) {
    // Rounded to nearest. Full white sums to 65535500, well within 32 bits.
    return uint16_t((299u * pixel.red + 587u * pixel.green + 114u * pixel.blue + 500) / 1000);
  } else {
    return pixel;
  }
}

// `shift` is 0 to 16, and counts only for 16-bit values.
template <class T>
KERNEL_INLINE uint8_t ToByte(T value, int shift) {
  if constexpr (sizeof(T) == 2) {
    // value >> shift as two products, since a variable shift would be done in lanes of 32 bits.
    const int first = std::min(shift, 8);
    // For 3000 and shift 4, `highest` is 4095, `up` 16 and `down` 256: 3000 * 16 = 48000, and
    // 48000 * 256 >> 16 = 187, which is 3000 >> 4. Values above 4095 become 255 instead of losing
    // their upper bits.
    const uint16_t highest = (256 << first) - 1, up = 256 >> first, down = 256 >> (shift - first);
    // Negative values are clamped to 0 first. The product fits 16 bits, since `highest` * `up` is
    // 65536 - `up`.
    const uint16_t inHighByte = std::min(Saturate<uint16_t>(value), highest) * up;
    return uint16_t(uint32_t{inHighByte} * down >> 16);
  } else {
    return Saturate<uint8_t>(value);
  }
}

template <class From, class To>
KERNEL_INLINE ResultWord<To> ConvertPixel(Word<From> pixel, Shifts shifts) {
  // The first matching branch wins, so the pairs with a rule of their own must stand before the
  // general branches for the same result type.
  if constexpr (kIs<From, PixelRGBU64> && kIs<To, PixelRGB32>) {
    const auto byte = [=](uint16_t channel) -> uint32_t { return ToByte(channel, shifts.to8); };
    return byte(pixel.alpha) << 24 | byte(pixel.red) << 16 | byte(pixel.green) << 8 |
           byte(pixel.blue);
  } else if constexpr (kIs<From, PixelRGB32> && kIs<To, PixelRGBU64>) {
    const auto wide = [=](int i) { return uint64_t{pixel >> 8 * i & 255} << 16 * i; };
    // Each byte sits in a lane of 16 bits, and one product widens all four: 0x80 becomes 0x8080.
    // At most 255 * 257 = 65535, so nothing carries into the next lane.
    return (wide(0) | wide(1) | wide(2) | wide(3)) * 257;
  } else if constexpr (kIs<To, PixelRGBU64>) {
    // A byte is widened to the full scale; other values are only clamped to 16 bits. The alpha
    // lane stays 0.
    const uint64_t grey = Saturate<uint16_t>(GreyOf<From>(pixel)) * (kIs<From, PixelU8> ? 257 : 1);
    return grey | grey << 16 | grey << 32;
  } else if constexpr (kIs<To, PixelU8, PixelHSL32>) {
    // As an HSL word, the bare byte is a grey: lightness alone, with hue, saturation and alpha 0.
    return ToByte(GreyOf<From>(pixel), shifts.to8);
  } else if constexpr (kIs<To, PixelRGB32>) {
    // The product copies the byte into three channels: 0x4C becomes 0x004C4C4C, with alpha 0.
    return ToByte(GreyOf<From>(pixel), shifts.to8) * 0x010101u;
  } else if constexpr (kIs<To, PixelComplex>) {
    return {float(GreyOf<From>(pixel)), 0};
  } else if constexpr (kIs<From, PixelRGBU64> && kIs<To, PixelI16>) {
    // With 16 bits the shift is 1, so 65535 becomes 32767 and the upper half of the range keeps
    // its gradations.
    return Saturate<int16_t>(GreyOf<From>(pixel) >> shifts.to15);
  } else {
    return Saturate<Word<To>>(GreyOf<From>(pixel));
  }
}

// The images have one size and different types.
template <class From, class To>
void ConvertImage(const GRImage_struct* source, GRImage_struct* destination) {
  if constexpr (kIs<From, PixelRGB32> && kIs<To, PixelHSL32>) {
    RGBToHSLPixels(PixelsOf<From>(source), WritablePixelsOf<To>(destination));
  } else if constexpr (kIs<From, PixelHSL32> && kIs<To, PixelRGB32>) {
    HSLToRGBPixels(PixelsOf<From>(source), WritablePixelsOf<To>(destination));
  } else if constexpr (kIs<From, PixelHSL32, PixelRGBU64> && kIs<To, PixelHSL32, PixelRGBU64>) {
    // HSL32 and RGBU64 meet by way of RGB32. Each of the two inner calls has RGB32 on one side, so
    // the recursion ends there.
    ImageObject rgb(OVRA_IMAGE_RGB32, source->width, source->height);
    ConvertImage<From, PixelRGB32>(source, &rgb);
    ConvertImage<PixelRGB32, To>(&rgb, destination);
  } else {
    // Read once for the image, since the depth belongs to the image and not to its pixels.
    const Shifts shifts = ShiftsOf(ObjectOf(source));
    SpreadPixels(
        WritablePixelsOf<PixelBits<ResultWord<To>>>(destination),
        [=](Word<From> pixel) { return ConvertPixel<From, To>(pixel, shifts); },
        PixelsOf<PixelBits<Word<From>>>(source));
  }
}

// `count` entries as pixels of the wanted type; the table's last one stands for those it lacks.
template <class To>
std::vector<ResultWord<To>> ConvertTable(std::span<const float> table, size_t count) {
  std::vector<ResultWord<To>> entries(count);
  // Entries beyond `count` are ignored, since no index reaches them.
  const int given = int(std::min(table.size(), count));
  MapPixels(
      Plane<ResultWord<To>>{entries.data(), 0, given, 1},
      [](float entry) { return ConvertPixel<PixelFloat32, To>(entry, {}); },
      Plane<const float>{table.data(), 0, given, 1});
  // Needs at least one entry; ConvertByLookup refuses an empty table before it comes here.
  std::fill(entries.begin() + given, entries.end(), entries[given - 1]);
  return entries;
}

// No KERNEL: single loads are faster than gathering them into vectors.
template <class Index, class T>
void LookUp(Plane<const Index> in, Plane<T> out, const T* entries) {
  SpreadRows(out.height, out.width * (sizeof(Index) + sizeof(T)), [&](int begin, int end) {
    // Stores of bytes may alias the captured pointer, which would then have to be read again for
    // each pixel; a local copy need not be.
    const T* const table = entries;
    for (int y = begin; y < end; ++y) {
      T* next = out.row(y);
#pragma GCC unroll 8
      // No bounds check is needed: an unsigned index of 8 or 16 bits stays within the 256 or 65536
      // entries.
      for (const Index pixel : in.line(y)) *next++ = table[pixel];
    }
  });
}

}  // namespace

Status ConvertPixels(const GRImage_struct* source, GRImage_struct* destination) {
  if (!source || !destination) return kNotAnImage;
  if (source->type == destination->type) return CopyImagePixels(source, destination);
  return StatusOf([&] {
    ForAnyType(source->type, [&]<class From>(From) {
      ShapeForWriting(destination, destination->type, source->width, source->height);
      ForAnyType(destination->type, [&]<class To>(To) {
        // The dispatch instantiates each pair of types, equal ones included. Those have returned
        // above, and this keeps ConvertImage from being compiled for them.
        if constexpr (!kIs<From, To>) {
          // An image without pixels still passes its size on.
          if (HasPixels(source)) ConvertImage<From, To>(source, destination);
        }
      });
    });
  });
}

Status Convert(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowIfError(CopyAttributes(source, destination));
    ThrowIfError(ConvertPixels(source, destination));
    // Comes last, so that the depth is recorded only once the pixels have been converted.
    ThrowIfError(SetBitDepth(destination, BitDepthAfterConversion(source, destination->type)));
  });
}

uint32_t BitDepthAfterConversion(const GRImage_struct* source, uint32_t type) {
  const uint32_t depth = BitDepthOf(source);
  // This is the one pair that ConvertPixel shifts down to 15 bits, so a depth of 16 becomes 15
  // while 12 stays 12. The two rules must change together.
  if (source->type != OVRA_IMAGE_RGBU64 || type != OVRA_IMAGE_I16) return depth;
  return depth ? std::min(depth, 15u) : 15;  // unrecorded: 16 bits, of which one is lost
}

Status ConvertByLookup(const GRImage_struct* source, GRImage_struct* destination,
                       std::span<const float> table) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(!table.empty(), kNoLookupTable);
    // Signed pixels are read as unsigned indices of the same bits, so a 16-bit -1 takes entry
    // 65535 and negative values use the upper half of the table.
    ForIntegerType(source->type, [&]<class From>(From) {
      using Index = std::make_unsigned_t<ValueOf<From>>;
      ForAnyType(destination->type, [&]<class To>(To) {
        // Finished before the destination is touched. The entries are final values, so they are
        // clamped to the result type without a shift for bit depth.
        const auto entries = ConvertTable<To>(table, size_t{1} << 8 * sizeof(Index));
        ThrowIfError(CopyAttributes(source, destination));
        ShapeForWriting(destination, destination->type, source->width, source->height);
        LookUp(PixelsOf<PixelBits<Index>>(source),
               WritablePixelsOf<PixelBits<ResultWord<To>>>(destination), entries.data());
      });
    });
  });
}

void Shift16To8_PlatformIndependent(uint8_t* destination, int destinationLine, const void* source,
                                    int sourceLine, int height, int width, int shift,
                                    bool isSigned) {
  // One generic lambda serves both signs. `shift` must be 0 to 16, as ToByte requires; with 4, the
  // value 3000 becomes 187 and a negative one 0.
  const auto narrow = [&]<class T>(const T* first) {
    SpreadPixels(
        Plane<uint8_t>{destination, destinationLine, width, height},
        [=](T pixel) { return ToByte(pixel, shift); },
        Plane<const T>{first, sourceLine, width, height});
  };
  if (isSigned) return narrow(static_cast<const int16_t*>(source));
  narrow(static_cast<const uint16_t*>(source));
}
