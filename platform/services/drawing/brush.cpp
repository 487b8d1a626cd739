/*
 * Sets pixels in one of two ways: at once, or by recording strokes in a Sketch that paints them
 * later. SetValue packs the brush's value into the raw bits of one pixel, so a covering brush can
 * fill by pixel size alone, while the other modes go through Blend channel by channel. A sketch
 * keeps its own copies of the brushes, and PaintOn gives these the final image before it replays
 * the strokes in their order.
 */
#include "platform/services/drawing/brush.h"

#include <cstring>

#include "platform/services/regions/rectangles.h"

namespace {

// Mirrored in the range, which the bit depth may shorten.
template <class T>
T Inverse(T value, uint32_t bitDepth) {
  // At a depth of 12, 100 becomes 100 ^ 4095 = 3995. Without a depth the whole type is the range,
  // so 10 in U8 becomes 245, and 5 in a signed type becomes -6.
  if constexpr (std::is_floating_point_v<T>) {
    return -value;
  } else {
    return T(bitDepth > 0 && bitDepth < 16 ? value ^ ((1 << bitDepth) - 1) : ~value);
  }
}

template <class T>
T Mix(T old, T ink, int coverage) {
  // Full coverage gives the ink exactly. Otherwise 100 under ink 200 at coverage 128 gives 100 +
  // 100 * 128 / 255 = 150.2, stored as 150 in an integer type.
  if (coverage == Brush::kFullCoverage) return ink;
  const double mixed = old + (double(ink) - old) * coverage / Brush::kFullCoverage;
  return T(std::is_integral_v<T> ? std::round(mixed) : mixed);
}

template <class T>
struct ChannelOf {
  using Type = T;
};
// A colour's channels have the type of its alpha; a grey pixel is its own single channel.
template <class T>
requires std::is_class_v<T>
struct ChannelOf<T> {
  using Type = decltype(T::alpha);
};

}  // namespace

Brush::Brush(GRImage_struct* image, const PixelValue& value, Mode mode)
    : image_(image), clip_(BoundsOf(image)), mode_(mode) {
  // Comes before BeginPixelWrite, so an unsupported type throws while the image is still
  // untouched. It reads mode_, which must be set by then.
  SetValue(value);
  pixels_ = BeginPixelWrite(image);
}

Brush::Brush(const GRImage_struct* image, const PixelValue& value, Mode mode, Sketch& sketch)
    : image_(image), clip_(BoundsOf(image)), mode_(mode) {
  SetValue(value);
  // The copy is taken while sketch_ is still null, so it paints directly on replay. Otherwise
  // PaintOn would add strokes to the list it is walking.
  sketch.brushes_.push_back(*this);
  sketch_ = &sketch;
  numberInSketch_ = uint32_t(sketch.brushes_.size() - 1);
}

void Brush::SetValue(const PixelValue& value) {
  ForGreyOrColourType(image_->type, [&]<class P>(P) {
    if constexpr (IsGrey(P::kType)) {
      const auto grey = Saturate<ValueOf<P>>(value.grey);
      std::memcpy(&bits_, &grey, sizeof grey);
    } else {
      std::memcpy(&bits_, &value, sizeof(ValueOf<P>));
    }
  });
  bitDepth_ = mode_ == kInvert ? BitDepthOf(image_) : 0;
}

void Brush::AddToSketch(StrokeKind kind, const RasterLine& line, int coverage) const {
  sketch_->strokes_.push_back({numberInSketch_, kind, uint8_t(coverage), line});
}

void Brush::Span(int y, int first, int end, int coverage) const {
  if (sketch_) return AddToSketch(StrokeKind::kSpan, {{first, y}, {end, y}}, coverage);
  // A translucent brush halves the coverage: 255 becomes 128, about 50 percent.
  if (!covers() || coverage != kFullCoverage)
    return Blend(y, first, end, mode_ == kTranslucent ? (coverage + 1) / 2 : coverage);
  ForPixelSize(image_->type, [&]<class T>(PixelBits<T>) {
    std::fill_n(&Pixels<T>()(first, y), end - first, T(bits_));
  });
}

void Brush::Line(const RasterLine& line) const {
  if (sketch_) return AddToSketch(StrokeKind::kLine, line);
  if (!covers())
    return ForEachLineSpan(line, clip_, [&](int y, int first, int end) { Span(y, first, end); });
  ForPixelSize(image_->type, [&]<class T>(PixelBits<T>) { FillLine(line, Pixels<T>(), T(bits_)); });
}

void Brush::Colours(int y, int first, std::span<const uint32_t> colours) const {
  const int end = first + int(colours.size());
  if (sketch_) {
    // Only the pointer is kept, so the colours must stay alive and unchanged until PaintOn. Their
    // number is recovered from the two ends of the stroke.
    sketch_->colours_.push_back(colours.data());
    return AddToSketch(StrokeKind::kColours, {{first, y}, {end, y}});
  }
  // Clears the fourth byte: 0x80102030 is written as 0x00102030.
  constexpr uint32_t kColourBits = 0xFFFFFF;
  uint32_t* out = &Pixels<uint32_t>()(first, y);
  for (const uint32_t colour : colours) *out++ = colour & kColourBits;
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

// Strokes are replayed in drawing order, so later ones lie on top. The colour pointer advances
// only at kColours strokes, which pairs the n-th of them with the n-th list. The brushes keep the
// clip and bit depth of the image they were made for.
void Sketch::PaintOn(GRImage_struct* image) {
  void* const pixels = BeginPixelWrite(image);
  for (Brush& brush : brushes_) brush.image_ = image, brush.pixels_ = pixels;
  auto colours = colours_.begin();
  for (const auto& [number, kind, coverage, line] : strokes_) {
    const Brush& brush = brushes_[number];
    const auto [from, to] = line;
    if (kind == StrokeKind::kLine) brush.Line(line);
    if (kind == StrokeKind::kSpan) brush.Span(from.y, from.x, to.x, coverage);
    if (kind == StrokeKind::kColours)
      brush.Colours(from.y, from.x, {*colours++, size_t(to.x - from.x)});
  }
}
