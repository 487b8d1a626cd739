/*
 * Pixels are set, read and filled in every type to pin down how numbers are converted and which
 * bytes move. Further tests cover points outside the image and the choice among the host's
 * arguments and outputs.
 */
#include <cmath>
#include <cstring>

#include "gw/pixels.h"
#include "ovra/pixels.h"
#include "testing/checks.h"

namespace {

float GreyAt(const GRImage_struct* image, Point_struct point) {
  PixelValue value;
  EXPECT_EQ(Outcome(ovraGetPixel(image, point, &value)), kSuccess);
  return value.grey;
}

TEST(PixelValue, GreyValuesLoseTheirFractionAndWrap) {
  struct Case {
    uint32_t type;
    float in, stored;
  };
  // The fraction goes first, then the low bits are kept: 300.7 becomes 300 and then 300 - 256 =
  // 44, and -40000 becomes -40000 + 65536 = 25536. 1e30f is a multiple of 65536 and so gives 0, as
  // NaN does. Float images store the value unchanged.
  for (const Case& c :
       {Case{OVRA_IMAGE_U8, 300.7f, 44}, Case{OVRA_IMAGE_U8, -1, 255}, Case{OVRA_IMAGE_U8, NAN, 0},
        Case{OVRA_IMAGE_U16, -1, 65535}, Case{OVRA_IMAGE_U16, 0x1p31f + 256, 256},
        Case{OVRA_IMAGE_U16, 1e30f, 0}, Case{OVRA_IMAGE_I16, -40000, 25536},
        Case{OVRA_IMAGE_I16, -7.9f, -7}, Case{OVRA_IMAGE_FLOAT, -7.9f, -7.9f}}) {
    const TestImage set = RandomImage(c.type, 3, 2), filled = set;
    EXPECT_TRUE(ovraSetPixel(set, {2, 1}, {.grey = c.in}));
    EXPECT_TRUE(ovraFillImage(filled, {.grey = c.in}, nullptr));
    EXPECT_EQ(GreyAt(set, {2, 1}), c.stored) << c.in;
    EXPECT_EQ(GreyAt(filled, {0, 1}), c.stored) << c.in;
  }
}

TEST(PixelValue, OtherTypesMoveTheirBytes) {
  for (uint32_t type :
       {OVRA_IMAGE_COMPLEX, OVRA_IMAGE_RGB32, OVRA_IMAGE_HSL32, OVRA_IMAGE_RGBU64}) {
    const TestImage image(type, 3, 2, /*border=*/2);
    const PixelValue in{.rgbU64 = {0x102, 0x304, 0x506, 0x708}};
    PixelValue out;
    ASSERT_TRUE(ovraSetPixel(image, {2, 1}, in) && ovraGetPixel(image, {2, 1}, &out));
    // Only the bytes of the image's own type are compared, since reading leaves the rest of `out`
    // unset.
    EXPECT_EQ(std::memcmp(&out, &in, BytesPerPixel(type)), 0) << type;
    EXPECT_EQ(std::memcmp(ovraGetPixelAddress(image, {2, 1}), &in, BytesPerPixel(type)), 0) << type;
  }
}

TEST(PixelValue, PointsOutsideTheImage) {
  // The border gives these points memory of their own, so they must be refused by the image's
  // size.
  const TestImage image(OVRA_IMAGE_U8, 3, 2, /*border=*/2);
  for (Point_struct point : {Point_struct{-1, 0}, {3, 0}, {0, -1}, {0, 2}}) {
    PixelValue value{.grey = 5};
    EXPECT_EQ(Outcome(ovraSetPixel(image, point, value)), kOutsideImage);
    EXPECT_EQ(Outcome(ovraGetPixel(image, point, &value)), kOutsideImage);
    // The 5 is gone because ovraGetPixel clears the value even when it fails.
    EXPECT_EQ(value.grey, 0);
    EXPECT_EQ(Outcome(ovraGetPixelAddress(image, point)), kSizesDiffer);
  }
  HostError error;
  // The host's setter moves the point to the nearest pixel, here (0, 1).
  GW_SetPixelValue(image.ref(), -3, 1000, 7, &error);
  EXPECT_TRUE(SamePixels(image, Drawn({"...", "7.."})));
  GW_SetPixelValue(TestImage().ref(), 0, 0, 7, &error);
  EXPECT_EQ(error.Take(), kOutsideImage);
}

TEST(PixelValue, TheHostGetsEveryOutputThatHoldsTheType) {
  struct Case {
    uint32_t type;
    int u8, u16, i16;
  };
  // A 1 marks an output that must stay untouched, and 200 fits every type.
  for (const Case& c : {Case{OVRA_IMAGE_U8, 200, 200, 200}, Case{OVRA_IMAGE_U16, 1, 200, 1},
                        Case{OVRA_IMAGE_I16, 1, 1, 200}, Case{OVRA_IMAGE_FLOAT, 1, 1, 1}}) {
    const TestImage image(c.type, 2, 1);
    uint8_t u8 = 1;
    uint16_t u16 = 1;
    int16_t i16 = 1;
    float value = 1;
    HostError error;
    GW_SetPixelValue(image.ref(), 1, 0, 200, &error);
    GW_GetPixelValue_v2(image.ref(), 1, 0, &u8, &u16, &i16, &value, &error);
    EXPECT_EQ(std::tuple(u8, u16, i16, value), std::tuple(c.u8, c.u16, c.i16, 200));
    GW_GetPixelValue(image.ref(), 1, 0, &u8, &i16, &value, &error);
    EXPECT_EQ(error.Take(), c.type == OVRA_IMAGE_U16 ? kTypeNotSupported : kSuccess);
  }
}

TEST(PixelValue, TheHostFillsWithTheValueOfTheType) {
  const TestImage mask = Drawn({".#"});
  const Complex_struct complexValue{1, 2};
  const RGBU64_struct wide{3, 4, 5, 6};
  const auto expectFilled = [&]<class P>(P, ValueOf<P> pixel, Status ofFirstVersion) {
    const TestImage image(P::kType, 2, 1);
    HostError error;
    // All four values are given and differ, so the pixel tells which was taken. The mask covers
    // only the second pixel, and the first must stay zero.
    GW_FillImage_v2(image.ref(), mask.ref(), 9, 0x01020304, &complexValue, &wide, &error);
    EXPECT_TRUE(SamePixels(image, ImageOf<P>({{ValueOf<P>{}, pixel}})));
    // Only the status matters here: the first version has no argument for RGBU64 and refuses U16
    // as well.
    GW_FillImage(image.ref(), nullptr, 9, 0x01020304, &complexValue, &error);
    EXPECT_EQ(error.Take(), ofFirstVersion);
  };
  expectFilled(PixelI16{}, 9, kSuccess);
  expectFilled(PixelU16{}, 9, kTypeNotSupported);
  expectFilled(PixelComplex{}, complexValue, kSuccess);
  // The colour's lowest byte comes first in memory, hence the reversed order.
  expectFilled(PixelHSL32{}, {4, 3, 2, 1}, kSuccess);
  expectFilled(PixelRGBU64{}, wide, kTypeNotSupported);
}

}  // namespace
