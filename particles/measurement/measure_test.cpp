/*
 * Checks the particle measurements through the public calls, on small drawn shapes with values
 * worked out by hand and on generated ones with values from geometry. CountAndMeasure counts an
 * image anew and gives a row for each particle, with a column for each id in the order asked for;
 * MeasureKept reads the particles of the last count. Later tests follow the state that an image
 * carries between calls: when its kept particles are there, what drops them, and what a failure
 * does to the outputs. The ids are written as plain numbers.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "frame/objects/typed_array.h"
#include "gw/particles.h"
#include "ovra.h"
#include "particles/measurement/contour.h"
#include "private/particles.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/particle_tables.h"
#include "testing/particles.h"
#include "testing/regions.h"

namespace {

using std::numbers::pi;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

// Both ends are included: Ids(0, 14) has 15 elements.
std::vector<uint32_t> Ids(uint32_t first, uint32_t last) {
  std::vector<uint32_t> ids;
  while (first <= last) ids.push_back(first++);
  return ids;
}

// The shape is a 3 by 3 ring around the hole at (1, 1), and the words are x and y of pixel corners
// in turn. The outline runs down the left side, along the bottom and up the right side, back to
// (0, 0), with (0, 3) twice where it turns at the bottom. The hole is traced from its upper right
// corner (2, 1), downwards first, and has no corner twice but its start.
TEST(ParticleContour, PassesEveryCornerAndRepeatsOneAtEachBottom) {
  const std::vector<PixelRun> ring{{0, 3, 0}, {0, 1, 1}, {2, 3, 1}, {0, 3, 2}};
  RunGraph graph;
  graph.Link(ring, /*eightConnected=*/false);
  CornerTracer tracer;
  EXPECT_THAT(WordsOf(tracer.Trace(ring, graph, RunGraph::kStartOfOutline)),
              ElementsAre(0, 0, 0, 1, 0, 2, 0, 3, 0, 3, 1, 3, 2, 3, 3, 3, 3, 2, 3, 1, 3, 0, 2, 0, 1,
                          0, 0, 0));
  ASSERT_EQ(graph.FindHoles().size(), 1u);
  EXPECT_THAT(WordsOf(tracer.Trace(ring, graph, graph.FindHoles()[0])),
              ElementsAre(2, 1, 2, 2, 1, 2, 1, 1, 2, 1));
}

TEST(ParticleMeasurement, SmallShapesHaveTheirKnownValues) {
  struct Case {
    const char* name;
    TestImage image;
    std::vector<uint32_t> ids;
    std::vector<double> values;
  };
  // The pixel lies at column 2 of row 1, so that a mix-up of x and y shows in the places.
  const TestImage dot = Drawn({"...", "..#"}), bar = Drawn({"######", "######"});
  const TestImage notched = Drawn({"#...#", "#...#", "##.##", ".###."});
  const double root2 = std::sqrt(2.0);
  // Only row 0 of a result is compared, which is the particle that comes first in raster order. In
  // the case with the hole this is the ring, and the dot inside it is a particle of its own. There
  // the ring has 16 pixels and its hole 9, as the dot counts as part of the hole: together 25, of
  // which 16 are 64 percent. In the case of the pixel's angles, 6 is the area of the 3 by 2 image
  // and 100 / 6 the pixel's share of it in percent.
  for (const Case& c : {
           Case{
               "places of a pixel", dot, Ids(0, 14), {2, 1, 2, 1, 2, 1, 3, 2, 2, 1, 3, 2, 2, 2, 1}},
           Case{"lengths of a pixel", dot, Ids(16, 22), {1, 1, root2, 2, 2, 0, root2}},
           Case{"angles of a pixel", dot, {45, 46, 56, 39, 48}, {0, 135, 0, 6, 100.0 / 6}},
           Case{"a bar", bar, {30, 31, 42, 43, 45, 53, 54}, {6, 2, 2, 6, 0, 40.0 / 12, 1}},
           Case{"upright", Drawn({"##", "##", "##"}), {45, 68, 69, 70}, {90, 1.5, 0, 4}},
           Case{"rising", Drawn({".#", "#."}), {45, 46, 43}, {45, 45, 2}},
           Case{"the hull closes a notch", notched, {35, 38, 41, 36}, {11, 18, 0, 0}},
           Case{"a hole counts with what it holds",
                Drawn({"#####", "#...#", "#.#.#", "#...#", "#####"}),
                {35, 36, 37, 41, 49, 43},
                {16, 9, 25, 1, 64, 8}},
           Case{"of equal runs, that of the chain that begins first",
                Drawn({"#.....", "#..##.", "##..#.", ".#..#.", "..##.."}),
                {12, 13, 14},
                {0, 1, 2}},
       }) {
    // Among the cases, the upright block of 2 by 3 pixels has central sums that are easy to
    // follow: each of its 3 rows adds 2 * 0.25 = 0.5 in x, which makes 1.5, and each of its 2
    // columns adds 1 + 0 + 1 = 2 in y, which makes 4. In the last case rows 1, 2 and 4 have runs
    // of two pixels; the one in row 2, columns 0 to 1, wins over that in row 1, as it hangs on the
    // chain that starts at (0, 0).
    EXPECT_THAT(CountAndMeasure(c.image, c.ids)[0], Pointwise(DoubleNear(1e-12), c.values))
        << c.name;
  }
}

