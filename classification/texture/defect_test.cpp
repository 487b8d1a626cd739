/*
 * Trains small texture classifiers on generated surfaces and checks their defect maps against a
 * flaw whose place is known. Good surfaces have fine grain, flawed ones rough grain of about the
 * same brightness, and the seeds are fixed, so maps of different sessions can be compared pixel by
 * pixel. The cases cover threads, gaps between blocks, one-class training, regions and refusals,
 * cutting anew after changed options or merges, lost labels, and both sets of entry points.
 */
#include "gw/texture.h"
#include "platform/services/regions/rectangles.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/files.h"
#include "testing/regions.h"

namespace {

constexpr RectBounds kFlaw{60, 40, 130, 100}, kAll{0, 0, 999, 999};

// Fine grain, and a much rougher one within `flaw`.
TestImage Surface(RectBounds flaw, uint32_t seed, int width = 190, int height = 141) {
  const TestImage noise = RandomImage<PixelU8>(width, height, seed);
  return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
    // Bytes of 0 to 255 become 96 to 159 in the fine part, centred on 128 like the rough one, so
    // the grain tells them apart and hardly the brightness.
    return 128 + (noise.at<PixelU8>(x, y) - 128) / (Contains(flaw, {x, y}) ? 1 : 4);
  });
}

Status Add(const OwnedSession& session, const TestImage& image, const char* name,
           const ROI_struct* roi = nullptr) {
  return Outcome(ovraAddClassifierSample(image, session.get(), roi, name, nullptr, 0));
}

Status SetOptions(const OwnedSession& session, WindowOptions_struct window,
                  std::vector<int32_t> bands = {}) {
  WaveletOptions_struct wavelet{OVRA_WAVELET_BIORTHOGONAL_3_1, 100};
  CooccurrenceOptions_struct pairs{16, 1, 1};
  int32_t *first = bands.data(), count = int32_t(bands.size());
  return Outcome(ovraClassificationTextureDefectOptions(session.get(), &window, &wavelet, &first,
                                                        &count, &pairs, 1));
}

OwnedSession NewTextureSession() {
  return OwnedSession(ovraCreateClassifier(OVRA_CLASSIFIER_TEXTURE_DEFECT));
}

OwnedSession GoodAndBad() {
  OwnedSession session = NewTextureSession();
  ThrowIfError(Add(session, Surface({}, 1, 90, 60), "Texture_A"));
  ThrowIfError(Add(session, Surface(kAll, 2, 60, 60), "DEFECT"));
  return session;
}

TestImage MapOf(const OwnedSession& session, int coarse = 0, int fine = 0,
                const ROI_struct* roi = nullptr, double minimumScore = 0) {
  TestImage map;
  // A defect value of 0 still marks with 1, and the source is the same at each call.
  EXPECT_TRUE(ovraDetectTextureDefect(session.get(), map, Surface(kFlaw, 3), roi, coarse, fine, 0,
                                      minimumScore));
  return map;
}

// Of the pixels more than `margin` from the outline of the flaw.
int WrongPixels(const TestImage& map, int margin) {
  const auto grown = [](int by) {
    return RectBounds{kFlaw.left - by, kFlaw.top - by, kFlaw.right + by, kFlaw.bottom + by};
  };
  int wrong = 0;
  for (int y = 0; y < map->height; ++y) {
    for (int x = 0; x < map->width; ++x) {
      // Across, a margin of 8 judges marks outside 52 to 138 and gaps inside 68 to 122; the strip
      // between the two rectangles may go either way.
      wrong += map.at<PixelU8>(x, y) ? !Contains(grown(margin), {x, y})
                                     : Contains(grown(-margin), {x, y});
    }
  }
  return wrong;
}

TEST(TextureDefectThreads, MapsTheFlawAlikeOnAnyNumberOfCores) {
  const OwnedSession session = GoodAndBad();
  ASSERT_TRUE(TrainNeighbours(session));
  // Equal steps, as in the last case, mean a single pass; the cases with smaller steps have to
  // meet a narrower margin than the first.
  for (const auto [coarse, fine, margin] :
       {std::array{0, 0, 14}, {0, 2, 8}, {8, 3, 8}, {5, 5, 9}}) {
    // The comma operator keeps the temporary ScopedCores alive until MapOf has returned.
    const TestImage map = (ScopedCores(1), MapOf(session, coarse, fine));
    EXPECT_EQ(WrongPixels(map, margin), 0) << coarse << ", " << fine;
    EXPECT_TRUE(SamePixels((ScopedCores(4), MapOf(session, coarse, fine)), map));
  }
  EXPECT_TRUE(SamePixels(MapOf(session, 0, 0, nullptr, 1000), TestImage(OVRA_IMAGE_U8, 190, 141)));
}

