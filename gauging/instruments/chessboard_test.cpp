/*
 * Checks both modes of the fill on a small U8 image, and that an I16 image is refused.
 */
#include "gauging/instruments/chessboard.h"

#include "testing/checks.h"

TEST(Chessboard, CoversTheBackgroundOrTheForeground) {
  const TestImage background = ImageOf<PixelU8>({{0, 0, 7}, {7, 0, 0}}), foreground = background;
  ASSERT_EQ(ChessboardFill(background, 0), kSuccess);
  // In the top row 3 ^ 2 ^ 0 is odd, so it starts with 255.
  EXPECT_TRUE(SamePixels(background, ImageOf<PixelU8>({{255, 0, 7}, {7, 255, 0}})));
  ASSERT_EQ(ChessboardFill(foreground, 1), kSuccess);
  EXPECT_TRUE(SamePixels(foreground, ImageOf<PixelU8>({{255, 255, 255}, {0, 255, 255}})));
  EXPECT_EQ(ChessboardFill(TestImage(OVRA_IMAGE_I16, 2, 2), 0), kTypeNotSupported);
}
