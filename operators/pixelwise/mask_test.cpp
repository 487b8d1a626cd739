/*
 * Checks masking against a pixel loop and small drawn images: clipping at offsets, the destination
 * as source or mask, masks that miss the source, and refusals.
 */
#include "operators/pixelwise/mask.h"

#include "testing/checks.h"

namespace {

TEST(Mask, KeepsWhatTheMaskCoversAtItsOffset) {
  // Mask values are 0, 64 and 128, so a rule that took the mask's bits as they are, and not just
  // its being non-zero, would fail.
  const auto mask = GeneratedImage<PixelU8>(70, 4, [](int x, int y) { return (x + y) % 3 * 64; });
  for (uint32_t type = 0; type < 8; ++type) {
    // The 70 by 4 mask lies inside the 80 by 7 source twice, then sticks out at the left and top,
    // then at the right and bottom: {60, 5} leaves columns 60 to 79 and rows 5 and 6.
    for (const Point_struct offset : {Point_struct{0, 0}, {5, 2}, {-3, -1}, {60, 5}}) {
      ASSERT_EQ(SetOffset(mask, offset.x, offset.y), kSuccess);
      const auto source = RandomImage(type, 80, 7), expected = source;
      ForPixelSize(type, [&]<class P>(P) {
        for (int y = 0; y < 7; ++y) {
          for (int x = 0; x < 80; ++x) {
            const int u = x - offset.x, v = y - offset.y;
            if (u < 0 || u >= 70 || v < 0 || v >= 4 || !mask.at<PixelU8>(u, v))
              expected.at<P>(x, y) = 0;
          }
        }
      });
      // One destination starts full of other pixels, which shows that those beyond the mask are
      // really cleared; the other starts empty and must be given its size. The run in place comes
      // last since it overwrites the source.
      for (const TestImage& result : {RandomImage(type, 80, 7, 2), TestImage(type)}) {
        EXPECT_EQ(MaskImpl(source, mask, result), kSuccess);
        EXPECT_TRUE(SamePixels(result, expected)) << "type " << type << ", x " << offset.x;
      }
      EXPECT_EQ(MaskImpl(source, mask, source), kSuccess);
      EXPECT_TRUE(SamePixels(source, expected)) << "in place, type " << type << ", x " << offset.x;
    }
  }
}

TEST(Mask, TheMaskMayReceiveTheResult) {
  const auto source = Drawn({"123", "456"}), mask = Drawn({"#", "."});
  ASSERT_EQ(SetOffset(mask, 1, 0), kSuccess);
  EXPECT_EQ(MaskImpl(source, mask, mask), kSuccess);
  // The mask covers column 1 and is set in row 0 alone, so the 2 survives, and the former 1 by 2
  // mask takes on the source's 3 by 2 size.
  EXPECT_TRUE(SamePixels(mask, Drawn({".2.", "..."})));
}

TEST(Mask, AMaskThatMissesClearsOnlyInPlace) {
  const auto source = Drawn({"12"}), mask = Drawn({"#"}), other = Drawn({"7"});
  // Offset 2 is the first column past the source's two.
  ASSERT_EQ(SetOffset(mask, 2, 0), kSuccess);
  EXPECT_EQ(MaskImpl(source, mask, other), kSuccess);
  EXPECT_TRUE(SamePixels(other, Drawn({"7"})));
  const auto replaced = mask;
  EXPECT_EQ(MaskImpl(source, replaced, replaced), kSuccess);
  EXPECT_TRUE(SamePixels(replaced, Drawn({".."})));
  EXPECT_EQ(MaskImpl(source, mask, source), kSuccess);
  EXPECT_TRUE(SamePixels(source, Drawn({".."})));
}

TEST(Mask, WithoutAMaskItCopiesAndAWrongOneChangesNothing) {
  const auto source = RandomImage<PixelI16>(3, 2);
  for (const GRImage_struct* mask : {source.get(), static_cast<GRImage_struct*>(nullptr)}) {
    const TestImage result(OVRA_IMAGE_I16);
    // The refused call has to go first, while a width of 0 can still prove that `result` was left
    // alone.
    EXPECT_EQ(MaskImpl(source, RandomImage<PixelI16>(3, 2), result), kTypeNotSupported);
    EXPECT_EQ(result->width, 0);
    EXPECT_EQ(MaskImpl(source, mask, result), kSuccess);
    EXPECT_TRUE(SamePixels(result, source));
  }
  EXPECT_EQ(MaskImpl(source, nullptr, TestImage()), kTypesDiffer);
}

}  // namespace
