/*
 * Checks the image functions through their public calls: shapes and failures, resizing, the list
 * of live images, borders, copies, swaps, rectangles and masks. Small images are drawn as strings
 * with one character per pixel, where a dot is 0, and results are compared with such drawings.
 * Borders are checked by turning them into ordinary pixels first. Other tests look at what reused
 * memory may leave behind, and at how many new pages it saves.
 */
#include "platform/services/images/images.h"

#include <malloc.h>
#include <sys/resource.h>

#include <thread>

#include "platform/services/images/image_list.h"
#include "testing/checks.h"

namespace {

// The pixels of a U8 image with its border, as an image.
TestImage PixelsAndBorder(const TestImage& image) {
  // Shifts the coordinates so that (-border, -border) becomes (0, 0): a 2 x 2 image with border 3
  // gives 8 x 8.
  const int border = image->border;
  return GeneratedImage<PixelU8>(
      image->width + 2 * border, image->height + 2 * border,
      [&](int x, int y) { return image.at<PixelU8>(x - border, y - border); });
}

TEST(Images, RowsAreAlignedAndEveryBorderPixelHasItsOwnPlace) {
  for (uint32_t type = 0; type < 8; ++type) {
    // At one byte per pixel, 58 with border 3 fills a line of 64 bytes exactly. In the last pair
    // the border is far wider than the image.
    for (const auto& [width, border] : {std::pair{1, 0}, {58, 3}, {1024, 0}, {5, 50}}) {
      const TestImage image(type, width, 2, border);
      EXPECT_EQ(uintptr_t(image->pixels) % 64, 0u);
      EXPECT_EQ(image->pixelsPerLine * BytesPerPixel(type) % 64, 0);
      EXPECT_GE(image->pixelsPerLine, width + 2 * border);
      void* corner;
      ASSERT_EQ(GetImagePixel(image, -border, -border, &corner), kSuccess);
      EXPECT_EQ(*static_cast<uint8_t*>(corner), 0);
      // The image has two rows, so 1 + border is the last row of the border. The first byte of the
      // first corner and the last byte of this one are the outermost bytes that belong to the
      // image.
      ASSERT_EQ(GetImagePixel(image, width + border - 1, 1 + border, &corner), kSuccess);
      EXPECT_EQ(static_cast<uint8_t*>(corner)[BytesPerPixel(type) - 1], 0);
      EXPECT_EQ(GetImagePixel(image, width + border, 0, &corner), kOutsideImageAndBorder);
    }
  }
  // Starts as something other than null, so that the null below must come from the call.
  void* address = &address;
  EXPECT_EQ(GetImagePixel(TestImage(OVRA_IMAGE_U8, 0, 0, 3), 0, 0, &address), kSuccess);
  EXPECT_EQ(address, nullptr);
}

TEST(Images, UnusableShapesGiveCodesAndChangeNothing) {
  struct Case {
    uint32_t type;
    int width, height, border;
    Status status;
  };
  // Type 8 is the first after the eight valid ones. The large sizes must be refused without
  // wrapping: a border of INT32_MAX on both sides does not fit in an int, and 1 << 30 squared is
  // already 2^60 pixels.
  const Case cases[] = {
      {8, 1, 1, 0, kTypeNotSupported},
      {OVRA_IMAGE_U8, -1, 1, 0, kSizesDiffer},
      {OVRA_IMAGE_U8, 1, 1, -1, kSizesDiffer},
      {OVRA_IMAGE_U8, 1, 1, INT32_MAX, kOutOfMemory},
      {OVRA_IMAGE_COMPLEX, INT32_MAX, INT32_MAX, 0, kOutOfMemory},
      {OVRA_IMAGE_COMPLEX, 1 << 30, 1 << 30, 0, kOutOfMemory},
  };
  for (const Case& c : cases) {
    const TestImage image = Drawn({"12"});
    // Starts as a live image, to show that a failed NewImage sets it to null. The image itself is
    // still needed below.
    GRImage_struct* made = image;
    EXPECT_EQ(NewImage(&made, c.type, c.width, c.height, c.border), c.status);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(ReconstructImage(image, c.type, c.width, c.height, c.border), c.status);
    EXPECT_TRUE(SamePixels(image, Drawn({"12"})));
  }
}

TEST(Images, ResizeKeepsOrClearsThePixels) {
  const TestImage image = Drawn({"123", "456", "789"});
  const void* const address = image->pixels;
  // Only the height shrinks, so the upper two rows stay where they are.
  ASSERT_EQ(ResizeImage(image, 3, 2), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"123", "456"})));
  // Another width moves the rows, so all is cleared, and growing back does not return the old
  // digits.
  ASSERT_EQ(ResizeImage(image, 2, 1), kSuccess);
  ASSERT_EQ(ResizeImage(image, 3, 3), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"...", "...", "..."})));
  // The buffer had room for 3 x 3 from the start and is reused.
  EXPECT_EQ(image->pixels, address);

  // Only the pixels 1 and 2 lie in both sizes; the third column is new and 0.
  const TestImage kept = Drawn({"12", "34"});
  ASSERT_EQ(ResizeImagePreserveData(kept, 3, 1), kSuccess);
  EXPECT_TRUE(SamePixels(kept, Drawn({"12."})));
}

