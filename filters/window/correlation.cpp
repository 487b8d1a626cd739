#include "filters/window/correlation.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/kernels/correlate.h"
#include "platform/services/regions/rectangles.h"

Status CorrelateImpl(const GRImage_struct* source, const GRImage_struct* pattern,
                     GRImage_struct* destination, const RectBounds& bounds) {
  return StatusOf([&] {
    ThrowUnless(source && pattern && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(HasPixels(source) && HasPixels(pattern), kSizesDiffer);
    ThrowUnless(pattern->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(destination->type == source->type, kTypesDiffer);

    const AutoGRImage amidZeros(OVRA_IMAGE_U8, source->width, source->height,
                                std::max(pattern->width, pattern->height) / 2);
    ThrowIfError(CopyImagePixels(source, amidZeros));
    const RectBounds region = Intersection(bounds, BoundsOf(source));
    const auto in = PartOf(PixelsOf<PixelU8>(amidZeros), region);
    const size_t cost = size_t(in.width) * pattern->width * pattern->height;
    WriteApart(pattern == destination ? pattern : source, destination, [&](GRImage_struct* result) {
      PrepareDestination(source, result);
      const auto pixels = WritablePixelsOf<PixelU8>(result);
      const auto out = PartOf(pixels, region);
      ParallelRowsApart(out.height, cost, [&](int begin, int end) {
        Correlate(in.rows(begin, end), PixelsOf<PixelU8>(pattern), out.rows(begin, end));
      });
      ForPartsAround(region, BoundsOf(source), [&](const RectBounds& part) {
        for (int y = part.top; y < part.bottom; ++y)
          std::fill(&pixels(part.left, y), &pixels(part.right, y), 0);
      });
    });
  });
}