TEST(ParticleMeasurement, EquivalentShapesHaveTheAreaAndThePerimeter) {
  // The sides of the bar are 40 and 9, so its outline is 98 long. The perimeter is a sampled one
  // and may differ from this a little.
  const TestImage bar = GeneratedImage<PixelU8>(40, 9, [](int, int) { return 1; });
  const auto m = CountAndMeasure(bar, {35, 19, 23, 24, 26, 27, 28, 50, 51, 32, 33, 55})[0];
  const double area = m[0], perimeter = m[1], a = m[2] / 2, b = m[3] / 2;
  EXPECT_NEAR(perimeter, 98, 4);
  // The expected values are built from the measured ones, so this checks that they fit together:
  // the ellipse and the rectangle have the area and perimeter of the particle, whatever the
  // sampling made of the latter. The sides of the rectangle multiply to the area and add up to
  // half the perimeter.
  EXPECT_THAT(m,
              Pointwise(DoubleNear(1e-9),
                        {pi * a * b, pi * std::sqrt(2 * (a * a + b * b)), 2 * a, 2 * b, area / m[5],
                         perimeter / 2 - m[4], std::hypot(m[4], m[5]), a / b, m[4] / m[5],
                         area / perimeter, std::sqrt(4 * area / pi), perimeter / (pi * m[10])}));
}

TEST(ParticleMeasurement, SumsAndMomentsAreThoseOverThePixelsWhereverTheyLie) {
  const TestImage shape = Drawn({"...##..", "#####..", ".##.###", "####..."});
  const auto placed = [&](int left) {
    // The tests of x and y come first and keep the read inside the 7 by 4 shape.
    return GeneratedImage<PixelU8>(left + 7, 9, [&](int x, int y) {
      return x >= left && y >= 5 && shape.at<PixelU8>(x - left, y - 5);
    });
  };
  const TestImage image = placed(3);
  // The reference is a plain sum over the 10 by 9 pixels of the image with `left` = 3. std::pow
  // gives 1 for a zero base with exponent 0, so pixels in the column or row of the origin count
  // too.
  const auto sum = [&](int p, int q, double left, double top) {
    double total = 0;
    for (int i = 0; i < 90; ++i) {
      const int x = i % 10, y = i / 10;
      total += image.at<PixelU8>(x, y) * std::pow(x - left, p) * std::pow(y - top, q);
    }
    return total;
  };
  const double area = sum(0, 0, 0, 0), x = sum(1, 0, 0, 0) / area, y = sum(0, 1, 0, 0) / area;
  // The order of the exponents is that of the ids, which run in step in three groups: sums about
  // the origin from 60, central ones from 68, and from 75 those divided by a power of the area.
  // That power is 2 for the second order and 2.5 for the third.
  for (uint32_t i = 0;
       const auto& [p, q] : {std::pair{2, 0}, {1, 1}, {0, 2}, {3, 0}, {2, 1}, {1, 2}, {0, 3}}) {
    const double central = sum(p, q, x, y);
    EXPECT_THAT(CountAndMeasure(image, {60 + i, 68 + i, 75 + i})[0],
                Pointwise(DoubleNear(1e-10),
                          {sum(p, q, 0, 0), central, central / std::pow(area, 1 + (p + q) / 2.0)}));
    ++i;
  }
  // Compared exactly, not within a tolerance. This holds because moments are summed about the
  // particle's first pixel, where the numbers are the same at column 3 and at column 39900.
  EXPECT_EQ(CountAndMeasure(placed(39900), Ids(68, 88)), CountAndMeasure(image, Ids(68, 88)));
}

