// Discs, ellipses and boxes of random place, size and turn, one in each cell of a grid.
#pragma once

#include "ovra/shape_detection.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/outlines.h"
#include "testing/owned.h"

// Draws noisy pictures of known discs, ellipses or boxes, runs a detector on them and helps to
// compare its answers with the truth. ShapeScene gives each shape one grid cell; its painter finds
// the cell from the point and asks the DrawnShape there for a signed distance. Detected calls a
// detector with default options, and the helpers below it match the results to the shapes drawn.
struct DrawnShape {
  enum Kind { kDisc, kEllipse, kBox } kind;
  PointDouble centre;
  double major, minor;  // from the centre
  double degrees;       // counter-clockwise
  // Worked out from degrees, which must stay declared above it. A later change of degrees does not
  // reach it.
  PointDouble along = ScreenDirection(degrees);

  // Negative inside, 0 on the edge, positive outside. For a box this is less than the true
  // distance beyond a corner: 3 and 4 past the two sides gives 4, not 5.
  double operator()(PointDouble p) const {
    const double x = Dot(p - centre, along), y = Cross(along, p - centre);
    if (kind == kBox) return std::max(std::abs(x) - major, std::abs(y) - minor);
    const double level = PointLength({x / major, y / minor});
    // At the centre the formula below would be 0 / 0.
    if (level < 0.1) return -minor;
    // The level's excess over 1, divided by the length of its gradient. It is exact on the axes:
    // with major 40, a point 44 along has level 1.1, and 0.1 * 1.1 / (44 / 1600) = 4.
    return (level - 1) * level / PointLength({x / (major * major), y / (minor * minor)});
  }
  PointDouble Corner(int k) const {
    // For k = 0 to 3 the signs of major and minor are ++, -+, -- and +-, so neighbours share a
    // side. k = 4 gives corner 0 again, which LinesOnSide needs for side 3.
    return centre + ((k + 1) & 2 ? -major : major) * along +
           (k & 2 ? -minor : minor) * QuarterTurnClockwise(along);
  }
};

struct ShapeScene {
  static constexpr int kCellWidth = 256, kCellHeight = 240;

  // Shapes fill the grid row by row: with 3 columns, the point (300, 250) belongs to shape 1 * 3 +
  // 1 = 4. The number of shapes should be a multiple of `columns`, as the count of rows is rounded
  // down.
  ShapeScene(std::vector<DrawnShape> inRows, int columns, uint32_t seed = 1)
      : shapes(std::move(inRows)),
        image(PartImage(
            columns * kCellWidth, int(shapes.size()) / columns * kCellHeight,
            [&](PointDouble p) {
              return shapes[int(p.y) / kCellHeight * columns + int(p.x) / kCellWidth](p);
            },
            /*noise=*/3, seed)) {}

  static ShapeScene Random(DrawnShape::Kind kind, int columns, int rows, uint32_t seed = 1) {
    std::mt19937 random(seed);
    const auto between = [&](double a, double b) { return a + (b - a) * (random() / 0x1p32); };
    std::vector<DrawnShape> shapes;
    for (int i = 0; i < columns * rows; ++i) {
      // A centre stays at least 0.45 * 240 = 108 pixels from its cell's edge. The farthest reach,
      // a box corner at 75 by 60, is about 96, so shapes never cross into another cell.
      const PointDouble centre{(i % columns + between(0.45, 0.55)) * kCellWidth,
                               (i / columns + between(0.45, 0.55)) * kCellHeight};
      const bool disc = kind == DrawnShape::kDisc;
      const double major = between(disc ? 12 : 40, 75);
      shapes.push_back(
          {kind, centre, major, disc ? major : major * between(0.5, 0.8), between(0, 180)});
    }
    return {shapes, columns, seed};
  }

  const DrawnShape& Nearest(PointDouble p) const {
    return *std::ranges::min_element(shapes, {},
                                     [&](auto& shape) { return SquaredLength(shape.centre - p); });
  }

  // Must stay declared before image, whose painter reads it during construction.
  std::vector<DrawnShape> shapes;
  TestImage image;
};

inline constexpr CurveOptions kSubpixelCurves{.mode = 0,
                                              .edgeThreshold = 75,
                                              .filterSize = 1,
                                              .minimumLength = 25,
                                              .rowStep = 15,
                                              .columnStep = 15,
                                              .maximumEndGap = 10,
                                              .closedOnly = false,
                                              .subpixel = true};
inline constexpr ShapeSearchOptions_struct kAtAnyAngle{.mode = OVRA_GEOMETRIC_ROTATION,
                                                       .angleRanges = nullptr,
                                                       .angleRangeCount = 0,
                                                       .minimumScale = 100,
                                                       .maximumScale = 100,
                                                       .minimumScore = 800};

// The results of one of the ovraDetect functions.
template <class Shape, class Limits, class... Rest>
std::vector<Shape> Detected(Shape* (*detect)(const GRImage_struct*, const Limits*, Rest...),
                            const GRImage_struct* image, const Limits& limits,
                            const ShapeSearchOptions_struct& options = kAtAnyAngle,
                            const CurveOptions& curves = kSubpixelCurves,
                            const ROI_struct* roi = nullptr) {
  int32_t count;
  const auto shapes = Owned(detect(image, &limits, &curves, &options, roi, &count));
  return {shapes.get(), shapes.get() + count};
}

inline double AngleApart(double a, double b, double period) {
  // The remainder is taken from the nearest multiple, so 179 and 1 are 2 apart for a period of
  // 180.
  return std::abs(std::remainder(a - b, period));
}

inline PointDouble CentreOf(const DetectedRectangle_struct& box) {
  const auto corner = [&](int k) { return ToDouble(box.corners[k]); };
  return (corner(0) + corner(1) + corner(2) + corner(3)) / 4;
}

// The lines along side `k` of the box: their middles lie within 3 pixels of its middle and their
// ends within 3 pixels of its line, and they are turned by 3 degrees at most.
inline int LinesOnSide(std::span<const DetectedLine_struct> lines, const DrawnShape& box, int k) {
  const PointDouble from = box.Corner(k), side = box.Corner(k + 1) - from;
  return int(std::ranges::count_if(lines, [&](const DetectedLine_struct& line) {
    const PointDouble start = ToDouble(line.start) - from, end = ToDouble(line.end) - from;
    // Both ends are relative to `from`, so this is middle minus middle, whichever end comes first.
    // A cross product is the distance from the side's line times the side's length, hence the
    // scaled limit: for a side of 100, an end 2 pixels off gives 200, under 300.
    return PointLength((start + end - side) / 2) <= 3 &&
           std::max(std::abs(Cross(side, start)), std::abs(Cross(side, end))) <=
               3 * PointLength(side) &&
           AngleApart(line.angle, box.degrees + 90 * k, 180) <= 3;
  }));
}
