/*
 * Lets C callers and the graphical environment draw lines, shapes and text on images. Each entry
 * point turns its arguments into the common form and passes them to Draw or GRDrawText, inside
 * CCall or GWCall with a list of checks. The two sides differ in the order of red and blue, in how
 * points are passed, and in that the environment may draw in place.
 */
#include "frame/calls/rectangle_arguments.h"
#include "io/overlays/drawing_arguments.h"
#include "platform/services/drawing/draw.h"

namespace {

constexpr DrawTextOptions_struct kDefaultText{.fontName = "",
                                              .fontSize = 12,
                                              .bold = 0,
                                              .italic = 0,
                                              .underline = 0,
                                              .strikeOut = 0,
                                              .alignment = OVRA_TEXT_LEFT,
                                              .colourMode = OVRA_TEXT_WHITE};

// Swaps the lowest byte with the third and leaves the other two: 0x123456 becomes 0x563412. A
// float holds whole numbers up to 2^24 exactly, so a colour of three bytes comes through unharmed.
float WithRedAndBlueExchanged(float colour) {
  const uint32_t bytes = Wrapped<int32_t>(colour);
  return float(int32_t((bytes >> 16 & 0xFF) | (bytes & 0xFF) << 16 | (bytes & 0xFF00FF00)));
}

Status DrawHostText(const GRImage_struct* source, GRImage_struct* destination, const char* text,
                    uint32_t colourMode, const GW_Font& font, GWHandle origin, int32_t* fontFound) {
  // Coordinates that the array lacks count as 0, so an empty array puts the text at the origin of
  // the image.
  const auto at = HostElements<const int32_t>(origin);
  return GRDrawText(source, destination, text, TextStyleOf(font), colourMode,
                    {at.size() > 0 ? at[0] : 0, at.size() > 1 ? at[1] : 0}, fontFound);
}

}  // namespace

extern "C" int ovraDrawLineOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                   uint32_t mode, Point_struct start, Point_struct end,
                                   float value) {
  // A line has no inside, so the fill modes are refused.
  const bool isLineMode = mode == OVRA_DRAW_OUTLINE || mode == OVRA_DRAW_INVERTED;
  const int32_t ends[] = {start.x, start.y, end.x, end.y};
  return CCall(368, {Read(source), Write(destination), Require(isLineMode, kBadLineDrawMode)},
               [&] { return Draw(source, destination, OVRA_SHAPE_LINE, ends, mode, value); });
}

extern "C" int ovraDrawShapeOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                    Rect_struct rect, uint32_t mode, uint32_t shape, float value) {
  // Draw takes four numbers for each of these shapes. Here they are the edges of the rectangle,
  // not its position and size.
  const auto edges = std::bit_cast<std::array<int32_t, 4>>(BoundsOf(rect));
  return CCall(370,
               {Read(source), Write(destination), NotNegative(rect),
                Require(mode <= OVRA_DRAW_FILL_INVERTED, kBadDrawMode),
                Require(shape != OVRA_SHAPE_LINE, kBadShape)},
               [&] { return Draw(source, destination, shape, edges, mode, value); });
}

extern "C" int ovraDrawTextOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                   Point_struct origin, const char* text,
                                   const DrawTextOptions_struct* options, int32_t* fontFound) {
  // The defaults also stand in for the checks below, so these need no case for missing options.
  const DrawTextOptions_struct& o = options ? *options : kDefaultText;
  // Set before the checks, so that the caller finds 0 here even if one of them fails.
  SetIfGiven(fontFound, 0);
  return CCall(363,
               {Read(source), Write(destination), NotNull(text),
                Require(o.alignment <= OVRA_TEXT_RIGHT, kBadTextAlignment),
                Require(o.colourMode <= OVRA_TEXT_WHITE_ON_BLACK, kBadTextColorMode)},
               [&] {
                 // The name may fill its whole array without a closing zero, hence the bounded
                 // length.
                 const TextStyle style{{o.fontName, strnlen(o.fontName, sizeof o.fontName)},
                                       o.fontSize,
                                       TextEffectsOf(o),
                                       HorizontalAlignment(o.alignment)};
                 return GRDrawText(source, destination, text, style, o.colourMode, origin,
                                   fontFound);
               });
}

extern "C" void GW_Draw(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        uint32_t shape, GWHandle coordinates, uint32_t mode, float value,
                        GW_Error_struct* error) {
  GWCall(40019, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    // The environment has red in the high byte, the reverse of what Draw is given by C callers.
    // For other pixel types the value is a plain number and must stay as it is.
    if (IsOneOf<PixelRGB32, PixelHSL32>(from->type)) value = WithRedAndBlueExchanged(value);
    return Draw(from, to, shape, HostElements<const int32_t>(coordinates), mode, value);
  });
}

extern "C" void GW_DrawText_v2(const char* text, uint32_t colourMode,
                               const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               const GW_Font* font, GWHandle origin, int32_t*, int32_t* fontFound,
                               GW_Error_struct* error) {
  GWCall(40035, error, {Read(source), WriteOrInPlace(destination), NotNull(text, font)},
         [&](auto* from, auto* to) {
           return DrawHostText(from, to, text, colourMode, *font, origin, fontFound);
         });
}

extern "C" void GW_DrawText(const char* text, uint32_t colourMode, const GW_GRImage_struct* source,
                            GW_GRImage_struct* destination, const GW_OldFont* font, GWHandle origin,
                            int32_t*, int32_t* fontFound, GW_Error_struct* error) {
  GWCall(40035, error, {Read(source), WriteOrInPlace(destination), NotNull(text, font)},
         [&](auto* from, auto* to) {
           // The old font record has neither an angle nor a vertical alignment. With 0 for both,
           // it takes the same path as the newer one.
           const GW_Font upright{font->face, /*angle=*/0, font->alignment, /*verticalAlignment=*/0};
           return DrawHostText(from, to, text, colourMode, upright, origin, fontFound);
         });
}
