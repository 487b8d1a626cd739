/*
 * Sends images through the real clipboard and back, by way of both interfaces. The first test
 * follows one palette entry through every conversion; the second looks at what remains when the
 * bitmap is cut short or absent. Each step builds on what the one before left on the clipboard, so
 * their order matters.
 */
#include "platform/host/clipboard.h"

#include <array>

#include "gw/copy.h"
#include "ovra/copy.h"
#include "platform/services/images/palettes.h"
#include "testing/checks.h"

namespace {

TEST(ClipboardImages, GreyPixelsTravelWithTheirPalette) {
  const TestImage source = Drawn({"123", "321"}), grey, colour(OVRA_IMAGE_RGB32);
  std::array<RGB_struct, 256> palette{}, received;
  palette[3] = {.blue = 10, .green = 20, .red = 30, .alpha = 40};
  ASSERT_TRUE(ovraImageToClipboard(source, palette.data()));
  EXPECT_EQ(ovraClipboardToImage(grey, received.data()), 1);
  EXPECT_TRUE(SamePixels(grey, source));
  // The alpha of 40 is lost on the way, as a palette entry carries just red, green and blue.
  EXPECT_EQ(std::tuple(received[3].blue, received[3].red, received[3].alpha),
            std::tuple(10, 30, 0));

  const HostArray<PaletteEntry_struct> hostPalette;
  uint32_t found = 0;
  HostError error;
  GW_ClipboardToImage(grey.ref(), hostPalette, &found, &error);
  EXPECT_EQ(found, 1u);
  EXPECT_EQ(hostPalette.elements().at(3), (PaletteEntry_struct{30, 20, 10}));
  GW_ImageToClipboard(grey.ref(), hostPalette, &error);
  EXPECT_EQ(ovraClipboardToImage(colour, nullptr), 1);
  // The pixel at (2, 0) has the grey value 3, so in an RGB32 image it takes the red of entry 3.
  EXPECT_EQ(colour.at<PixelRGB32>(2, 0).red, 30);
  EXPECT_EQ(error.Take(), kSuccess);
}

TEST(ClipboardImages, WithoutAWholeBitmapThePixelsStay) {
  const TestImage original = RandomImage<PixelRGB32>(5, 3), image(OVRA_IMAGE_RGB32);
  ASSERT_TRUE(ovraImageToClipboard(original, nullptr));
  EXPECT_EQ(ovraClipboardToImage(image, nullptr), 1);
  {
    Clipboard clipboard;
    // One byte less than the whole bitmap is enough to make decoding fail.
    clipboard.SetBitmap({clipboard.bitmap().begin(), clipboard.bitmap().end() - 1});
  }
  EXPECT_EQ(Outcome(ovraClipboardToImage(image, nullptr)), kDataEndEarly);

  Clipboard().Empty();
  std::array<RGB_struct, 256> palette{};
  EXPECT_EQ(ovraClipboardToImage(image, palette.data()), -1);
  EXPECT_EQ(palette[200].green, 200);
  EXPECT_TRUE(SamePixels(image, original));
  // The clipboard is empty here, so this also shows that the type is checked before the bitmap is
  // looked for.
  EXPECT_EQ(Outcome(ovraClipboardToImage(TestImage(OVRA_IMAGE_I16), nullptr)), kTypeNotSupported);
}

}  // namespace