TEST(Images, ATypeWrittenIntoTheHeaderGetsItsBufferAtTheNextResize) {
  const TestImage image(OVRA_IMAGE_U8, 100, 100);
  // Width and height stay the same, so only the layout's pixel size tells Reshape that the old
  // buffer does not fit.
  image->type = OVRA_IMAGE_COMPLEX;
  ASSERT_EQ(ResizeImage(image, 100, 100), kSuccess);
  EXPECT_TRUE(SamePixels(image, TestImage(OVRA_IMAGE_COMPLEX, 100, 100)));
}

TEST(Images, OnlyLiveImagesAreKnown) {
  GRImage_struct* image;
  ASSERT_EQ(NewImage(&image, OVRA_IMAGE_U8, 1, 1, 0), kSuccess);
  // Holds the address beyond the image's life, for the stale case below.
  const GW_GRImage_struct reference{image};
  EXPECT_TRUE(IsImage(image));
  EXPECT_EQ(DisposeImage(image), kSuccess);
  EXPECT_FALSE(IsImage(image));
  // A second disposal gives a code, so the address has to be looked up before anything behind it
  // is used.
  EXPECT_EQ(DisposeImage(image), kNotAnImage);
  EXPECT_EQ(GW_GWDTToGRImage(&reference, &image), kNotAnImage);
  EXPECT_EQ(image, nullptr);
}

TEST(ImageListThreads, ListingIsSafeWhileOthersCreateAndDispose) {
  const TestImage named(OVRA_IMAGE_U16, 4, 5, 6);
  // 100 bytes are cut to 79, which leaves room for the final zero in the record's 80.
  ASSERT_EQ(SetImageName(named, std::string(100, 'n')), kSuccess);
  // Creates and disposes without pause until its destructor, which runs before that of `named`,
  // asks it to stop and joins it.
  const std::jthread other([](std::stop_token stop) {
    while (!stop.stop_requested()) TestImage(OVRA_IMAGE_U8, 3, 3);
  });
  for (int round = 0; round < 200; ++round) {
    Array1D list;
    ASSERT_EQ(GetAllImageInfo(&list), kSuccess);
    const std::span records(static_cast<const ListedImage*>(list.storage), list.count);
    // However many short-lived images a round catches, the named one must be there exactly once,
    // with its border.
    EXPECT_EQ(1, std::ranges::count_if(records, [](const ListedImage& record) {
                return record.name == std::string(79, 'n') && record.border == 6;
              }));
    ASSERT_EQ(DisposeArray1DBytes(&list), kSuccess);
  }
}

