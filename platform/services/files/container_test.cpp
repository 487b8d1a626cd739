/*
 * Writes images as containers, in the flat form and as ordinary files, reads them back, and
 * compares pixels, attributes and attachments. Reads go into the fixture's small U8 image, so a
 * change of type or size shows, and its border tells whether the target's own border survives.
 * Other cases feed damaged, missing or refused data and check both the status and what is left of
 * the target.
 */
#include "frame/objects/typed_array.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/files/image_files.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/files.h"

namespace {

constexpr uint32_t kAllThree = kInfoPatternTemplate | kInfoOverlays | kInfoCustomData;

class FileContainer : public testing::Test {
 protected:
  // Gives an I16 image one attachment of each kind, so that KindsOf is kAllThree until a read
  // takes something away.
  static TestImage Learnt(const std::string& text = "learnt") {
    TestImage image = RandomImage<PixelI16>(6, 3);
    TestTemplate::Attach(image, std::make_shared<std::string>(text));
    ThrowIfError(OverlayLine(image, {0, 0}, {3, 2}, {1, 2, 3, 0}, 1, "group"));
    ThrowIfError(WriteCustomData(image, "key", "data", 4));
    return image;
  }
  template <class Body>
  static Status Locked(GRImage_struct* image, Body body) {
    return WithImagesLocked({{image, Access::kWrite}}, body);
  }

  // The order of these members matters: `file` is made from `folder`, and `image`, declared last,
  // is destroyed while the class is still registered.
  const ScopedClasses<TestTemplate> classes;
  const TestFolder folder;
  const TestFile file = folder / "a.png";
  TestImage image{OVRA_IMAGE_U8, 1, 1, /*border=*/3};
};

TEST_F(FileContainer, KeepsEveryBitOfEveryType) {
  for (uint32_t type = 0; type < 8; ++type) {
    for (const TestImage& source :
         {RandomImage(type, 19, 4), TestImage(type, 2, 2), TestImage(type)}) {
      TypedArray1D<uint8_t> flat;
      // The flat form is appended, so the 42 must survive in front of it, and the container starts
      // at the second byte.
      flat.Append(42);
      ASSERT_EQ(FlattenImageToArray1D(source, flat.get()), kSuccess);
      EXPECT_EQ(flat[0], 42);
      ASSERT_EQ(UnflattenImage(image, std::span(flat).subspan(1)), kSuccess);
      EXPECT_TRUE(SamePixels(image, source)) << type;
      EXPECT_EQ(image->border, 3);
    }
  }
}

TEST_F(FileContainer, KeepsAttributesAndLearntObjects) {
  const std::string large(9'000'000, 'x');  // more than the PNG library takes unasked
  const TestImage source = Learnt(large);
  source->unit = 3, source->xStep = 0.5f, source->yStep = 2;
  ASSERT_EQ(SetOffset(source, -4, 5), kSuccess);
  ASSERT_EQ(SetBitDepth(source, 12), kSuccess);
  const std::vector<uint8_t> descriptor{1, 2, 3};
  ASSERT_EQ(WriteImageAndDescriptorInfo(file, source, descriptor), kSuccess);

  std::vector<uint8_t> read;
  ASSERT_EQ(Locked(image, [&] { return ReadImageAndDescriptorInfo(file, image, &read); }),
            kSuccess);
  EXPECT_EQ(read, descriptor);
  EXPECT_TRUE(SamePixels(image, source));
  ASSERT_EQ(KindsOf(image), kAllThree);
  EXPECT_TRUE(*TestTemplate::PayloadOf(image) == large);
  uint32_t depth = 0;
  EXPECT_EQ(GetBitDepth(image, &depth), kSuccess);
  // 0.5 and 2 are exact in binary, so these floats can be compared for equality.
  EXPECT_EQ(std::tuple(depth, image->xOffset, image->yOffset, image->unit, image->xStep),
            std::tuple(12u, -4, 5, 3u, 0.5f));

  ImageFileInfo info;
  ASSERT_EQ(zrlumsvc_GetFileInfo(file, &info), kSuccess);
  // The pixel format is I16 although the PNG itself holds unsigned greys, because the own header
  // names the type.
  EXPECT_EQ(std::tuple(info.typeName, info.pixelFormat, info.scale.unit, info.scale.yStep),
            std::tuple("PNG", OVRA_FILE_I16, 3u, 2.f));
}

TEST_F(FileContainer, WhatAReadLeavesOfTheImagesOwnAttachments) {
  image = Learnt();
  const TestImage before = image;
  // The signature is right and the rest is not a chunk, so the failure comes only after the file
  // has passed for a PNG.
  file.Write("\x89PNG\r\n\x1A\n and no more");
  // A function pointer carries no default arguments, hence the explicit nullptr for the palette.
  for (const auto read : {ReadImage, ReadImageAndLumenoInfo}) {
    EXPECT_EQ(Locked(image, [&] { return read(image, file, nullptr); }), kBadFileFormat);
    EXPECT_EQ(Locked(image, [&] { return read(image, folder / "no", nullptr); }), kCannotReadFile);
  }
  EXPECT_TRUE(SamePixels(image, before));
  EXPECT_EQ(KindsOf(image), kAllThree);

  ASSERT_EQ(WriteImage(Drawn({"12"}), file, "BMP"), kSuccess);
  ASSERT_EQ(Locked(image, [&] { return ReadImage(image, file); }), kSuccess);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelI16>({{1, 2}})));
  // New pixels make the learnt template void, while ReadImage lets the overlay and the custom data
  // stay.
  EXPECT_EQ(KindsOf(image), kInfoOverlays | kInfoCustomData);

  // The other reader takes over the file's type and attachments. A BMP has none, so the image ends
  // as U8 with nothing attached.
  ASSERT_EQ(Locked(image, [&] { return ReadImageAndLumenoInfo(image, file); }), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"12"})));
  EXPECT_EQ(KindsOf(image), 0u);
}

