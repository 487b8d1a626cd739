/*
 * Tests particle sessions through the C calls, the host calls and the class itself. Most tests
 * build a session from one of three option records, add drawn silhouettes, train, and compare the
 * answers for other drawings. The rest check the extracted numbers, the binary image, saving and
 * loading, and that refused input leaves a trained session working.
 */
#include <gmock/gmock.h>

#include "classification/sessions/handles.h"
#include "classification/sessions/particle_session.h"
#include "private/classification.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/files.h"
#include "testing/regions.h"

namespace {

using namespace Classification;
using Record = ParticleBinarizationRecord2_struct;

// The first number picks the threshold: 0 is manual, 1 automatic and 2 local. Only the group for
// that kind is filled in here; the other groups stay empty.
constexpr Record kManual{0, {125, 255}, {}, {}, 0, 0};
constexpr Record kAutomatic{1, {}, {0, 0, 100, 255}, {}, 1, 1};
constexpr Record kLocal{2, {}, {}, {1, 0, 63, 61, 0.3}, 0, 2};

// Without weights given they are zero, so such a session compares shape alone.
OwnedSession ParticleSessionWith(const Record& options,
                                 ParticleFeatureWeights_struct weights = {}) {
  OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_PARTICLE));
  EXPECT_TRUE(ovraSetParticleClassifierOptions2(session.get(), &options, &weights));
  return session;
}

// Passes no feature vector, so the session has to extract the features from the image itself.
bool Add(const OwnedSession& session, const TestImage& image, const char* name,
         const ROI_struct* roi = nullptr) {
  return ovraAddClassifierSample(image, session.get(), roi, name, nullptr, 0);
}

auto Classify(const OwnedSession& session, const TestImage& image) {
  return Owned(ovraClassify(image, session.get(), nullptr, nullptr, 0));
}

// Trains with one drawing of each shape at scale 1 and asks about other scales and angles, which
// the shape ratios should not notice.
TEST(ParticleClassifier, NamesSilhouettesAtAnyAngleAndSize) {
  const OwnedSession session = ParticleSessionWith(kManual);
  for (int shape = 0; shape < 7; ++shape)
    ASSERT_TRUE(Add(session, SilhouetteImage(shape, 96, 1, 20, shape), kSilhouettes[shape]));
  TrainNeighbours(session);
  // Two questions for each shape: i = 5 asks for shape 2 at scale 1.4, turned by 235 degrees.
  for (int i = 0; i < 14; ++i) {
    const TestImage image = SilhouetteImage(i / 2, 96, i % 2 ? 1.4 : 0.8, 47 * i, 100 + i);
    EXPECT_STREQ(Classify(session, image)->className, kSilhouettes[i / 2]);
  }
}

// The shape ratios are nearly the same for all four classes, so only the size and handedness
// weights can separate them.
TEST(ParticleClassifier, WeightsTellSizesAndMirrorImagesApart) {
  // Mirrors by reading column 71 - x of the 72 columns, after scaling and turning.
  const auto ell = [](double scale, double degrees, bool mirrored) {
    const TestImage image = SilhouetteImage(3, 72, scale, degrees, 1);
    return GeneratedImage<PixelU8>(
        72, 72, [&](int x, int y) { return image.at<PixelU8>(mirrored ? 71 - x : x, y); });
  };
  const OwnedSession session = ParticleSessionWith(kManual, {100, 100});
  const char* names[] = {"small left", "small right", "large left", "large right"};
  // The remainder picks the class and the quotient the angle of 0, 50 or 100 degrees, three
  // samples a class. For i = 7 that is a mirrored shape of scale 1.3 at 50 degrees, "large right".
  for (int i = 0; i < 12; ++i)
    Add(session, ell(i % 4 < 2 ? 1 : 1.3, 50 * (i / 4), i % 2), names[i % 4]);
  for (const uint32_t method :
       {OVRA_NEAREST_SAMPLE, OVRA_K_NEAREST_SAMPLES, OVRA_NEAREST_CLASS_MEAN}) {
    TrainNeighbours(session, {method, OVRA_METRIC_SUM, 3});
    // The angle of 115 degrees is not among the samples, so no answer can come from an identical
    // drawing.
    for (int i = 0; i < 4; ++i)
      EXPECT_STREQ(Classify(session, ell(i < 2 ? 1 : 1.3, 115, i % 2))->className, names[i]);
  }
}

