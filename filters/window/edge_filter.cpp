/*
 * Turns each pixel into a measure of how much its 3 x 3 neighbourhood varies. EdgeFilterImpl
 * checks the method and then takes one of two paths. The public methods go through MeasureEdges,
 * which picks a rule of Neighbourhood and a number type wide enough for it. The private ones, for
 * U8 without a mask, take the length of the gradient and may thin the result in place afterwards.
 */
#include "filters/window/edge_filter.h"

#include <cmath>

#include "filters/window/edge_thinning.h"
#include "filters/window/window_filter.h"

namespace {

template <class N>
struct Neighbourhood {
  // MapNeighbourhoods fills these in order, so it must pass its nine planes row by row in the same
  // order.
  N upLeft, up, upRight, left, centre, right, downLeft, down, downRight;

  // The middle pixel of each side counts `middle` times.
  KERNEL_INLINE N Across(N middle) const {
    return N(upRight + middle * right + downRight) - N(upLeft + middle * left + downLeft);
  }
  KERNEL_INLINE N Downward(N middle) const {
    return N(downLeft + middle * down + downRight) - N(upLeft + middle * up + upRight);
  }
  // Negating a short gives an int; the cast brings it back to N, so that std::max sees two values
  // of one type.
  KERNEL_INLINE static N Size(N value) { return value < 0 ? N(-value) : value; }
  KERNEL_INLINE static N Larger(N a, N b) { return std::max(Size(a), Size(b)); }

  KERNEL_INLINE N Difference() const {
    return std::max(Larger(centre - upLeft, centre - up), Size(centre - left));
  }
  KERNEL_INLINE N VerticalDifference() const { return Larger(upLeft - left, up - centre); }
  KERNEL_INLINE N Prewitt() const { return Larger(Across(1), Downward(1)) / 3; }
  KERNEL_INLINE N Roberts() const { return Larger(upLeft - centre, up - left); }
  KERNEL_INLINE N Sobel() const { return Larger(Across(2), Downward(2)) / 4; }
  // The sum of eight differences sets the width that N needs: 8 * 255 = 2040 fits int16_t, and 8 *
  // 65535 fits int32_t.
  KERNEL_INLINE N MeanDifference() const {
    const auto sum = [c = centre](auto... around) { return N((... + Size(c - around))); };
    return sum(upLeft, up, upRight, left, right, downLeft, down, downRight) / 8;
  }
};

// out = rule(the neighbourhood as numbers of type N)
template <class N, class T, class Rule>
void MapNeighbourhoods(Plane<const T> in, Plane<T> out, Rule rule) {
  // The same plane shifted by a pixel, so `in` must be readable one pixel beyond each of its
  // sides.
  const auto at = [&](int dx, int dy) { return in.part(dx, dy, in.width, in.height); };
  MapPixels(
      out, [=](auto... pixels) { return rule(Neighbourhood<N>{N(pixels)...}); }, at(-1, -1),
      at(0, -1), at(1, -1), at(-1, 0), in, at(1, 0), at(-1, 1), at(0, 1), at(1, 1));
}

template <class T>
void MeasureEdges(Plane<const T> in, Plane<T> out, uint32_t method, float threshold) {
  constexpr bool kFloat = std::is_floating_point_v<T>;
  using N = std::conditional_t<kFloat, float, std::conditional_t<sizeof(T) == 1, int16_t, int32_t>>;
  // The strength is limited to T before the comparison, but the threshold only to the wider N. A
  // threshold of 300 therefore clears a U8 image entirely instead of sinking to 255.
  const auto keep = [lowest = Saturate<N>(threshold)](auto strength) {
    const T limited = Saturate<T>(strength);
    return N(limited) < lowest ? T{0} : limited;
  };
  switch (method) {
    case OVRA_EDGE_DIFFERENCE:
      return MapNeighbourhoods<N>(in, out, [=](auto n) { return keep(n.Difference()); });
    case OVRA_EDGE_VERTICAL_DIFFERENCE:
      return MapNeighbourhoods<N>(in, out, [=](auto n) { return keep(n.VerticalDifference()); });
    case OVRA_EDGE_PREWITT:
      return MapNeighbourhoods<std::conditional_t<kFloat, double, N>>(
          in, out, [=](auto n) { return keep(n.Prewitt()); });
    case OVRA_EDGE_ROBERTS:
      return MapNeighbourhoods<N>(in, out, [=](auto n) { return keep(n.Roberts()); });
    case OVRA_EDGE_MEAN_DIFFERENCE:
      return MapNeighbourhoods<N>(in, out, [](auto n) { return Saturate<T>(n.MeanDifference()); });
    default:
      // Also takes the private methods when there is a mask or another type than U8.
      return MapNeighbourhoods<N>(in, out, [=](auto n) { return keep(n.Sobel()); });
  }
}

void MeasureMagnitudes(const PixelOperationRecord& record, int16_t threshold) {
  // Compares squares, so that weak pixels need no root. Gradients of 60 and 80 give 10000 / 16 =
  // 625, which a threshold of 25 just keeps, as 25. The largest sum, 2 * 1020 * 1020, fits an int.
  const auto magnitude = [lowest = threshold * threshold](Neighbourhood<int16_t> n) {
    const int across = n.Across(2), downward = n.Downward(2);
    const int square = (across * across + downward * downward) / 16;
    return square < lowest ? uint8_t{0} : Saturate<uint8_t>(std::sqrt(float(square)) + 0.5f);
  };
  constexpr size_t kCostOfPixel = 8;
  ParallelRows(record.height, kCostOfPixel * record.width, [&](int begin, int end) {
    MapNeighbourhoods<int16_t>(FirstOf<uint8_t>(record).rows(begin, end),
                               DestinationOf<uint8_t>(record).rows(begin, end), magnitude);
  });
}

}  // namespace

Status EdgeFilterImpl(GRImage_struct* source, const GRImage_struct* mask,
                      GRImage_struct* destination, uint32_t method, float threshold,
                      bool allowsPrivate) {
  return StatusOf([&] {
    PrepareWindowSource(source, /*reach=*/1);
    const bool isPrivate = method == kSobelMagnitude || method == kThinnedSobelMagnitude;
    ThrowUnless(isPrivate ? allowsPrivate : method <= OVRA_EDGE_SOBEL, kBadEdgeFilterMethod);
    FilterUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      if (!isPrivate || mask || source->type != OVRA_IMAGE_U8) {
        return FilterBands(record, /*cost=*/2,
                           [&](auto in, auto out) { MeasureEdges(in, out, method, threshold); });
      }
      MeasureMagnitudes(record, Saturate<int16_t>(threshold));
      // Thinning waits until every row is measured and then runs over the whole plane in one go,
      // because each removal affects the decisions after it. The magnitudes are 0 or at least the
      // threshold by now, as ThinEdges requires.
      if (method == kThinnedSobelMagnitude)
        ThinEdges(DestinationOf<uint8_t>(record), Saturate<uint8_t>(threshold));
    });
  });
}