TEST(Images, BordersRepeatMirrorAndFill) {
  const TestImage image = WithBorder(Drawn({"12", "34"}), 3);
  // The border is wider than the image, so the reflection has to turn again: columns -3 to -1 of
  // the row 34 read 4, 4, 3.
  ASSERT_EQ(MirrorBorder(image), kSuccess);
  EXPECT_TRUE(
      SamePixels(PixelsAndBorder(image), Drawn({"44334433", "44334433", "22112211", "22112211",
                                                "44334433", "44334433", "22112211", "22112211"})));
  ASSERT_EQ(ResizeBorder(image, 1), kSuccess);
  ASSERT_EQ(CopyBorder(image), kSuccess);
  EXPECT_TRUE(SamePixels(PixelsAndBorder(image), Drawn({"1122", "1122", "3344", "3344"})));
  const uint8_t nine = 9;
  ASSERT_EQ(FillBorder(image, &nine), kSuccess);
  // Leaves the nines of the border, which shows that ClearImage touches only the image's own
  // pixels.
  ASSERT_EQ(ClearImage(image), kSuccess);
  EXPECT_TRUE(SamePixels(PixelsAndBorder(image), Drawn({"9999", "9..9", "9..9", "9999"})));
}

TEST(Images, ADuplicateHasTheWiderBorderAndNoOldPixelsInIt) {
  const TestImage source = WithBorder(Drawn({"5"}), 1),
                  copy = WithBorder(RandomImage<PixelU16>(90, 9), 2);
  source->xStep = 0.5f;
  ASSERT_EQ(CopyBorder(source), kSuccess);
  ASSERT_EQ(DuplicateImage(source, copy), kSuccess);
  EXPECT_TRUE(
      SamePixels(PixelsAndBorder(copy), Drawn({".....", ".555.", ".555.", ".555.", "....."})));
  EXPECT_EQ(copy->xStep, 0.5f);
}

TEST(Images, LargeCopiesAreWhole) {
  const TestImage source = RandomImage<PixelU16>(1501, 1400), copy(OVRA_IMAGE_U16);
  ASSERT_EQ(CopyImagePixels(source, copy), kSuccess);
  EXPECT_TRUE(SamePixels(copy, source));
  // A change of width clears all pixels, so the result equals a new image.
  ASSERT_EQ(ResizeImage(copy, 1400, 1400), kSuccess);
  EXPECT_TRUE(SamePixels(copy, TestImage(OVRA_IMAGE_U16, 1400, 1400)));
}

TEST(Images, ANewOneHasNothingOfThoseBeforeIt) {
  for (const int side : {9, 200, 1000, 2100}) {
    // Fills and releases images of the same size, so that the next one may get memory with old
    // values in it.
    for (int round = 0; round < 2; ++round) RandomImage<PixelU8>(side, side);
    const TestImage image(OVRA_IMAGE_U8, side, side), copy(OVRA_IMAGE_U8, 0, 0, 2);
    EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(image), 0), side * side);
    RandomImage<PixelU8>(side, side);
    // The copy keeps its border of 2, which no source pixel covers, so it must have been cleared
    // apart from the pixels.
    ASSERT_EQ(CopyImagePixels(image, copy), kSuccess);
    const TestImage whole = PixelsAndBorder(copy);
    EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(whole), 0), whole->width * whole->height);
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Images, TheMemoryOfReleasedOnesServesTheNext) {
  // As at the start of a process: malloc has yet to see how much is freed and needed again.
  mallopt(M_MMAP_THRESHOLD, 128 << 10);
  // Setting either threshold also stops glibc from adjusting them by itself. Blocks from 131072
  // bytes on then come from mmap by default: images of side 1100 lie above that, those of 320 with
  // 102400 bytes below.
  mallopt(M_TRIM_THRESHOLD, 128 << 10);
  // Counts the minor page faults of this thread alone, which is how first use of a new page shows.
  const auto newPages = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_minflt;
  };
  for (const auto& [side, count] : {std::pair(90, 100), {200, 300}, {320, 5}, {1100, 3}}) {
    int64_t before = 0;
    for (int round = 0; round < 4; ++round) {
      // Taken anew in each round, so only the last is measured; the three before it warm up the
      // memory.
      before = newPages();
      std::vector<TestImage> images;
      for (int i = 0; i < count; ++i) {
        // Widths differ by up to 8, so reuse must not depend on equal sizes.
        images.emplace_back(OVRA_IMAGE_U8, side - i % 9, side);
        ASSERT_EQ(ClearImage(images.back()), kSuccess);
      }
    }
    // Five images of side 320 fill 125 pages, and fewer than 12 may be new.
    const int pages = count * side * side / 4096;
    EXPECT_LT(newPages() - before, pages / 10) << count << " of " << side;
  }
}
#endif