TEST(ParticleClassifier, DescribesTheLargestParticle) {
  // A lone pixel at (2, 2) comes before the frame in reading order, so taking the first particle
  // instead of the largest would show. The frame has 80 x 40 - 20 x 10 = 3000 pixels.
  const TestImage frame = GeneratedImage<PixelU8>(120, 70, [](int x, int y) {
    const bool hole = x >= 40 && x < 60 && y >= 30 && y < 40;
    return (x == 2 && y == 2) || (x >= 10 && x < 90 && y >= 15 && y < 55 && !hole);
  });
  // Of an 80 x 40 frame around a hole of 20 x 10; corners are cut a little.
  const std::vector<double> expected{0.81, 0.51, 1, 0.9375, 0.8, 0.9375, 0.236, 0.142, 3000};
  // Some of the sums: the longest diameter squared is 80 x 80 + 40 x 40 = 8000, so the second
  // value is 4 x 3200 / (8000 pi) = 0.51. The outlines of 240 and 60 give 240 / 300 = 0.8, and the
  // areas 3000 / 3200 = 0.9375.
  const std::vector<double> features = ParticleSession().ExtractFeatures(frame, nullptr);
  ASSERT_EQ(features.size(), 11u);
  // The list stops before feature 9, the turn, which this loop therefore leaves unchecked.
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(features[i], expected[i], 0.015) << i;
  // The frame is its own mirror image, so the asymmetry stays below the limit.
  EXPECT_EQ(features[10], 1);
  // This region holds only the lone pixel, so an area of 1 shows that particles outside the region
  // are ignored.
  EXPECT_EQ(
      ParticleSession().ExtractFeatures(frame, RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 5, 5}}}))[8],
      1);
}

TEST(ParticleClassifier, NeedsAParticleAndSomeBackground) {
  const OwnedSession session = ParticleSessionWith(kManual);
  const TestImage disc = SilhouetteImage(2, 64, 1.4, 0, 1);
  // The first two regions lie wholly inside the disc, the third shows only background and the next
  // two lie outside the 64 x 64 image. A line encloses no area and has its own error. The last two
  // hold both disc and background, one of them reaching far beyond the image.
  for (const auto& [contour, code] :
       {std::pair{TestContour{OVRA_CONTOUR_RECT, {28, 28, 36, 36}}, kClassifierNoParticle},
        {{OVRA_CONTOUR_OVAL, {24, 24, 40, 40}}, kClassifierNoParticle},
        {{OVRA_CONTOUR_RECT, {0, 0, 5, 5}}, kClassifierNoParticle},
        {{OVRA_CONTOUR_RECT, {70, 70, 90, 90}}, kClassifierNoParticle},
        {{OVRA_CONTOUR_OVAL, {70, 70, 90, 90}}, kClassifierNoParticle},
        {{OVRA_CONTOUR_LINE, {0, 0, 9, 9}}, kRegionNotClosed},
        {{OVRA_CONTOUR_RECT, {-9999, 0, 32, 9999}}, kSuccess},
        {{OVRA_CONTOUR_OVAL, {0, 0, 32, 64}}, kSuccess}}) {
    EXPECT_EQ(Outcome(Add(session, disc, "a", RegionOf({contour}))), code) << contour.words[0];
  }
  // Adding fails without a particle, but classifying does not: it answers with an empty name and
  // no scores, even though this session was never trained.
  const auto nothing = Classify(session, TestImage(OVRA_IMAGE_U8, 9, 9));
  EXPECT_STREQ(nothing->className, "");
  EXPECT_EQ(nothing->classScoreCount, 0u);
}

