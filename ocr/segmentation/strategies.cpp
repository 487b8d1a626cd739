/*
 * Turns a region into a black and white image by a local or a colour threshold, and adapts the
 * settings so that the same ink is found in the result. The particle functions work on masks
 * instead: they draw the ink, filter a copy, and compare it with a fresh mask to see which pixels
 * to replace by paper. The surviving ink so keeps its original greys.
 */
#include "ocr/segmentation/strategies.h"

#include "colour/selection/threshold.h"
#include "filters/binary/particle_selection.h"
#include "filters/morphology/morphology.h"
#include "ovra/morphology.h"
#include "ovra/threshold.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"
#include "threshold/local/local_threshold.h"

namespace Ocr {
namespace {

constexpr GreyRange kBlack{0, 127}, kWhite{127, 255};

// Dark characters stay dark.
void ThresholdByLocal(const LocalStrategy& local, const GRImage_struct* source,
                      GRImage_struct* binary) {
  const AutoGRImage objects(source->type);
  ThrowIfError(
      LocalThresholdImpl(source, objects,
                         {local.windowWidth, local.windowHeight, OVRA_LOCAL_BACKGROUND_CORRECTION,
                          local.deviationFactor, local.objectType, 255}));
  ThrowIfError(ResizeImage(binary, source->width, source->height));
  // Objects come out as 255. For dark ones the flip makes them 0 on a ground of 255.
  const uint8_t flip = local.objectType == OVRA_DARK_OBJECTS ? 255 : 0;
  ForIntegerType(source->type, [&]<class P>(P) {
    MapPixels(
        WritablePixelsOf<PixelU8>(binary),
        [flip](ValueOf<P> object) { return uint8_t(object ^ flip); }, PixelsOf<P>(objects));
  });
}

// Paper where the mask `kept` differs from the ink's, and the ink's pixels elsewhere.
void EraseWhatChanged(const Ink& ink, const GRImage_struct* kept, uint8_t paper,
                      GRImage_struct* cleaned) {
  // Overwrites `cleaned`, so the ink's pixels must not lie in that image.
  DrawInkMask(ink, cleaned);
  const auto rule = [paper](uint8_t before, uint8_t after, uint8_t grey) {
    // Pixels that a filter adds to the mask differ too and become paper; they were no ink before.
    return before == after ? grey : paper;
  };
  MapPixels(WritablePixelsOf<PixelU8>(cleaned), rule, PixelsOf<PixelU8>(cleaned),
            PixelsOf<PixelU8>(kept), ink.pixels());
}

}  // namespace

ThresholdSettings ApplyStrategy(const ThresholdSettings& settings, const GRImage_struct* source,
                                GRImage_struct* binary) {
  // The local strategy keeps the threshold mode of the settings, while the colour strategy forces
  // the fixed one. Both set the fixed range to match the polarity of the new image.
  ThresholdSettings read = settings;
  if (settings.strategy == OVRA_OCR_LOCAL) {
    ThresholdByLocal(settings.local, source, binary);
    read.darkCharacters = settings.local.objectType == OVRA_DARK_OBJECTS;
  } else {
    ThrowIfError(ColorThresholdImpl(source, binary, settings.colour.ranges, 255,
                                    int32_t(settings.colour.mode)));
    // Pixels within the colour ranges become 255, so the characters are white whatever their
    // colour was.
    read.darkCharacters = false;
    read.thresholdMode = OVRA_OCR_FIXED;
  }
  read.fixedRange = read.darkCharacters ? kBlack : kWhite;
  read.autoLimits = kAllGreys;
  return read;
}

uint8_t PaperOf(const ColourStrategy& colour, uint32_t imageType) {
  const AutoGRImage white(imageType, 1, 1), print(OVRA_IMAGE_U8);
  constexpr uint32_t kWhitePixel = 0xFFFFFF;
  ThrowIfError(FillImage(white, &kWhitePixel));
  ThrowIfError(ColorThresholdImpl(white, print, colour.ranges, 255, int32_t(colour.mode)));
  // A white pixel inside the ranges gives 255 and so black paper, 0; outside them it gives 0 and
  // so white paper, 255.
  return ~PixelsOf<PixelU8>(print)(0, 0);
}

void DrawInkMask(const Ink& ink, GRImage_struct* mask) {
  ThrowIfError(
      ReconstructImage(mask, OVRA_IMAGE_U8, ink.pixels().width, ink.pixels().height, /*border=*/2));
  ink.Paint(WritablePixelsOf<PixelU8>(mask));
}

void RemoveBorderParticles(const Ink& ink, uint8_t paper, GRImage_struct* cleaned) {
  const AutoGRImage kept(OVRA_IMAGE_U8);
  DrawInkMask(ink, kept);
  // With eight neighbours, parts that touch only at a corner count as one particle and go
  // together.
  ThrowIfError(RejectBorderImpl(kept, kept, /*eightConnected=*/true));
  EraseWhatChanged(ink, kept, paper, cleaned);
}

void RemoveSmallParticles(const Ink& ink, int erosions, uint8_t paper, GRImage_struct* cleaned) {
  const AutoGRImage kept(OVRA_IMAGE_U8);
  DrawInkMask(ink, kept);
  // Closing bridges narrow breaks first, so that a broken stroke is judged as one particle and not
  // by its fragments.
  ThrowIfError(MorphologyImpl(kept, kept, {}, MorphClosing));
  ThrowIfError(
      SizeFilterImpl(kept, kept, {}, erosions, /*keepSmall=*/false, /*eightConnected=*/true));
  EraseWhatChanged(ink, kept, paper, cleaned);
}

}  // namespace Ocr