TEST_F(FileContainer, AnObjectThatCannotBeLoadedFailsTheWholeRead) {
  static constexpr ExtraInfoClass kOlder{.id = kTestTemplateClass.id,
                                         .version = 0x100000,
                                         .tooNew = kTrackingDataTooNew,
                                         .learntFromPixels = true};
  // Written before `older` is registered, so that the file holds an object of the fixture's class.
  ASSERT_EQ(Common_WriteImageAndLumenoInfo(Learnt(), file), kSuccess);
  const ScopedClasses<PXExtraInfo<kOlder, std::shared_ptr<std::string>>> older;
  EXPECT_EQ(ReadImageAndLumenoInfo(image, file), kTrackingDataTooNew);
  EXPECT_TRUE(SamePixels(image, Drawn({"."})));
  EXPECT_EQ(KindsOf(image), 0u);
  // ReadImage succeeds on the same file, as it does not bring in the attachments.
  EXPECT_EQ(ReadImage(image, file), kSuccess);
}

TEST_F(FileContainer, NoDamageGoesUnnoticed) {
  TypedArray1D<uint8_t> flat;
  ASSERT_EQ(Common_WriteImageAndLumenoInfoString(Learnt(), flat.get()), kSuccess);
  // Each round tries the first i bytes alone, beginning with none, and then the whole with one bit
  // of byte i flipped. In a chunk's name that bit is the case of a letter, which decides whether a
  // reader may pass over the chunk.
  for (size_t i = 0; i < flat.size(); ++i) {
    EXPECT_EQ(UnflattenImage(image, std::span(flat).first(i)), kBadFileFormat) << i;
    flat[i] ^= 0x20;
    EXPECT_EQ(UnflattenImage(image, flat), kBadFileFormat) << i;
    flat[i] ^= 0x20;
  }
}

TEST_F(FileContainer, PlainPngCarriesTheBitDepthThatScalesAConversion) {
  // With 12 bits 4095 is full scale and becomes 255, and 16 becomes 1. Taken as 16 bits, 4095
  // would come out near 16.
  const auto source = ImageOf<PixelU16>({{4095, 16}});
  ASSERT_EQ(SetBitDepth(source, 12), kSuccess);
  ASSERT_EQ(WriteImage(source, file, "PNG"), kSuccess);
  ASSERT_EQ(ReadImage(image, file), kSuccess);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelU8>({{255, 1}})));

  // Colours of 16 bits become greys of 15.
  const TestImage greys(OVRA_IMAGE_I16);
  ASSERT_EQ(WriteImage(RandomImage<PixelRGBU64>(2, 1), file, "PNG"), kSuccess);
  ASSERT_EQ(ReadImage(greys, file), kSuccess);
  EXPECT_EQ(BitDepthOf(greys), 15u);
}

}  // namespace
