/*
 * Settles where a sampled search looks and what contrast it asks for, and reads its samples.
 * ClampRectToImage orders the corners and cuts them to the image, AutomaticContrast compares the
 * grey ranges of window and template, and GatherOffsetPixelsU8 reads the samples of one position.
 */
#include "patternmatching/samples/search_window.h"

#include "platform/services/regions/rectangles.h"

namespace PatternMatching {
namespace {

KERNEL int ComputeWindowRange(GreyPlane pixels) {
  uint8_t least = 255, greatest = 0;
  for (int y = 0; y < pixels.height; ++y) {
    const uint8_t* row = pixels.row(y);
    for (int x = 0; x < pixels.width; ++x)
      least = std::min(least, row[x]), greatest = std::max(greatest, row[x]);
  }
  // A window without pixels leaves 0 - 255 here, which must count as a range of 0.
  return std::max(greatest - least, 0);
}

}  // namespace

RectBounds ClampRectToImage(RectBounds corners, const ImageInfo* image) {
  const auto [left, right] = std::minmax(corners.left, corners.right);
  const auto [top, bottom] = std::minmax(corners.top, corners.bottom);
  const RectBounds inside = Intersection({left, top, right, bottom}, BoundsOf(image));
  return IsEmpty(inside) ? BoundsOf(image) : inside;
}

int AutomaticContrast(GreyPlane window, int templateRange, int learntContrast) {
  const int64_t seen = ComputeWindowRange(window), own = templateRange;
  // With 60 learnt, a window spanning 50 against 100 gives 50 * 60 / 300 = 10, and one spanning
  // 100 gives 30. An `own` of 0 never reaches the division.
  return seen < own ? int(seen * learntContrast / (3 * own)) : learntContrast / 2;
}

bool GatherOffsetPixelsU8(GreyPlane window, std::span<const Point_struct> points,
                          Point_struct position, uint16_t* greys) {
  // A coordinate below 0 wraps around to one beyond the window.
  const uint32_t left = position.x, top = position.y, width = window.width, height = window.height;
  size_t outside = 0;
  for (const Point_struct point : points) {
    const uint32_t x = left + point.x, y = top + point.y;
    const bool inside = (x < width) & (y < height);
    *greys++ = inside ? window.first[y * window.step + x] : 0;
    outside += !inside;
  }
  // The division rounds down: 20 points bear two outside, and fewer than eight bear none.
  return outside <= points.size() / 8;
}

}  // namespace PatternMatching
