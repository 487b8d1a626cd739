/*
 * Runs an SSIM engine over all windows of two images: it checks the arguments, prepares the map,
 * has the method rate bands of rows in parallel and averages their sums. Errors are thrown inside
 * StatusOf and come back as a Status. Score and components are assigned after the rating, so
 * refused arguments leave them alone.
 */
#include "operators/similarity/ssim_windows.h"

#include <optional>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace ssim {
namespace {

// Where the centres of the windows lie.
Plane<float> InnerPart(Plane<float> map, int windowSize) {
  // A map 300 wide with window 8 has half = 3 and rest = 7: 293 centres, starting at column 3.
  const int half = (windowSize - 1) / 2, rest = windowSize - 1;
  return map.part(half, half, map.width - rest, map.height - rest);
}

// The map is 1 around them.
void FillMargin(Plane<float> map, int windowSize) {
  const int half = (windowSize - 1) / 2;
  const int right = map.width - windowSize / 2, bottom = map.height - windowSize / 2;
  for (int y = 0; y < map.height; ++y) {
    // Rows with centres get just their left margin here, other rows everything up to `right`; the
    // next line completes both.
    std::fill_n(map.row(y), y >= half && y < bottom ? half : right, 1.f);
    std::fill(map.row(y) + right, map.row(y) + map.width, 1.f);
  }
}

}  // namespace

Status MeanIndex(const Method& method, const GRImage_struct* first, const GRImage_struct* second,
                 GRImage_struct* map, int32_t windowSize, double& score,
                 SSIMComponents& components) {
  return StatusOf([&] {
    ThrowUnless(first && second, kNotAnImage);
    ThrowUnless(first->type == OVRA_IMAGE_U8 && second->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(SameSize(first, second), kSizesDiffer);
    ThrowUnless(windowSize <= first->width && windowSize <= first->height, kNoPixels);
    ThrowUnless(!method.needsOddSize || windowSize % 2 != 0, kWindowSizeNotOdd);
    // Must precede the arithmetic below, where INT32_MIN would overflow.
    ThrowUnless(windowSize >= 1, kBadWindowSize);

    std::optional<AutoGRImage> result;
    GRImage_struct* const given = map;
    // A map that is also an input goes to a temporary image, as the windows still read the input's
    // pixels.
    if (map && (map == first || map == second)) map = result.emplace(OVRA_IMAGE_FLOAT);

    const int columns = first->width - windowSize + 1, rows = first->height - windowSize + 1;
    // One entry per row lets bands write without sharing, and adding them in row order makes the
    // total independent of the division into bands.
    std::vector<Sums> rowSums(rows);
    Plane<float> pixels{};
    if (map) {
      ThrowIfError(
          ReconstructImage(map, OVRA_IMAGE_FLOAT, first->width, first->height, first->border));
      pixels = WritablePixelsOf<PixelFloat32>(map);
    }
    const Windows windows{.first = PixelsOf<PixelU8>(first),
                          .second = PixelsOf<PixelU8>(second),
                          .size = windowSize,
                          .columns = columns,
                          .map = map ? InnerPart(pixels, windowSize) : pixels,
                          .rowSums = rowSums.data()};
    const auto rateBand = [&](int begin, int end) { method.rateRows(windows, begin, end); };
    ParallelRowsApart(rows, columns * method.costOfWindow, rateBand);
    if (map) FillMargin(pixels, windowSize);

    Sums total;
    for (const Sums& row : rowSums) total += row;
    // Converted first, since the product of two ints could overflow.
    const double count = double(columns) * rows;
    score = total.index / count;
    components = {total.luminance / count, total.structure / count};
    if (!result) return;
    // Has to happen while `given` is still the old image.
    ThrowIfError(CopyAttributes(given, map));
    ThrowIfError(ReplaceImage(given, map));
  });
}

}  // namespace ssim
