/*
 * Works out which image pixel lies at which pane position, and makes painters that carry their own
 * copy of what they draw. View gives each axis a zoom and a start; Samples lists the image pixels
 * an axis shows. Scene gathers just those pixels into a small image, colours it, paints the marks
 * on it, and spreads it over the pane by index. The background fills the rest, and scroll bars go
 * on last.
 */
#include "platform/host/windows/view.h"

#include <bit>

#include "platform/services/drawing/display_colours.h"
#include "platform/services/drawing/overlay_painter.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"

namespace zrlumwnd {
namespace {

using Colours = PixelBits<uint32_t>;

constexpr RGB_struct kFace{224, 224, 224, 0}, kPressed{160, 160, 160, 0}, kInk{32, 32, 32, 0};

// The image's pixels that one axis of a pane shows, each once.
struct Samples {
  explicit Samples(const ViewAxis& axis) : at(axis.length, -1), scale(std::min(axis.zoom, 1.0)) {
    for (int position = 0; position < axis.length; ++position) {
      const int pixel = axis.PixelAt(position);
      // Positions beside the image keep -1, which Scene paints as background.
      if (pixel < 0 || pixel >= axis.extent) continue;
      // Makes index = coordinate * scale + shift. At zoom 4 and start -8, position 0 shows pixel
      // 2, so the shift is -2 and pixel 2 gets index 0. At zoom 0.5 and start -3, position 0 shows
      // pixel 6, and 6 * 0.5 - 3 is again 0.
      if (pixels.empty()) shift = axis.zoom < 1 ? axis.start - position : -pixel;
      // In an enlarged view neighbouring positions fall on the same pixel and share its index;
      // pixels never go backwards, so comparing with the last one is enough.
      if (pixels.empty() || pixels.back() != pixel) pixels.push_back(pixel);
      at[position] = int(pixels.size()) - 1;
    }
  }

  std::vector<int> pixels;
  std::vector<int> at;      // for each position of the pane, an index of those, or -1
  double scale, shift = 0;  // from the image's coordinates to these indexes
};

// Picks pixels without averaging and keeps the image's type, so levels are mapped to colours
// later. The work grows with the pane, not with the image.
void Gather(const GRImage_struct* image, const Samples& columns, const Samples& rows,
            GRImage_struct* part) {
  ThrowIfError(
      ResizeAndCastImage(part, int(columns.pixels.size()), int(rows.pixels.size()), image->type));
  ForPixelSize(image->type, [&]<class P>(P) {
    const auto from = PixelsOf<P>(image);
    const auto to = WritablePixelsOf<P>(part);
    for (int y = 0; y < to.height; ++y) {
      for (int x = 0; x < to.width; ++x) to(x, y) = from(columns.pixels[x], rows.pixels[y]);
    }
  });
}

LevelRange MappedRange(const GRImage_struct* image, const DisplayMapping& mapping) {
  if (mapping.mode == OVRA_MAPPING_RANGE) return {mapping.low, mapping.high};
  if (mapping.mode != OVRA_MAPPING_SHIFT) return LevelRangeOf(image);
  // A level is rounded to nearest, and this makes that the shifted value.
  const float step = std::exp2(float(std::min(mapping.shift, 16u))), middle = (step - 1) / 2;
  // With shift 4 the step is 16 and the range 7.5 to 4087.5: level 15 lies 0.47 steps above the
  // low end and gives 0, level 16 lies 0.53 above and gives 1, as 15 >> 4 and 16 >> 4 do.
  return {middle, middle + 255 * step};
}

struct Background {
  // Takes pane coordinates, so the pattern stays put while the image scrolls.
  uint32_t At(int x, int y) const {
    constexpr int kPitch = 8;
    const bool across = y % kPitch == 0, down = x % kPitch == 0;
    const bool rising = (x + y) % kPitch == 0, falling = (x - y) % kPitch == 0;
    // Indexed by the hatch style, so the order matters; a style beyond the table leaves the plain
    // ground.
    const bool hatches[] = {across, down, falling, rising, across || down, rising || falling};
    const bool filled = style == OVRA_FILL_SOLID || (style == OVRA_FILL_HATCHED &&
                                                     hatch < std::size(hatches) && hatches[hatch]);
    return std::bit_cast<uint32_t>(filled ? fill : ground);
  }

