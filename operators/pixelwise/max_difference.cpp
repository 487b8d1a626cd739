/*
 * Measures two images of one type against each other: the largest difference per channel, a U8
 * picture of the summed differences, and the number of its non-zero pixels. MaxDifferenceImpl
 * checks and sizes the images, CompareOnAllCores splits the rows into bands, and Compare does a
 * band with ChannelsOf and Distance.
 */
#include "operators/pixelwise/max_difference.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <mutex>

#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The channels of a pixel, in the order in which they are reported.
template <class T>
KERNEL_INLINE auto ChannelsOf(const T& pixel) {
  if constexpr (std::is_arithmetic_v<T>) {
    return std::array{pixel};
  } else if constexpr (std::is_same_v<T, Complex_struct>) {
    return std::array{pixel.real, pixel.imaginary};
  } else {
    // Taken from one word: 16-bit channels that are read one by one cost four times as much.
    using Channel = std::conditional_t<sizeof(T) == 4, uint8_t, uint16_t>;
    std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t> word;
    std::memcpy(&word, &pixel, sizeof word);
    // Channel k is cut out by shifting: the word 0x44332211 is reported as 0x33, 0x22, 0x11, 0x44.
    const auto channel = [word](int k) { return Channel(word >> 8 * sizeof(Channel) * k); };
    return std::array{channel(2), channel(1), channel(0), channel(3)};
  }
}

// Float distances are ordered as their bits are, with NaN above infinity, and only choices between
// integers become vector code.
template <class T>
using BitsOf = std::conditional_t<std::is_floating_point_v<T>, int32_t, T>;

template <class T>
KERNEL_INLINE auto Distance(T a, T b) {
  if constexpr (std::is_integral_v<T>) {
    return AbsoluteDifference(a, b);
  } else {
    constexpr int32_t kInfinite = std::bit_cast<int32_t>(INFINITY);
    // A NaN has larger bits than infinity, so the minimum turns it into infinity.
    const int32_t bits = std::min(std::bit_cast<int32_t>(std::abs(a - b)), kInfinite);
    // False for equal values, where infinity minus infinity would leave a NaN, and for two NaNs.
    // One NaN against a number still counts, as infinity.
    const bool differ = (a != b) & ((a == a) | (b == b));
    return std::bit_cast<float>(bits & -int32_t{differ});
  }
}

template <class T>
KERNEL __attribute__((flatten)) ImageDifference Compare(Plane<const T> a, Plane<const T> b,
                                                        Plane<uint8_t> visualization) {
  using Magnitude = decltype(Distance(ChannelsOf(T{})[0], ChannelsOf(T{})[0]));
  using Sum = std::conditional_t<std::is_floating_point_v<Magnitude>, double, int>;
  constexpr size_t kChannels = std::tuple_size_v<decltype(ChannelsOf(T{}))>;
  // Added before the cut to int, this rounds halves up: 2.5 becomes 3. The sum is a double because
  // in float 0.49999997 + 0.5 would already round to 1.
  constexpr Sum kRounding = std::is_integral_v<Sum> ? 0 : 0.5;

  ImageDifference found;
  BitsOf<Magnitude> largest[kChannels] = {};
  for (int y = 0; y < a.height; ++y) {
    uint32_t visible = 0;
    LANES for (int x = 0; x < a.width; ++x) {
      const auto ofA = ChannelsOf(a(x, y)), ofB = ChannelsOf(b(x, y));
      Sum sum = 0;
#pragma GCC unroll 4
      for (size_t c = 0; c < kChannels; ++c) {
        const Magnitude distance = Distance(ofA[c], ofB[c]);
        largest[c] = std::max(largest[c], std::bit_cast<BitsOf<Magnitude>>(distance));
        sum += distance;
      }
      // The limit has to come before the cast, as an infinite sum does not fit an int. Both pixels
      // have been read by now, so the picture may overwrite one of the inputs.
      const uint8_t shown = uint8_t(int(std::min<Sum>(sum + kRounding, 255)));
      visualization(x, y) = shown;
      // Counts what can be seen: a float difference of 0.25 raises the maximum, but not this.
      visible += shown != 0;
    }
    found.visiblePixels += visible;
  }
  for (size_t c = 0; c < kChannels; ++c) found.maxima[c] = std::bit_cast<Magnitude>(largest[c]);
  return found;
}

template <class T>
ImageDifference CompareOnAllCores(Plane<const T> a, Plane<const T> b, Plane<uint8_t> shown) {
  ImageDifference all;
  std::mutex mutex;
  ParallelRows(a.height, a.width * (2 * sizeof(T) + 1), [&](int begin, int end) {
    const auto band = Compare(a.rows(begin, end), b.rows(begin, end), shown.rows(begin, end));
    // Bands may finish at the same time and in any order; maxima and sums come out the same either
    // way.
    const std::lock_guard lock(mutex);
    for (size_t c = 0; c < 4; ++c) all.maxima[c] = std::max(all.maxima[c], band.maxima[c]);
    all.visiblePixels += band.visiblePixels;
  });
  return all;
}

}  // namespace

Status MaxDifferenceImpl(const GRImage_struct* a, const GRImage_struct* b,
                         GRImage_struct* visualization, ImageDifference* difference) {
  return StatusOf([&] {
    ThrowUnless(a && b && visualization, kNotAnImage);
    ThrowUnless(a->type == b->type && visualization->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(SameSize(a, b), kSizesDiffer);
    // Resizing waits until all checks have passed, so refused images keep the visualization as it
    // was.
    ThrowIfError(ResizeImage(visualization, a->width, a->height));
    *difference = {};
    if (!HasPixels(a)) return;
    ForAnyType(a->type, [&]<class P>(P) {
      *difference = CompareOnAllCores(PixelsOf<P>(a), PixelsOf<P>(b),
                                      WritablePixelsOf<PixelU8>(visualization));
    });
  });
}