TEST(ParticleMeasurement, EllipsesHaveTheirTrueSizeAndAngle) {
  for (const double degrees : {0.0, 17.0, 64.0, 90.0, 131.0, 172.0}) {
    const double a = 47.3, b = 21.6, c = std::cos(degrees * pi / 180),
                 s = std::sin(degrees * pi / 180);
    const TestImage image = GeneratedImage<PixelU8>(110, 110, [&](int x, int y) {
      // Rows count downwards but angles turn anticlockwise, so y is flipped. The centre lies off
      // the pixel grid.
      const double right = x - 54.3, up = 55.6 - y;
      return std::hypot((right * c + up * s) / a, (up * c - right * s) / b) <= 1;
    });
    const auto m = CountAndMeasure(image, {0, 1, 35, 38, 45, 22, 19, 20})[0];
    // Ramanujan's approximation for the perimeter of an ellipse, which has no closed form.
    const double perimeter = pi * (3 * (a + b) - std::sqrt((3 * a + b) * (a + 3 * b)));
    EXPECT_NEAR(std::hypot(m[0] - 54.3, m[1] - 55.6), 0, 0.15) << degrees;
    for (const double area : {m[2], m[3]}) EXPECT_NEAR(area / (pi * a * b), 1, 0.005) << degrees;
    // An axis at 0 degrees is the same as one at 180, so the difference is taken modulo 180: 179.8
    // measured for 0 is off by 0.2.
    EXPECT_NEAR(std::remainder(m[4] - degrees, 180), 0, 0.5) << degrees;
    EXPECT_NEAR(m[5], 2 * a, 1.5) << degrees;
    for (const double length : {m[6], m[7]}) EXPECT_NEAR(length / perimeter, 1, 0.02) << degrees;
  }
}

TEST(ParticleMeasurement, AChequerboardIsOneSieveOrManyDots) {
  const TestImage board =
      GeneratedImage<PixelU8>(301, 201, [](int x, int y) { return ~(x + y) & 1; });
  // Of the 60501 pixels 30251 are set and touch at their corners, which makes one particle. The
  // other 30250 do not join through corners, so each is a hole of one pixel, but for the 500 at
  // the edge of the image, which are open: 29750 remain.
  EXPECT_EQ(CountAndMeasure(board, {35, 41, 36}), (ParticleTable{{30251, 29750, 29750}}));
  // With four neighbours nothing touches, and each set pixel is a particle of area 1.
  EXPECT_EQ(CountAndMeasure(board, {35}, /*eightConnected=*/false), ParticleTable(30251, {1}));
}

