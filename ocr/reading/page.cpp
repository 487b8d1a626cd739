/*
 * Prepares the pixels of a region and splits them into lines. The constructor extracts the pixels,
 * lets the strategy threshold them, settles the ink, removes unwanted particles and fills whole_,
 * which stays unset if there is nothing to read. FindLines then straightens each text object out
 * of that ink, while PaintCharacter and ShowThresholds work on mask_, which exists only if the
 * caller gave an image. The steps share paper_ and outside_: Outside reads paper_, so its value
 * has to be settled before an extraction.
 */
#include "ocr/reading/page.h"

#include <algorithm>
#include <cmath>

#include "geometry/points.h"
#include "geometry/sampling/tetragon.h"
#include "ocr/segmentation/strategies.h"
#include "ovra/threshold.h"
#include "ovra/transforms.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace Ocr {
namespace {

// The pixels that sampling between the corners reads.
RectBounds BoundsAround(const std::array<PointFloat, 4>& corners, GreyPlane pixels) {
  const auto [left, right] = std::ranges::minmax(corners, {}, &PointFloat::x);
  const auto [top, bottom] = std::ranges::minmax(corners, {}, &PointFloat::y);
  // Corners from x = 10 to 20 give columns 9 to 22, as the right and bottom are exclusive.
  return Intersection({0, 0, pixels.width, pixels.height},
                      {Saturate<int32_t>(left.x - 1), Saturate<int32_t>(top.y - 1),
                       Saturate<int32_t>(right.x + 3), Saturate<int32_t>(bottom.y + 3)});
}

LineFrame FrameOf(const TextObject& object) {
  const PointDouble corner = ToDouble(object.corners[0]),
                    edge = ToDouble(object.corners[1]) - corner;
  // y grows downwards, so the sign is turned: an edge of (10, -10) rises to the right and gives
  // +45 degrees.
  return {corner, -std::atan2(edge.y, edge.x) * kDecimalDegreesPerRadian};
}

}  // namespace

Page::Page(const TextRegion& region, const Settings& settings, GRImage_struct* thresholded,
           int faintestPrint)
    : region_(region), settings_(settings), thresholded_(thresholded), paper_(PaperOf(settings)) {
  const GRImage_struct* image = region.image();
  // An early return then leaves no old picture in the caller's image. If that image is the
  // region's own, clearing it would destroy the input.
  if (thresholded && thresholded != image) ThrowIfError(ResizeImage(thresholded, 0, 0));
  ThrowUnless(IsInteger(image->type) || IsOneOf<PixelRGB32, PixelHSL32>(image->type),
              kTypeNotSupported);
  if (!HasPixels(image)) return;

  // A copy, so that the thresholds a strategy chooses do not end up in the session's settings.
  ThresholdSettings read = settings;
  GRImage_struct* picture;  // of the pixels, unless they are the image's own
  GreyPlane pixels, greys;
  if (settings.strategy == OVRA_OCR_GLOBAL) {
    picture = NewPicture();
    pixels = region.Greys(picture, Outside());
    if (pixels.empty()) return;
  } else {
    const bool local = settings.strategy == OVRA_OCR_LOCAL;
    // Set before StrategySource, which takes it through Outside.
    if (local) paper_ = settings.local.objectType == OVRA_DARK_OBJECTS ? 255 : 0;
    GRImage_struct* const source = StrategySource();
    if (!HasPixels(source)) return;
    if (local && BarePaper(region.Greys(NewPicture(), Outside()), paper_ != 0, faintestPrint))
      ThrowIfError(ClearImage(source));  // or the noise would become ink
    picture = NewPicture();
    read = ApplyStrategy(settings, source, picture);
    pixels = PixelsOf<PixelU8>(picture);
    paper_ = PaperOf(read);
    if (local && settings.readLines && settings.shortestCut)
      greys = region.Greys(NewPicture(), Outside());
  }

  Ink ink(pixels, read, faintestPrint);
  // What was filled in beyond the image has served the thresholds, and may not become ink.
  if (!outside_.empty()) {
    const auto erase = [paper = paper_](uint8_t pixel, uint8_t outside) -> uint8_t {
      return outside ? paper : pixel;
    };
    // This runs after the first ink is made and before the second, so one has seen the filling and
    // the other sees paper in its place.
    MapPixels(WritablePixelsOf<PixelU8>(picture), erase, pixels,
              GreyPlane{outside_.data(), pixels.width, pixels.width, pixels.height});
    // A table whose level lies between ink and paper may become ink with that filling, or with
    // paper in its place. Less ink is without the table.
    const Ink beyondIsPaper(pixels, read, faintestPrint);
    const Box all = WholeOf(pixels);
    // A blank second ink would count least, but must not win, or all print would be lost.
    if (!beyondIsPaper.blank() && beyondIsPaper.CountIn(all) < ink.CountIn(all))
      ink = beyondIsPaper;
  }
  // Drawn before the cleaning steps, so the mask starts out with the particles they remove.
  if (thresholded) DrawInkMask(ink, mask_ = NewPicture());
  if (settings.rejectBorder) {
    GRImage_struct* cleaned = NewPicture();
    RemoveBorderParticles(ink, paper_, cleaned);
    ink = ink.Over(PixelsOf<PixelU8>(cleaned));
  }
  if (settings.erosions > 0) {
    GRImage_struct* cleaned = NewPicture();
    RemoveSmallParticles(ink.WithBroadStrokes(), settings.erosions, paper_, cleaned);
    ink = ink.Over(PixelsOf<PixelU8>(cleaned));
  }
  // `pixels` are those before the cleaning, while `ink` lies over the cleaned ones.
  whole_ = {ink, pixels, greys, std::nullopt};
}

