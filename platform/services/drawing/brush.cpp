#include "platform/services/drawing/brush.h"

#include <cstring>

#include "platform/services/regions/rectangles.h"

namespace {

// Mirrored in the range, which the bit depth may shorten.
template <class T>
T Inverse(T value, uint32_t bitDepth) {
  if constexpr (std::is_floating_point_v<T>) {
    return -value;
  } else {
    return T(bitDepth > 0 && bitDepth < 16 ? value ^ ((1 << bitDepth) - 1) : ~value);
  }
}

template <class T>
T Mix(T old, T ink, int coverage) {
  if (coverage == Brush::kFullCoverage) return ink;
  const double mixed = old + (double(ink) - old) * coverage / Brush::kFullCoverage;
  return T(std::is_integral_v<T> ? std::round(mixed) : mixed);
}

template <class T>
struct ChannelOf {
  using Type = T;
};
template <class T>
requires std::is_class_v<T>
struct ChannelOf<T> {
  using Type = decltype(T::alpha);
};

}  // namespace

Brush::Brush(GRImage_struct* image, const PixelValue& value, Mode mode)
    : image_(image), clip_(BoundsOf(image)), mode_(mode) {
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    if constexpr (IsGrey(P::kType)) {
      const auto grey = Saturate<ValueOf<P>>(value.grey);
      std::memcpy(&bits_, &grey, sizeof grey);
    } else {
      std::memcpy(&bits_, &value, sizeof(ValueOf<P>));
    }
  });
  bitDepth_ = mode == kInvert ? BitDepthOf(image) : 0;
  pixels_ = BeginPixelWrite(image);
}

void Brush::Span(int y, int first, int end, int coverage) const {
  if (!covers() || coverage != kFullCoverage)
    return Blend(y, first, end, mode_ == kTranslucent ? (coverage + 1) / 2 : coverage);
  ForPixelSize(image_->type, [&]<class T>(PixelBits<T>) {
    std::fill_n(&Pixels<T>()(first, y), end - first, T(bits_));
  });
}

void Brush::Line(const RasterLine& line) const {
  if (!covers())
    return ForEachLineSpan(line, clip_, [&](int y, int first, int end) { Span(y, first, end); });
  ForPixelSize(image_->type, [&]<class T>(PixelBits<T>) { FillLine(line, Pixels<T>(), T(bits_)); });
}

// The fourth channel of a colour stays.
void Brush::Blend(int y, int first, int end, int coverage) const {
  ForGreyOrColourType(image_->type, [&]<class P>(P) {
    using Channel = typename ChannelOf<ValueOf<P>>::Type;
    constexpr int kChannels = IsGrey(P::kType) ? 1 : 3;
    Channel ink[kChannels];
    std::memcpy(ink, &bits_, sizeof ink);
    for (int x = first; x < end; ++x) {
      auto* pixel = reinterpret_cast<Channel*>(&Pixels<ValueOf<P>>()(x, y));
      for (int c = 0; c < kChannels; ++c)
        pixel[c] =
            Mix(pixel[c], mode_ == kInvert ? Inverse(pixel[c], bitDepth_) : ink[c], coverage);
    }
  });
}
