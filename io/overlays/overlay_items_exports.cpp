/*
 * Draws lines, contours, shapes, points, regions, text and bitmaps into an image's overlay for
 * callers that pass plain C pointers and counts. Each export lists its argument checks as steps
 * for CCall and leaves dereferencing colours and converting arguments to the callback, which then
 * makes one drawing call. The helpers at the top translate modes, pixel blocks, point symbols and
 * text options into the types that the drawing services take.
 */
#include "frame/calls/rectangle_arguments.h"
#include "frame/objects/host_array.h"
#include "io/overlays/drawing_arguments.h"
#include "ovra/overlays.h"
#include "platform/host/windows/windows.h"
#include "platform/services/attachments/overlays.h"

namespace {

// Used for ovals and arcs, which do not accept highlight mode.
Step OutlineOrFill(uint32_t mode) { return Require(mode <= OVRA_DRAW_FILL, kBadDrawMode); }
// Used for rectangles and closed contours. Highlight is tested separately because its value need
// not follow directly after fill.
Step OutlineFillOrHighlight(uint32_t mode) {
  return Require(mode <= OVRA_DRAW_FILL || mode == OVRA_DRAW_HIGHLIGHT, kBadDrawMode);
}
// Expects a mode that one of the two checks above has accepted. Modes other than highlight are
// cast by number, so the OverlayFill values must stay in step with the OVRA_DRAW constants.
OverlayFill FillOf(uint32_t mode) {
  return mode == OVRA_DRAW_HIGHLIGHT ? OverlayFill::kTranslucent : OverlayFill(mode);
}

OverlayPicture PictureOf(const void* cells, uint32_t columns, uint32_t rows) {
  // The picture stores its sides as int, so larger values must be refused before the casts, which
  // could otherwise turn negative.
  ThrowUnless(columns <= INT32_MAX && rows <= INT32_MAX, kSignedCountTooLarge);
  OverlayPicture picture{int(columns), int(rows)};
  const auto* first = static_cast<const uint32_t*>(cells);
  // columns is widened before the multiplication: with a 64-bit size_t, 70000 by 70000 gives
  // 4,900,000,000 cells rather than a wrapped 32-bit product. The cells are copied, so the picture
  // does not depend on the caller's buffer afterwards.
  picture.cells.assign(first, first + Lumeno::CheckedCount(size_t{columns} * rows));
  return picture;
}

// The bitmap is looked at only when symbol asks for one; any other symbol value gives a null
// symbol, and the bitmap may then be null. A bitmap with zero columns or rows is reported with the
// same error as a missing one.
PointSymbol SymbolOf(int32_t symbol, const PointSymbolBitmap_struct* bitmap) {
  if (symbol != OVRA_POINT_AS_BITMAP) return nullptr;
  ThrowUnless(bitmap && bitmap->cells && bitmap->columns && bitmap->rows, kNullPointer);
  return std::make_shared<OverlayPicture>(PictureOf(bitmap->cells, bitmap->columns, bitmap->rows));
}

OverlayLabel LabelOf(const char* text, const OverlayTextOptions_struct* options) {
  // Without options the label carries just the text, and its style and background keep their
  // defaults.
  if (!options) return {text};
  // Both alignments are checked against the highest accepted value before they are cast to enums,
  // each with its own error code.
  ThrowUnless(options->alignment <= OVRA_TEXT_RIGHT, kBadTextAlignment);
  ThrowUnless(options->verticalAlignment <= uint32_t(VerticalAlignment::kBaseline),
              kBadSecondTextAlignment);
  return {text,
          {std::string(TextOf(options->fontName)), options->fontSize, TextEffectsOf(*options),
           HorizontalAlignment(options->alignment), VerticalAlignment(options->verticalAlignment),
           options->angle},
          options->background};
}

}  // namespace

// The colour is dereferenced inside the callback, not in the argument list, so that the null check
// can come first.
extern "C" int ovraOverlayLine(GRImage_struct* image, Point_struct start, Point_struct end,
                               const RGB_struct* colour, const char* group) {
  return CCall(40146, {Write(image), NotNull(colour)},
               [&] { return OverlayLine(image, start, end, *colour, /*width=*/1, TextOf(group)); });
}

extern "C" int ovraOverlayOpenContour(GRImage_struct* image, const Point_struct* points,
                                      int32_t count, const RGB_struct* colour, const char* group) {
  return CCall(40185, {NotNull(points), Write(image), NotNull(colour)}, [&] {
    return OverlayLines(image, CallerElements(points, count), *colour, /*width=*/1, TextOf(group));
  });
}

extern "C" int ovraOverlayClosedContour(GRImage_struct* image, const Point_struct* points,
                                        int32_t count, const RGB_struct* colour, uint32_t mode,
                                        const char* group) {
  return CCall(40184,
               {NotNull(points), Write(image), OutlineFillOrHighlight(mode), NotNull(colour)}, [&] {
                 return OverlayPolygon(image, CallerElements(points, count), FillOf(mode), *colour,
                                       TextOf(group));
               });
}

