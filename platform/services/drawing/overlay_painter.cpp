/*
 * Turns overlay items into pixels. An item's points go through its own matrix and then the view.
 * Polylines and polygons use the placed points as they are, rectangles, ovals and arcs are built
 * from two corners, and the rest is painted once at each finite point. All of it goes through a
 * brush that works on the canvas or, if there is one, on a sketch. A merge fills the sketch first,
 * then writes the source's display colours, and only then puts the sketch on top.
 */
#include "platform/services/drawing/overlay_painter.h"

#include <bit>

#include "platform/services/attachments/attached_data.h"
#include "platform/services/drawing/display_colours.h"
#include "platform/services/drawing/shapes.h"
#include "platform/services/drawing/text.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace {

using enum OverlayShape;

constexpr double kWholeOvalTolerance = 0.1;  // degrees

Brush BrushOf(GRImage_struct* canvas, Sketch* sketch, RGB_struct colour,
              Brush::Mode mode = Brush::kCover) {
  // The bytes of an RGB32 pixel run blue, green, red and a fourth that stays 0, so the colour's
  // alpha is dropped.
  const PixelValue value{.rgb = {colour.blue, colour.green, colour.red, 0}};
  return sketch ? Brush(canvas, value, mode, *sketch) : Brush(canvas, value, mode);
}

class ItemPainter {
 public:
  ItemPainter(const OverlayItem& item, const OverlayMatrix& view, GRImage_struct* canvas,
              Sketch* sketch)
      : item_(item),
        matrix_(item.matrix.Then(view)),
        canvas_(canvas),
        sketch_(sketch),
        filled_(item.fill != OverlayFill::kOutline),
        brush_(BrushOf(canvas, sketch, item.colour,
                       item.fill == OverlayFill::kTranslucent && item.shape != kSymbols
                           ? Brush::kTranslucent
                           : Brush::kCover)) {}

  // `placed` is room for the item's points on the canvas.
  void Paint(std::vector<PointDouble>& placed) const {
    placed.resize(item_.points.size());
    std::ranges::transform(item_.points, placed.begin(), matrix_);
    if (item_.shape == kPolyline) return PaintPolyline(brush_, placed, item_.width);
    if (item_.shape == kPolygon) return PaintPolygon(placed);
    // The range test needs the box shapes to stand side by side in the enum, and their items to
    // have two points.
    if (item_.shape >= kRect && item_.shape <= kArc) return PaintInBox(placed[0], placed[1]);
    for (const PointDouble point : placed) {
      if (std::isfinite(point.x + point.y)) PaintAt(NearestPixel(point));
    }
  }

 private:
  void PaintPolygon(std::span<const PointDouble> corners) const {
    if (filled_) return FillPolygon(brush_, corners);
    PaintPolyline(brush_, corners, item_.width, /*closed=*/true);
  }

  void PaintInBox(PointDouble placedFirst, PointDouble placedLast) const {
    const PointDouble first = item_.points[0], last = item_.points[1];
    // Compared before the matrix, which may mirror the corners. The negation turns away NaN as
    // well.
    if (!(first.x <= last.x && first.y <= last.y)) return;
    if (!std::isfinite(placedFirst.x + placedFirst.y + placedLast.x + placedLast.y)) return;
    const double sweep =
        item_.shape == kArc ? WithinOneTurn(item_.endAngle - item_.startAngle) : 0.0;
    const bool whole = sweep <= kWholeOvalTolerance || sweep >= 360 - kWholeOvalTolerance;
    const bool upright =
        (matrix_.xy == 0 && matrix_.yx == 0) || (matrix_.xx == 0 && matrix_.yy == 0);
    if (upright && whole && item_.width <= 1) {
      const RectBounds box = BoundsAround(NearestPixel(placedFirst), NearestPixel(placedLast));
      (item_.shape == kRect ? PaintRect : PaintOval)(brush_, box, filled_);
    } else if (item_.shape == kRect) {
      // Two opposite corners do not tell how the box is turned, so the others are mapped too, in
      // the order of a walk around it.
      PaintPolygon(std::array{placedFirst, matrix_({last.x, first.y}), placedLast,
                              matrix_({first.x, last.y})});
    } else {
      PaintArc(first, last, whole);
    }
  }

