/*
 * Sums the weight and the x moment of each row in parallel, then joins the rows in order on one
 * thread and divides the moments by the weight. Because the rows are joined in a fixed order, the
 * rounding does not depend on how they were shared out. Positions count from the corner of the
 * part under the mask until the end, when its origin is added.
 */
#include "particles/grey/centroid.h"

#include <vector>

#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

struct RowSums {
  double weight = 0, momentX = 0;
};

// `mask` may be null.
template <class T>
KERNEL RowSums SumRow(std::span<const T> pixels, const uint8_t* mask) {
  using Sum = std::conditional_t<std::is_integral_v<T>, int32_t, double>;
  constexpr size_t kBlock = 256;  // whose sums of 16-bit pixels fit 32 bits
  RowSums sums;
  for (size_t start = 0; start < pixels.size(); start += kBlock) {
    const int count = int(std::min(kBlock, pixels.size() - start));
    const T* const block = &pixels[start];
    // At 65535 throughout, a block's moment is 65535 * (0 + 1 + ... + 255) = 2139062400, just
    // below the int32_t limit of 2147483647.
    Sum weight = 0, moment = 0;
    const auto add = [&](int x, Sum value) { weight += value, moment += x * value; };
    if (mask) {
      for (int x = 0; x < count; ++x) {
        const T pixel = block[x];
        add(x, mask[start + x] ? pixel : 0);
      }
    } else {
      for (int x = 0; x < count; ++x) add(x, block[x]);
    }
    sums.weight += weight;
    // Positions within a block start at 0, so its weight times its start moves the moment to the
    // row's origin.
    sums.momentX += moment + double(start) * weight;
  }
  return sums;
}

std::vector<RowSums> SumRows(const GRImage_struct* image, const GRImage_struct* mask,
                             const MaskPart& part) {
  // A part without width gives no rows, which leaves the weight at 0.
  std::vector<RowSums> rows(part.width > 0 ? part.height : 0);
  ForGreyType(image->type, [&]<class P>(P) {
    ParallelRows(int(rows.size()), part.width * sizeof(ValueOf<P>), [&](int begin, int end) {
      const auto pixels =
          PixelsOf<P>(image).part(part.imageX, part.imageY, part.width, part.height);
      for (int y = begin; y < end; ++y) {
        rows[y] = SumRow(pixels.line(y),
                         mask ? &PixelsOf<PixelU8>(mask)(part.maskX, part.maskY + y) : nullptr);
      }
    });
  });
  return rows;
}

}  // namespace

Status CentroidImpl(const GRImage_struct* image, const GRImage_struct* mask, PointFloat& centre) {
  if (mask && mask->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  return StatusOf([&] {
    const MaskPart part =
        mask ? CalcMaskPart(*image, *mask) : MaskPart{0, 0, 0, 0, image->width, image->height};
    double weight = 0, momentX = 0, momentY = 0;
    for (int y = 0; const RowSums& row : SumRows(image, mask, part)) {
      weight += row.weight;
      momentX += row.momentX;
      momentY += y++ * row.weight;
    }
    const auto mean = [&](double moment, int origin, int size) {
      // Negative pixels can cancel positive ones, so a weight of 0 does not mean a black image.
      return (weight == 0 ? float(size / 2) : float(moment / weight)) + float(origin);
    };
    centre = {mean(momentX, part.imageX, part.width), mean(momentY, part.imageY, part.height)};
  });
}
