/*
 * Turns the area between two bands upright and closes the gaps between dots. FrameAround derives a
 * rectangle from the bands, the corners are mapped into it, and only if they pass is the crop
 * sampled along its rows and the result handed to CloseGaps.
 */
#include "codes/matrix/datamatrix/first/closed_view.h"

#include "codes/matrix/datamatrix/first/pixels.h"
#include "platform/kernels/extreme.h"

namespace {

// Where the upright picture lies in the crop.
struct UprightFrame {
  PointDouble origin, along;  // the second is a step along a row
  int width, height;

  Point_struct FromCrop(Point_struct p) const {
    const PointDouble way = PixelCentre(p) - origin + PointDouble{0.5, 0.5};
    // A point outside the picture lands on its nearest side, which is how MakeClosedView can count
    // corners beyond a side by comparing with 0 or the last index.
    return {int(Limited(Dot(way, along), 0., width - 1.)),
            int(Limited(Cross(along, way), 0., height - 1.))};
  }
};

UprightFrame FrameAround(GreyView crop, const SymbolBands& bands) {
  constexpr int kMarginBins = 30;
  const SymbolBand &a = bands.a, &b = bands.b;
  const auto crossing = [&](int binA, int binB) {
    // The second angle is a's perpendicular, not b's own, so that the frame has right angles.
    return PixelCentre(
        HoughLines(crop).Intersect(binA, a.angle, binB, HoughLines::Perpendicular(a.angle)));
  };
  PointDouble start = crossing(a.Low(kMarginBins), b.Low(kMarginBins));
  PointDouble end = crossing(a.Low(kMarginBins), b.High(kMarginBins));
  const int width = int(PointLength(end - start)) + 1;
  const int height =
      int(PointLength(crossing(a.High(kMarginBins), b.Low(kMarginBins)) - start)) + 1;
  // Normals never point up, so a's bins rise downwards, or to the right if its normal is level.
  // Rows must run to the right, or upwards from the lower corner, for a quarter turn clockwise to
  // lead from a's low end to its high one.
  if (end.x == start.x) return {start.y <= end.y ? end : start, {0, -1}, width, height};
  if (end.x < start.x) std::swap(start, end);
  return {start, (end - start) / width, width, height};
}

uint8_t SampleAt(GreyView crop, PointDouble p) {
  const int lastX = crop.width - 2, lastY = crop.height - 2;
  // Interpolation needs a further column and row. In a crop 100 wide, 98.5 is past the last start
  // of 98 and reads column 99 as it is.
  if (p.x < 0 || p.x > lastX || p.y < 0 || p.y > lastY) {
    const auto within = [](double at, int last) {
      return at > last ? last + 1 : int(std::max(at, 0.));
    };
    return crop(within(p.x, lastX), within(p.y, lastY));
  }
  const int x = int(p.x), y = int(p.y);
  const auto inRow = [&](int row) {
    return crop(x, row) + (p.x - x) * (crop(x + 1, row) - crop(x, row));
  };
  return uint8_t(inRow(y) + (p.y - y) * (inRow(y + 1) - inRow(y)));
}

// Under a square of 3 x 3; the outermost pixels stay.
GreyPicture SquareExtreme(GreyView in, Extreme extreme) {
  static constexpr int32_t kRow[] = {1, 1, 1};
  constexpr Plane<const int32_t> kSquare{kRow, 0, 3, 3};
  GreyPicture out(in);
  if (in.width < 3 || in.height < 3) return out;
  WindowExtreme<uint8_t>(in.part(1, 1, in.width - 2, in.height - 2),
                         {&out(1, 1), in.width, in.width - 2, in.height - 2}, {kSquare, kSquare},
                         extreme);
  return out;
}

}  // namespace

GreyPicture CloseGaps(GreyPicture picture) {
  for (const Extreme extreme :
       {Extreme::kMinimum, Extreme::kMinimum, Extreme::kMaximum, Extreme::kMaximum}) {
    // Two minima let dark areas grow by 2 pixels from each side, which fills a gap of 4. A gap of
    // 5 keeps one light pixel, and the two maxima widen it to 5 again.
    picture = SquareExtreme(picture, extreme);
  }
  return picture;
}

std::optional<ClosedView> MakeClosedView(GreyView crop, const SymbolBands& bands,
                                         const Quadrilateral& corners) {
  const UprightFrame frame = FrameAround(crop, bands);
  Quadrilateral mapped;
  std::ranges::transform(corners, mapped.begin(),
                         [&](Point_struct p) { return frame.FromCrop(p); });
  const auto threeAt = [&](int32_t Point_struct::*axis, int value) {
    return std::ranges::count(mapped, value, axis) >= 3;
  };
  if (threeAt(&Point_struct::x, 0) || threeAt(&Point_struct::x, frame.width - 1) ||
      threeAt(&Point_struct::y, 0) || threeAt(&Point_struct::y, frame.height - 1)) {
    return std::nullopt;
  }
  GreyPicture picture(frame.width, frame.height);
  for (int y = 0; y < frame.height; ++y) {
    const PointDouble rowStart = frame.origin + (y + 0.5) * QuarterTurnClockwise(frame.along);
    for (int x = 0; x < frame.width; ++x)
      picture(x, y) = SampleAt(crop, rowStart + (x + 0.5) * frame.along);
  }
  return ClosedView{CloseGaps(std::move(picture)), mapped};
}