  void PaintArc(PointDouble first, PointDouble last, bool whole) const {
    const double a = (last.x - first.x) / 2, b = (last.y - first.y) / 2;
    // `v` points up because angles grow against the clock while y grows downwards. Unturned, a box
    // from (0, 0) to (20, 10) has its centre at (10, 5), and t at a quarter turn gives (10, 0),
    // the top.
    EllipticArc arc{matrix_({first.x + a, first.y + b}),
                    {matrix_.xx * a, matrix_.yx * a},
                    {-matrix_.xy * b, -matrix_.yy * b},
                    0,
                    kTwoPi};
    if (!whole) {  // the angles are directions from the centre
      // An ellipse's t is not the direction seen from its centre. With a = 10 and b = 5, 45
      // degrees give t = 63.4 degrees and a point 4.47 right and 4.47 up, which is on the
      // diagonal.
      const auto parameter = [&](double degrees) {
        return std::atan2(a * std::sin(ToRadians(degrees)), b * std::cos(ToRadians(degrees)));
      };
      arc.start = parameter(item_.startAngle);
      // atan2 jumps at half a turn: from 170 to 190 degrees on a circle the difference is -340,
      // which has to become 20.
      arc.sweep = ToRadians(WithinOneTurn(ToDegrees(parameter(item_.endAngle) - arc.start)));
    }
    std::vector<PointDouble> points = Flattened(arc, brush_.clip(), item_.width);
    if (!filled_) return PaintPolyline(brush_, points, item_.width);
    if (!whole && !points.empty()) points.push_back(arc.centre);
    FillPolygon(brush_, points);
  }

  void PaintAt(Point_struct at) const {
    if (item_.shape == kPoints) return brush_.Line({at, at});
    if (item_.shape != kText) return PaintPicture(at);
    const OverlayLabel& label = *item_.label;
    const Brush background = BrushOf(canvas_, sketch_, label.background);
    PaintText(brush_, label.text, label.style, at, label.background.alpha ? nullptr : &background);
  }

  void PaintPicture(Point_struct at) const {
    const OverlayPicture& picture = *item_.picture;
    const bool isSymbol = item_.shape == kSymbols;
    if (isSymbol) {
      // A symbol is centred: one 5 wide at x = 100 covers 98 to 102.
      at = {Saturate<int32_t>(int64_t{at.x} - picture.width / 2),
            Saturate<int32_t>(int64_t{at.y} - picture.height / 2)};
    }
    const RectBounds visible = Intersection(
        brush_.clip(), BoundsOf(Rect_struct{at.y, at.x, picture.height, picture.width}));
    const size_t width = visible.right - visible.left;
    for (int y = visible.top; y < visible.bottom; ++y) {
      // A picture at x = -3, with a clip that starts at 0, begins with its column 3 in each row.
      const size_t first = size_t(y - at.y) * picture.width + (visible.left - at.x);
      const std::span<const uint32_t> cells(&picture.cells[first], width);
      if (!isSymbol) {
        brush_.Colours(y, visible.left, cells);
        continue;
      }
      for (size_t x = 0; x < width; ++x) {
        if (cells[x]) brush_.Span(y, visible.left + int(x), visible.left + int(x) + 1);
      }
    }
  }

  const OverlayItem& item_;
  OverlayMatrix matrix_;
  GRImage_struct* canvas_;
  Sketch* sketch_;
  bool filled_;
  Brush brush_;
};

}  // namespace

void PaintOverlayItems(std::span<const OverlayItem> items, const OverlayMatrix& view,
                       GRImage_struct* canvas, Sketch* sketch) {
  std::vector<PointDouble> placed;
  for (const OverlayItem& item : items) ItemPainter(item, view, canvas, sketch).Paint(placed);
}

Status MergeOverlays(const GRImage_struct* source, GRImage_struct* destination,
                     const FullPalette& palette, OverlayGroupNames groups) {
  return StatusOf([&] {
    const auto merge = [&](GRImage_struct* target) {
      if (target == source) {
        KeepOriginal(target);
      } else {
        ThrowIfError(CopyAttributes(source, target));
        ThrowIfError(ResizeAndCastImage(target, source->width, source->height, OVRA_IMAGE_RGB32));
      }
      Overlay overlay;
      // The swap leaves the target without an overlay. `overlay` is declared before the sketch,
      // and so destroyed after it, because the sketch needs the items.
      ThrowIfError(EditAnnotations(target, [&](Annotations& a) { std::swap(overlay, a.overlay); }));
      Sketch sketch;
      for (const OverlayGroup& group : overlay.groups) {
        if (IsListed(group, groups)) PaintOverlayItems(group.items, {}, target, &sketch);
      }
      // This writes the target's pixels, so the sketch has to wait until it is done.
      if (target != source) ToDisplayColours(source, LevelRangeOf(source), palette, target);
      sketch.PaintOn(target);
    };
    // Other types change to RGB32 while the source is still being read, which cannot be done in
    // place.
    if (source->type == OVRA_IMAGE_RGB32) return merge(destination);
    WriteApart(source, destination, merge);
  });
}