// group must not be null here, unlike in the other exports, and is passed on without TextOf. The
// unnamed arguments are ignored, and a width of 0 or -3 is drawn as 1.
extern "C" int ovraOverlayLines3(GRImage_struct* image, const PointFloat* points, int32_t count,
                                 uint32_t, const RGB_struct* colour, const char* group, int32_t,
                                 int32_t width) {
  return CCall(40569, {Write(image), NotNull(points, colour, group)}, [&] {
    return OverlaySubPixelLines(image, CallerElements(points, count), *colour, std::max(width, 1),
                                group);
  });
}

// The rectangle is checked for negative sides before BoundsOf converts it to the bounds form that
// the service takes.
extern "C" int ovraOverlayRect(GRImage_struct* image, Rect_struct rect, const RGB_struct* colour,
                               uint32_t mode, const char* group) {
  return CCall(
      40152, {Write(image), NotNegative(rect), OutlineFillOrHighlight(mode), NotNull(colour)},
      [&] { return OverlayRect(image, BoundsOf(rect), FillOf(mode), *colour, TextOf(group)); });
}

extern "C" int ovraOverlayOval(GRImage_struct* image, Rect_struct box, const RGB_struct* colour,
                               uint32_t mode, const char* group) {
  return CCall(40154, {Write(image), NotNegative(box), OutlineOrFill(mode), NotNull(colour)}, [&] {
    return OverlayOval(image, BoundsOf(box), FillOf(mode), *colour, TextOf(group));
  });
}

extern "C" int ovraOverlayArc(GRImage_struct* image, const OverlayArc_struct* arc,
                              const RGB_struct* colour, uint32_t mode, const char* group) {
  // The list of checks is built in full even when arc is null, so reading arc->box there would
  // crash before NotNull could report it. An all-zero box stands in, and the null arc is still
  // reported.
  const Rect_struct box = arc ? arc->box : Rect_struct{};
  return CCall(40144,
               {Write(image), NotNull(arc), NotNegative(box), OutlineOrFill(mode), NotNull(colour)},
               [&] {
                 return OverlayArc(image, BoundsOf(box), arc->startAngle, arc->endAngle,
                                   FillOf(mode), *colour, TextOf(group));
               });
}

// Points and colours have separate counts. The tool colour is passed as the single colour next to
// the caller's colour list, and SymbolOf supplies the optional bitmap symbol.
extern "C" int ovraOverlayPoints(GRImage_struct* image, const Point_struct* points, int32_t count,
                                 const RGB_struct* colours, int32_t colourCount, int32_t symbol,
                                 const PointSymbolBitmap_struct* bitmap, const char* group) {
  return CCall(40148, {NotNull(points, colours), Write(image)}, [&] {
    return OverlayPoints(image, CallerElements(points, count), zrlumwnd::ToolColour(),
                         TextOf(group), CallerElements(colours, colourCount),
                         SymbolOf(symbol, bitmap));
  });
}

extern "C" int ovraOverlayROI(GRImage_struct* image, const ROI_struct* roi, int32_t symbol,
                              const PointSymbolBitmap_struct* bitmap, const char* group) {
  return CCall(40160, {Write(image)},
               [&] { return OverlayROI(image, roi, TextOf(group), SymbolOf(symbol, bitmap)); });
}

// options may be null, which LabelOf handles; text and colour may not.
extern "C" int ovraOverlayText(GRImage_struct* image, Point_struct origin, const char* text,
                               const RGB_struct* colour, const OverlayTextOptions_struct* options,
                               const char* group) {
  return CCall(40156, {Write(image), NotNull(text, colour)}, [&] {
    return OverlayText(image, origin, LabelOf(text, options), *colour, TextOf(group));
  });
}

// pixels must hold columns times rows entries, which PictureOf reads as one 32-bit cell each.
extern "C" int ovraOverlayBitmap(GRImage_struct* image, Point_struct topLeft,
                                 const RGB_struct* pixels, uint32_t columns, uint32_t rows,
                                 const char* group) {
  return CCall(40158, {Write(image), NotNull(pixels)}, [&] {
    return OverlayBitmap(image, topLeft, PictureOf(pixels, columns, rows), TextOf(group));
  });
}

// Draws nothing: once the image and rectangle pass their checks, the call always answers
// kFileTypeNotSupported. The metafile pointer and group are unnamed because they are not used.
extern "C" int ovraOverlayMetafile(GRImage_struct* image, const void*, Rect_struct rect,
                                   const char*) {
  return CCall(40186, {Write(image), NotNegative(rect)}, [] { return kFileTypeNotSupported; });
}
