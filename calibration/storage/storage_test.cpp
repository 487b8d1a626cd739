/*
 * Checks that a calibration survives being stored and read, that the stored layouts keep their
 * versions and sizes, and that damaged or forged bytes give an error code or a usable result.
 * Stored takes the attachments of an image as bytes, which the tests compare, alter and load into
 * another image. Conversions reduces a calibration to numbers, so two images can be compared by
 * how they convert points. Most damage is done at byte positions, so those tests depend on the
 * order of the stored fields.
 */
#include "calibration/data/correction_table.h"
#include "calibration/storage/attached.h"
#include "ovra/files.h"
#include "ovra/images.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/attachments/stored_attachments.h"
#include "testing/calibration_kinds.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/files.h"
#include "testing/regions.h"

namespace {

// The results and flags of a lattice of points, there and back.
std::vector<double> Conversions(const GRImage_struct* image) {
  const ImageCalibrationView view(image);
  std::vector<double> numbers;
  // Covers x from 0 to 76.5 and y from 0 to 58.5: point 37 is (59.5, 19.5). Each point adds three
  // numbers per direction, 600 in all.
  for (int i = 0; i < 100; ++i) {
    PointDouble point = {i % 10 * 8.5, i / 10 * 6.5};
    for (const Towards direction : {Towards::kRealWorld, Towards::kPixels}) {
      // The way back starts from the result of the way there, so an error in either shows.
      const bool valid = TransformPointByCalibration(point, view, direction, WorldUnits::kReal);
      numbers.insert(numbers.end(), {point.x, point.y, double(valid)});
    }
  }
  return numbers;
}

StoredAttachments Stored(const GRImage_struct* image) {
  StoredAttachments stored;
  // EXPECT and not ASSERT, which cannot be used in a function that returns a value.
  EXPECT_EQ(SaveAttachments(image, &stored), kSuccess);
  return stored;
}

TEST(StoredCalibration, EveryKindConvertsToTheSameBits) {
  const TestFolder folder;
  int number = 0;
  for (const TestImage& image : AllCalibrationKinds()) {
    SCOPED_TRACE(number++);
    const TestImage read;
    ASSERT_TRUE(ovraWriteLumenoFile(image, folder / "a.png", nullptr));
    ASSERT_EQ(Outcome(ovraReadLumenoFile(read, folder / "a.png", nullptr, nullptr)), kSuccess);
    ASSERT_TRUE(ImageCalibrationView(read).IsCalibrated());
    // Compares without a tolerance: a calibration that is read must give exactly the same doubles.
    EXPECT_EQ(Conversions(read), Conversions(image));
    EXPECT_EQ(Stored(read).objects[0].size(), Stored(image).objects[0].size());
    EXPECT_EQ(ImageCalibrationView(read).AxisTurn(), ImageCalibrationView(image).AxisTurn());
  }
}

TEST(StoredCalibration, TheLayoutsAreFixed) {
  constexpr size_t kHeader = 20;  // the class and its version
  const TestImage image(OVRA_IMAGE_U8, 4, 4);
  const auto versionAndSize = [&] {
    const std::vector<uint8_t> bytes = Stored(image).objects.at(0);
    // The version follows the 16 bytes of the class, lowest byte first: 00 50 08 00 gives 8 << 16
    // | 0x50 << 8, or 0x85000. The lowest and the highest byte are left out.
    return std::pair(bytes[18] << 16 | bytes[17] << 8, bytes.size() - kHeader);
  };
  ASSERT_TRUE(ovraSetSimpleCalibration(image, 1, 1, nullptr, nullptr));
  // The last term is the filled table: 16 pixels at 24 bytes each.
  EXPECT_EQ(versionAndSize(), std::pair(0x60000, size_t{240 + 56 + 16 * 24}));
  ASSERT_TRUE(ovraCopyCalibrationInfo(image, image));
  // Copying adds an offset, even onto the image itself: 12 bytes for its flag and corner, and the
  // newer version.
  EXPECT_EQ(versionAndSize(), std::pair(0x85000, size_t{12 + 240 + 56 + 16 * 24}));
  ASSERT_TRUE(ovraSetSimpleCalibration2(image, nullptr));
  // The 13 are the offset's 12 bytes and the one-byte presence flag of a model.
  EXPECT_EQ(versionAndSize(), std::pair(0x110000, size_t{13 + 25 + 132 + 387 + 6}));
}

TEST(StoredCalibration, AModelWhoseImageSizeHasGrownIsRefused) {
  const TestImage image = kSmallTarget.Picture();
  ASSERT_TRUE(ovraLearnPerspectiveCalibration(image, image, SceneView(kSmallTarget).points()));
  // 80 and 60 as 32-bit numbers, lowest byte first. Bytes 2 and 6 are the third of each, so 0xFF
  // there turns a width of 80 into 16'711'760.
  constexpr std::array<uint8_t, 8> kSize = {80, 0, 0, 0, 60, 0, 0, 0};
  for (const int highByte : {2, 6}) {
    StoredAttachments damaged = Stored(image);
    // The size is stored more than once. The last match is the image's own, and the search before
    // it finds the grid's, which alone is damaged so that the two disagree.
    const auto ownSize = std::ranges::find_end(damaged.objects[0], kSize);
    ASSERT_FALSE(ownSize.empty());
    const auto gridSize =
        std::ranges::find_end(std::span(damaged.objects[0].begin(), ownSize.begin()), kSize);
    ASSERT_FALSE(gridSize.empty());
    gridSize[highByte] = 0xFF;
    EXPECT_EQ(LoadAttachments(TestImage(OVRA_IMAGE_U8, 80, 60), damaged),
              kCalibrationBadGridRecord);
  }
}

TEST(StoredCalibration, AnImageMayBeCalibratedBeforeItsFirstPicture) {
  // Both images are empty, one of them with a width, and their calibration must still load into an
  // image that has pixels.
  for (const int width : {0, 4}) {
    const TestImage image(OVRA_IMAGE_U8, width, 0);
    ASSERT_TRUE(ovraSetSimpleCalibration(image, 0, 0, nullptr, nullptr));
    EXPECT_EQ(LoadAttachments(TestImage(OVRA_IMAGE_U8, 4, 4), Stored(image)), kSuccess);
  }
}

TEST(StoredCalibration, ACorrectedImageOfWildSizeIsBounded) {
  const TestImage image(OVRA_IMAGE_U8, 4, 4), read = image;
  ASSERT_TRUE(ovraSetSimpleCalibration(image, 1, 0, nullptr, nullptr));
  StoredAttachments damaged = Stored(image);
  // Counting from the end works because this table has no sources, so its fixed fields come last.
  // The columns become 0x10000004, which the load accepts, as it reserves nothing for a table
  // without sources.
  damaged.objects[0].end()[-49] = 0x10;  // the highest byte of the table's columns
  ASSERT_EQ(LoadAttachments(read, damaged), kSuccess);
  EXPECT_EQ(ImageCalibrationView(read).GetImageWidth(), 4);
}

TEST(StoredCalibration, CorrectedImagesKeepTheSizeAndPlaceOfTheRelease) {
  using namespace Calibration;
  TargetScene pincushion = kSmallTarget;
  pincushion.tiltX = pincushion.tiltY = pincushion.turn = 0;
  pincushion.barrel = -0.1;
  const TestImage image = pincushion.Picture(), read;
  ASSERT_TRUE(ovraLearnDistortionModel(image, image, SceneView(pincushion).points(), nullptr, 1));
  const CoordinateSystem system = {{30, 20}, 2, 1};
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &system));
  CalibrationData data = *GetAnyCalibrationData(image);
  for (const bool endsAtCorners : {false, true}) {
    for (const uint32_t scaling : {OVRA_SCALE_PRESERVE_AREA, OVRA_SCALE_TO_FIT}) {
      data.endsAtCorners = endsAtCorners;
      data.options.scalingMethod = scaling;
      // A file does not tell the frame, and is read as one of the real world.
      for (const Frame frame : {Frame::kPlane, Frame::kRealWorld}) {
        data.correctionFrame = frame;
        // The table depends on the options and the frame, so it is built again after each change
        // and before it is attached.
        BuildCorrectionTable(data);
        UnderLock(image, Access::kWrite, [&] { AttachCalibration(image, data); });
        ASSERT_EQ(LoadAttachments(read, Stored(image)), kSuccess);
        EXPECT_EQ(GetAnyCalibrationData(read)->endsAtCorners, endsAtCorners);
      }
      // Compared after the inner loop, when data holds the table for kRealWorld, the frame a file
      // is read as. The reference stays valid because the image keeps its share of the data.
      const CorrectionTable& table = GetAnyCalibrationData(read)->table;
      EXPECT_EQ(std::pair(table.columns, table.rows),
                std::pair(data.table.columns, data.table.rows));
      EXPECT_EQ(table.mapping.origin, data.table.mapping.origin);
    }
  }
}

