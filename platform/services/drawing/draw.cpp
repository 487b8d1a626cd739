/*
 * Draws shapes and text from a source image into a destination, which may be the same image. Both
 * functions first record the drawing in a Sketch, with brushes made for the source, and only then
 * call PaintOnCopy. Bad arguments or a failure while drawing therefore leave the destination as it
 * was. The helpers above them translate a plain number, or the notion of white, into a pixel of
 * the image's type.
 */
#include "platform/services/drawing/draw.h"

#include "platform/services/drawing/shapes.h"
#include "platform/services/drawing/text.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Call it last, with the sketch complete: from here on the destination changes.
void PaintOnCopy(Sketch& sketch, const GRImage_struct* source, GRImage_struct* destination) {
  if (source != destination) ThrowIfError(DuplicateImage(source, destination));
  sketch.PaintOn(destination);
}

uint32_t WhiteLevelOf(const GRImage_struct* image) {
  // A depth of 12 gives 4095. The cap at 16 keeps the shift below the width of the type and the
  // result within 65535.
  const uint32_t depth = std::min(BitDepthOf(image), 16u);
  if (depth > 0) return (1u << depth) - 1;
  return BytesPerPixel(image->type) == 2 || image->type == OVRA_IMAGE_RGBU64 ? 65535 : 255;
}

// The first plane of a colour lies in the lowest byte of `value`.
PixelValue PixelFor(const GRImage_struct* image, float value) {
  if (IsGrey(image->type)) return {.grey = value};
  // A float holds whole numbers up to 2^24 exactly, so the three bytes arrive intact. 0x102030
  // gives first 0x30, second 0x20 and third 0x10.
  const uint32_t planes = Wrapped<uint32_t>(value);
  const uint8_t first = planes, second = planes >> 8, third = planes >> 16;
  if (image->type != OVRA_IMAGE_RGBU64) return {.rgb = {third, second, first, 0}};
  // Stretches a byte to the white level: 128 becomes 32896 for 65535, and 2055 for a depth of 12.
  const auto wide = [white = WhiteLevelOf(image)](uint8_t v) { return uint16_t(v * white / 255); };
  return {.rgbU64 = {wide(third), wide(second), wide(first), 0}};
}

PixelValue WhiteFor(const GRImage_struct* image) {
  // For a signed 16-bit image without a depth this is 65535, which the brush then limits to 32767.
  if (IsGrey(image->type)) return {.grey = float(WhiteLevelOf(image))};
  // White in HSL is full luminance, the third plane; hue and saturation can stay 0.
  return PixelFor(image, image->type == OVRA_IMAGE_HSL32 ? 0xFF0000 : 0xFFFFFF);
}

}  // namespace

Status Draw(const GRImage_struct* source, GRImage_struct* destination, uint32_t shape,
            std::span<const int32_t> coordinates, uint32_t mode, float value) {
  return StatusOf([&] {
    ThrowUnless(mode <= OVRA_DRAW_FILL_INVERTED, kBadDrawMode);
    ThrowUnless(shape <= OVRA_SHAPE_OVAL, kBadShape);
    ThrowUnless(coordinates.size() >= 4, kTooFewPoints);
    Sketch sketch;
    // Made from the source, because the destination may still have another size or type.
    const Brush brush(source, PixelFor(source, value),
                      mode & OVRA_DRAW_INVERTED ? Brush::kInvert : Brush::kCover, sketch);
    const RectBounds box{coordinates[0], coordinates[1], coordinates[2], coordinates[3]};
    if (shape == OVRA_SHAPE_LINE) {
      // Here the box only carries the two end points, so left may be greater than right.
      brush.Line({{box.left, box.top}, {box.right, box.bottom}});
    } else {
      (shape == OVRA_SHAPE_RECT ? PaintRect : PaintOval)(brush, box, mode & OVRA_DRAW_FILL);
    }
    PaintOnCopy(sketch, source, destination);
  });
}

Status GRDrawText(const GRImage_struct* source, GRImage_struct* destination, std::string_view text,
                  const TextStyle& style, uint32_t colourMode, Point_struct origin,
                  int32_t* fontFound) {
  return StatusOf([&] {
    Sketch sketch;
    const Brush white(source, WhiteFor(source), Brush::kCover, sketch);
    // Zeroes the widest member, so the value is black whether it is read as grey or as a colour.
    const Brush black(source, {.rgbU64 = {}}, Brush::kCover, sketch);
    const Brush inverting(source, {}, Brush::kInvert, sketch);
    // Indexed by the colour mode, so the order matters. A null ground leaves the background alone.
    const std::pair<const Brush*, const Brush*> kInkAndGround[] = {{&white, nullptr},
                                                                   {&black, nullptr},
                                                                   {&inverting, nullptr},
                                                                   {&black, &white},
                                                                   {&white, &black}};
    // A mode beyond the last one falls back to entry 0, white ink, and is not an error.
    const auto [ink, ground] =
        kInkAndGround[colourMode <= OVRA_TEXT_WHITE_ON_BLACK ? colourMode : 0];
    const bool found = PaintText(*ink, text, style, origin, ground);
    PaintOnCopy(sketch, source, destination);
    // Written only after the painting succeeded. A font that was not found does not change the
    // status.
    if (fontFound) *fontFound = found;
  });
}