// What lies outside the image must be no ink, nor move a computed threshold.
Paper Page::Outside() {
  if (region_.IsUpright()) return {paper_};  // clipped to the image
  if (settings_.strategy == OVRA_OCR_COLOR)
    return {PaperOf(settings_.colour, region_.image()->type)};
  const bool global = settings_.strategy == OVRA_OCR_GLOBAL;
  const bool isComputed = !global || settings_.thresholdMode != OVRA_OCR_FIXED;
  return {paper_, isComputed ? &outside_ : nullptr,
          /*isForShare=*/global && settings_.thresholdMethod == kByShare};
}

// Colours for the colour strategy; the local one takes 16 bits as they are, unless they are turned.
GRImage_struct* Page::StrategySource() {
  const uint32_t type = region_.image()->type;
  const bool keepsType =
      IsColour(type) ? settings_.strategy == OVRA_OCR_COLOR : region_.IsUpright();
  GRImage_struct* source = NewPicture();
  region_.Extract(source, keepsType ? type : uint32_t{OVRA_IMAGE_U8}, Outside());
  return source;
}

GreyPlane Page::Straightened(GreyPlane pixels, const TextObject& object, bool particlesOnly) {
  const RectBounds around = BoundsAround(object.corners, pixels);
  const AutoGRImage part(OVRA_IMAGE_U8, around.right - around.left, around.bottom - around.top);
  ThrowIfError(FillImage(part, &paper_));
  const auto out = WritablePixelsOf<PixelU8>(part);
  // With `particlesOnly`, just the object's own particles are copied onto bare paper, so a
  // neighbouring line that reaches into the tilted rectangle stays out.
  for (const RectBounds& copied :
       particlesOnly ? std::span(object.particles) : std::span(&around, 1)) {
    const auto [left, top, right, bottom] = Intersection(copied, around);
    for (int y = top; y < bottom; ++y)
      std::copy_n(&pixels(left, y), right - left, &out(left - around.left, y - around.top));
  }
  std::array<PointFloat, 4> corners = object.corners;
  // The corners are in the coordinates of `pixels`, but the part starts at around.left and
  // around.top.
  for (PointFloat& corner : corners)
    corner = {corner.x - float(around.left), corner.y - float(around.top)};
  // pictures_ keeps the line as long as the page lives, so the returned plane stays valid; `part`
  // goes when this returns.
  GRImage_struct* line = NewPicture();
  ExtractTetragonImpl(part, line, nullptr, corners,
                      {.interpolation = 1, .width = 0, .height = 0, .fill = float(paper_)});
  return PixelsOf<PixelU8>(line);
}

std::vector<Line> Page::FindLines() {
  const Ink& ink = whole_->ink;
  std::vector<Line> lines;
  if (!ink.blank()) {
    const AutoGRImage mask(OVRA_IMAGE_U8);
    DrawInkMask(ink, mask);
    for (const TextObject& object : FindTextObjectRegions(mask, settings_)) {
      const GreyPlane pixels = Straightened(ink.pixels(), object, /*particlesOnly=*/true);
      const GreyPlane greys = whole_->greys.empty()
                                  ? GreyPlane()
                                  : Straightened(whole_->greys, object, /*particlesOnly=*/false);
      lines.push_back({ink.Over(pixels, int(object.corners[0].x)), pixels, greys, FrameOf(object)});
    }
  }
  // The fallback carries a default frame, unlike whole(), whose frame is unset.
  if (lines.empty()) lines.push_back({ink, ink.pixels(), whole_->greys, LineFrame{}});
  return lines;
}

void Page::PaintCharacter(const Box& box, GreyRange range) {
  if (mask_)
    PaintRange(Within(whole_->ink.pixels(), box), range,
               Within(WritablePixelsOf<PixelU8>(mask_), box));
}

void Page::ShowThresholds() const {
  // On an empty page mask_ is null, and the caller's image stays as the constructor left it.
  if (mask_) region_.MapBack(mask_, thresholded_);
}

}  // namespace Ocr
