/*
 * Checks the reports of small drawn images, whose values can be worked out by hand, and of a few
 * generated ones. Most tests go through ReportsOf, which calls GetParticleInfoImpl and returns a
 * plain vector. The last two compare the results across core counts and with
 * BasicParticleInfoImpl, and check the codes and counts that the host's entry point gives.
 */
#include "particles/reports/particle_info.h"

#include <gmock/gmock.h>

#include <numbers>

#include "testing/checks.h"
#include "testing/particles.h"

namespace {

using std::numbers::pi;
using std::numbers::sqrt2;
using testing::FieldsAre;

std::vector<ComplexParticleReport> ReportsOf(const TestImage& image, int32_t connectivity) {
  TypedArray1D<ComplexParticleReport> reports;
  // Starts at -1, so a call that leaves the count unset fails the comparison with the array's
  // size.
  int32_t count = -1;
  EXPECT_EQ(GetParticleInfoImpl(image, connectivity, &count, reports), kSuccess);
  EXPECT_EQ(size_t(count), reports.size());
  return {reports.begin(), reports.end()};
}

TEST(ParticleInfo, FillsEveryField) {
  const TestImage image = WithBorder(Drawn({".....#", ".###..", ".#.#..", ".###..", ".#...."}));
  const uint8_t ink = 1;
  // Object pixels in the border must not join a particle: the one in the corner at (5, 0) still
  // gets the box of a single pixel.
  ASSERT_EQ(FillBorder(image, &ink), kSuccess);
  image->xStep = image->yStep = 0.5f;
  const auto reports = ReportsOf(image, 8);
  ASSERT_EQ(reports.size(), 2u);
  EXPECT_THAT(reports[0].bounds, FieldsAre(5, 0, 6, 1));
  // One pixel covers 0.25 at these steps, and a disc of that area has the perimeter 2 * sqrt(pi *
  // 0.25).
  EXPECT_FLOAT_EQ(reports[0].perimeter, std::sqrt(pi));
  const ComplexParticleReport& p = reports[1];
  EXPECT_THAT(std::tie(p.area, p.calibratedArea, p.holeCount, p.holeArea, p.connectivity),
              FieldsAre(9, 2.25f, 1, 1, 8));
  // The outline makes 3 level moves, 5 upright and 1 diagonal, and the outer halves of the pixels
  // add 2 + 2. Of the turns, just the slight one into the tail remains as a staircase, for 0.275.
  // The steps of 0.5 halve it all.
  EXPECT_FLOAT_EQ(p.perimeter, (12 + sqrt2 - 0.275) / 2);
  EXPECT_FLOAT_EQ(p.holePerimeter, std::sqrt(pi));
  EXPECT_THAT(p.bounds, FieldsAre(1, 1, 4, 5));
  // Sums are of pixel coordinates, whatever the steps, and leave out the hole: x gives 4 * 1 + 2 *
  // 2 + 3 * 3 = 17.
  EXPECT_THAT(std::tie(p.sumX, p.sumY, p.sumXX, p.sumYY, p.sumXY), FieldsAre(17, 20, 39, 54, 36));
  // Two rows have a run of 3, and the upper one is reported. The column of 4 does not compete,
  // since the longest segment is a horizontal one.
  EXPECT_THAT(std::tie(p.longestSegmentLength, p.longestSegmentX, p.longestSegmentY,
                       p.verticalSegmentCount, p.horizontalSegmentCount),
              FieldsAre(3, 1, 1, 4, 5));
}

TEST(ParticleInfo, Perimeters) {
  struct Case {
    const char* name;
    TestImage image;
    int32_t connectivity;
    double perimeter;
  };
  for (const Case& c :
       {Case{"a bar", Drawn({"#####"}), 0, 12},
        Case{"a square", Drawn({"###", "###", "###"}), 1, 12},
        Case{"a corner is not cut", Drawn({"###...", "###...", "###...", "######", "######"}), 1,
             22 - 0.275 - 0.5 * std::pow(2, 0.97)},
        Case{"a neighbour at the corner", Drawn({"###.", "...#"}), 0, 8},
        Case{"two branches", Drawn({".#.", "#.#"}), 1, 3 * sqrt2 + 4 - 0.5},
        Case{"a ring is followed once", Drawn({".#.", "#.#", ".#."}), 1, 4 * sqrt2 + 4}}) {
    EXPECT_NEAR(ReportsOf(WithBorder(c.image), c.connectivity).at(0).perimeter, c.perimeter, 1e-5)
        << c.name;
  }
  // Radii run from 75 - 25 = 50 to 75 + 25 = 100, which gives the two circles to compare with.
  const TestImage ring = WithBorder(GeneratedImage<PixelU8>(
      201, 201, [](int x, int y) { return std::abs(std::hypot(x - 100, y - 100) - 75) < 25; }));
  const ComplexParticleReport report = ReportsOf(ring, 8).at(0);
  EXPECT_NEAR(report.perimeter / (2 * pi * 100), 1, 0.02);
  EXPECT_NEAR(report.holePerimeter / (2 * pi * 50), 1, 0.02);
}

TEST(ParticleInfo, Holes) {
  struct Case {
    const char* name;
    TestImage image;
    int32_t connectivity, count, area;
  };
  const TestImage diagonal = Drawn({"####", "#.##", "##.#", "####"});
  // Background joins the other way round from the particle: the two diagonal pixels are two holes
  // when the particle has 8 neighbours, but one when it has 4. The island's hole counts 8
  // background pixels and the island itself.
  for (const Case& c :
       {Case{"a U", Drawn({"#.#", "###"}), 1, 0, 0}, Case{"two by 8", diagonal, 1, 2, 2},
        Case{"one by 4", diagonal, 0, 1, 2}, Case{"leaks", Drawn({"##.", "#.#", "###"}), 0, 0, 0},
        Case{"both legs", Drawn({"#####", "#...#", "#.#.#", "#####"}), 1, 1, 5},
        Case{"an island", Drawn({"#####", "#...#", "#.#.#", "#...#", "#####"}), 1, 1, 9}}) {
    const ComplexParticleReport report = ReportsOf(WithBorder(c.image), c.connectivity).at(0);
    EXPECT_EQ(report.holeCount, c.count) << c.name;
    EXPECT_EQ(report.holeArea, c.area) << c.name;
  }
  // The walk starts at (1, 1), and (2, 2) hangs from that pixel alone, so the start is entered
  // again before the hole has been rounded.
  const TestImage spur = Drawn({"#########", "##......#", "#.#.....#", "#.......#", "#########"});
  EXPECT_GT(ReportsOf(WithBorder(spur), 1).at(0).holePerimeter, 17) << "goes on past its start";
}

TEST(ParticleInfoThreads, BothFormsAgreeOnAnyCores) {
  const TestImage image = Speckles(300, 200, 45);
  for (const int32_t connectivity : {0, 1}) {
    const auto onCores = [&](uint32_t count) {
      const ScopedCores cores(count);
      return ReportsOf(image, connectivity);
    };
    const auto reports = onCores(1), spread = onCores(4);
    TypedArray1D<BasicParticleRecord> records;
    int32_t count;
    ASSERT_EQ(BasicParticleInfoImpl(image, connectivity, &count, records), kSuccess);
    ASSERT_EQ(reports.size(), size_t(count));
    ASSERT_EQ(spread.size(), size_t(count));
    // Compares the bytes, so perimeters must not differ even by rounding when the cores change.
    EXPECT_EQ(std::memcmp(reports.data(), spread.data(), count * sizeof(reports[0])), 0);
    for (int32_t i = 0; i < count; ++i) ASSERT_EQ(records[i].area, reports[i].area);
  }
}

TEST(ParticleInfo, HostGetsRecordsOrACode) {
  struct Case {
    TestImage image;
    int32_t connectivity;
    Status status;
    int32_t count;
  };
  // The same image with a border of 1 succeeds for 4 neighbours and fails for 8. An image without
  // pixels is no failure.
  for (const Case& c : {Case{WithBorder(Drawn({"#.", ".#"}), 1), 0, kSuccess, 2},
                        Case{WithBorder(Drawn({"#.", ".#"}), 1), 1, kBorderTooSmall, 0},
                        Case{TestImage(OVRA_IMAGE_I16, 2, 2, 2), 1, kTypeNotSupported, 0},
                        Case{TestImage(OVRA_IMAGE_U8, 0, 0, 2), 1, kSuccess, 0}}) {
    HostError error;
    HostArray<ParticleReportRecord> records;
    int32_t count = -1;
    GW_ComplexParticle(c.image.ref(), c.connectivity, &count, records, &error);
    EXPECT_EQ(error.Take(), c.status);
    EXPECT_EQ(count, c.count);
    EXPECT_EQ(records.elements().size(), size_t(c.count));
  }
}

}  // namespace
