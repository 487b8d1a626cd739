/*
 * Times drawing a mask from a region and tracing it back, with a plain memset of the same size for
 * comparison. HundredContours lays out the same grid for each kind, so the kinds can be compared.
 */
#include <cstring>

#include "frame/regions/roi_masks.h"
#include "testing/bench.h"
#include "testing/regions.h"

namespace {

// Enough for the grid: the last square starts at 50 + 9 * 400 = 3650 and ends at 4050.
constexpr int kSide = 4096;

// Ten by ten contours of one kind, each in a square of 400 pixels.
AutoROI HundredContours(uint32_t kind) {
  std::vector<TestContour> contours;
  for (int i = 0; i < 100; ++i) {
    // Contour 23 is in column 3 and row 2, at x = 1250 and y = 850.
    const int x = 50 + i % 10 * 400, y = 50 + i / 10 * 400;
    std::vector<int32_t> words{x, y, x + 380, y + 380};
    // Sides of 280 have a diagonal of 396, so the box stays clear of its neighbours at any angle.
    // The angles run from 0 to 99 degrees.
    if (kind == OVRA_CONTOUR_ROTATED_RECT) words = {x + 50, y + 50, x + 330, y + 330, i * 1000};
    if (kind == OVRA_CONTOUR_ANNULUS) words = {x + 190, y + 190, 60, 190, 0, 300000};
    if (kind == OVRA_CONTOUR_POLYGON)
      words = {x + 40, y, x + 380, y + 40, x + 340, y + 380, x, y + 340};
    contours.push_back({kind, words});
  }
  return RegionOf(contours);
}

// The yardstick: a mask needs one such pass, and up to one more for the filled area.
void BM_MemsetOfMask(benchmark::State& state) {
  const TestImage mask(OVRA_IMAGE_U8, kSide, kSide);
  for (auto _ : state) {
    std::memset(mask->pixels, 1, kSide * kSide);
    // Keeps the compiler from dropping the memset as unused.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_MemsetOfMask)->Unit(benchmark::kMicrosecond);

void BM_ROIToMask(benchmark::State& state) {
  const AutoROI roi = HundredContours(state.range(0));
  const TestImage mask(OVRA_IMAGE_U8, kSide, kSide);
  for (auto _ : state) ThrowIfError(ROIToMaskCoreAt(mask, kSide, kSide, roi, 1));
}
BENCHMARK(BM_ROIToMask)
    ->ArgName("kind")
    ->ArgsProduct({{OVRA_CONTOUR_RECT, OVRA_CONTOUR_OVAL, OVRA_CONTOUR_POLYGON,
                    OVRA_CONTOUR_ANNULUS, OVRA_CONTOUR_ROTATED_RECT}})
    ->Unit(benchmark::kMicrosecond);

void BM_MaskToROI(benchmark::State& state) {
  const TestImage mask = MaskOf(HundredContours(OVRA_CONTOUR_OVAL), kSide, kSide);
  // Tracing appends, so each pass gets a fresh region.
  for (auto _ : state) ThrowIfError(MaskToROIImpl(mask, {}, AutoROI()));
}
BENCHMARK(BM_MaskToROI)->Unit(benchmark::kMicrosecond);

}  // namespace
