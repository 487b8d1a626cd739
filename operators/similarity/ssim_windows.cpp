#include "operators/similarity/ssim_windows.h"

#include <optional>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace ssim {
namespace {

// Fills the frame with 1 and returns the part inside it, where the centres of the windows lie.
Plane<float> PrepareMap(GRImage_struct* map, const GRImage_struct* model, int windowSize) {
  const int width = model->width, height = model->height, half = (windowSize - 1) / 2;
  ThrowIfError(ReconstructImage(map, OVRA_IMAGE_FLOAT, width, height, model->border));
  const int right = width - windowSize / 2, bottom = height - windowSize / 2;
  const Plane<float> pixels = WritablePixelsOf<PixelFloat32>(map);
  for (int y = 0; y < height; ++y) {
    std::fill_n(pixels.row(y), y >= half && y < bottom ? half : right, 1.f);
    std::fill(pixels.row(y) + right, pixels.row(y) + width, 1.f);
  }
  return pixels.part(half, half, right - half, bottom - half);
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
    ThrowUnless(windowSize >= 1, kBadWindowSize);

    std::optional<AutoGRImage> result;
    GRImage_struct* const given = map;
    if (map && (map == first || map == second)) map = result.emplace(OVRA_IMAGE_FLOAT);

    const int columns = first->width - windowSize + 1, rows = first->height - windowSize + 1;
    std::vector<Sums> rowSums(rows);
    const Windows windows{.first = PixelsOf<PixelU8>(first),
                          .second = PixelsOf<PixelU8>(second),
                          .size = windowSize,
                          .columns = columns,
                          .map = map ? PrepareMap(map, first, windowSize) : Plane<float>{},
                          .rowSums = rowSums.data()};
    const auto rateBand = [&](int begin, int end) { method.rateRows(windows, begin, end); };
    ParallelRows(rows, columns * method.costOfWindow, rateBand, WorkClass::kStatistics);

    Sums total;
    for (const Sums& row : rowSums) total += row;
    const double count = double(columns) * rows;
    score = total.index / count;
    components = {total.luminance / count, total.structure / count};
    if (!result) return;
    ThrowIfError(CopyAttributes(given, map));
    ThrowIfError(ReplaceImage(given, map));
  });
}

}  // namespace ssim
