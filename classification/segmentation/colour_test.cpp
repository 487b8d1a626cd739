/*
 * Checks colour sessions from their features up to the labelled image. Painted gives each class
 * one strong channel, Teach adds four tiles of each class, and Segmentation bundles the arguments
 * and results of one call, so that a test states just what differs from the defaults. Truth knows
 * the right label of each pixel in the scene, which makes errors countable. Other tests use plain
 * HSL images, whose feature values can be worked out exactly.
 */
#include "gw/colour_classifier.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/files.h"
#include "testing/regions.h"

namespace {

using Options = ColorSegmentationOptions_struct;
using Labels = std::vector<std::pair<std::string, uint32_t>>;

// In sorted order, so that the numbers 1, 2 and 3 mean the same class in Painted, in Truth and in
// the labels given by default.
constexpr const char* kNames[] = {"blue", "green", "red"};
// Windows of 8 x 8 pixels in steps of 4, no limit on the area of a region, and no refinement.
constexpr Options kSmallWindows{8, 8, 4, 0, UINT32_MAX, 0};

// Each pixel has the noisy colour of the class at(x, y), which counts from 1.
TestImage Painted(int width, int height, auto at, uint32_t seed = 1) {
  const TestImage noise = RandomImage<PixelRGB32>(width, height, seed);
  return GeneratedImage<PixelRGB32>(width, height, [&](int x, int y) {
    const RGB_struct n = noise.at<PixelRGB32>(x, y);
    // As random / 32 is 0 to 7, the channel of the class is 200 to 207 and the others are 40 to
    // 47.
    const auto channel = [&](int c, int random) {
      return uint8_t(40 + 160 * (at(x, y) == c) + random / 32);
    };
    return RGB_struct{channel(1, n.blue), channel(2, n.green), channel(3, n.red), 0};
  });
}
TestImage Tile(int c, uint32_t seed) {
  return Painted(
      16, 16, [&](int, int) { return c; }, seed);
}

// Blue beside green, and a red square of 400 pixels in the blue.
int Truth(int x, int y) { return x >= 49 ? 2 : x >= 12 && x < 32 && y >= 20 && y < 40 ? 3 : 1; }
// The sides 82 and 63 and the border at 49 are no multiples of the step of 4, so the edges fall
// between steps.
TestImage Scene() { return Painted(82, 63, Truth); }

// Returns void because ASSERT_TRUE needs that. The class is i / 4 + 1, so i = 5 adds a green tile
// with the seed 15.
void Teach(const OwnedSession& session) {
  for (int i = 0; i < 12; ++i) {
    ASSERT_TRUE(ovraAddClassifierSample(Tile(i / 4 + 1, 10 + i), session.get(), nullptr,
                                        kNames[i / 4], nullptr, 0));
  }
}
OwnedSession NewColourSession() {
  return OwnedSession(ovraCreateClassifier(OVRA_CLASSIFIER_COLOR));
}
OwnedSession Trained() {
  OwnedSession session = NewColourSession();
  Teach(session);
  EXPECT_TRUE(TrainNeighbours(session));
  return session;
}

// The order of the fields matters, as some tests fill them by position. Run appends to `found`
// without emptying it, so an object serves for one call.
struct Segmentation {
  Options options = kSmallWindows;
  Labels labels = {};
  const ROI_struct* roi = nullptr;
  uint32_t maxDistance = 0, minimumScore = 0;
  TestImage image{OVRA_IMAGE_U8, 0, 0, 1};
  Labels found = {};

