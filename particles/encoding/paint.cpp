/*
 * Fills runs with one value, converted to the image's own grey type, without checking that they
 * lie inside it.
 */
#include "particles/encoding/paint.h"

#include <algorithm>

#include "platform/services/images/pixel_types.h"

void PaintRuns(PixelRuns runs, GRImage_struct* image, uint8_t value) {
  ForGreyType(image->type, [&]<class P>(P) {
    const auto pixels = WritablePixelsOf<P>(image);
    for (const PixelRun& run : runs)
      std::fill_n(&pixels(run.begin, run.y), run.length(), ValueOf<P>(value));
  });
}
