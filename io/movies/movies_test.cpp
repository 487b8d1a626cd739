/*
 * Tests movies through the C calls: frames written with the listed codecs have to come back in any
 * order, with their type, bit depth and data, and wrong calls or damaged files have to give status
 * codes. Each test gets a fresh fixture with its own folder. Pictures are generated from a frame
 * number or a seed, so a test makes the expected one again instead of keeping it.
 */
#include "ovra/movies.h"

#include <random>

#include "frame/calls/results.h"
#include "io/movies/video_codecs.h"
#include "ovra/errors.h"
#include "platform/services/images/convert.h"
#include "private/movies.h"
#include "testing/checks.h"
#include "testing/files.h"

namespace {

using OpenMovie = CallerResult<Movie_struct>;

class Movies : public testing::Test {
 protected:
  void SetUp() override {
    // Nothing has been written yet, so the opening is bound to fail; only the code for an absent
    // module matters.
    if (Outcome(ovraOpenAVI(file)) == kMovieModuleMissing) GTEST_SKIP() << "built without FFmpeg";
  }

  // Smooth, so that the lossy codecs keep it, and of odd size.
  static TestImage Frame(int number, uint32_t type) {
    // No channel wraps for frames up to 27: the largest value is 2 * 34 + 6 * 27 = 230.
    const TestImage colours = GeneratedImage<PixelRGB32>(47, 35, [=](int x, int y) {
      return RGB_struct{uint8_t(x + 6 * number), uint8_t(2 * y + 6 * number),
                        uint8_t(x + y + 5 * number), 0};
    });
    TestImage frame(type);
    ThrowIfError(Convert(colours, frame));
    return frame;
  }

  // Disposing of the movie has to finish it.
  void Record(const VideoCodec& codec, uint32_t type, int count) {
    const OpenMovie movie(ovraCreateAVI2(file, codec.description.data(), 900, 30));
    for (int i = 0; i < count; ++i)
      ASSERT_EQ(Outcome(ovraWriteAVIFrame2(Frame(i, type), movie.get())), kSuccess);
  }

  TestFolder folder;
  // FFmpeg would take this name for its pipe protocol; here it has to be a plain file.
  TestFile file = folder / "pipe:a.avi";
};

TEST_F(Movies, EveryCodecGivesItsFramesBackInAnyOrder) {
  for (const VideoCodec& codec : kVideoCodecs) {
    for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_RGB32}) {
      if (!codec.Accepts(type)) continue;
      SCOPED_TRACE(codec.description);
      Record(codec, type, 28);
      const OpenMovie movie(ovraOpenAVI2(file, 0));
      AVIFileInfo_struct info{};
      ASSERT_TRUE(ovraGetAVIInfo2(movie.get(), &info));
      EXPECT_EQ((std::array{info.width, info.height, info.imageType, info.frameCount,
                            info.framesPerSecond}),
                (std::array{47u, 35u, type, 28u, 30u}));
      EXPECT_EQ(info.filterName, codec.description);
      const TestImage image(type, 0, 0, /*border=*/3);
      // Codecs whose code starts with F or Y must match exactly; the others may be 7 levels off.
      const bool isLossless = codec.fourCC[0] == 'F' || codec.fourCC[0] == 'Y';
      // Covers the last frame first, a jump back, the next frame, the same one again and a leap
      // ahead.
      for (const int number : {27, 0, 1, 1, 24, 25, 3}) {
        ASSERT_EQ(Outcome(ovraReadAVIFrame2(image, movie.get(), number)), kSuccess);
        EXPECT_TRUE(NearPixels(image, Frame(number, type), isLossless ? 0 : 7)) << number;
      }
      EXPECT_EQ(Outcome(ovraReadAVIFrame2(image, movie.get(), 28)), kNoSuchFrame);
    }
  }
}

TEST_F(Movies, ThePrivateEntriesWorkWithAListedCodec) {
  int32_t count = 0;
  const CallerResult<char*> names(ovraGetFilterNames(&count));
  ASSERT_EQ(size_t(count), std::size(kVideoCodecs));
  const TestImage frame = Frame(1, OVRA_IMAGE_U8), image;
  // Room for 4 bytes just fits "lot" and its closing zero, so what is read back is a C string.
  uint32_t movie = ovraCreateAVI(file, names.get()[0], 0, 0, 4);
  ASSERT_EQ(Outcome(Ord_300(frame, movie, "lot", 4, 0)), kSuccess);
  ASSERT_TRUE(ovraCloseAVI(movie));

  movie = ovraOpenAVI(file);
  AVIFileInfo_struct info{};
  ASSERT_TRUE(ovraGetAVIInfo(movie, &info));
  EXPECT_STREQ(info.filterName, names.get()[0]);
  char data[8] = "";
  uint32_t size = sizeof data;
  EXPECT_EQ(Outcome(Ord_301(image, movie, 0, data, &size, 0)), kSuccess);
  EXPECT_STREQ(data, "lot");
  EXPECT_TRUE(SamePixels(image, frame));
  EXPECT_TRUE(ovraCloseAVI(movie));
}

