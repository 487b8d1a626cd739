/*
 * Checks the copying functions of both interfaces on tiny drawn images, where each digit is a grey
 * value. Besides the pixels, the tests cover blank host destinations, which mean work in place,
 * and attached data that must outlive a call that does not change its image.
 */
#include "ovra/copy.h"

#include "gw/copy.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

TEST(CopyExports, WholeImagesAndRectangles) {
  const TestImage source = Drawn({"123", "456"}), copy(OVRA_IMAGE_FLOAT), hostCopy;
  EXPECT_TRUE(ovraDuplicate(copy, source));
  // Takes "23" from the upper row and puts it at x 0, y 1, so the lower row changes from "456" to
  // "236".
  EXPECT_TRUE(ovraCopyRect(copy, source, {.top = 0, .left = 1, .height = 1, .width = 2}, {0, 1}));
  EXPECT_EQ(Outcome(ovraCopyRect(copy, source, {0, 0, -1, 1}, {0, 0})), kBadRectangle);
  HostError error;
  GW_Copy(copy.ref(), hostCopy.ref(), &error);
  EXPECT_TRUE(SamePixels(hostCopy, Drawn({"123", "236"})));
}

TEST(CopyExports, TheSecondImageIsLaidOverTheFirst) {
  const TestImage first = Drawn({"111", "111"}), second = Drawn({"23"}), mask = Drawn({".#"}),
                  result;
  // Only the corner counts: although height and width are 0, the second image is laid down in its
  // own size.
  const Rect_struct corner{.top = 1, .left = 0, .height = 0, .width = 0};
  EXPECT_TRUE(ovraImageToImage(first, second, result, &corner, mask, 0));
  // The mask ".#" lets just the 3 through, which lands at x 1, y 1.
  EXPECT_TRUE(SamePixels(result, Drawn({"111", "131"})));
  EXPECT_TRUE(ovraImageToImage(first, second, result, nullptr, nullptr, 0));
  EXPECT_TRUE(SamePixels(result, Drawn({"231", "111"})));

  const RectBounds right{1, 0, 3, 1}, below{0, 1, 2, 2};
  GW_GRImage_struct none{};
  HostError error;
  GW_ImageToImage(second.ref(), first.ref(), &right, &error);
  // The blank result sends the output into `first`, on top of what the call before wrote there.
  GW_ImageToImage2(first.ref(), second.ref(), &none, &below, mask.ref(), 0, &error);
  EXPECT_TRUE(SamePixels(first, Drawn({"123", "131"})));
}

TEST(CopyExports, AnImageThatIsNotWrittenKeepsWhatItHasLearnt) {
  const ScopedClasses<TestTemplate> classes;
  const TestImage image = Drawn({"12"});
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  EXPECT_TRUE(ovraImageToImage(image, Drawn({"3"}), TestImage(), nullptr, nullptr, 0));
  GW_GRImage_struct none{};
  HostError error;
  // A blank destination makes this a copy of the image onto itself, which must not drop the
  // template.
  GW_Copy(image.ref(), &none, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
}

TEST(CopyExports, AByteStream) {
  const TestImage image(OVRA_IMAGE_U8, 2, 1);
  // The first two bytes hold the upper 8 bits of two pixels and the third their low 4 bits, 3 and
  // 6: 0x12 and 3 give 0x123, 0x45 and 6 give 0x456.
  const uint8_t raw12[] = {0x12, 0x45, 0x63};
  EXPECT_EQ(Outcome(ovraMipiCsi2ByteStreamToImage(image, 0x2C, raw12, 2)), kDataEndEarly);
  EXPECT_EQ(Outcome(ovraMipiCsi2ByteStreamToImage(image, 0x2C, raw12, 3)), kSuccess);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelU16>({{0x123, 0x456}})));
}

}  // namespace
