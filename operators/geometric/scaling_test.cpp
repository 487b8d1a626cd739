/*
 * Checks the scaling engines directly and through both C interfaces. Enlarged pixels are compared
 * with a plain division rule, results of the other calls with small drawn images or a single
 * marked pixel. Most cases also run with the source as destination, where the engine must not read
 * what it has already overwritten.
 */
#include "operators/geometric/scaling.h"

#include "gw/scaling.h"
#include "ovra/scaling.h"
#include "platform/services/attachments/overlays.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

// Stands for the whole image, since bounds are clipped to it.
constexpr Rect_struct kAll{0, 0, INT32_MAX, INT32_MAX};

// The source has two columns and one row more than the part that is enlarged, so an engine that
// ignored the corner of the bounds would produce other pixels.
void ExpectBlocks(uint32_t type, int width, int height, int xFactor, int yFactor) {
  SCOPED_TRACE(testing::Message() << "type " << type << ", width " << width << " x " << xFactor);
  TestImage source = RandomImage(type, width + 2, height + 1);
  const TestImage result(type, 0, 0, /*border=*/1);
  const TestImage expected(type, width * xFactor, height * yFactor);
  const RectBounds bounds{2, 1, INT32_MAX, INT32_MAX};
  ASSERT_EQ(ExpandImpl(source, result, bounds, xFactor, yFactor), kSuccess);
  ForPixelSize(type, [&]<class P>(P) {
    for (int y = 0; y < expected->height; ++y) {
      // Integer division gives the blocks: with xFactor 3, columns 3, 4 and 5 of the result all
      // come from source column 2 + 1 = 3.
      for (int x = 0; x < expected->width; ++x)
        expected.at<P>(x, y) = source.at<P>(2 + x / xFactor, 1 + y / yFactor);
      // The column at index width is the first border pixel, so a block written past the end of
      // the row shows up as a nonzero value.
      EXPECT_EQ(result.at<P>(result->width, y), 0u) << "the border is written";
    }
  });
  EXPECT_TRUE(SamePixels(result, expected));
  // The in-place run comes last because it overwrites the source from which the expected pixels
  // were taken.
  ASSERT_EQ(ExpandImpl(source, source, bounds, xFactor, yFactor), kSuccess);
  EXPECT_TRUE(SamePixels(source, expected));
}

TEST(Expand, EachPixelBecomesABlock) {
  for (uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_FLOAT, OVRA_IMAGE_HSL32}) {
    for (int width : {1, 17, 70}) {
      // The vertical factor runs through 1, 2 and 3 independently of the horizontal one; factor 3
      // gives 1 and factor 5 gives 3.
      for (int factor : {1, 2, 3, 4, 5, 16, 19})
        ExpectBlocks(type, width, 3, factor, 1 + factor % 3);
    }
  }
}

TEST(ExpandThreads, LargeImage) { ExpectBlocks(OVRA_IMAGE_U16, 600, 401, 2, 3); }

TEST(Expand, SizeOfTheResult) {
  struct Case {
    const char* name;
    RectBounds bounds;
    int factor, width, height;
  };
  // Clipping {-5, -5, 3, 99} to the 5 by 4 image leaves 3 columns and 4 rows, doubled to 6 by 8.
  // Beside the image no column is left but all 4 rows are, hence 0 by 8. Reversed bounds count as
  // empty, not as swapped.
  for (const Case& c :
       {Case{"clipped", {-5, -5, 3, 99}, 2, 6, 8},
        Case{"a factor below 1 is 1", {0, 0, 5, 4}, -3, 5, 4},
        Case{"beside the image", {7, 0, 9, 4}, 2, 0, 8}, Case{"reversed", {4, 3, 1, 1}, 2, 0, 0}}) {
    const TestImage image = RandomImage<PixelU8>(5, 4);
    EXPECT_EQ(ExpandImpl(image, image, c.bounds, c.factor, c.factor), kSuccess) << c.name;
    EXPECT_EQ(std::pair(image->width, image->height), std::pair(c.width, c.height)) << c.name;
  }
}

TEST(Scaling, ARefusalLeavesTheImage) {
  const TestImage original = RandomImage<PixelComplex>(5, 4), image = original;
  const TestImage grey(OVRA_IMAGE_U8, 5, 4);
  EXPECT_EQ(Outcome(ovraScale(image, image, 2, 2, 0, kAll)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraScale(image, grey, 2, 2, 0, kAll)), kTypesDiffer);
  // The complex image is refused for its type two lines above, yet here the size fails first: the
  // order of the two checks is part of what is tested.
  EXPECT_EQ(Outcome(ovraScale(image, image, INT32_MAX, 2, 0, kAll)), kOutOfMemory);
  EXPECT_EQ(Outcome(ovraScale(image, grey, 2, 2, 2, kAll)), kBadScaleMode);
  // Mode 2 and height -1 are both wrong, and the rectangle's error has to win.
  EXPECT_EQ(Outcome(ovraScale(image, grey, 2, 2, 2, {0, 0, -1, 1})), kBadRectangle);
  EXPECT_EQ(Outcome(ovraResample(image, grey, 2, 2, 4, kAll)), kBadInterpolation);
  EXPECT_TRUE(SamePixels(image, original));
}