TEST(ParticleMeasurement, ASpiralAndAVeryLongZigzagAreOneParticleWithoutHoles) {
  const TestImage spiral = GeneratedImage<PixelU8>(301, 301, [](int x, int y) {
    const double radius = std::hypot(x - 150, y - 150);
    // The arm moves out by 6 pixels in a turn and is 3 wide, with a gap as wide between its turns
    // that stays open to the outside.
    const double phase = radius - 6 * std::atan2(y - 150, x - 150) / (2 * pi);
    // The phase can fall to -3 at the centre. Adding 6 keeps it positive, as std::fmod would
    // otherwise give a negative remainder, which passes as less than 3. The limit of 141 ends the
    // arm inside the image.
    return phase < 141 && std::fmod(phase + 6, 6) < 3;
  });
  // One pixel is set in each column, in alternate rows, so 200000 runs hang together by their
  // corners alone.
  const TestImage zigzag =
      GeneratedImage<PixelU8>(200000, 2, [](int x, int y) { return (x + y) & 1; });
  for (const TestImage* image : {&spiral, &zigzag}) {
    EXPECT_EQ(CountAndMeasure(*image, {41, 36}), (ParticleTable{{0, 0}}));
    const auto m = MeasureKept(*image, {35, 38, 22, 16, 19})[0];
    // No exact values here, but relations that must hold: the hull is larger than the particle,
    // the longest distance is at least the width, and the perimeter exceeds the width.
    EXPECT_TRUE(m[0] < m[1] && m[2] >= m[3] && m[4] > m[3]);
  }
}

TEST(ParticleMeasurementThreads, AllValuesAreTheSameOnAnyNumberOfCores) {
  const TestImage noise = Speckles(400, 300, 38);
  const auto measured = [&](uint32_t cores) {
    const ScopedCores scope(cores);
    return CountAndMeasure(noise, AllParticleMeasurements());
  };
  // The values must be equal to the last bit. EXPECT_TRUE keeps a failure from printing both
  // tables.
  EXPECT_TRUE(measured(1) == measured(7));
}

TEST(CountParticles, TakesEveryGreyTypeAndAllThatIsNotZero) {
  // NaN and the tiny number count as set, and negative zero does not. Three particles remain, at
  // columns 0, 2 and 4.
  const TestImage floats = ImageOf<PixelFloat32>({{NAN, -0.f, 1e-30f, 0, -2}});
  // 256 has a zero low byte, so the whole word must be tested.
  const TestImage words = ImageOf<PixelI16>({{256, 0, -1, 0, 1}});
  for (const TestImage* image : {&floats, &words})
    EXPECT_EQ(CountAndMeasure(*image, {0}), (ParticleTable{{0}, {2}, {4}}));
  EXPECT_TRUE(CountAndMeasure(TestImage(OVRA_IMAGE_U16, 0, 4), {0}).empty());
  int32_t count = -1;
  EXPECT_EQ(Outcome(ovraCountParticles(TestImage(OVRA_IMAGE_RGB32, 2, 2), 1, &count)),
            kTypeNotSupported);
  // A refused image type leaves the count as it was.
  EXPECT_EQ(count, -1);
}