TEST(StoredCalibration, AForgedSizeAsksForLittleMemory) {
  const TestImage image = kSmallTarget.Picture();
  ASSERT_TRUE(ovraLearnPerspectiveCalibration(image, image, SceneView(kSmallTarget).points()));
  Calibration::CalibrationData forged = *Calibration::GetAnyCalibrationData(image);
  // That is 1'600'000'000 pixels. The load must pass, the request for the info must give
  // kOutOfMemory, and setting the axis must still succeed while leaving the table without sources.
  forged.grid.width = forged.grid.height = 40'000;
  forged.options.learnTable = true;
  UnderLock(image, Access::kWrite, [&] { Calibration::AttachCalibration(image, forged); });
  ASSERT_EQ(LoadAttachments(image, Stored(image)), kSuccess);
  EXPECT_EQ(Outcome(ovraGetCalibrationInfo3(image, true)), kOutOfMemory);
  const CoordinateSystem system = {{30, 20}, 15, 0};
  EXPECT_TRUE(ovraCalibrationSetAxisInfo(image, &system));
  EXPECT_FALSE(Calibration::GetAnyCalibrationData(image)->table.sources);
}

TEST(StoredCalibration, DamagedBytesGiveACodeOrSomethingUsable) {
  // A fixed seed, so that a failing trial can be repeated.
  std::mt19937 random(1);
  for (const TestImage& image : AllCalibrationKinds()) {
    const StoredAttachments sound = Stored(image);
    for (int trial = 0; trial < 25; ++trial) {
      StoredAttachments damaged = sound;
      std::vector<uint8_t>& bytes = damaged.objects[0];
      // Skips the 20 bytes of class and version. The places are one near the start, its mirror
      // image near the end (20 becomes the last byte) and one anywhere between.
      const size_t near = 20 + random() % std::min<size_t>(700, bytes.size() - 20);
      const size_t places[] = {near, bytes.size() + 19 - near, 20 + random() % (bytes.size() - 20)};
      bytes[places[trial % 3]] = uint8_t(trial % 2 ? random() : 0xFF);
      // The first trial also cuts off the last byte, which must always be refused.
      if (trial == 0) bytes.pop_back();
      const TestImage read(OVRA_IMAGE_U8, 80, 60), corrected;
      const Status status = LoadAttachments(read, damaged);
      EXPECT_TRUE(trial > 0 || status != kSuccess);
      if (status != kSuccess) continue;
      // From here on the results are not checked: the calls just have to cope with whatever was
      // loaded.
      Conversions(read);
      ovraCorrectCalibratedImage(corrected, read, {0}, 1, nullptr);
      ovraCalibrationSetAxisInfo(read, nullptr);
      const Calibration::ImageCalibration data = Calibration::GetAnyCalibrationData(read);
      // An empty calibration is ruled out before its grid is read, and a side of 300 or more
      // passes false, so that a damaged size does not ask for a huge table.
      ovraDispose(ovraGetCalibrationInfo3(
          read, data && std::max(data->grid.width, data->grid.height) < 300));
    }
  }
}

}  // namespace