TEST(Images, SwapExchangesAllButTheName) {
  const TestImage a = Drawn({"12"}), b(OVRA_IMAGE_U16, 1, 1, 4);
  ASSERT_EQ(SetBitDepth(b, 12), kSuccess);
  ASSERT_EQ(SetImageName(a, "a"), kSuccess);
  ASSERT_EQ(SwapImages(a, b), kSuccess);
  uint32_t depth;
  ASSERT_EQ(GetBitDepth(a, &depth), kSuccess);
  // Bit depth and border have come over from `b`, while the name below stayed.
  EXPECT_EQ(depth, 12u);
  EXPECT_EQ(a->border, 4);
  EXPECT_EQ(GetImageName(a), "a");
  EXPECT_TRUE(SamePixels(b, Drawn({"12"})));
}

TEST(Images, RectanglesAreClippedAndMayOverlap) {
  struct Case {
    RectBounds bounds;
    Point_struct to;
    TestImage expected;
  };
  // In the first case rows move down over their own source: copying from the top would read row 1
  // after it became 412. In the third only pixel (0, 0) exists within the bounds, and it lands at
  // (2, 2). The last has a width that does not fit in an int and changes nothing.
  const Case cases[] = {
      {{0, 0, 3, 3}, {1, 1}, Drawn({"123", "412", "745"})},
      {{0, 0, 3, 3}, {-1, -1}, Drawn({"563", "896", "789"})},
      {{-1, -1, 1, 1}, {1, 1}, Drawn({"123", "456", "781"})},
      {{INT32_MIN, 0, INT32_MAX, 3}, {INT32_MAX, 0}, Drawn({"123", "456", "789"})},
  };
  for (const Case& c : cases) {
    const TestImage image = Drawn({"123", "456", "789"});
    ASSERT_EQ(CopyImageRect(image, c.bounds, image, c.to), kSuccess);
    EXPECT_TRUE(SamePixels(image, c.expected)) << "case " << &c - cases;
  }
}

TEST(Images, MasksLieAtTheirOffset) {
  const TestImage image = Drawn({"1111", "1111"}), mask = Drawn({"#.#", "###"});
  const uint8_t seven = 7;
  // Mask column 1 falls on image column 0, and mask row 0 on image row 1. So the dot spares the
  // first pixel and the # after it sets the second; the lower mask row falls outside.
  ASSERT_EQ(SetOffset(mask, -1, 1), kSuccess);
  ASSERT_EQ(FillMaskedImage(image, mask, &seven), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"1111", "1711"})));
  ASSERT_EQ(SetOffset(mask, INT32_MAX, 0), kSuccess);
  EXPECT_EQ(CalcMaskPart(*image.get(), *mask.get()).height, 0);

  // The mask is the image itself, shifted by one. Pixel 0 sets pixel 1, and that new 7 must not
  // count as mask for pixel 2.
  const TestImage own = Drawn({"1...."});
  ASSERT_EQ(SetOffset(own, 1, 0), kSuccess);
  ASSERT_EQ(FillMaskedImage(own, own, &seven), kSuccess);
  EXPECT_TRUE(SamePixels(own, Drawn({"17..."})));
}

TEST(Images, ThePastedImageMayBeTheResult) {
  const TestImage first = Drawn({"1111", "1111"}), second = Drawn({"234"}), mask = Drawn({".#"});
  ASSERT_EQ(SetOffset(mask, 1, 0), kSuccess);
  // Only the top left corner of the bounds matters. The mask's offset counts from the second
  // image: its # covers pixel 2 there, the 4, which goes to column 1 + 2 = 3. The second image
  // must be read before it becomes the 4 x 2 result.
  ASSERT_EQ(ImageToImage(first, second, second, {1, 1, 0, 0}, mask), kSuccess);
  EXPECT_TRUE(SamePixels(second, Drawn({"1111", "1114"})));
  // Laid at (-3, -1), only the second image's pixel (3, 1), the 4, meets the first, at (0, 0).
  ASSERT_EQ(ImageToImage(first, second, nullptr, {-3, -1, 0, 0}, nullptr), kSuccess);
  EXPECT_TRUE(SamePixels(first, Drawn({"4111", "1111"})));
}

}  // namespace
