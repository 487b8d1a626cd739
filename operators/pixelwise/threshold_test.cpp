/*
 * Compares the threshold with a rule written out pixel by pixel, then pins single values at the
 * range's edges, the recorded bit depth and the refusals. Most checks run source and destination
 * both apart and as one image, or use a single pixel whose result can be read from a table.
 */
#include "operators/pixelwise/threshold.h"

#include <cmath>

#include "testing/checks.h"

namespace {

TEST(Threshold, AgreesWithThePlainRule) {
  ForEachGreyType([]<class P>(P) {
    // The end has to leave room above it in the type: 20000 would be limited to 255 on U8, and no
    // pixel could lie above the range.
    const float high = sizeof(ValueOf<P>) == 2 ? 20000 : 200;
    for (const auto& [width, height] : {std::pair{1, 3}, {64, 2}, {101, 3}, {1031, 520}}) {
      for (const bool replace : {false, true}) {
        // The result starts with a size of its own, so the call has to resize it.
        const TestImage source = RandomImage<P>(width, height), result(P::kType, 5, 5);
        const TestImage expected = GeneratedImage<P>(width, height, [&](int x, int y) {
          const float pixel = source.at<P>(x, y);
          return pixel < 10 || pixel > high ? 0 : replace ? 7 : pixel;
        });
        ASSERT_EQ(ThresholdImpl(source, result, {10, high, 7, replace}), kSuccess);
        EXPECT_TRUE(SamePixels(result, expected)) << "width " << width;
        // Comes last because it overwrites the source, from which the expected image was made.
        ASSERT_EQ(ThresholdImpl(source, source, {10, high, 7, replace}), kSuccess);
        EXPECT_TRUE(SamePixels(source, expected)) << "in place, width " << width;
      }
    }
  });
}

TEST(Threshold, EdgesOfTheRange) {
  struct Case {
    const char* name;
    uint32_t type;
    ThresholdRange range;
    float in, out;
  };
  // The same end of 10.9 keeps a U8 pixel of 10, since it is cut to 10, but drops a float pixel of
  // 10. NaN pixels occur only in float cases, as an integer could not hold them.
  const Case cases[] = {
      {"the upper end is inside", OVRA_IMAGE_U8, {10, 20, 0, false}, 20, 20},
      {"ends lose their fraction", OVRA_IMAGE_U8, {10.9f, 20, 0, false}, 10, 10},
      {"but not on floats", OVRA_IMAGE_FLOAT, {10.9f, 20, 0, false}, 10, 0},
      {"ends are limited", OVRA_IMAGE_U8, {300, 400, 9, true}, 255, 9},
      {"a new value is limited", OVRA_IMAGE_U8, {0, 9, 300, true}, 5, 255},
      {"and cut toward zero", OVRA_IMAGE_I16, {0, 9, -1.5f, true}, 5, -1},
      {"a reversed range is empty", OVRA_IMAGE_U16, {20, 10, 9, true}, 15, 0},
      {"I16 is signed", OVRA_IMAGE_I16, {-100, -1, 0, false}, -100, -100},
      {"U16 is not", OVRA_IMAGE_U16, {100, 65535, 0, false}, 40000, 40000},
      {"a NaN end counts as 0", OVRA_IMAGE_I16, {NAN, 5, 1, true}, -1, 0},
      {"a NaN pixel is kept", OVRA_IMAGE_FLOAT, {0, 1, 0, false}, NAN, NAN},
      {"but not replaced", OVRA_IMAGE_FLOAT, {0, 1, 9, true}, NAN, 0},
  };
  for (const Case& c : cases) {
    ForGreyType(c.type, [&]<class P>(P) {
      const TestImage image = ImageOf<P>({{ValueOf<P>(c.in)}});
      EXPECT_EQ(ThresholdImpl(image, image, c.range), kSuccess) << c.name;
      EXPECT_TRUE(SamePixels(image, ImageOf<P>({{ValueOf<P>(c.out)}}))) << c.name;
    });
  }
}

TEST(Threshold, BitDepthFollowsTheNewValue) {
  struct Case {
    uint32_t type, before;
    float newValue;
    bool replace;
    uint32_t after;
  };
  // 1000 takes 10 bits; 70 takes 7 and is recorded as 8; -300 takes 9. The depth of 12 stays where
  // pixels keep their values or the new value is 0, and an I16 image at 0 stays at 0.
  const Case cases[] = {
      {OVRA_IMAGE_U16, 0, 1000, true, 10},   {OVRA_IMAGE_U16, 12, 70, true, 8},
      {OVRA_IMAGE_U16, 12, 1000, false, 12}, {OVRA_IMAGE_U16, 12, 0, true, 12},
      {OVRA_IMAGE_I16, 0, 1000, true, 0},    {OVRA_IMAGE_I16, 12, -300, true, 9},
  };
  for (const Case& c : cases) {
    const TestImage source(c.type, 2, 2), result(c.type);
    ASSERT_EQ(SetBitDepth(source, c.before), kSuccess);
    ASSERT_EQ(ThresholdImpl(source, result, {0, 1, c.newValue, c.replace}), kSuccess);
    uint32_t depth;
    ASSERT_EQ(GetBitDepth(result, &depth), kSuccess);
    EXPECT_EQ(depth, c.after) << "case " << &c - cases;
  }
}

TEST(Threshold, ChecksTypesUnlessTheSourceIsEmpty) {
  const TestImage grey(OVRA_IMAGE_U8, 2, 2), colour(OVRA_IMAGE_RGB32, 3, 3);
  EXPECT_EQ(ThresholdImpl(nullptr, grey, {}), kNotAnImage);
  EXPECT_EQ(ThresholdImpl(colour, grey, {}), kTypeNotSupported);
  EXPECT_EQ(ThresholdImpl(grey, colour, {}), kTypesDiffer);
  // The refusal above must not have resized the destination. The empty source that follows is
  // accepted in spite of the different type and does resize it.
  EXPECT_EQ(colour->width, 3);
  EXPECT_EQ(ThresholdImpl(TestImage(), colour, {}), kSuccess);
  EXPECT_EQ(colour->width, 0);
}

}  // namespace