  uint32_t style, hatch;
  RGB_struct fill, ground;
};

void PaintScrollBars(const View& view, GRImage_struct* picture) {
  const auto thumb = [](const ViewAxis& axis) {
    // Scales an image pixel to the bar's length. For a pane of 200 on an image of 800 at zoom 1
    // and start -100, pixels 100 to 300 are in view and the thumb runs from 25 to 75.
    const auto place = [&](int position) {
      return Saturate<int32_t>(double(axis.PixelAt(position)) * axis.length /
                               std::max(axis.extent, 1));
    };
    // Keeps the thumb at least 2 pixels long on very large images, and within reach of the bar's
    // end.
    return std::pair(place(0), std::max(place(axis.length), std::min(place(0), axis.length) + 2));
  };
  const RectBounds across = view.ScrollBar(Window::Scrolling::kAcross);
  const RectBounds down = view.ScrollBar(Window::Scrolling::kDown);
  const auto [left, right] = thumb(view.x);
  const auto [top, bottom] = thumb(view.y);
  ThrowIfError(FillImageRect(picture, across, &kFace));
  ThrowIfError(FillImageRect(picture, down, &kFace));
  // For an absent bar the bounds are all zero, so its thumb has no thickness either.
  ThrowIfError(FillImageRect(picture, {left, across.top, right, across.bottom}, &kPressed));
  ThrowIfError(FillImageRect(picture, {down.left, top, down.right, bottom}, &kPressed));
}

// Marks are painted at the image's resolution and enlarged with it, so that they show which pixels
// they cover. In a reduced view they are painted at the screen's, so that none gets lost.
struct Scene {
  void operator()(GRImage_struct* picture) const {
    const Samples columns(view.x), rows(view.y);
    const AutoGRImage part(OVRA_IMAGE_U8), colours(OVRA_IMAGE_RGB32);
    if (image) {
      Gather(image.get(), columns, rows, part);
      // The range comes from the whole image, not the gathered part, so that scrolling doesn't
      // change the brightness.
      ToDisplayColours(part, MappedRange(image.get(), mapping), palette, colours);
      const OverlayMatrix toPart{columns.scale, 0, columns.shift, 0, rows.scale, rows.shift};
      for (const OverlayGroup& group : OverlayOf(image.get()).groups)
        PaintOverlayItems(group.items, toPart, colours);
      PaintOverlayItems(marks, toPart, colours);
    }
    ThrowIfError(ResizeAndCastImage(picture, view.x.length, view.y.length, OVRA_IMAGE_RGB32));
    const auto from = PixelsOf<Colours>(colours);
    const auto to = WritablePixelsOf<Colours>(picture);
    for (int y = 0; y < to.height; ++y) {
      for (int x = 0; x < to.width; ++x) {
        // Without an image both axes have extent 0, so the indexes are all -1 and the empty
        // colours are not read.
        const bool onImage = columns.at[x] >= 0 && rows.at[y] >= 0;
        to(x, y) = onImage ? from(columns.at[x], rows.at[y]) : background.At(x, y);
      }
    }
    PaintScrollBars(view, picture);
  }