// Goes through the three thresholds because each is saved under a different version, and so by
// different paths through ExchangeKind.
TEST(ParticleClassifier, KeepsItsOptionsAndAnswersInAFile) {
  const TestFolder folder;
  const TestImage probe = SilhouetteImage(1, 64, 1.2, 30, 9);
  for (const Record& options : {kManual, kAutomatic, kLocal}) {
    const OwnedSession session = ParticleSessionWith(options, {100, 50});
    for (const int shape : {0, 1, 2})
      Add(session, SilhouetteImage(shape, 64, 1, 0, 1), kSilhouettes[shape]);
    TrainNeighbours(session);
    // Compared exactly further down, so a file must bring back the numbers without rounding them.
    const float score = Classify(session, probe)->secondScore;
    for (const uint32_t mode : {0, 1}) {
      ASSERT_TRUE(ovraWriteClassifierFile(session.get(), folder / "f", mode, nullptr));
      const OwnedSession read(
          ovraReadClassifierFile(nullptr, folder / "f", 0, nullptr, nullptr, nullptr));
      EXPECT_STREQ(Classify(read, probe)->className, "cross");
      EXPECT_EQ(Classify(read, probe)->secondScore, score);
      // Comparing the saved bytes also covers what the questions below do not ask for.
      EXPECT_EQ(Lumeno::SaveToBytes(*read->session), Lumeno::SaveToBytes(*session->session));
      // The checks after this need the options and samples of a file that can still be edited.
      if (mode == OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY) break;

      // Reads only the options into the session that was just read; its samples must still be
      // there for the last check.
      ovraReadClassifierFile(read.get(), folder / "f", OVRA_CLASSIFIER_READ_OPTIONS, nullptr,
                             nullptr, nullptr);
      Record stored;
      ParticleFeatureWeights_struct weights;
      ovraGetParticleClassifierOptions2(read.get(), &stored, &weights);
      EXPECT_EQ(std::tie(stored.thresholdType, stored.erosionCount, weights.angleWeight),
                std::tuple(options.thresholdType, options.erosionCount, 50));
      // The height of 61 comes from kLocal. The other two records leave the local group empty and
      // should report 32.
      EXPECT_EQ(stored.local.windowHeight, options.thresholdType == 2 ? 61 : 32);
      EXPECT_EQ(Owned(ovraGetClassifierSampleInfo(read.get(), 1, nullptr))->sampleImage->width, 64);
    }
  }
}

TEST(ParticleClassifier, OnlyAnOlderAutomaticThresholdIgnoresThePolarity) {
  const TestImage image = SilhouetteImage(2, 48, 1, 0, 1), seen(OVRA_IMAGE_U8, 0, 0, 1);
  // The upper end of the chosen range shows whether the polarity took part in finding the
  // threshold.
  const auto threshold = [&](const ParticleSession& session) {
    return session.Binarize(image, seen, nullptr).range.maximum;
  };
  const ParticleAutoThresholdOptions_struct dark{3, 1, 0, 255};
  ParticleSession fresh, stored, older;
  // Saved before the options are set, so the bytes carry the version that suits the default
  // options, not kDarkObjectsVersion.
  std::vector<uint8_t> record = Lumeno::SaveToBytes(stored);
  fresh.Set(dark);
  stored.Set(dark);
  // Saving passes through ExchangeKind, which sets methodSeesPolarity_ again; having been saved
  // must not alter the threshold.
  EXPECT_EQ(threshold(stored), threshold(fresh));

  constexpr size_t kFlatBytes = 29;  // which begin with the method and the polarity
  // Overwrites the method and polarity but not the version. The bytes now describe an automatic
  // threshold from before kDarkObjectsVersion, the one case that ignores the polarity.
  std::memcpy(&record[record.size() - kFlatBytes], &dark, 2 * sizeof(uint32_t));
  Lumeno::LoadFromBytes(record, older);
  EXPECT_NE(threshold(older), threshold(fresh));
}

TEST(ParticleClassifier, ARefusedRecordChangesNothing) {
  const OwnedSession session = ParticleSessionWith(kAutomatic);
  const TestImage image = SilhouetteImage(0, 48, 1, 0, 1);
  Add(session, image, "bar");
  TrainNeighbours(session);
  // Each record has one wrong value: threshold type 3, a range from 10 down to 5, method 5,
  // particle type 2, an upper limit of 256, a deviation weight of 1.01 and a window size of 2.
  for (const auto& [record, code] :
       {std::pair{Record{3, {}, {}, {}, 0, 0}, kClassifierBadThresholdType},
        {{0, {10, 5}, {}, {}, 0, 0}, kBadThresholdRange},
        {{1, {}, {5, 0, 0, 9}, {}, 0, 0}, kBadThresholdMethod},
        {{1, {}, {0, 2, 0, 9}, {}, 0, 0}, kBadParticleType},
        {{1, {}, {0, 0, 0, 256}, {}, 0, 0}, kBadThresholdLimits},
        {{2, {}, {}, {0, 0, 9, 9, 1.01}, 0, 0}, kBadDeviationWeight},
        {{2, {}, {}, {0, 0, 2, 9, 1}, 0, 0}, kBadWindowSize}}) {
    EXPECT_EQ(Outcome(ovraSetParticleClassifierOptions2(session.get(), &record, nullptr)), code);
  }
  // Each weight would pass alone; the sum of 1001 is what is refused.
  const ParticleFeatureWeights_struct heavy{600, 401};
  EXPECT_EQ(Outcome(ovraSetParticleClassifierOptions2(session.get(), nullptr, &heavy)),
            kClassifierBadWeights);
  // A refused call that had discarded the training would make this fail.
  EXPECT_STREQ(Classify(session, image)->className, "bar");

  ParticleBinarizationRecord_struct older;
  ASSERT_TRUE(ovraGetParticleClassifierOptions(session.get(), &older, nullptr));
  EXPECT_EQ(std::tie(older.manualThreshold, older.autoMinimum, older.erosionCount),
            std::tuple(0u, 100, 1));
  // Asks for a manual range of 7 to 9 and also names automatic method 3. The manual flag wins, so
  // the method reads back as -1.
  older = {1, 7, 9, 3, 0, 255, 0, 0, 0};
  ASSERT_TRUE(ovraSetParticleClassifierOptions(session.get(), &older, nullptr));
  ASSERT_TRUE(ovraGetParticleClassifierOptions(session.get(), &older, nullptr));
  EXPECT_EQ(std::tie(older.manualThreshold, older.manualMaximum, older.autoMethod),
            std::tuple(1u, 9, -1));
  // The older record has no place for a local threshold, so reading one through it is an error and
  // not an approximation.
  EXPECT_EQ(
      Outcome(ovraGetParticleClassifierOptions(ParticleSessionWith(kLocal).get(), &older, nullptr)),
      kClassifierWrongThresholdOptions);
  EXPECT_EQ(Outcome(ovraGetParticleClassifierOptions(CustomSessionOf({}).get(), &older, nullptr)),
            kClassifierWrongSessionType);
}

