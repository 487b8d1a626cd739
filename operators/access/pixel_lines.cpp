/*
 * Lines, rows and columns of grey images are read into lists and written from them, without
 * conversion. Each engine first has RequireGreyPixels compare T with the image's type, then clips
 * or clamps the position and moves the pixels. StatusOf turns what is thrown on the way into the
 * returned Status.
 */
#include "operators/access/pixel_lines.h"

#include <cstring>

namespace {

// The types must be identical, not just equal in size: an I16 image is refused for uint16_t.
template <class T>
void RequireGreyPixels(const GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  ForGreyType(image->type,
              []<class P>(P) { ThrowUnless(std::is_same_v<ValueOf<P>, T>, kTypeNotSupported); });
}

template <class T>
Plane<T> RowOrColumn(Plane<T> pixels, int index, bool column) {
  // This must come first, as std::clamp may not be given an upper bound of -1. Otherwise index 99
  // in an image 3 wide means column 2.
  if (pixels.empty()) return {};
  return column ? pixels.part(std::clamp(index, 0, pixels.width - 1), 0, 1, pixels.height)
                : pixels.part(0, std::clamp(index, 0, pixels.height - 1), pixels.width, 1);
}

}  // namespace

template <class T>
Status GetLineImpl(const GRImage_struct* image, RasterLine line, TypedArray1D<T>& values) {
  return StatusOf([&] {
    RequireGreyPixels<T>(image);
    if (ClipLine(image, line)) ReadAlongLine(image, line, values);
  });
}

template <class T>
Status SetLineImpl(GRImage_struct* image, RasterLine line, std::span<const T> values) {
  return StatusOf([&] {
    RequireGreyPixels<T>(image);
    if (ClipLine(image, line)) WriteAlongLine(image, line, values);
  });
}

template <class T>
Status GetRowColImpl(const GRImage_struct* image, int index, bool column, TypedArray1D<T>& values) {
  return StatusOf([&] {
    RequireGreyPixels<T>(image);
    const auto in = RowOrColumn(PixelsOf<PixelBits<T>>(image), index, column);
    // A row lies in one piece and is copied at once, while a column is gathered pixel by pixel.
    if (!column) return values.Assign(in.line(0));
    values.Resize(in.height);
    T* const out = values.data();
    for (int y = 0; y < in.height; ++y) out[y] = in(0, y);
  });
}

template <class T>
Status SetRowColImpl(GRImage_struct* image, int index, bool column, std::span<const T> values) {
  return StatusOf([&] {
    RequireGreyPixels<T>(image);
    const auto out = RowOrColumn(WritablePixelsOf<PixelBits<T>>(image), index, column);
    const int count = int(std::min<size_t>(values.size(), column ? out.height : out.width));
    if (count == 0) return;
    // The values may overlap the row they are written to, which memcpy would not allow.
    if (!column) return void(std::memmove(out.first, values.data(), count * sizeof(T)));
    // Values that lie in the image could be overwritten before their turn, so they are copied
    // first.
    const std::vector<T> apart(values.begin(), values.begin() + count);
    for (int y = 0; y < count; ++y) out(0, y) = apart[y];
  });
}

#define INSTANTIATE(T)                                                               \
  template Status GetLineImpl(const GRImage_struct*, RasterLine, TypedArray1D<T>&);  \
  template Status SetLineImpl(GRImage_struct*, RasterLine, std::span<const T>);      \
  template Status GetRowColImpl(const GRImage_struct*, int, bool, TypedArray1D<T>&); \
  template Status SetRowColImpl(GRImage_struct*, int, bool, std::span<const T>)
INSTANTIATE(uint8_t);
INSTANTIATE(int16_t);
INSTANTIATE(uint16_t);
INSTANTIATE(float);
