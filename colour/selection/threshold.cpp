/*
 * Selects pixels whose three planes lie within given ranges, and either writes a U8 mask of them
 * or paints them into a copy of the image. Both functions build a PlaneSelection and a matching
 * PlaneConverter, then walk the rows in parallel and receive runs of converted pixels to test.
 * Errors thrown on the way come back as a Status.
 */
#include "colour/selection/threshold.h"

#include <bit>

#include "colour/planes/selection.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "platform/services/images/colour_planes.h"
#include "platform/services/images/scratch_image.h"

namespace {

PlaneSelection SelectionOf(const ColourPlaneRanges& ranges, int32_t mode) {
  PlaneSelection selection;
  // Limits are clamped one by one, so -5 to 300 becomes 0 to 255, and 300 to 400 shrinks to 255
  // alone.
  for (int p = 0; p < 3; ++p)
    selection.Restrict(p, std::clamp(ranges[p].minimum, 0, 255),
                       std::clamp(ranges[p].maximum, 0, 255), mode);
  return selection;
}

// The mode plays no part when every colour is selected.
PlaneConverter ConverterFor(const GRImage_struct* source, const PlaneSelection& selection,
                            int32_t mode) {
  return {source, selection.restricts() ? mode : NativeMode(source)};
}

uint32_t PaintFor(const GRImage_struct* image, uint32_t colour) {
  if (image->type == OVRA_IMAGE_RGB32) return colour;
  // The mask clears alpha before the conversion: 0xFF102030 goes in as 0x00102030.
  return std::bit_cast<uint32_t>(RGBToHSLPixel(std::bit_cast<RGB_struct>(colour & 0xFFFFFF)));
}

}  // namespace

Status ColorThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const ColourPlaneRanges& ranges, uint8_t replacement, int32_t mode) {
  return StatusOf([&] {
    const PlaneSelection selection = SelectionOf(ranges, mode);
    const PlaneConverter converter = ConverterFor(source, selection, mode);
    const auto rule = [=](uint32_t planes) {
      return uint8_t(selection.Holds(planes) ? replacement : 0);
    };
    // Write to target and not to destination, which may be the source that the rows below are
    // still being read from.
    WriteU8Result(source, destination, [&](GRImage_struct* target) {
      const auto out = WritablePixelsOf<PixelU8>(target);
      const auto mark = [&](const uint32_t* words, int x, int y, int count) {
        MapRun(&out(x, y), count, rule, words);
      };
      ParallelRows(out.height, converter.RowCost(out.width), [&](int begin, int end) {
        converter.ForEachRun(ColourWords(source), begin, end, mark);
      });
    });
  });
}

Status ColorThresholdPreviewImpl(const GRImage_struct* source, GRImage_struct* destination,
                                 const ROI_struct* roi, const ColourPlaneRanges& ranges,
                                 uint32_t colour, int32_t mode) {
  return StatusOf([&] {
    const PlaneSelection selection = SelectionOf(ranges, mode);
    const PlaneConverter converter = ConverterFor(source, selection, mode);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    std::optional<AutoGRImage> mask;
    if (roi && roi->contourCount > 0)
      ThrowIfError(ROIToMaskCore(mask.emplace(OVRA_IMAGE_U8), source, roi, 255, nullptr));
    // The type check and the mask come before this, so when either fails the destination has not
    // been touched.
    ShapeLike(source, destination);
    const auto out = WritableColourWords(destination);
    const auto in = ColourWords(source);
    const uint32_t paint = PaintFor(source, colour);
    const auto paintRun = [&](const uint32_t* words, int x, int y, int count) {
      const uint8_t* inRegion = mask ? &PixelsOf<PixelU8>(*mask)(x, y) : nullptr;
      // Each pixel is written after its own word and input have been read, and later pixels do not
      // look back at it, which lets the destination be the source. Without a mask inRegion is null
      // and the ranges alone decide.
      for (int i = 0; i < count; ++i)
        out(x + i, y) =
            (!inRegion || inRegion[i]) && selection.Holds(words[i]) ? paint : in(x + i, y);
    };
    ParallelRows(out.height, converter.RowCost(out.width),
                 [&](int begin, int end) { converter.ForEachRun(in, begin, end, paintRun); });
  });
}
