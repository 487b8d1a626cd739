/*
 * Scales a temporary copy contour by contour, recomputes its bounds and writes the destination
 * last, so an earlier failure leaves the destination alone, and source and destination may be the
 * same region.
 */
#include "platform/services/regions/roi_scaling.h"

#include "platform/kernels/numbers.h"

namespace {

void ScaleContour(ROIContour_struct& contour, double factor) {
  constexpr size_t kWordsBeforeAngles = 4;
  const uint32_t kind = contour.kind;
  const bool ring = kind == OVRA_CONTOUR_ANNULUS;
  const bool box =
      kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_OVAL || kind == OVRA_CONTOUR_ROTATED_RECT;
  std::span<int32_t> words = ContourWords(&contour);
  if (ring || box) {
    ThrowUnless(words.size() >= kWordsBeforeAngles, kBadRegion);
    words = words.first(kWordsBeforeAngles);
  }
  const auto scale = [&](int32_t& word) { word = Saturate<int32_t>(std::round(word * factor)); };
  const auto scaleExtent = [&](int32_t& low, int32_t& high) {
    const bool hadExtent = low < high;
    scale(low), scale(high);
    // Rounding may close a narrow extent: 4 to 5 times 0.25 gives 1 to 1, which becomes 1 to 2. An
    // extent that was empty or reversed before is not widened, and INT32_MAX cannot grow.
    if (hadExtent && low == high && high < INT32_MAX) ++high;
  };
  if (box) {
    scaleExtent(words[0], words[2]), scaleExtent(words[1], words[3]);
  } else if (ring) {
    scale(words[0]), scale(words[1]), scaleExtent(words[2], words[3]);
  } else {
    std::ranges::for_each(words, scale);
  }
}

}  // namespace

Status ScaleROI(const ROI_struct* source, double factor, ROI_struct* destination) {
  return StatusOf([&] {
    const AutoROI scaled;
    ThrowIfError(CopyROI(source, scaled));
    for (ROIContour_struct& contour : WritableContoursOf(scaled)) ScaleContour(contour, factor);
    UpdateROIBoundingRect(scaled);
    ThrowIfError(CopyROI(scaled, destination));
  });
}
