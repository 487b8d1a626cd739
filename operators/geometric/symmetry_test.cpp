/*
 * Checks mirrors and transposition against a plain rule that names the source pixel for each pixel
 * of the result. Sizes include empty, narrow and large images, and results are checked in place as
 * well.
 */
#include "operators/geometric/symmetry.h"

#include "testing/checks.h"

namespace {

template <class P>
void ExpectSymmetries(int width, int height) {
  const TestImage source = RandomImage<P>(width, height), result(P::kType);
  const auto in = PixelsOf<P>(source);
  // Axes 3 and 4 are the diagonals, which need a square image.
  for (uint32_t axis = 0; axis < (width == height ? 5u : 3u); ++axis) {
    const TestImage expected = GeneratedImage<P>(width, height, [&](int x, int y) {
      const int otherX = width - 1 - x, otherY = height - 1 - y;
      // Indexed by axis, this is where the pixel at (x, y) comes from. On the second diagonal of a
      // 3 by 3 image, (1, 0) is read from (2, 1).
      const Point_struct from[] = {
          {x, otherY}, {otherX, y}, {otherX, otherY}, {y, x}, {otherY, otherX}};
      return in(from[axis].x, from[axis].y);
    });
    // A fresh copy for each axis, since the source must stay intact for the next one.
    const TestImage inPlace = source;
    ASSERT_EQ(SymmetryImpl(source, result, axis), kSuccess);
    ASSERT_EQ(SymmetryImpl(inPlace, inPlace, axis), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected)) << "width " << width << ", axis " << axis;
    EXPECT_TRUE(SamePixels(inPlace, expected)) << "width " << width << ", axis " << axis;
  }
}

TEST(Symmetry, AgreesWithThePlainRule) {
  ForEachType<PixelU8, PixelU16, PixelHSL32>([]<class P>(P) {
    for (const int side : {0, 1, 15, 16, 83}) ExpectSymmetries<P>(side, side);
    ExpectSymmetries<P>(131, 2);
  });
}

TEST(SymmetryThreads, AgreesWithThePlainRule) { ExpectSymmetries<PixelFloat32>(403, 403); }

TEST(Symmetry, TranspositionExchangesRowsAndColumns) {
  ForEachType<PixelU8, PixelI16, PixelRGB32, PixelComplex>([]<class P>(P) {
    for (const auto [width, height] : {Point_struct{0, 4}, {3, 2}, {40, 5}, {17, 70}}) {
      const TestImage source = RandomImage<P>(width, height), image = source;
      // The result is height wide and width high, so its x runs over the rows of the source. It
      // reads the untouched source, not the image transposed in place.
      const auto transposed = [&](int x, int y) { return source.at<P>(y, x); };
      ASSERT_EQ(TransposeImpl(image, image), kSuccess);
      EXPECT_TRUE(SamePixels(image, GeneratedImage<P>(height, width, transposed))) << width;
    }
  });
}

TEST(Symmetry, RefusalsChangeNothing) {
  const TestImage image = Drawn({"12"});
  // The image is 2 by 1, so the first diagonal is refused for its shape; axis 5 below is one past
  // the last.
  EXPECT_EQ(SymmetryImpl(image, image, 3), kSizesDiffer);
  EXPECT_EQ(SymmetryImpl(image, image, 5), kBadSymmetryAxis);
  EXPECT_EQ(SymmetryImpl(TestImage(OVRA_IMAGE_COMPLEX), image, 0), kTypeNotSupported);
  EXPECT_EQ(TransposeImpl(TestImage(OVRA_IMAGE_U16), image), kTypeNotSupported);
  // I16 can be transposed, so here it is the destination's different type that is refused.
  EXPECT_EQ(TransposeImpl(TestImage(OVRA_IMAGE_I16), image), kTypesDiffer);
  EXPECT_TRUE(SamePixels(image, Drawn({"12"})));
}

}  // namespace