TEST(MeasureParticle, WorksOnWhatWasCountedUntilThePixelsAreWritten) {
  // With four neighbours there are two particles: the pixel at the upper left with area 1, and the
  // pair below with area 2.
  const TestImage image = Drawn({"#..", ".##"}), copy;
  double area = 0;
  const auto measure = [&](const TestImage& of, int particle, uint32_t id = 35,
                           int calibrated = 0) {
    return Outcome(ovraMeasureParticle(of, particle, calibrated, id, &area));
  };
  EXPECT_EQ(measure(image, 0), kParticlesNotCounted);
  ASSERT_TRUE(ovraCountParticles(image, 0, nullptr));
  EXPECT_EQ(measure(image, 1), kSuccess);
  EXPECT_EQ(measure(image, 2), kBadParticleNumber);
  EXPECT_EQ(measure(image, -1), kBadParticleNumber);
  EXPECT_EQ(measure(image, 0, 35, 1), kNotCalibrated);
  // Unused ids between the groups, one past the last and the largest possible number.
  for (const uint32_t id : {15u, 67u, 89u, UINT32_MAX})
    EXPECT_EQ(measure(image, 0, id), kBadParticleMeasurement);
  // Still the area of particle 1, as the failed calls since then did not write to it.
  EXPECT_EQ(area, 2);

  // A direct write does not tell the image to drop its particles, but a new count sees it: the
  // pixel joins the two particles into one of area 4.
  image.at<PixelU8>(1, 0) = 1;  // behind the library's back
  EXPECT_EQ(CountAndMeasure(image, {35}, /*eightConnected=*/false), ParticleTable{{4}});
  // The pixels are copied, but not the particles that were counted in them.
  ASSERT_TRUE(ovraDuplicate(copy, image));
  EXPECT_EQ(measure(copy, 0), kParticlesNotCounted);
  // Thresholding in place writes the pixels, so what was counted before no longer applies.
  ASSERT_TRUE(ovraThreshold(image, image, 1, 1, 1, 9));
  EXPECT_EQ(measure(image, 0), kParticlesNotCounted);
}

TEST(MeasureParticles, EmptyTablesAndFailures) {
  const TestImage image = Drawn({"#.#"}), blank = Drawn({"."});
  // 35 is a measurement and 15 is not, so a count of 1 gives a good list and a count of 2 a bad
  // one.
  const uint32_t ids[] = {35, 15};
  const auto table = [&](const TestImage& of, uint32_t units, size_t count) {
    return CallerResult<ParticleMeasurementTable_struct>(
        ovraMeasureParticles(of, units, ids, count));
  };
  const auto shape = [](const auto& t) {
    return std::tuple(t->particleCount, t->measurementCount, !t->pixelRows);
  };
  ASSERT_TRUE(ovraCountParticles(image, 1, nullptr) && ovraCountParticles(blank, 1, nullptr));
  // Without particles the table still tells how many measurements were asked for, but has no rows.
  EXPECT_EQ(shape(table(blank, 0, 1)), std::tuple(0u, 1u, true));
  EXPECT_EQ(shape(table(image, 0, 0)), std::tuple(0u, 0u, true));
  EXPECT_EQ(Outcome(!!table(image, 3, 1)), kParticleBadCalibrationMode);
  EXPECT_EQ(Outcome(!!table(image, 2, 1)), kNotCalibrated);
  // The order of these lines matters. The two refusals above left the kept particles alone, so
  // this call gets as far as the bad id. That failure drops them, and the same request with a good
  // list then finds none.
  EXPECT_EQ(Outcome(!!table(image, 0, 2)), kBadParticleMeasurement);
  EXPECT_EQ(Outcome(!!table(image, 0, 1)), kParticlesNotCounted);
}

TEST(ParticleAnalysis, SourcesKeepWhatWasLearntFromThem) {
  const ScopedClasses<TestTemplate> classes;
  // The border is there for ovraGetParticleInfo, which refuses an image whose border is too small.
  const TestImage image = WithBorder(Drawn({"#.#"})), other;
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  const ParticleRangeCriterion_struct first{0, 0, 9, 0};
  const ParticleRangeCriterion2_struct second{35, 0, 9, 0, 0};
  double value;
  CountAndMeasure(image, {35});
  EXPECT_TRUE(ovraMeasureParticle(image, 0, 0, 35, &value));
  ovraDispose(ovraHighLevelParticleAnalysis(image, 1));
  ovraDispose(ovraGetParticleInfo(image, 1, 0, nullptr));
  EXPECT_TRUE(ovraConvexHull(other, image, 1) && ovraLabel2(other, image, 1, nullptr));
  EXPECT_TRUE(ovraParticleFilter(other, image, &first, 1, 0, 1));
  EXPECT_TRUE(ovraParticleFilter2(other, image, &second, 1, 0, 1, nullptr));
  // After reading calls, and calls that write to another image, the attached template is still
  // there. The in-place hull below changes the pixels and removes it.
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
  EXPECT_TRUE(ovraConvexHull(image, image, 1));
  EXPECT_EQ(KindsOf(image), 0u);
}

