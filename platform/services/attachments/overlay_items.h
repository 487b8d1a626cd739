// The overlay of an image as it is kept: shapes in named groups, in the order of drawing.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "ovra/types.h"
#include "platform/services/drawing/text_style.h"

// (x, y) becomes (xx * x + xy * y + dx, yx * x + yy * y + dy).
struct OverlayMatrix {
  double xx = 1, xy = 0, dx = 0;
  double yx = 0, yy = 1, dy = 0;

  PointDouble operator()(PointDouble p) const {
    return {xx * p.x + xy * p.y + dx, yx * p.x + yy * p.y + dy};
  }
  // This one, then `next`.
  OverlayMatrix Then(const OverlayMatrix& next) const {
    const PointDouble origin = next({dx, dy});
    return {next.xx * xx + next.xy * yx, next.xx * xy + next.xy * yy, origin.x,
            next.yx * xx + next.yy * yx, next.yx * xy + next.yy * yy, origin.y};
  }
};

// The numbers of both enumerations are stored in files.
enum class OverlayShape : uint32_t {
  kPoints = 0,
  kPolyline = 1,
  kPolygon = 2,
  kRect = 3,  // this and the next two: the centres of the top left and bottom right pixels
  kOval = 4,
  kArc = 5,
  kText = 6,     // one point, the origin; texts and bitmaps move with their points and stay upright
  kBitmap = 7,   // one point, the top left pixel
  kSymbols = 8,  // the cells of the bitmap that are not 0, centred on each point
  kLast = kSymbols,
};
enum class OverlayFill : uint32_t { kOutline = 0, kFilled = 1, kTranslucent = 2 };

struct OverlayLabel {
  std::string text;  // UTF-8 if it is valid as such, otherwise Windows-1252
  TextStyle style{};
  RGB_struct background{.blue = 0, .green = 0, .red = 0, .alpha = 1};  // none unless alpha is 0
};

struct OverlayPicture {
  int32_t width = 0, height = 0;
  std::vector<uint32_t> cells{};  // row after row, 0x00RRGGBB
};

struct OverlayItem {
  OverlayShape shape = OverlayShape::kPoints;
  std::vector<PointDouble> points;
  RGB_struct colour{};
  OverlayFill fill = OverlayFill::kOutline;
  uint32_t width = 1;                   // of lines, in pixels; no transform changes it
  double startAngle = 0, endAngle = 0;  // of an arc: degrees, counter-clockwise on the screen
  OverlayMatrix matrix{};               // from the points to the image
  // There for the shapes that need them, and shared by all copies.
  std::shared_ptr<const OverlayLabel> label{};
  std::shared_ptr<const OverlayPicture> picture{};
};

struct OverlayGroup {
  std::string name;
  std::array<uint32_t, 4> properties{};  // the caller's; they have no effect
  std::vector<OverlayItem> items{};
};

struct Overlay {
  std::vector<OverlayGroup> groups;

  bool HasItems() const {
    for (const OverlayGroup& group : groups) {
      if (!group.items.empty()) return true;
    }
    return false;
  }
  void Transform(const OverlayMatrix& matrix) {
    for (OverlayGroup& group : groups) {
      for (OverlayItem& item : group.items) item.matrix = item.matrix.Then(matrix);
    }
  }
};