// One bright pixel with an overlay on it: wherever the pixel goes, the overlay must be.
TEST(Scaling, OverlaysFollowThePixelsAndTheCalibrationGoes) {
  const ScopedClasses<TestCalibration> classes;
  static constexpr Rect_struct kPart{.top = 3, .left = 4, .height = 12, .width = 10};
  using Image = GRImage_struct*;
  struct Case {
    const char* name;
    int (*call)(Image to, Image from);
    Point_struct expected;
  };
  // The pixel at (8, 9) lies at (4, 6) within kPart. Enlarging by 2 and 3 takes it to (8, 18),
  // steps of 2 and 3 to (2, 2), and steps of 0 count as 1. Resampling 10 by 12 to 20 by 6 doubles
  // x and halves y, which gives (8, 3).
  const Case cases[] = {
      {"larger", [](Image to, Image from) { return ovraScale(to, from, 2, 3, 0, kPart); }, {8, 18}},
      {"smaller", [](Image to, Image from) { return ovraScale(to, from, 2, 3, 1, kPart); }, {2, 2}},
      {"step 0", [](Image to, Image from) { return ovraScale(to, from, 0, 0, 1, kPart); }, {4, 6}},
      {"resampled",
       [](Image to, Image from) { return ovraResample(to, from, 20, 6, 0, kPart); },
       {8, 3}},
  };
  for (const Case& c : cases) {
    for (bool inPlace : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.name << (inPlace ? ", in place" : ""));
      const TestImage source(OVRA_IMAGE_U8, 30, 20), other;
      const TestImage& result = inPlace ? source : other;
      source.at<PixelU8>(8, 9) = 255;
      // A line from the pixel to itself, so its first point marks exactly that pixel.
      ThrowIfError(OverlayLine(source, {8, 9}, {8, 9}, {}));
      TestCalibration::Attach(source, 1);
      ASSERT_EQ(Outcome(c.call(result, source)), kSuccess);

      ASSERT_EQ(KindsOf(result), kInfoOverlays);
      const OverlayItem item = OverlayOf(result).groups.at(0).items.at(0);
      // An overlay may be moved by changing its points or its matrix, so the test compares the
      // point after the matrix is applied.
      EXPECT_NEAR(item.matrix(item.points[0]).x, c.expected.x, 1e-9);
      EXPECT_NEAR(item.matrix(item.points[0]).y, c.expected.y, 1e-9);
      EXPECT_EQ(result.at<PixelU8>(c.expected.x, c.expected.y), 255);
      // The source keeps its own calibration unless it was also the destination.
      EXPECT_EQ(bool(KindsOf(source) & kInfoCalibration), !inPlace);
    }
  }
}

TEST(Scaling, HostFunctions) {
  const TestImage source = Drawn({"1234", "5678", "9123"}), result;
  // Two elements give the left and top edge, and the rectangle then reaches to the end of the
  // image; an empty array means the whole image.
  const HostArray<int32_t> fromCorner{1, 1}, whole;
  HostError error;
  // From (1, 1) the rows are 678 and 123, and a horizontal step of 2 leaves 68 and 13.
  GW_Extract(source.ref(), result.ref(), fromCorner, 2, 1, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"68", "13"})));
  GW_Extract2(source.ref(), result.ref(), HostArray<int32_t>{1, 0, 3, 2}, 1, 1, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"23", "67"})));

  // A destination struct of zeros means in place, so the enlarged picture is expected in the image
  // passed as source.
  GW_GRImage_struct none{};
  GW_Expand(result.ref(), &none, whole, 2, 1, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"2233", "6677"})));

  ThrowIfError(OverlayLine(source, {0, 0}, {1, 1}, {}));
  GW_Resample(source.ref(), result.ref(), fromCorner, 6, 2, kResampleZeroOrder, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"667788", "112233"})));
  EXPECT_EQ(KindsOf(result), kInfoOverlays);
  // The result still carries overlays from the call before, so finding none shows that old ones go
  // too.
  GW_Resample2(source.ref(), result.ref(), whole, 8, 3, kResampleBilinear, /*scaleOverlays=*/0,
               &error);
  EXPECT_EQ(KindsOf(result), 0u);
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