  View view;
  Display_struct::Image image;
  FullPalette palette;
  DisplayMapping mapping;
  Background background;
  std::vector<OverlayItem> marks{};
};

void AppendItems(const ROI_struct* roi, std::vector<OverlayItem>& items) {
  std::ranges::move(OverlayItemsOf(roi), std::back_inserter(items));
}

// What the tool would draw, or an arrow, within a button.
AutoROI IconOf(uint32_t tool) {
  // Coordinates are pixels within a button of 32 by 32. The empty entries keep later ones at their
  // codes, and a new kind of contour needs an entry at its own.
  const std::vector<int32_t> kIcons[] = {
      // by tool: the words of a contour of its kind
      {11, 7, 11, 23, 15, 19, 21, 19, 11, 7},
      {16, 16},
      {7, 24, 24, 7},
      {7, 9, 25, 23},
      {6, 9, 26, 23},
      {7, 22, 10, 9, 22, 7, 25, 20, 7, 22},
      {7, 16, 9, 10, 14, 8, 17, 12, 22, 9, 25, 15, 22, 22, 12, 23, 7, 16},
      {16, 16, 5, 10, 0, 0},
      {},
      {},
      {6, 23, 12, 9, 19, 22, 26, 8},
      {6, 20, 8, 13, 11, 11, 14, 13, 17, 20, 20, 22, 23, 20, 26, 12},
      {7, 11, 25, 21, 30000}};
  AutoROI icon;
  icon->colour = kInk;
  // Tool 0 is no contour kind, so its arrow is added as a polygon.
  ThrowIfError(AddROIContour(icon, tool ? tool : uint32_t{OVRA_CONTOUR_POLYGON}, kIcons[tool]));
  return icon;
}

}  // namespace

int ViewAxis::PixelAt(int position) const {
  constexpr double kRoundingSlack = 1e-9;
  // Floor, not truncation, gives -1 just left of the image instead of pixel 0. The slack keeps a
  // quotient that rounding left a hair below a whole number from falling to the previous pixel.
  return Saturate<int32_t>(std::floor((position - start) / zoom + kRoundingSlack));
}

View::View(const Window& window) : hasScrollBars(window.showScrollBars && !window.zoomToFit) {
  const auto [width, height] = window.frame.size;
  const int columns = window.image ? window.image->width : 0,
            rows = window.image ? window.image->height : 0;
  // Puts the centre pixel at the middle of the pane: width 200, centre 50 and zoom 2 give start 0.
  x = {width, columns, window.xZoom, width / 2 - double(window.centre.x) * window.xZoom};
  y = {height, rows, window.yZoom, height / 2 - double(window.centre.y) * window.yZoom};
  if (!window.zoomToFit || !width || !height || !columns || !rows) return;
  // The smaller ratio lets both sides fit. An image of 800 by 400 in a pane of 400 by 300 gets
  // zoom 0.5, and the 100 rows left over put its start at y = 50.
  for (const double zoom = std::min(double(width) / columns, double(height) / rows);
       ViewAxis * axis : {&x, &y}) {
    axis->zoom = zoom;
    axis->start = std::round((axis->length - axis->extent * zoom) / 2);
  }
}

RectBounds View::ScrollBar(Window::Scrolling direction) const {
  const bool across = direction == Window::Scrolling::kAcross;
  if (!hasScrollBars || !(across ? x : y).NeedsScrolling()) return {};
  // Bars lie inside the pane, over the picture: in one of 200 by 100 they cover rows 88 to 100 and
  // columns 188 to 200, and share the corner when both show.
  return {across ? 0 : x.length - kScrollBarWidth, across ? y.length - kScrollBarWidth : 0,
          x.length, y.length};
}

PanePainter PainterOf(const Window& window, RGB_struct toolColour) {
  Scene scene{View(window),
              window.image,
              window.palette,
              window.mapping,
              {window.fillStyle, window.hatchStyle, window.fillColour, window.backgroundColour}};
  // Regions become items now, while the window can be read; the painter keeps the items, not the
  // window.
  if (window.overlay) AppendItems(window.overlay->region, scene.marks);
  AppendItems(RegionOf(window), scene.marks);
  if (window.sketch) AppendItems(window.sketch->Region(toolColour), scene.marks);
  return scene;
}

PanePainter PainterOf(const ToolWindow& window) {
  return [tools = window.tools, selected = window.tool](GRImage_struct* picture) {
    ThrowIfError(ResizeAndCastImage(picture, int(tools.size()) * kToolButtonSize, kToolButtonSize,
                                    OVRA_IMAGE_RGB32));
    ThrowIfError(FillImage(picture, &kPressed));
    for (int left = 0; const uint32_t tool : tools) {
      const RectBounds face{left + 1, 1, left + kToolButtonSize - 1, kToolButtonSize - 1};
      // The selected tool's face isn't filled, so the darker colour underneath makes it look
      // pressed.
      if (tool != selected) ThrowIfError(FillImageRect(picture, face, &kFace));
      PaintOverlayItems(OverlayItemsOf(IconOf(tool)), {.dx = double(left)}, picture);
      left += kToolButtonSize;
    }
  };
}

}  // namespace zrlumwnd