TEST_F(Movies, DeepFramesAndTheirDataAreKeptExactly) {
  for (const uint32_t type : {OVRA_IMAGE_I16, OVRA_IMAGE_U16, OVRA_IMAGE_RGBU64}) {
    const std::string data[] = {"first", "", "odd"};
    // The null name selects the default codec, and 5 bytes just hold "first".
    uint32_t movie = ovraCreateAVI(file, nullptr, 0, 0, 5);
    for (int i = 0; i < 3; ++i) {
      // The seed i + 1 lets the reading loop make the same frame again.
      const TestImage frame = RandomImage(type, 13, 7, i + 1);
      ThrowIfError(SetBitDepth(frame, 14));
      ASSERT_EQ(Outcome(ovraWriteAVIFrame(frame, movie, data[i].data(), data[i].size())), kSuccess);
    }
    // These refusals come before anything is written, so the movie still closes well with three
    // frames.
    EXPECT_EQ(Outcome(ovraWriteAVIFrame(RandomImage(type, 13, 7), movie, "sixsix", 6)),
              kDataEndEarly);
    EXPECT_EQ(Outcome(ovraWriteAVIFrame(RandomImage(type, 13, 8), movie, nullptr, 0)),
              kSizesDiffer);
    EXPECT_EQ(Outcome(ovraWriteAVIFrame(RandomImage<PixelU8>(13, 7), movie, nullptr, 0)),
              kTypesDiffer);
    ASSERT_TRUE(ovraCloseAVI(movie));

    movie = ovraOpenAVI(file);
    const TestImage image(type);
    char bytes[8];
    uint32_t size;
    for (const int i : {2, 1, 0}) {
      // The size is reset for each call, as the last one left the length it found: 0 after the
      // empty data, too little for "first".
      ASSERT_EQ(Outcome(ovraReadAVIFrame(image, movie, i, bytes, &(size = sizeof bytes))),
                kSuccess);
      EXPECT_TRUE(SamePixels(image, RandomImage(type, 13, 7, i + 1)));
      EXPECT_EQ(std::pair(std::string(bytes, size), BitDepthOf(image)), std::pair(data[i], 14u));
    }
    EXPECT_EQ(Outcome(ovraReadAVIFrame(image, movie, 0, bytes, &(size = 4))), kDataEndEarly);
    ASSERT_TRUE(ovraCloseAVI(movie));
    EXPECT_EQ(Outcome(ovraCloseAVI(movie)), kNoMovieSession);
  }
}

TEST_F(Movies, AFailedWriteIsReportedAndANameIsOnlyAFile) {
  // Opening works, but writes fail for want of space. Buffering may delay this until the file is
  // finished, so only the close is checked.
  const OpenMovie full(ovraCreateAVI2("/dev/full", nullptr, 0, 0));
  ovraWriteAVIFrame2(Frame(0, OVRA_IMAGE_U8), full.get());
  EXPECT_EQ(Outcome(ovraCloseAVI2(full.get())), kCannotWriteFile);
  EXPECT_EQ(Outcome(ovraCloseAVI2(full.get())), kNoMovieSession);
  Record(kVideoCodecs[0], OVRA_IMAGE_U8, 1);
  // The file exists, so this would open if the prefix were read as FFmpeg's file protocol.
  EXPECT_EQ(Outcome(ovraOpenAVI(("file:" + file.path.string()).c_str())), kCannotReadFile);
  EXPECT_EQ(Outcome(ovraCreateAVI(file, "no such codec", 0, 0, 0)), kFileTypeNotSupported);
}

TEST_F(Movies, DamagedFilesGiveCodesAndNoMessages) {
  std::mt19937 random(1);
  const TestImage image(OVRA_IMAGE_RGB32);
  testing::internal::CaptureStderr();
  for (const VideoCodec& codec : kVideoCodecs) {
    Record(codec, codec.Accepts(OVRA_IMAGE_RGB32) ? OVRA_IMAGE_RGB32 : OVRA_IMAGE_U8, 3);
    const std::string whole = file.Content();
    file.Write(whole.substr(0, whole.size() - 200));
    EXPECT_EQ(Outcome(ovraOpenAVI(file)), kBadFileFormat);
    for (int round = 0; round < 10; ++round) {
      std::string damaged = whole;
      // Flips one bit in each of four picks among the last 600 bytes.
      for (int i = 0; i < 4; ++i) damaged.end()[-1 - int(random() % 600)] ^= 1 << random() % 8;
      file.Write(damaged);
      // Damage may go unnoticed or leave the movie null, so no outcome is checked; the loop asks
      // only that nothing crashes or prints.
      const OpenMovie movie(ovraOpenAVI2(file, 0));
      for (const int frame : {2, 0, 1}) ovraReadAVIFrame2(image, movie.get(), frame);
    }
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

}  // namespace
