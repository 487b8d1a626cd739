/*
 * Takes the records of one host call and feeds them to the other, in each combination of one or
 * several reports and measures.
 */
#include "gw/particle_reports.h"
#include "testing/checks.h"
#include "testing/particles.h"

namespace {

constexpr uint32_t kArea = 0, kLeft = 10, kRight = 12;

TEST(HostParticleReports, FeedAValueAListOrATableOfMeasures) {
  // Two particles: a block of four pixels, and a pair that meets at a corner and is one particle
  // only with 8 neighbours.
  const TestImage image = WithBorder(Drawn({"##....", "##..#.", ".....#"}));
  HostError error;
  const HostArray<ParticleReportRecord> reports;
  int32_t count = 0;
  GW_ComplexParticle(image.ref(), /*connectivity=*/1, &count, reports, &error);
  ASSERT_EQ(count, 2);
  GW_ComplexParticle(WithBorder(Drawn({".."})).ref(), 1, &count, reports, &error);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(reports.elements().size(), 2u);  // no particle leaves the array as it was

  const ParticleReportRecord diagonal = reports.elements()[1];
  const HostArray<uint32_t> measures{kArea, kLeft, kRight};
  float value = 0;
  const HostArray<float> list;
  const HostArray2D<float> table;
  const auto measure = [&](const ParticleReportRecord* one, GWHandle many, GWHandle codes) {
    GW_ComplexMeasure(image.ref(), one, many, kArea, codes, &value, list, table, &error);
    return error.Take();
  };
  // Empty arrays count as not given, just as null handles do below.
  EXPECT_EQ(measure(&diagonal, HostArray<ParticleReportRecord>(), HostArray<uint32_t>()), kSuccess);
  EXPECT_EQ(value, 2);
  EXPECT_EQ(measure(&diagonal, nullptr, measures), kSuccess);
  // The pair covers columns 4 and 5; the right side lies one past the last, at 6.
  EXPECT_EQ(list.elements(), (std::vector<float>{2, 4, 6}));
  EXPECT_EQ(measure(nullptr, reports, nullptr), kSuccess);
  EXPECT_EQ(list.elements(), (std::vector<float>{4, 2}));
  EXPECT_EQ(measure(nullptr, reports, measures), kSuccess);
  EXPECT_EQ(table.rows(), 2u);
  // Row by row: area, left and right of the block, then of the pair.
  EXPECT_EQ(table.cells(), (std::vector<float>{4, 0, 2, 2, 4, 6}));
  EXPECT_EQ(measure(nullptr, nullptr, measures), kNullPointer);
}

}  // namespace