  Status Run(const OwnedSession& session) {
    std::vector<ColorSegmentationLabel_struct> list;
    // By reference, since the list keeps pointers into the names of `labels`.
    for (auto& [name, label] : labels) list.push_back({name.data(), label});
    const auto report =
        Owned(ovraSupervisedColorSegmentation(session.get(), image, Scene(), roi, list.data(),
                                              list.size(), maxDistance, minimumScore, &options));
    for (size_t i = 0; report && i < report->labelCount; ++i)
      found.emplace_back(report->labels[i].className, report->labels[i].label);
    return Outcome(bool(report));
  }
  int WrongPixels() const {
    int wrong = 0;
    for (int i = 0; const int label : AllPixels<PixelU8>(image))
      wrong += label != Truth(i % 82, i / 82), ++i;
    return wrong;
  }
  // In the blue, the green and the red.
  std::array<int, 3> Probes() const {
    return {image.at<PixelU8>(5, 55), image.at<PixelU8>(70, 30), image.at<PixelU8>(22, 30)};
  }
};

TEST(ColourSession, FeaturesAreTheSharesOfTheRegion) {
  const TestImage image = GeneratedImage<PixelHSL32>(512, 256, [](int x, int) {
    return HSL_struct{uint8_t(x < 2 ? 31 : 32), 7, uint8_t(x < 2 ? 200 : 3), 0};
  });
  const OwnedSession session = NewColourSession();
  // The first rectangle is clipped to 8 x 9 pixels, a quarter of them in the two odd columns:
  // 65535 / 4 gives 16383, and three quarters 49151. The last eight features carry an eighth of
  // the weight, 65535 / 8 / 4 = 2047, and the levels 31 and 32 fall into different ones. The oval
  // starts at column 9 and sees one colour; the region beside the image gives zeros.
  struct Case {
    std::vector<TestContour> region;
    std::array<double, 5> expected;
  };
  for (int i = 0;
       const Case& c :
       {Case{{{OVRA_CONTOUR_RECT, {-5, 0, 8, 9}}}, {49151, 16383, 65535, 2047, 6143}},
        Case{{{OVRA_CONTOUR_OVAL, {9, 9, 40, 30}}}, {65535, 0, 65535, 0, 8191}},
        Case{{{OVRA_CONTOUR_RECT, {600, 0, 700, 9}}}, {}},
        Case{{}, {32511, 255, 32767, 31, 4063}}}) {  // beyond 65,537 pixels the bins wrap
    ASSERT_TRUE(ovraAddClassifierSample(image, session.get(), RegionOf(c.region), "a", nullptr, 0));
    const auto info = Owned(ovraGetClassifierSampleInfo(session.get(), i++, nullptr));
    ASSERT_EQ(info->featureVectorSize, 520u);
    const double* f = info->featureVector;
    // In the last case the region is the whole image of 131072 pixels, 130560 of them in bin 3.
    // 130560 x 65535 is more than 32 bits hold and wraps to 4261282304; divided by 131072 that is
    // the expected 32511.
    EXPECT_EQ((std::array{f[3], f[200], f[256 + 7], f[512], f[513]}), c.expected) << i;
  }
}

TEST(ColourSession, ComparesTheBinsThatTellItsClassesApart) {
  ClassificationSessionNumber number;
  ColorClassifierOptions_struct options{OVRA_COLOR_RESOLUTION_LOW, 1, 1};
  const NearestNeighborOptions_struct nearest{0, 1, 3};
  HostArray<int32_t> mask;
  HostError error;
  GW_ClassificationCreateColorSession(&number, &error);
  GW_ClassificationColorOptions(&number, &options, 1, &error);
  GW_ColorClassifierGetMask(&number, mask, &error);
  EXPECT_EQ(error.Take(), kClassifierNotTrained);
  for (int c = 0; c < 3; ++c) {
    const TestImage even = GeneratedImage<PixelHSL32>(48, 48, [&](int, int) {
      return HSL_struct{0, 9, uint8_t(c + 1), 0};
    });
    GW_ClassificationAddSample(&number, even.ref(), nullptr, HostText(kNames[c]), &error);
  }
  // Takes away the only sample of red, so its hue bin 3 has to stay out of the mask.
  GW_ClassificationDeleteSample(&number, 2, 0, &error);
  GW_ClassificationTrainKNN(&number, &nearest, nullptr, nullptr, &error);
  GW_ColorClassifierGetMask(&number, mask, &error);
  std::vector<int32_t> expected(520);
  // Hue bins 1 and 2 tell the two remaining classes apart. Bin 256 + 9 is equal in both and stays
  // 0. The last 70 bins bring the mask to 72 entries.
  expected[1] = expected[2] = 1;
  std::fill(expected.begin() + 450, expected.end(), 1);
  EXPECT_EQ(mask.elements(), expected);

  // The hue bins lie 2 x 65535 apart, and windows an eighth of their size.
  const Options windows{32, 16, 4, 0, 0, 0};
  int32_t least = 0, mean = 0;
  GW_GetColorSegmentationMaxDistance(&number, &windows, 0, &least, &error);
  GW_GetColorSegmentationMaxDistance(&number, &windows, 1, &mean, &error);
  EXPECT_EQ(std::pair(least, mean), std::pair(59, 92));

  // Serves as source and destination of one call, which has to turn it from HSL into an 8-bit
  // image of labels.
  const TestImage both = GeneratedImage<PixelHSL32>(48, 48, [](int, int) {
    return HSL_struct{0, 9, 2, 0};
  });
  const HostArray<char> green = HostText("green");
  HostArray<GW_ClassLabel> found;
  GW_SupervisedColorSegmentation(&number, both.ref(), both.ref(), nullptr,
                                 HostArray<GW_ClassLabel>{{green, 77}}, 0, 0, &kSmallWindows, found,
                                 &error);
  GW_ClassificationDisposeSession(&number, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(both, GeneratedImage<PixelU8>(48, 48, [](int, int) { return 77; })));
  ASSERT_EQ(found.elements().size(), 1u);
  EXPECT_EQ(HostString(found.elements()[0].className), "green");
  DisposeHandle(found.elements()[0].className);
}

TEST(ColourSession, AnswersAlikeAfterEditsAndFiles) {
  const TestFolder folder;
  const TestFile file = folder / "colour.clf";
  for (const bool machine : {false, true}) {
    const OwnedSession session = NewColourSession(), copy = NewColourSession();
    ColorClassifierOptions_struct options{3, 1, 1};
    EXPECT_EQ(Outcome(ovraSetColorClassifierOptions(session.get(), &options)),
              kClassifierBadColorResolution);
    options.colorResolution = OVRA_COLOR_RESOLUTION_MEDIUM;
    ASSERT_TRUE(ovraSetColorClassifierOptions(session.get(), &options));
    Teach(session);
    // The samples after a deleted one move up, so deleting index 0 four times removes the blue
    // tiles. Blue is then a class without samples.
    for (int i = 0; i < 4; ++i) ASSERT_TRUE(ovraDeleteClassifierSample(session.get(), 0));
    ASSERT_TRUE(machine ? bool(TrainMachine(session, SVMModelOf(OVRA_SVM_C, 100)))
                        : bool(TrainNeighbours(session)));
    const auto answer = [](const OwnedSession& asked) {
      const auto report = Owned(ovraClassify(Tile(3, 99), asked.get(), nullptr, nullptr, 0));
      // Copies the name, because the report is freed when the lambda returns.
      return std::tuple(std::string(report->className), report->firstScore, report->secondScore);
    };
    const auto expected = answer(session);
    EXPECT_EQ(std::get<0>(expected), "red");
    // Asks for 99 neighbours where 8 samples are left. The refusal must not disturb the training
    // before it, which is written to the file next.
    EXPECT_FALSE(TrainNeighbours(session, {OVRA_K_NEAREST_SAMPLES, OVRA_METRIC_MAXIMUM, 99}));
    for (const uint32_t mode : {OVRA_CLASSIFIER_WRITE_ALL, OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY}) {
      ASSERT_TRUE(ovraWriteClassifierFile(session.get(), file, mode, nullptr));
      ASSERT_TRUE(ovraReadClassifierFile(copy.get(), file, 0, nullptr, nullptr, nullptr));
      // Cuts the file in half. The read that fails on it has to leave the copy with what the good
      // read gave it, and so with the same answer.
      file.Write(file.Content().substr(0, file.Content().size() / 2));
      EXPECT_FALSE(ovraReadClassifierFile(copy.get(), file, 0, nullptr, nullptr, nullptr));
      EXPECT_EQ(answer(copy), expected);
    }
    // The options are emptied first, so the medium resolution can only come from the copy, which
    // learnt it from the file.
    ASSERT_TRUE(ovraGetColorClassifierOptions(copy.get(), &(options = {})));
    EXPECT_EQ(options.colorResolution, OVRA_COLOR_RESOLUTION_MEDIUM);
  }
}

TEST(SegmentationThreads, LabelsTheSceneAndRefinesItsBoundaries) {
  const OwnedSession session = Trained();
  // `pixels` moves by single pixels and is the yardstick for `refined`, which has to come within
  // 10 wrong pixels of it at a step of 4. With a distance limit of 150 the three probes are still
  // right; with 1000, the highest that is accepted, everything is taken for the first class.
  Segmentation blocks, refined{{8, 8, 4, 0, UINT32_MAX, 1}}, pixels{{8, 8, 1, 0, UINT32_MAX, 1}},
      hasty{.maxDistance = 150}, blind{.maxDistance = 1000};
  for (Segmentation* s : {&blocks, &refined, &pixels, &hasty, &blind})
    ASSERT_EQ(s->Run(session), kSuccess);
  EXPECT_EQ(blocks.found, (Labels{{"blue", 1}, {"green", 2}, {"red", 3}}));
  EXPECT_LT(blocks.WrongPixels(), 250);
  EXPECT_LT(refined.WrongPixels(), blocks.WrongPixels());
  EXPECT_NEAR(refined.WrongPixels(), pixels.WrongPixels(), 10);
  EXPECT_EQ(hasty.Probes(), (std::array{1, 2, 3}));
  EXPECT_EQ(blind.found, (Labels{{"blue", 1}}));

  // The number of cores must not change a single pixel.
  for (const int count : {1, 4}) {
    const ScopedCores cores(count);
    Segmentation again{pixels.options};
    ASSERT_EQ(again.Run(session), kSuccess);
    EXPECT_TRUE(SamePixels(again.image, pixels.image));
  }
}

TEST(Segmentation, FiltersRegionsByClassAndArea) {
  const OwnedSession session = Trained();
  Segmentation plain;
  ASSERT_EQ(plain.Run(session), kSuccess);
  // Counted in the unfiltered result and not taken as 400, because windows do not follow the edge
  // of the square exactly. The area limits below need the exact number.
  const uint32_t red = std::ranges::count(AllPixels<PixelU8>(plain.image), 3);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {0, 10, 40, 60}}});
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_RECT, {90, 0, 120, 60}}});
  // The empty name stands for whatever gets no listed class, here the blue. The label 276 is
  // stored as 20 in an 8-bit image but reported in full.
  const Labels listed{{"red", 10}, {"", 99}, {"green", 256 + 20}};
  struct Case {
    Segmentation call;
    std::array<int, 3> probes;
    Labels found;
  };
  // Area limits of exactly `red` keep the square alone, and from red + 1 on it is the one region
  // set to 0. The blue probe at (5, 55) is outside the oval, as (15 / 20)^2 + (20 / 25)^2 is 1.2,
  // though blue is found elsewhere in it. A region beside the scene leaves zeros and reports no
  // labels.
  for (Case c : {Case{{.labels = listed}, {99, 20, 10}, listed},
                 Case{{.labels = listed, .minimumScore = 1000}, {99, 99, 99}, {{"", 99}}},
                 Case{{{8, 8, 4, red, red, 0}}, {0, 0, 3}, {{"red", 3}}},
                 Case{{{8, 8, 4, red + 1, 9999, 0}}, {1, 2, 0}, {{"blue", 1}, {"green", 2}}},
                 Case{{.roi = oval}, {0, 0, 3}, {{"blue", 1}, {"red", 3}}},
                 Case{{{8, 8, 4, 0, 9999, 1}, listed, beyond}, {0, 0, 0}, {}}}) {
    ASSERT_EQ(c.call.Run(session), kSuccess);
    EXPECT_EQ(c.call.Probes(), c.probes);
    EXPECT_EQ(c.call.found, c.found);
  }
}

