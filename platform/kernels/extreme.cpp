#include "platform/kernels/extreme.h"

#include "platform/kernels/numbers.h"
#include "platform/kernels/window.h"

namespace {

template <class T>
void FoldExtreme(Plane<const T> in, Plane<T> out, std::span<const WindowTap<T>> taps,
                 Extreme extreme) {
  const auto larger = [](T most, T pixel, T) { return pixel > most ? pixel : most; };
  const auto smaller = [](T least, T pixel, T) { return pixel < least ? pixel : least; };
  const auto asItIs = [](T pixel) { return pixel; };
  if (extreme == Extreme::kMaximum) return FoldWindows(in, out, taps, kBottom<T>, larger, asItIs);
  FoldWindows(in, out, taps, kTop<T>, smaller, asItIs);
}

bool IsFull(Plane<const int32_t> element) {
  for (int y = 0; y < element.height; ++y) {
    if (std::ranges::count(element.line(y), 0) > 0) return false;
  }
  return !element.empty();
}

// Down the columns, then along the row: width + height comparisons in place of their product.
template <class T>
void RectangleExtreme(Plane<const T> in, Plane<T> out, Plane<const int32_t> element,
                      Extreme extreme) {
  const auto down = TapsOf<T>(element.part(0, 0, 1, element.height), in.step, ZeroWeights::kKeep);
  const auto along = TapsOf<T>(element.rows(0, 1), /*step=*/0, ZeroWeights::kKeep);
  const int reach = (element.width - 1) / 2;
  std::vector<T> storage(size_t(out.width) + element.width - 1);
  const Plane<T> columns{storage.data(), 0, int(storage.size()), 1};
  for (int y = 0; y < out.height; ++y) {
    FoldExtreme<T>(in.part(-reach, y, columns.width, 1), columns, down, extreme);
    FoldExtreme<T>(columns.part(reach, 0, out.width, 1), out.rows(y, y + 1), along, extreme);
  }
}

}  // namespace

template <class T>
void WindowExtreme(Plane<const T> in, Plane<T> out, const ElementByRow& element, Extreme extreme) {
  if (out.empty()) return;
  const auto [even, odd] = element;
  if (even.width == odd.width && even.height == odd.height && IsFull(even) && IsFull(odd)) {
    return RectangleExtreme(in, out, even, extreme);
  }
  const std::vector<WindowTap<T>> taps[] = {TapsOf<T>(even, in.step, ZeroWeights::kSkip),
                                            TapsOf<T>(odd, in.step, ZeroWeights::kSkip)};
  for (int y = 0; y < out.height; ++y) {
    FoldExtreme<T>(in.rows(y, y + 1), out.rows(y, y + 1), taps[y % 2], extreme);
  }
}
template void WindowExtreme(Plane<const uint8_t>, Plane<uint8_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const int16_t>, Plane<int16_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const uint16_t>, Plane<uint16_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const float>, Plane<float>, const ElementByRow&, Extreme);
