/*
 * Runs overlapping, empty, keeping and out-of-range thresholds in place over grey images, and
 * checks the pixels and the bit depth that result.
 */
#include "gw/threshold.h"
#include "testing/checks.h"

namespace {

TEST(Multithreshold, TheLastRangeThatHoldsAPixelDecides) {
  ForEachGreyType([]<class P>(P) {
    // The flag 256 has a low byte of 0, so the second range keeps its pixels: 5 lies in the first
    // two ranges and stays 5, while 4 becomes 9. The third range ends before it starts and changes
    // nothing.
    const ThresholdRange_struct ranges[] = {{2, 6, 9, 1}, {5, 7, 3, 256}, {4, 3, 1, 1}};
    const TestImage image = ImageOf<P>({{1, 2, 4, 5, 7, 8}});
    EXPECT_EQ(Outcome(ovraMultithreshold(image, image, ranges, 3)), kSuccess);
    EXPECT_TRUE(SamePixels(image, ImageOf<P>({{0, 9, 9, 5, 7, 0}})));

    const TestImage copy(P::kType);
    // A negative count stands for no ranges, which copies the image.
    EXPECT_EQ(Outcome(ovraMultithreshold(copy, image, ranges, -3)), kSuccess);
    EXPECT_TRUE(SamePixels(copy, image));
  });
}

TEST(Multithreshold, NegativeValuesNaNAndTheBitDepth) {
  // For integers -10.9 becomes -10, so -11 is outside and turns 0, while the float -10.5 is
  // inside. The end at -1e9 saturates to -32768.
  const HostArray<ThresholdRange_struct> ranges{{-10.9f, 10, 1000, 1}, {-1e9f, -99, -5, 1}};
  const TestImage whole = ImageOf<PixelI16>({{-32768, -11, -10, 10}});
  const TestImage real = ImageOf<PixelFloat32>({{NAN, -10.5f}});
  ASSERT_EQ(SetBitDepth(whole, 15), kSuccess);
  HostError error;
  for (const TestImage* image : {&whole, &real})
    GW_MultiThreshold(image->ref(), image->ref(), ranges, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(whole, ImageOf<PixelI16>({{-5, 0, 1000, 1000}})));
  // The largest new value is 1000, which needs 10 bits, so the 15 set before is replaced.
  EXPECT_EQ(BitDepthOf(whole), 10u);
  EXPECT_TRUE(SamePixels(real, ImageOf<PixelFloat32>({{0, 1000}})));
}

}  // namespace