TEST(TextureDefect, BlocksCoverTheImageAtEverySizeAndStep) {
  const OwnedSession session = NewTextureSession();
  // One odd and one even side, so both ways of halving a window are covered.
  ASSERT_EQ(SetOptions(session, {9, 8, 0}, {3}), kSuccess);
  ASSERT_EQ(Add(session, Surface({}, 1, 40, 40), "texture"), kSuccess);
  ASSERT_EQ(Add(session, Surface(kAll, 2, 40, 40), "defect"), kSuccess);
  ASSERT_TRUE(TrainMachine(session, SVMModelOf(OVRA_SVM_C, 10)));
  // Starts with an image that one window fills. As the surface is rough all over, a pixel without
  // the value 7 would be a gap between blocks.
  for (int extra = 0; extra < 10; ++extra) {
    for (const auto& [coarse, fine] : {std::pair(0, 0), {0, 8}, {0, 1}, {7, 2}, {8, 7}, {3, 0}}) {
      const TestImage image = Surface(kAll, 2, 9 + extra, 8 + extra);
      ASSERT_TRUE(
          ovraDetectTextureDefect(session.get(), image, image, nullptr, coarse, fine, 7, 0));
      EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(image), 7), image->width * image->height)
          << extra << ", " << coarse << ", " << fine;
    }
  }
}

TEST(TextureDefect, AOneClassMachineMarksWhatItHasNotSeen) {
  const OwnedSession session = NewTextureSession();
  ASSERT_EQ(Add(session, Surface({}, 1), "texture"), kSuccess);
  ASSERT_TRUE(TrainMachine(session, SVMModelOf(OVRA_SVM_ONE_CLASS, 1, 0.05)));
  // The training knows no defect class, so these marks come from the "Unknown" result.
  EXPECT_EQ(WrongPixels(MapOf(session, 0, 0, nullptr, 500), 15), 0);
}

TEST(TextureDefect, KeepsToTheRegionAndChecksItsArguments) {
  const OwnedSession session = GoodAndBad();
  const TestImage source = Surface(kFlaw, 3), map(OVRA_IMAGE_I16, 5, 5);
  const auto detect = [&](const ROI_struct* roi, int coarse, int fine, double score = 0) {
    return Outcome(
        ovraDetectTextureDefect(session.get(), map, source, roi, coarse, fine, 0, score));
  };
  EXPECT_EQ(detect(nullptr, 0, 0), kClassifierNotTrained);
  ASSERT_TRUE(TrainNeighbours(session));
  const TestContour oval{OVRA_CONTOUR_OVAL, {70, 50, 120, 90}};
  // The oval lies wholly inside the flaw, so the map has to equal its mask.
  ASSERT_EQ(detect(RegionOf({oval}), 0, 3), kSuccess);
  EXPECT_TRUE(SamePixels(map, MaskOf(RegionOf({oval}), 190, 141)));
  EXPECT_EQ(detect(RegionOf({oval, oval}), 0, 0), kBadRegion);
  // Starts to the right of the image, and its right side must not overflow when half a window is
  // added.
  EXPECT_EQ(detect(RegionOf({{OVRA_CONTOUR_RECT, {500, 0, INT32_MAX, 90}}}), 0, 0), kNoPixels);
  EXPECT_EQ(detect(nullptr, 0, 0, NAN), kBadIdentificationScore);
  EXPECT_EQ(detect(nullptr, 16, 0), kBadStepSize);
  // In turn: a fine step above the coarse one, one above the window, a negative coarse step, a
  // negative fine step, and both negative.
  for (const auto& [coarse, fine] : {std::pair(4, 5), {0, 16}, {-4, 0}, {0, -1}, {-2, -2}})
    EXPECT_EQ(detect(nullptr, coarse, fine), kTextureBadRefinementStep);
  EXPECT_EQ(Add(session, source, "tex"), kTextureBadClass);
  EXPECT_EQ(Add(session, source, "texture", RegionOf({oval})), kContourTypeNotSupported);
  EXPECT_EQ(SetOptions(session, {15, 15, 0}, {2, 2}), kTextureDuplicateBand);
  EXPECT_EQ(SetOptions(session, {15, 15, 0}, {8}), kTextureBadWaveletType);
  EXPECT_EQ(detect(nullptr, 0, 0), kSuccess) << "refused calls leave the training";
}

