/*
 * Runs particle filtering, hole filling, labelling and convex hulls on drawn images and speckles,
 * and compares whole results with drawn or independently computed ones. Filtered carries the main
 * filter cases: it checks the particle table attached to the result, while its caller checks the
 * pixels. FloodFilled reaches the filled picture by another route. Further tests give the older,
 * newer and host entry points data for which swapped arguments would alter the picture.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "frame/objects/typed_array.h"
#include "gw.h"
#include "ovra.h"
#include "private/particles.h"
#include "testing/checks.h"
#include "testing/particle_tables.h"
#include "testing/particles.h"
#include "testing/regions.h"

namespace {

using Criterion = ParticleRangeCriterion2_struct;
constexpr Criterion kUnread{};
constexpr uint32_t kArea = OVRA_PARTICLE_AREA;

// Also checks that the result keeps the particles that it shows.
TestImage Filtered(const TestImage& source, const std::vector<Criterion>& criteria,
                   const ParticleFilterSettings2_struct& settings,
                   const ROI_struct* roi = nullptr) {
  // Random pixels expose any part that the filter fails to write, and a count of -1 can never
  // equal a table's size.
  TestImage result = RandomImage<PixelU8>(source->width, source->height);
  int32_t count = -1;
  EXPECT_TRUE(ovraParticleFilter4(result, source, criteria.empty() ? &kUnread : criteria.data(),
                                  int(criteria.size()), &settings, roi, &count));
  const ParticleTable kept = MeasureKept(result, AllParticleMeasurements());
  EXPECT_EQ(std::ssize(kept), count);
  EXPECT_TRUE(kept == CountAndMeasure(result, AllParticleMeasurements(), settings.connectivity8));
  return result;
}

// What a flood of the background from outside does not reach.
TestImage FloodFilled(const TestImage& image, bool eightConnected) {
  TestImage filled =
      GeneratedImage<PixelU8>(image->width, image->height, [](int, int) { return 1; });
  std::vector<Point_struct> open;
  for (int x = 0; x < image->width; ++x) open.insert(open.end(), {{x, 0}, {x, image->height - 1}});
  for (int y = 0; y < image->height; ++y) open.insert(open.end(), {{0, y}, {image->width - 1, y}});
  while (!open.empty()) {
    const auto [x, y] = open.back();
    open.pop_back();
    if (x < 0 || y < 0 || x >= image->width || y >= image->height) continue;
    // Particle pixels stop the flood and stay 1. The exchange clears a background pixel and tells
    // whether it was still 1, so one pushed several times is expanded once and the loop ends.
    if (image.at<PixelU8>(x, y) || !std::exchange(filled.at<PixelU8>(x, y), 0)) continue;
    open.insert(open.end(), {{x - 1, y}, {x + 1, y}, {x, y - 1}, {x, y + 1}});
    // Background joins in the opposite way to particles: a diagonal line of 8-connected pixels is
    // a closed wall, but with 4-connected ones the flood slips through between them.
    if (!eightConnected)
      open.insert(open.end(), {{x - 1, y - 1}, {x + 1, y - 1}, {x - 1, y + 1}, {x + 1, y + 1}});
  }
  return filled;
}

TEST(ParticleFilter, CriteriaAreAlternativesWithAnExclusiveUpperBound) {
  struct Case {
    const char* name;
    std::vector<Criterion> criteria;
    int rejectMatches;
    const char* expected;
  };
  // The particles have areas 1, 2 and 3. The range from 2 to 3 takes just the pair, and
  // rejectMatches or the 512 turns that into the other two. With two criteria, the triple matches
  // by area and the single pixel by measurement 4. A comparison with NaN is false, so nothing
  // matches. Kept pixels become 1, but without criteria they stay 7.
  for (const Case& c : {Case{"a range", {{kArea, 2, 3, 0, 0}}, 0, "..11...."},
                        Case{"the others", {{kArea, 2, 3, 0, 0}}, 1, "1....111"},
                        Case{"any true exclude", {{kArea, 2, 3, 0, 512}}, 0, "1....111"},
                        Case{"either", {{kArea, 3, 9, 0, 0}, {4, 0, 1, 0, 0}}, 0, "1....111"},
                        Case{"pixels without a calibration", {{kArea, 1, 2, 1, 0}}, 0, "1......."},
                        Case{"a bound of NaN", {{kArea, NAN, 9, 0, 0}}, 0, "........"},
                        Case{"none: a copy", {}, 1, "7.77.777"}}) {
    EXPECT_TRUE(SamePixels(Filtered(Drawn({"7.77.777"}), c.criteria, {c.rejectMatches, 0, 0, 1}),
                           Drawn({c.expected})))
        << c.name;
  }
  EXPECT_TRUE(SamePixels(Filtered(ImageOf<PixelFloat32>({{0.25f, 0, 3}}), {}, {}),
                         ImageOf<PixelU8>({{0, 0, 3}})));
}

TEST(ParticleFilter, ARegionCutsParticlesOrRejectsThoseThatTouchItsOutside) {
  const TestImage image = Drawn({"#........", "..#..###.", ".......#.", "...#.###.", "........."});
  const AutoROI region = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 7, 5}}});
  const TestImage inner = Drawn({".........", "..#......", ".........", "...#.....", "........."});
  EXPECT_TRUE(SamePixels(Filtered(image, {}, {0, 1, 0, 1}, region), inner));
  // Column 7 lies outside the region and holds the bracket shape of 7 pixels together. Without it
  // two pieces of 2 pixels remain, and both pass the area range.
  EXPECT_TRUE(SamePixels(Filtered(image, {{kArea, 2, 3, 0, 0}}, {0, 0, 0, 1}, region),
                         Drawn({".........", ".....##..", ".........", ".....##..", "........."})));
  // With no region the image's own edge is the border: the corner pixel goes for touching it, the
  // bracket shape for its area of 7.
  EXPECT_TRUE(SamePixels(Filtered(image, {{kArea, 1, 2, 0, 0}}, {0, 1, 0, 1}, AutoROI()), inner));
  const AutoROI elsewhere = RegionOf({{OVRA_CONTOUR_OVAL, {-90, 50, -20, 70}}});
  for (const int rejectBorder : {0, 1}) {
    EXPECT_TRUE(SamePixels(Filtered(image, {}, {0, rejectBorder, 0, 1}, elsewhere),
                           TestImage(OVRA_IMAGE_U8, 9, 5)));
  }
}

TEST(ParticleFilter, FillsHolesAsAFloodDoes) {
  const TestImage dotUnderArch = Drawn(
      {"#########", "#.......#", "#.#####.#", "#.#...#.#", "#.#.#.#.#", "#.......#", "#########"});
  const TestImage dotInBay = Drawn({"#######", "#.#...#", "###.#.#", "#.....#", "####.##"});
  for (const TestImage& image :
       {dotUnderArch, dotInBay, Speckles(90, 70, 42), Speckles(90, 70, 62)}) {
    for (const int eight : {0, 1})
      EXPECT_TRUE(SamePixels(Filtered(image, {}, {0, 0, 1, eight}), FloodFilled(image, eight)));
  }
  // Measured after filling; and a rejected particle encloses nothing.
  EXPECT_EQ(MeasureKept(Filtered(dotUnderArch, {{kArea, 63, 64, 0, 0}}, {0, 0, 1, 1}), {kArea, 41}),
            (ParticleTable{{63, 0}}));
  // The ring touches the image's edge and is rejected, so the arch of 9 pixels and the dot under
  // it remain apart. In the check above it stays, and its 28 pixels fill to 9 * 7 = 63.
  EXPECT_EQ(MeasureKept(Filtered(dotUnderArch, {}, {0, 1, 1, 1}), {kArea}),
            (ParticleTable{{9}, {1}}));
}

TEST(ParticleFilter, WrongArgumentsLeaveTheImagesAlone) {
  const TestImage original = Drawn({"5...", "..5.", "...."}), image = original;
  const TestImage colour = RandomImage<PixelRGB32>(4, 3);
  // The unacceptable measurement comes second, so checking the first alone would miss it. Calls
  // with a count of 1 leave it out.
  const Criterion criteria[] = {{kArea, 0, 9, 0, 0}, {15, 0, 9, 0, 0}};
  const ParticleFilterSettings_struct rejectBorder{0, 1, 1};
  int32_t count;
  // Attaches two particles to the image and sets count to 2, which gives the later checks for 0
  // and for a surviving table their meaning.
  ASSERT_TRUE(ovraCountParticles(image, 1, &count));
  EXPECT_EQ(Outcome(ovraParticleFilter3(image, image, criteria, 2, &rejectBorder, nullptr, &count)),
            kBadParticleMeasurement);
  EXPECT_EQ(FailedFunction(), "ovraParticleFilter3");
  EXPECT_EQ(count, 0);
  EXPECT_EQ(Outcome(ovraParticleFilter2(colour, image, criteria, 1, 0, 1, &count)),
            kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraConvexHull(colour, image, 1)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraConvexHull(image, colour, 1)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraLabel2(colour, image, 1, &count)), kTypeNotSupported);
  EXPECT_TRUE(SamePixels(image, original));
  EXPECT_TRUE(SamePixels(colour, RandomImage<PixelRGB32>(4, 3)));
  EXPECT_EQ(MeasureKept(image, {kArea}).size(), 2u);
}

TEST(ParticleFilter, EveryFormPassesItsArguments) {
  // As 4-connected pixels the diagonal two are single particles, so rejecting areas from 2 to 3
  // removes just the pair. With rejectMatches and connectivity swapped, the pair and the diagonal
  // would be what stays.
  const TestImage source = WithBorder(Drawn({"#.......", "..#..##.", "...#....", "........"}));
  const TestImage singles = Drawn({"#.......", "..#.....", "...#....", "........"});
  const TestImage inner = Drawn({"........", "..#.....", "...#....", "........"});
  const Criterion pairs{kArea, 2, 3, 0, 0};
  const ParticleRangeCriterion_struct firstPairs{0, 2, 3, 0};
  const HostArray<ParticleFilterCriterion> hostPairs{{kArea, 2, 3, 0, 0}};
  const ParticleFilterSettings_struct settings{1, 1, 0};
  HostError error;
  int32_t count;
  const auto result = [&](auto call) {
    TestImage to;
    call(to);
    return to;
  };
  for (const TestImage& got : {
           result([&](auto& to) { ovraParticleFilter2(to, source, &pairs, 1, 1, 0, nullptr); }),
           result([&](auto& to) { Ord_296(to, source, &pairs, 1, 1, 0); }),
           result([&](auto& to) { ovraParticleFilter(to, source, &firstPairs, 1, 1, 0); }),
           result([&](auto& to) {
             Ord_207(to, source,
                     TypedArray1D<ParticleRangeCriterion_struct>({&firstPairs, 1}).get(), 1, 0);
           }),
           result([&](auto& to) {
             // The host forms take the connectivity before the criteria and rejectMatches after
             // them.
             GW_ParticleFilter(source.ref(), to.ref(), 0, HostArray{firstPairs}, 1, &error);
           }),
           result([&](auto& to) {
             GW_ParticleFilter2(source.ref(), to.ref(), 0, &count, hostPairs, 1, &error);
           }),
       }) {
    EXPECT_TRUE(SamePixels(got, singles));
  }
  for (const TestImage& got : {
           result([&](auto& to) {
             ovraParticleFilter3(to, source, &pairs, 1, &settings, nullptr, &count);
           }),
           result([&](auto& to) {
             GW_ParticleFilter3(source.ref(), to.ref(), nullptr, 0, 1, &count, hostPairs, 1,
                                &error);
           }),
       }) {
    EXPECT_TRUE(SamePixels(got, inner));
  }
  const TestImage rings = Drawn({".#...#.", "#.#.#.#", ".#...#."});
  // Left empty, the destination makes the call write back into rings. The diagonal rings close
  // only when 8-connected; the first is filled although it touches the image's edge, and the
  // second lies outside the region.
  GW_GRImage_struct inPlace{};
  GW_ParticleFilter4(rings.ref(), &inPlace,
                     HostRegion(RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 4, 3}}})), 1, 0, 1, &count,
                     nullptr, 0, &error);
  EXPECT_TRUE(SamePixels(rings, Drawn({".#.....", "###....", ".#....."})));
}

TEST(ParticleFilter, BothGenerationsAgreeOnVeryManyParticles) {
  const TestImage noise = Speckles(640, 480, 30), first, second;
  int32_t count;
  const CallerResult<ComplexParticleReport_struct> reports(
      ovraGetParticleInfo(noise, 0, 1, &count));
  // More particles than a signed 16-bit number can hold, so a count cut to that width would break
  // the comparisons below.
  ASSERT_GT(count, INT16_MAX);
  ParticleTable areas;
  for (const auto& report : std::span(reports.get(), count)) areas.push_back({double(report.area)});
  EXPECT_TRUE(areas == CountAndMeasure(noise, {kArea}, /*eightConnected=*/false));

  const ParticleRangeCriterion_struct old{0, 2, 5, 0};
  const Criterion criterion{kArea, 2, 5, 0, 0};
  ASSERT_TRUE(ovraParticleFilter(first, noise, &old, 1, 0, 0));
  ASSERT_TRUE(ovraParticleFilter2(second, noise, &criterion, 1, 0, 0, nullptr));
  ASSERT_TRUE(ovraMultiply(second, second, noise));  // the first keeps the pixels' values
  EXPECT_TRUE(SamePixels(first, second));
}

