/*
 * Learns templates from synthetic images and compares what is stored with the image against values
 * known beforehand. Learn returns a status and TemplateOf then reads the learnt template of one
 * kind, so success is asserted before a test looks inside. The tests go from levels and angles
 * over refused input and masks to the sample points, whose weights and derivatives are checked
 * numerically. The last two compare cached samples across threads and the host's entry points with
 * the stored template.
 */
#include <thread>

#include "gw/pattern_learning.h"
#include "ovra.h"
#include "patternmatching/samples/sample_points.h"
#include "patternmatching/store/template_parts.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/pattern_templates.h"

using namespace PatternMatching;

namespace {

TEST(PatternLearning, LevelsFollowTheSizeAndTheOptions) {
  struct Case {
    int width, height;
    double initial;
    Status status;
    TemplateLevels levels;
  };
  // An initial level of -1 leaves the choice to the learning, which here takes the start level. At
  // 100 by 100 pixels the highest level is 4, so 4 is accepted, 5 is refused as a level, and 11 is
  // refused with another code, as a setup.
  for (const Case& c :
       {Case{4, 6, -1, kSuccess, {0, 0, 0}}, Case{10, 10, -1, kSuccess, {1, 1, 1}},
        Case{60, 41, 0, kSuccess, {3, 3, 0}}, Case{100, 100, 4, kSuccess, {4, 4, 4}},
        Case{100, 100, 5, kBadPyramidLevel, {}}, Case{100, 100, 11, kBadLearnSetup, {}}}) {
    for (const uint32_t kind : kPyramidKinds) {
      const TestImage image = Waves<PixelU8>(c.width, c.height, 0.2);
      ASSERT_EQ(Learn(image, kind, {}, {{OVRA_LEARN_INITIAL_LEVEL, c.initial}}), c.status)
          << c.width;
      if (c.status) continue;
      TemplateLevels levels;
      TemplateOffsets offsets;
      ASSERT_TRUE(ovraGetTemplateInformation(image, nullptr, kind, &levels, &offsets));
      EXPECT_EQ(std::tie(levels.maximum, levels.start, levels.initial),
                std::tie(c.levels.maximum, c.levels.start, c.levels.initial));
    }
  }
}

// The smooth waves of the test above start at their highest level. Noise loses its detail when it
// is reduced, so here the start lies two levels below the highest, at 4 instead of 6.
TEST(PatternLearning, FineTextureStartsLower) {
  for (const uint32_t kind : kPyramidKinds) {
    const TestImage noise = RandomImage<PixelU8>(330, 330);
    ASSERT_EQ(Learn(noise, kind), kSuccess);
    EXPECT_EQ(TemplateOf(noise, kind).maximumLevel, 6);
    EXPECT_EQ(TemplateOf(noise, kind).startLevel, 4);
  }
}

TEST(PatternLearning, AnglesOfARange) {
  struct Case {
    RotationAngleRange range;
    bool shifts;
    size_t entries;
    int first, last;
  };
  // The list of degrees has one entry ahead of the angles: 0 to 3.9 gives 0, 1, 2 and 3, and thus
  // 5 entries. From -180 to 180 the two ends are one angle and count once, but from 0 to 360 both
  // 0 and 360 are listed. A shift template comes with the two ranges that begin at 0; -5 to 5
  // contains 0 and has none.
  for (const Case& c : {Case{{0, 3.9f}, true, 5, 0, 3}, Case{{-5, 5}, false, 12, 355, 5},
                        Case{{-180, 180}, false, 361, 181, 180}, Case{{0, 360}, true, 362, 0, 360},
                        Case{{-90, 270}, false, 362, 0, 360}, Case{{-360, -358}, false, 4, 0, 2}}) {
    const TestImage image = Waves<PixelU8>(12, 9);
    ASSERT_EQ(Learn(image, OVRA_LEARN_GREY_VALUES, c.range), kSuccess);
    const LearntTemplate& learnt = TemplateOf(image, OVRA_LEARN_GREY_VALUES);
    const std::vector<int>& degrees = learnt.rotation->degrees;
    EXPECT_EQ(std::tuple(learnt.shift.has_value(), degrees.size(), degrees[1], degrees.back()),
              std::tie(c.shifts, c.entries, c.first, c.last));
    int32_t angles[2];
    HostError error;
    GW_PrivGetPMTemplateLearnAngles(image.ref(), 0, angles, &error);
    // The limits are reported as whole degrees, cut towards zero, so 3.9 becomes 3.
    EXPECT_EQ(std::pair(angles[0], angles[1]), std::pair(int(c.range.lower), int(c.range.upper)));
  }
}

TEST(PatternLearning, RefusesBadInputAndResetsTheResults) {
  const TestImage good = Waves<PixelU8>(20, 20), flat(OVRA_IMAGE_U8, 100, 100),
                  shallow = Waves<PixelU16>(20, 20);
  const TestImage floats(OVRA_IMAGE_FLOAT, 20, 20), empty, line(OVRA_IMAGE_U8, 40000, 1),
      small(OVRA_IMAGE_U8, 10, 10);
  // A mask excludes the pixels where it is not zero, so this one leaves nothing to learn from.
  const TestImage all = GeneratedImage<PixelU8>(20, 20, [](int, int) { return 1; });
  ThrowIfError(SetBitDepth(shallow, 10));
  struct Case {
    GRImage_struct *image, *mask;
    RotationAngleRange range;
    Status status;
  };
  for (const Case& c :
       {Case{floats, nullptr, {}, kTypeNotSupported}, Case{good, floats, {}, kTypeNotSupported},
        Case{good, small, {}, kMaskSizeDiffers}, Case{good, all, {0, 9}, kTemplateContrastTooLow},
        Case{flat, nullptr, {}, kTemplateContrastTooLow},
        Case{shallow, nullptr, {}, kPatternBadShiftData},
        Case{empty, nullptr, {}, kPatternNoSamplePoints}, Case{line, nullptr, {}, kBadTemplateSize},
        Case{good, nullptr, {10, 5}, kAngleRangeReversed},
        Case{good, nullptr, {0, 1e30f}, kBadAngleRange},
        Case{good, nullptr, {0, NAN}, kBadAngleRange}}) {
    // The fields start at 1 so that the reset shows: a failed call has to leave a contrast of 0
    // and a gradient level of -1, and no template on the image.
    LearnPattern4Results results{1, 1, 1, 1, 1};
    EXPECT_EQ(Outcome(ovraLearnPattern4(c.image, c.mask, OVRA_LEARN_GRADIENTS, &c.range, nullptr, 0,
                                        &results)),
              c.status);
    EXPECT_EQ(std::pair(results.contrast, results.gradientLevel), std::pair(0, -1));
    EXPECT_EQ(KindsOf(c.image), 0u);
  }
}

// A small size is no reason to refuse: even a single pixel is learnt, in both kinds and over a
// range of angles.
TEST(PatternLearning, TinyAndThinTemplatesAreLearnt) {
  for (const auto& [width, height] : {std::pair(1, 1), {1, 9}, {2, 2}, {70, 3}}) {
    for (const uint32_t kind : kPyramidKinds)
      EXPECT_EQ(Learn(Waves<PixelI16>(width, height), kind, {0, 100}), kSuccess);
  }
}

TEST(PatternLearning, NoPointLiesUnderTheMask) {
  const TestImage image = Waves<PixelU8>(40, 30);
  const TestImage mask = GeneratedImage<PixelU8>(40, 30, [](int x, int) { return x >= 25; });
  for (const uint32_t kind : kPyramidKinds) {
    ASSERT_EQ(Learn(image, kind, {0, 180}, {}, mask), kSuccess);
    const LearntTemplate& learnt = TemplateOf(image, kind);
    // Runs count from the template's middle, column 20 of 40. A run's end is exclusive, so it may
    // reach 25, the first masked column, but not pass it.
    for (const LevelRun& run : learnt.shift->levels[0].runs) EXPECT_LE(20 + run.x + run.length, 25);
    // The last entry is the one for 180 degrees. On level 1 the mask begins near column 12.5 with
    // the middle near 10, so free pixels reach about 2.5 to the right, and half a turn brings that
    // limit to the left.
    for (const LevelRun& run : learnt.rotation->levels[1].back().runs)
      EXPECT_GE(run.x, -3);  // turned over
    for (const Point_struct& point : learnt.rotation->sampleSet.points) EXPECT_LT(point.x, 25);
  }
}

// The Newton steps of the search rely on these scales and signs.
TEST(PatternLearning, SampleSetPredictsASmallMotion) {
  // Shifts the wave by dx and turns it about the centre, 31.5 of 64 pixels. The turn is
  // linearised, which is exact enough for 0.003 radians. Sixteen bits keep the tiny grey
  // differences above the rounding.
  const auto moved = [](double dx, double radians) {
    return GeneratedImage<PixelU16>(64, 64, [=](int x, int y) {
      const double u = x - 31.5, v = y - 31.5;
      return 60000 * WaveAt(u + dx - radians * v, v + radians * u, 0.3);
    });
  };
  const TestImage image = moved(0, 0), mask(OVRA_IMAGE_U8, 64, 64);
  const TemplateSampleSet set =
      LearnStageSelectFeatures(TemplateGradientData(image), image, mask, 300, true);
  // Projects the grey differences at the sample points onto one derivative. Divided by that
  // derivative's squared sum, this is the least-squares step that a Newton search would take.
  const auto response = [&](const TestImage& other, const std::vector<float>& derivative) {
    double sum = 0;
    for (size_t i = 0; i < set.points.size(); ++i) {
      const auto [x, y] = set.points[i];
      sum += (other.at<PixelU16>(x, y) - image.at<PixelU16>(x, y)) * set.scale * derivative[i];
    }
    return sum;
  };
  // The predicted steps are the motions divided by 0.75: a shift of 0.1 has to give 0.133, and a
  // turn of 0.003 radians, times the side of 64, has to give 0.256.
  EXPECT_NEAR(response(moved(0.1, 0), set.gx) / set.gxgx, 0.1 / 0.75, 0.005);
  EXPECT_NEAR(response(moved(0, 0.003), set.r) / set.rdotr, 0.003 * 64 / 0.75, 0.015);
  EXPECT_NEAR(set.inverseSquaredNorm, 1, 1e-5);
}

TEST(SamplePoints, FollowTheWeightsAndStayInTheDisc) {
  const TestImage mask(OVRA_IMAGE_U8, 40, 40);
  std::vector<double> weights(1600);
  // Half of the pixels weigh 1 and half 9, so the left half has a tenth of the weight and should
  // get about 10 of 100 points.
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i % 40 < 20 ? 1 : 9;
  const auto points = SelectWeightedSamplePoints(100, weights, mask);
  EXPECT_NEAR(std::ranges::count_if(points, [](auto p) { return p.x < 19; }), 10, 2);
  // Finding no neighbours with a greater or equal index proves that the points run in row order
  // and that none occurs twice.
  EXPECT_EQ(std::ranges::adjacent_find(points, std::greater_equal(),
                                       [](auto p) { return p.y * 40 + p.x; }),
            points.end());
  // The disc lies within 20 by 20 pixels and leaves out their corners, so it has fewer than 400
  // pixels. The full number is still delivered, which takes repeated points.
  const auto inDisc = SelectWeightedSamplePoints(400, weights, mask, PointFloat{9.5f, 9.5f});
  EXPECT_EQ(inDisc.size(), 400u);
  for (const Point_struct p : inDisc) EXPECT_LT(std::hypot(p.x - 9.5, p.y - 9.5), 9.71);
}

TEST(SamplePoints, AreManyBesideASmallMaskAndNoneUnderALargeOne) {
  const std::vector<double> weights(400, 1);
  const auto masked = [](double from, double to) {  // a ring around the centre
    return GeneratedImage<PixelU8>(20, 20, [=](int x, int y) {
      const double distance = std::hypot(x - 9.5, y - 9.5);
      return distance >= from && distance < to;
    });
  };
  // A ring up to distance 2 covers 12 of the 400 pixels, so again 400 points have to come from
  // fewer pixels.
  EXPECT_EQ(SelectWeightedSamplePoints(400, weights, masked(0, 2)).size(), 400u);
  const PointFloat centre{9.5f, 9.5f};
  EXPECT_EQ(SelectWeightedSamplePoints(400, weights, masked(0, 6), centre).size(), 400u);
  const auto fails = [&](const TestImage& mask, std::optional<PointFloat> disc) {
    return StatusOf([&] { SelectWeightedSamplePoints(400, weights, mask, disc); });
  };
  // Here only those 12 central pixels stay free, which is too few, and the selection throws
  // instead of repeating them.
  EXPECT_EQ(fails(masked(2, 99), {}), kTemplateContrastTooLow);
  EXPECT_EQ(fails(masked(0, 9.1), centre), kTemplateContrastTooLow);  // the corners are free
}

TEST(PatternLearningThreads, CachedSamplesAreThoseThatLearningDropped) {
  ForEachType<PixelU8, PixelI16>([]<class P>(P) {
    for (const uint32_t kind : kPyramidKinds) {
      const TestImage kept = WithBorder(Waves<P>(30, 26), 3), dropped = kept;
      const double filter = P::kType == OVRA_IMAGE_U8 ? 1 : 3;
      ASSERT_EQ(Learn(dropped, kind, {-20, 20}, {{OVRA_LEARN_FILTER_MODE, filter}}), kSuccess);
      // The first template is learnt on the default number of cores and this one on a single core,
      // with an initial level of 0 so that the samples of all three levels are kept for
      // comparison.
      const ScopedCores one(1);
      ASSERT_EQ(Learn(kept, kind, {-20, 20},
                      {{OVRA_LEARN_FILTER_MODE, filter}, {OVRA_LEARN_INITIAL_LEVEL, 0}}),
                kSuccess);
      const LearntTemplate &all = TemplateOf(kept, kind), &some = TemplateOf(dropped, kind);
      // A small budget keeps the cache from holding everything, so samples have to be made again
      // while both threads ask for them.
      some.cache.SetBudget(5000);
      const auto compare = [&] {
        // The range of 41 degrees has 42 entries with the leading one, on 3 levels each: i % 3 is
        // the level and i / 3 the entry.
        for (int i = 0; i < 42 * 3; ++i)
          EXPECT_EQ(*some.SamplesOf(dropped, i % 3, i / 3),
                    all.rotation->levels[i % 3][i / 3].samples);
      };
      const std::jthread other(compare);
      compare();
    }
  });
}

TEST(PatternLearning, HostFormsAndTheGradientPicture) {
  const TestImage image = Waves<PixelU16>(40, 30), first, second;
  const RotationAngleRange range{};
  LearnPattern4Results results{};
  HostError error;
  // The sixth form refuses a U16 image that records no bit depth, while the fifth learns the same
  // image.
  GW_LearnPattern6(image.ref(), nullptr, nullptr, OVRA_LEARN_GRADIENTS, &range, nullptr, &results,
                   &error);
  EXPECT_EQ(error.Take(), kPatternNoBitDepth);
  GW_LearnPattern5(image.ref(), nullptr, nullptr, OVRA_LEARN_GRADIENTS, &range, nullptr, &results,
                   &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(std::pair(results.grayvalueMaxLevel, results.gradientMaxLevel), std::pair(0, 2));

  const HostArray<GW_GRImage_struct> levels{*first.ref(), *second.ref()};
  const int32_t percentage = 0;
  GW_PrivGetGradientPyramidInformation(image.ref(), nullptr, 0, 2, levels, &percentage, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  // The second picture shows level 1. Its pixels above 0 have to be as many as the template's
  // samples there.
  EXPECT_EQ(
      std::ranges::count_if(AllPixels<PixelFloat32>(second), [](float value) { return value > 0; }),
      TemplateOf(image, OVRA_LEARN_GRADIENTS).shift->levels[1].sampleCount);
}

}  // namespace