// Runs one session through all three thresholds in turn, so each step also checks that the new
// options replace the former ones.
TEST(ParticleClassifier, ShowsTheHostWhatItSees) {
  HostError error;
  uint32_t session, method;
  GW_ClassificationCreateParticleSession(&session, &error);
  const TestImage source = Drawn({"##......", "##.###..", "...###.#", "...###..", "........"}, 200);
  const TestImage seen(OVRA_IMAGE_U8, 0, 0, 1);
  GW_FloatRange range;
  // Returns the chosen range and leaves the binary image in seen for the check that follows.
  const auto binarize = [&](const ROI_struct* roi) {
    PKRCPPB(&session, source.ref(), seen.ref(), HostRegion(roi), &range, &error);
    return std::pair(range.minimum, range.maximum);
  };
  const AutoROI whole, part = RegionOf({{OVRA_CONTOUR_RECT, {1, 1, 5, 3}}});

  ParticleAutoThresholdOptions_struct dark{0, 1, 0, 20};
  GW_ClassificationParticleBinarizationAutoThresholdOptions(&session, &dark, true, &error);
  // The region covers columns 1 to 4 of rows 1 and 2, so the result is 4 x 2. Limits of 0 to 20
  // select the undrawn pixels, the reverse of the drawing there.
  EXPECT_EQ(binarize(part), std::pair(0.f, 20.f));
  EXPECT_TRUE(SamePixels(seen, Drawn({".#..", "##.."}, 255)));

  ParticleLocalThresholdOptions_struct local{0, 0, 0, 5, 5};
  GW_ClassificationParticleBinarizationLocalThresholdOptions(&session, &local, true, &error);
  GW_ClassificationParticleGetThresholdMethod(&session, &method, &error);
  EXPECT_EQ(method, OVRA_PARTICLE_THRESHOLD_LOCAL);
  // A local threshold differs from pixel to pixel, so there is no single range to report and both
  // ends are -1.
  EXPECT_EQ(binarize(part), std::pair(-1.f, -1.f));
  EXPECT_TRUE(SamePixels(seen, Drawn({"#.##", "..##"})));

  ParticleManualThreshold_struct manual;
  ParticleFilterOptions_struct filter{7, 1};
  // The first pass reads the manual range and the second sets it, which also turns the session
  // from local to manual.
  for (const bool set : {false, true})
    GW_ClassificationParticleBinarizationManualThresholdOptions(&session, &manual, set, &error);
  GW_ClassificationParticleMorphologyOptions(&session, &filter, true, &error);
  EXPECT_EQ(binarize(whole), std::pair(1.f, 255.f));
  // The filter removes the 2 x 2 corner and the lone pixel on the right, and leaves the 3 x 3
  // block whole.
  EXPECT_TRUE(
      SamePixels(seen, Drawn({"........", "...###..", "...###..", "...###..", "........"})));
  GW_ClassificationDisposeSession(&session, &error);
  // The calls share one error, so a single check at the end covers them.
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
