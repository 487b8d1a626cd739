#include "platform/kernels/extreme.h"

#include <limits>

#include "platform/kernels/window.h"

namespace {

template <class T>
void FoldExtreme(Plane<const T> in, Plane<T> out, std::span<const WindowTap<T>> taps,
                 Extreme extreme) {
  using Limits = std::numeric_limits<T>;
  constexpr T kHighest = Limits::has_infinity ? Limits::infinity() : Limits::max();
  constexpr T kLowest = Limits::has_infinity ? -Limits::infinity() : Limits::min();
  const auto larger = [](T most, T pixel, T) { return pixel > most ? pixel : most; };
  const auto smaller = [](T least, T pixel, T) { return pixel < least ? pixel : least; };
  const auto asItIs = [](T pixel) { return pixel; };
  if (extreme == Extreme::kMaximum) return FoldWindows(in, out, taps, kLowest, larger, asItIs);
  FoldWindows(in, out, taps, kHighest, smaller, asItIs);
}

}  // namespace

template <class T>
void WindowExtreme(Plane<const T> in, Plane<T> out, const ElementByRow& element, Extreme extreme) {
  const std::vector<WindowTap<T>> taps[] = {TapsOf<T>(element.even, in.step, ZeroWeights::kSkip),
                                            TapsOf<T>(element.odd, in.step, ZeroWeights::kSkip)};
  for (int y = 0; y < out.height; ++y) {
    FoldExtreme<T>(in.rows(y, y + 1), out.rows(y, y + 1), taps[y % 2], extreme);
  }
}
template void WindowExtreme(Plane<const uint8_t>, Plane<uint8_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const int16_t>, Plane<int16_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const uint16_t>, Plane<uint16_t>, const ElementByRow&, Extreme);
template void WindowExtreme(Plane<const float>, Plane<float>, const ElementByRow&, Extreme);