TEST(ParticleAnalysis, SummariesAndListsHaveTheirFieldsInOrder) {
  const TestImage image = Drawn({".....", "..###", "..#.#", "..###", "..###"});
  // Rows 1 to 4 hold 3, 2, 3 and 3 pixels, so the sum of y is 3 + 4 + 9 + 12 = 28 over 11 pixels.
  const double y = 28.0 / 11;
  const std::vector<double> expected{11, 1, 2, 1, 5, 5, 3, y, 90, 3, 4};
  const auto fields = [](const ParticleSummary_struct& summary) {
    // Reads the summary as a row of doubles from its first field to its last, which checks their
    // order as well as their values.
    return std::vector(&summary.area, &summary.height + 1);
  };
  const CallerResult<ParticleSummaryReport_struct> report(ovraHighLevelParticleAnalysis(image, 1));
  ASSERT_EQ(report->particleCount, 1u);
  EXPECT_EQ(fields(report->inPixels[0]), expected);
  // Without a calibration the calibrated summary equals that in pixels, and the particle counts as
  // valid.
  EXPECT_EQ(fields(report->calibrated[0]), expected);
  EXPECT_EQ(report->valid[0], 1);

  HostArray<ParticleSummary_struct> inPixels, calibrated;
  HostArray<uint16_t> valid;
  HostError error;
  uint32_t count;
  GW_HighLevelParticleAnalysis(image.ref(), 1, &count, inPixels, calibrated, valid, &error);
  EXPECT_EQ(fields(calibrated.elements().at(0)), expected);

  TypedArray1D<ParticleListRecord> records;
  TypedArray1D<double> values;
  ASSERT_TRUE(Ord_298(image, 1, 0, records.get()) && Ord_299(image, 17, 1, 0, values.get()));
  const ParticleListRecord r = records[0];
  EXPECT_EQ(std::tuple(r.area, r.holeCount, r.left, r.top, r.width, r.height, r.centreX, r.centreY,
                       r.orientation),
            std::tuple(11, 1, 2, 1, 3, 4, 3, float(y), 90));
  EXPECT_THAT(values, ElementsAre(4));
  // The lists are stricter than the summaries: asked for calibrated values, they fail on an image
  // without a calibration.
  EXPECT_EQ(Outcome(Ord_299(image, 17, 1, 1, values.get())), kNotCalibrated);
}

TEST(ParticleAnalysis, TheHostFormFillsOnlyWhatIsAskedForAndEmptiesAllOnFailure) {
  const TestImage image = Drawn({"#.##"});
  // The 7 is there to show whether a result that nobody asked for is touched.
  HostArray2D<double> inPixels(1, 1, {7}), calibrated;
  HostArray<uint16_t> valid;
  HostError error;
  int32_t count;
  GW_ParticleAnalysis(image.ref(), 1, &count, nullptr, HostArray<uint32_t>{35, 4}, inPixels,
                      calibrated, valid, &error);
  EXPECT_EQ(count, 2);
  EXPECT_THAT(inPixels.cells(), ElementsAre(7));
  // A row for each particle: area 1 from column 0, then area 2 from column 2.
  EXPECT_THAT(calibrated.cells(), ElementsAre(1, 0, 2, 2));
  EXPECT_THAT(valid.elements(), ElementsAre(1, 1));
  GW_ParticleAnalysis(image.ref(), 1, &count, HostArray<uint32_t>{99}, nullptr, inPixels,
                      calibrated, valid, &error);
  EXPECT_EQ(error.Take(), kBadParticleMeasurement);
  // Everything is emptied, also the calibrated results and the validity of the call before, for
  // which this call had no ids.
  EXPECT_EQ(count + inPixels.rows() + calibrated.rows() + valid.elements().size(), 0u);
}

}  // namespace
