/*
 * Checks the weighted sums of Distance on masks set by hand, and the sampling of ComputeRunGrid on
 * a small drawn image.
 */
#include "ocr/reading/distances.h"

#include "ovra/ocr.h"
#include "testing/checks.h"

namespace Ocr {
namespace {

TEST(Distance, WeighsEachDifferingGroupOnce) {
  struct Case {
    int mode, line;
    uint32_t bits;
    std::array<int, 3> plainOutlineShape;
  };
  // In the first case bits 0, 2 and 31 weigh 4 + 3 + 4 = 11 plain and 3 * 32 = 96 in outline; the
  // shape skips bit 31, so 2 * 96 = 192.
  for (const Case& c : {Case{OVRA_OCR_FINE, 0, 0x80000005, {11, 96, 192}},
                        Case{OVRA_OCR_FINE, 15, 0x00005010, {5, 44, 384}},
                        Case{OVRA_OCR_MEDIUM, 12, 0x00008003, {14, 112, 256}},
                        Case{OVRA_OCR_MEDIUM, 49, 0x00002000, {2, 32, 192}},
                        Case{OVRA_OCR_COARSE, 17, 0x0001000E, {0, 224, 1024}},
                        Case{OVRA_OCR_COARSE, 16, 0x0001000E, {0, 0, 0}}}) {
    Masks character{};
    character[c.line] = c.bits;
    const auto by = [&](Measure measure) { return Distance(character, {}, c.mode, measure); };
    EXPECT_EQ((std::array{by(Measure::kPlain), by(Measure::kOutline), by(Measure::kShape)}),
              c.plainOutlineShape)
        << c.mode << ", " << c.line;
  }
  const Masks own{0x0F, 0xF0};
  // Even its own masks are 4 apart: 0x0F against 0xFF leaves one group of weight 4.
  EXPECT_EQ(Distance(own, own, OVRA_OCR_COARSE, Measure::kPlain), 4);
}

TEST(RunGrid, StartsAStepInsideAndExtendsEachRun) {
  // Columns 2, 4 and so on to 62, then 63 are sampled: x = 0 is missed, and x = 10 sets bits 4 and
  // 5.
  const TestImage image = GeneratedImage<PixelU8>(
      64, 50, [](int x, int y) { return x == 0 || x == 10 || x == 63 || y == 4; });
  const Masks masks = ComputeRunGrid(PixelsOf<PixelU8>(image), {1, 1});
  EXPECT_EQ(masks[0], 0x80000030u);
  EXPECT_EQ(masks[1], 0xFFFFFFFFu);
  EXPECT_EQ(masks[kMaskLines], 0b1100u);
}

}  // namespace
}  // namespace Ocr