TEST(Label2, NumbersInRasterOrderUpToWhatTheTypeHolds) {
  const TestImage dots = Dots(260, 260);
  ForEachGreyType([&]<class P>(P) {
    const TestImage labels = RandomImage<P>(520, 520);
    int32_t count;
    ASSERT_TRUE(ovraLabel2(labels, dots, 1, &count));
    EXPECT_EQ(count, 67600);
    EXPECT_TRUE(SamePixels(labels, GeneratedImage<P>(520, 520, [](int x, int y) {
                             // A dot sits where x and y are both even, 260 to a row: (2, 0) gets
                             // 2, (0, 2) gets 261, and (518, 518) gets 67340 + 259 + 1 = 67600.
                             // That exceeds 65535, so 16-bit labels must saturate too.
                             return Saturate<ValueOf<P>>((x | y) % 2 ? 0 : y * 130 + x / 2 + 1);
                           })));
  });
}

TEST(Label2, TheParticlesMoveToTheDestination) {
  const TestImage source = Drawn({"9.9", ".9."}), labels;
  ASSERT_TRUE(ovraCountParticles(source, 1, nullptr));
  // 0x10000 does not select 8-connected particles: the three diagonal pixels stay three, where 1
  // would join them. The count before gives the source a table to lose, which the later throw
  // relies on.
  ASSERT_TRUE(ovraLabel2(labels, source, 0x10000, nullptr));
  EXPECT_EQ(MeasureKept(labels, {0}), (ParticleTable{{0}, {2}, {1}}));
  EXPECT_THROW(MeasureKept(source, {0}), Status);
  GW_GRImage_struct inPlace{};
  HostError error;
  int32_t count;
  GW_Label2(source.ref(), &inPlace, 0, &count, &error);
  EXPECT_TRUE(SamePixels(source, Drawn({"1.2", ".3."})));
}

TEST(ConvexHullImage, FillsThePixelsWithinTheHullOfTheCentres) {
  const TestImage image =
      Drawn({"5.....5..5", "5.5...5...", "5.....5...", "5555555...", "5.........", "5........."});
  const TestImage hulls =
      Drawn({"1111111..1", "1111111...", "1111111...", "1111111...", "1111......", "1........."});
  const TestImage floats = RandomImage<PixelFloat32>(10, 6);
  ASSERT_TRUE(ovraConvexHull(floats, image, 1));
  EXPECT_THAT(AllPixels<PixelFloat32>(floats),
              testing::ElementsAreArray(AllPixels<PixelU8>(hulls)));
  // The big hull covers 4 * 7 + 4 + 1 = 33 pixels. Its slanted edge from (6, 3) to (0, 5) passes
  // exactly through (3, 4), which counts as inside.
  EXPECT_EQ(MeasureKept(image, {38}), (ParticleTable{{33}, {1}, {1}}));
  GW_GRImage_struct inPlace{};
  HostError error;
  GW_ConvexHull(image.ref(), &inPlace, 1, &error);
  EXPECT_TRUE(SamePixels(image, hulls));
  EXPECT_THROW(MeasureKept(image, {38}), Status);
}

}  // namespace
