/*
 * Slides a pattern over a U8 source and writes one result for each pixel of the region, the part
 * of `bounds` inside the source. The source is first copied into an image with a border, and the
 * windows are read from that copy. When transforms pay off, the sums of products for the whole
 * region are made beforehand. The rows are then correlated in parallel, and what lies around the
 * region becomes 0.
 */
#include "filters/window/correlation.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frequency/product_sums.h"
#include "platform/kernels/correlate.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Only speed depends on it. By transforms, each row that the pattern reaches takes as long as 4
// products for each result in a row and each column of the pattern, and 200 for each pixel.
bool SumsComeFasterFromTransforms(Plane<const uint8_t> pattern, Plane<const uint8_t> in) {
  // In double, as the product of four sides can overflow an int. For a region of 1000 x 1000, a 10
  // x 10 pattern costs 1e8 against 2.4e8 and is summed directly; a 20 x 20 one costs 4e8 against
  // 2.9e8 and is transformed.
  const double productsOfRow = double(in.width) * pattern.width;
  const double coveredWidth = in.width + pattern.width, coveredHeight = in.height + pattern.height;
  return productsOfRow * in.height * pattern.height >
         (4 * productsOfRow + 200 * coveredWidth) * coveredHeight;
}

}  // namespace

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
    const auto shape = PixelsOf<PixelU8>(pattern);
    LargeVector<double> productStore;
    Plane<double> products;
    size_t cost = size_t(in.width) * shape.width * shape.height;
    if (SumsComeFasterFromTransforms(shape, in)) {
      productStore.resize(size_t(in.width) * in.height);
      products = {productStore.data(), in.width, in.width, in.height};
      // The part starts half a pattern before the region, so that even the first and last results
      // have whole windows: 100 results with a pattern 5 wide need the 104 columns from -2 to 101.
      SumProducts(in.part(-(shape.width / 2), -(shape.height / 2), in.width + shape.width - 1,
                          in.height + shape.height - 1),
                  shape, products);
      cost = in.width * sizeof(double);
    }
    // The pattern is still read while results are written, so it is what must be kept apart if it
    // is also the destination.
    WriteApart(pattern == destination ? pattern : source, destination, [&](GRImage_struct* result) {
      PrepareDestination(source, result);
      const auto pixels = WritablePixelsOf<PixelU8>(result);
      const auto out = PartOf(pixels, region);
      ParallelRowsApart(out.height, cost, [&](int begin, int end) {
        Correlate(in.rows(begin, end), shape, out.rows(begin, end), products.rows(begin, end));
      });
      ForPartsAround(region, BoundsOf(source), [&](const RectBounds& part) {
        for (int y = part.top; y < part.bottom; ++y)
          std::fill(&pixels(part.left, y), &pixels(part.right, y), 0);
      });
    });
  });
}