TEST(TextureDefect, CutsItsImagesAnewAfterAChangeOfOptionsOrAMerge) {
  const TestFolder folder;
  const TestFile file = folder / "texture.clf";
  const auto read = [&](OwnedSession session, uint32_t mode) {
    EXPECT_TRUE(ovraReadClassifierFile(session.get(), file, mode, nullptr, nullptr, nullptr));
    return session;
  };
  const auto trainedMap = [](const OwnedSession& session) {
    // With windows of 12 side by side, 60 by 60 pixels give 5 * 5 = 25, and 90 by 60 give 8 * 5 =
    // 40, as an eighth column covers the 6 pixels left over.
    const auto report = TrainMachine(session, SVMModelOf(OVRA_SVM_C));
    EXPECT_TRUE(report && report->classes[0].sampleCount == 25 &&
                report->classes[1].sampleCount == 40);
    return MapOf(session, 0, 3);
  };
  const OwnedSession session = NewTextureSession();
  ASSERT_EQ(Add(session, Surface({}, 1, 90, 60), "Texture_A"), kSuccess);
  // Accepted here, as the window is not compared with the stored image of 90 by 60 until that is
  // cut. The next Add fails for this reason, and the stored sample survives it.
  ASSERT_EQ(SetOptions(session, {80, 80, 0}), kSuccess);
  EXPECT_EQ(Add(session, Surface(kAll, 2), "DEFECT"), kNoPixels);
  ASSERT_EQ(SetOptions(session, {12, 12, 0}, {1, 3}), kSuccess);
  ASSERT_EQ(Add(session, Surface(kAll, 2, 60, 60), "DEFECT"), kSuccess);
  const TestImage expected = trainedMap(session);
  EXPECT_EQ(WrongPixels(expected, 8), 0);

  const OwnedSession changed = GoodAndBad();
  ASSERT_TRUE(ovraWriteClassifierFile(changed.get(), file, OVRA_CLASSIFIER_WRITE_ALL, nullptr));
  const OwnedSession merged = read(NewTextureSession(), OVRA_CLASSIFIER_READ_SAMPLES);
  ASSERT_TRUE(TrainNeighbours(merged));
  EXPECT_EQ(WrongPixels(MapOf(merged), 14), 0);
  OwnedSession prepared = NewTextureSession();
  ASSERT_EQ(SetOptions(prepared, {12, 12, 0}, {1, 3}), kSuccess);
  // Two bands give vectors of another length than the file's, so the samples are cut while they
  // are merged.
  const OwnedSession recut = read(std::move(prepared), OVRA_CLASSIFIER_READ_SAMPLES);
  EXPECT_TRUE(SamePixels(trainedMap(recut), expected));
  ASSERT_EQ(SetOptions(merged, {12, 12, 0}, {1, 3}), kSuccess);
  ASSERT_TRUE(ovraWriteClassifierFile(merged.get(), file, OVRA_CLASSIFIER_WRITE_ALL, nullptr));
  EXPECT_TRUE(SamePixels(trainedMap(read(GoodAndBad(), OVRA_CLASSIFIER_READ_ALL)), expected));
  // The options come from the file, while the session's own two images are the same ones and so
  // lead to the same map.
  EXPECT_TRUE(SamePixels(trainedMap(read(GoodAndBad(), OVRA_CLASSIFIER_READ_OPTIONS)), expected));

  for (const uint32_t mode : {OVRA_CLASSIFIER_WRITE_ALL, OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY}) {
    ASSERT_TRUE(ovraWriteClassifierFile(session.get(), file, mode, nullptr));
    const OwnedSession copy = read(NewTextureSession(), 0);
    // A file cut in half is refused, and the session that was read before still works as it did.
    file.Write(file.Content().substr(0, file.Content().size() / 2));
    EXPECT_FALSE(ovraReadClassifierFile(copy.get(), file, 0, nullptr, nullptr, nullptr));
    EXPECT_TRUE(SamePixels(MapOf(copy, 0, 3), expected));
  }
}

TEST(TextureDefect, KeepsItsImagesWhenOneHasLostItsName) {
  const OwnedSession session = GoodAndBad();
  ASSERT_TRUE(ovraRelabelClassifierSample(session.get(), 0, ""));
  // Forces a new cut, which fails at the nameless image; both images stay and can be used once the
  // name is back.
  ASSERT_EQ(SetOptions(session, {12, 12, 0}), kSuccess);
  EXPECT_EQ(Add(session, Surface({}, 4), "texture"), kBadLabel);
  ASSERT_TRUE(ovraRelabelClassifierSample(session.get(), 0, "texture"));
  ASSERT_TRUE(TrainNeighbours(session));
  EXPECT_EQ(WrongPixels(MapOf(session), 12), 0);
}

TEST(TextureDefect, ReportsItsBandsWithinTheCallersBuffer) {
  WindowOptions_struct window;
  WaveletOptions_struct wavelet;
  CooccurrenceOptions_struct pairs;
  std::array<int32_t, 3> buffer{};
  // The array has room for a third band, which has to stay 0 because the count says 2.
  int32_t *bands = buffer.data(), count = 2;
  ASSERT_TRUE(ovraClassificationTextureDefectOptions(GoodAndBad().get(), &window, &wavelet, &bands,
                                                     &count, &pairs, 0));
  EXPECT_EQ(count, 6);
  EXPECT_EQ(buffer, (std::array{1, 2, 0}));

  ClassificationSessionNumber number;
  HostArray<int32_t> list;
  HostError error;
  GW_ClassificationCreateTextureDefectSession(&number, &error);
  GW_ClassificationTextureDefectOptions(&number, &window, &wavelet, HostArray<int32_t>{4, 0},
                                        &pairs, 1, &error);
  GW_ClassificationTextureDefectOptions(&number, &window, &wavelet, list, &pairs, 0, &error);
  EXPECT_EQ(list.elements(), (std::vector{4, 0}));
  GW_GRImage_struct inPlace{};
  GW_DetectTextureDefect(&number, Surface({}, 1).ref(), &inPlace, nullptr, 0, 0, 1, 0, &error);
  GW_ClassificationDisposeSession(&number, &error);
  // The disposal in between leaves the earlier error in place.
  EXPECT_EQ(error.Take(), kClassifierNotTrained);
}

}  // namespace