TEST(Segmentation, RefusesWhatDoesNotFit) {
  const OwnedSession session = Trained();
  // The sizes fit the rule that a window and one more step must lie within the 82 x 63 scene: 60 +
  // 4 = 64 is refused, 78 + 4 = 82 is accepted. The values near UINT32_MAX would wrap such a sum
  // to a small number. In the list with two reds, the unknown pink is what gets reported. 1001 is
  // the first value beyond the limit of 1000.
  for (auto [call, code] :
       {std::pair(Segmentation{{8, 8, 0, 0, 9, 0}}, kBadStepSize),
        {{{8, 8, UINT32_MAX, 0, 9, 0}}, kBadStepSize},
        {{{UINT32_MAX - 1, 8, 4, 0, 9, 0}}, kBadWindowSize},
        {{{8, 60, 4, 0, 9, 0}}, kBadWindowSize},
        {{{78, 2, 4, 0, 9, 1}}, kSuccess},
        {{{8, 8, 4, 5, 4, 0}}, kSegmentationBadAreaRange},
        {{.labels = {{"red", 1}, {"red", 2}, {"pink", 3}}}, kSegmentationUnknownLabel},
        {{.labels = {{"", 1}, {"", 2}}}, kDuplicateName},
        {{.maxDistance = 1001}, kSegmentationBadMaxDistance},
        {{.minimumScore = 1001}, kBadIdentificationScore},
        {{.image = TestImage(OVRA_IMAGE_FLOAT)}, kTypesDiffer},
        {{.options = {8, 8, 4, 0, 9, 1}, .image = TestImage()}, kBorderTooSmall}})
    EXPECT_EQ(call.Run(session), code);
  EXPECT_EQ(Segmentation().Run(NewColourSession()), kClassifierNotTrained);
  EXPECT_EQ(Segmentation().Run(CustomSessionOf({})), kNotAClassifierSession);
}

}  // namespace
