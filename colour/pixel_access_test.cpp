/*
 * Runs the host calls for colour pixels on small images, once with 32 bits and once with wide
 * pixels. Each test fills an image from an array, changes a line and a pixel, and reads them back.
 * Errors are taken where one is expected, since the next check relies on a cleared error.
 */
#include "gw/pixels.h"
#include "platform/services/attachments/overlays.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

using Colours = std::vector<uint32_t>;

TEST(ColourAccess, PixelsOf32Bits) {
  const TestImage image(OVRA_IMAGE_RGB32);
  HostError error;
  // Gives the image an overlay, so that the check of KindsOf shows the array call removing it.
  ThrowIfError(OverlayLine(image, {0, 0}, {1, 1}, {}));
  GW_ArrayToColorImage(image.ref(), HostArray2D<uint32_t>(3, 2, {1, 2, 3, 4, 5, 6}), &error);
  EXPECT_EQ(KindsOf(image), 0u);
  GW_SetColorPixelValue(image.ref(), 1, 0, 0x0A0B0C0D, &error);
  // The image is 2 wide and 3 high, so x = 2 lies outside and the write is ignored without an
  // error.
  GW_SetColorPixelValue(image.ref(), 2, 0, 99, &error);
  // `upwards` is clipped to start at (0, 2). The list 7, 8 then fills (0, 2) and (0, 1) and runs
  // out, so (0, 0) keeps its 1.
  const PixelLine upwards{{0, 9}, {0, 0}}, downwards{{1, 0}, {1, 2}}, outside{{-9, -9}, {-1, -1}};
  GW_SetColorPixelLine(image.ref(), &upwards, HostArray<uint32_t>{7, 8}, &error);
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(image), (Colours{1, 0x0A0B0C0D, 8, 4, 7, 6}));

  const HostArray<uint32_t> line;
  GW_GetColorPixelLine(image.ref(), &downwards, line, &error);
  EXPECT_EQ(line.elements(), (Colours{0x0A0B0C0D, 4, 6}));
  GW_GetColorPixelLine(image.ref(), &outside, line, &error);
  EXPECT_EQ(line.elements(), Colours{});
  uint32_t colour;
  GW_GetColorPixelValue(image.ref(), 0, 2, &colour, &error);
  EXPECT_EQ(colour, 7u);
  EXPECT_EQ(error.Take(), kSuccess);
  GW_GetColorPixelValue(image.ref(), 2, 0, &colour, &error);
  EXPECT_EQ(error.Take(), kOutsideImage);
  // The 7 from the earlier read must not survive the failure.
  EXPECT_EQ(colour, 0u);
}

TEST(ColourAccess, WidePixelsNeedTheSecondVersions) {
  const TestImage image(OVRA_IMAGE_RGBU64);
  const RGBU64_struct a{1, 2, 3, 4}, b{5, 6, 7, 8}, c{9, 10, 11, 60000};
  const PixelLine row{{0, 0}, {2, 0}};
  HostError error;
  GW_ArrayToColorImage_v2(image.ref(), nullptr, HostArray2D<RGBU64_struct>(1, 3, {a, a, a}),
                          &error);
  // One element for a row of three changes the first pixel only.
  GW_SetColorPixelLine_v2(image.ref(), &row, nullptr, HostArray<RGBU64_struct>{b}, &error);
  GW_SetColorPixelValue_v2(image.ref(), 2, 0, 0, &c, &error);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelRGBU64>({{b, a, c}})));

  const HostArray<RGBU64_struct> line;
  uint32_t colour;
  RGBU64_struct wide;
  GW_GetColorPixelLine_v2(image.ref(), &row, nullptr, line, &error);
  GW_GetColorPixelValue_v2(image.ref(), 0, 0, &colour, &wide, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(line.elements().at(2).alpha, c.alpha);
  EXPECT_EQ(wide.red, b.red);

  // The first versions must refuse both a wide colour image and one without colour.
  for (const TestImage& refused : {image, TestImage(OVRA_IMAGE_FLOAT, 3, 1)}) {
    GW_GetColorPixelValue(refused.ref(), 0, 0, &colour, &error);
    EXPECT_EQ(error.Take(), kTypeNotSupported);
    GW_SetColorPixelLine(refused.ref(), &row, HostArray<uint32_t>{1}, &error);
    EXPECT_EQ(error.Take(), kTypeNotSupported);
    GW_ArrayToColorImage(refused.ref(), HostArray2D<uint32_t>(1, 1, {1}), &error);
    EXPECT_EQ(error.Take(), kTypeNotSupported);
  }
}

}  // namespace
