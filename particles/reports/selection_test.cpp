/*
 * Runs the C calls on one small scene: the reports in both modes, the selection from them, and the
 * order in which the filter checks and writes.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "frame/calls/results.h"
#include "ovra/particle_reports.h"
#include "testing/checks.h"

namespace {

using Report = ComplexParticleReport_struct;
using Reports = CallerResult<Report>;

// Three particles, reported in this order: a single pixel in the corner, a ring of 8 pixels around
// one hole, and a pair at the right edge.
TestImage Scene() {
  return WithBorder(Drawn({"#........", "..###....", "..#.#..##", "..###....", "........."}));
}

TEST(GetParticleInfo, BothModesGiveTheCallersBox) {
  int32_t count;
  for (const int mode : {0, 1}) {
    const Reports reports(ovraGetParticleInfo(Scene(), 1, mode, &count));
    ASSERT_EQ(count, 3);
    const auto [top, left, height, width] = reports.get()[2].bounds;
    EXPECT_EQ(std::tuple(top, left, height, width), std::tuple(2, 7, 1, 2));
    // The ring has one hole, which mode 0 leaves at 0 and mode 1 counts, so the expected number
    // equals the mode.
    EXPECT_EQ(std::pair(reports.get()[1].area, reports.get()[1].holeCount), std::pair(8, mode));
  }
  EXPECT_EQ(Outcome(ovraGetParticleInfo(Scene(), 1, 2, &count)), kBadParticleInfoMode);
  EXPECT_EQ(count, 0);
  // No particles is not a failure: the list exists, and the count may be null.
  EXPECT_TRUE(Reports(ovraGetParticleInfo(WithBorder(Drawn({"."})), 1, 1, nullptr)));
}

TEST(SelectParticles, AllCriteriaMustHoldAndTheirBoundsAreInside) {
  const TestImage image = Scene();
  // A pixel now has a calibrated area of 100, so the pair has 200, while widths, heights and hole
  // areas must still be taken in pixels.
  image->xStep = image->yStep = 10;
  const Reports all(ovraGetParticleInfo(image, 1, 1, nullptr));
  struct Case {
    const char* name;
    std::vector<ParticleCriterion> criteria;
    int rejectBorder;
    std::vector<int> areas;
  };
  // A criterion is a code, a lower and an upper bound. In "both", the areas leave the ring and the
  // pair, and a right side of 9 leaves the pair. The bounds 1 to 0 in "no value" could not be met
  // by any number, yet all three particles stay.
  for (const Case& c :
       {Case{"inclusive", {{0, 2, 8}}, 0, {8, 2}}, Case{"both", {{0, 2, 8}, {12, 9, 9}}, 0, {2}},
        Case{"in pixels", {{3, 1, 1}, {14, 3, 3}, {15, 3, 3}}, 0, {8}},
        Case{"calibrated", {{1, 200, 200}}, 0, {2}},
        Case{"no value", {{4, 0, 0}, {9, 0, 0}, {28, 1, 0}, {99, 0, 0}}, 0, {1, 8, 2}},
        Case{"NaN", {{0, NAN, 9}}, 0, {}}, Case{"the border alone", {}, 1, {8}},
        Case{"only 1 rejects", {}, 2, {1, 8, 2}}}) {
    // The call refuses a null pointer even for a count of 0, and an empty vector may give one.
    const ParticleCriterion unread{};
    int32_t count;
    const Reports chosen(ovraSelectParticles(image, all.get(), 3, c.rejectBorder,
                                             c.criteria.empty() ? &unread : c.criteria.data(),
                                             int(c.criteria.size()), &count));
    ASSERT_TRUE(chosen) << c.name;
    std::vector<int> areas;
    for (const Report& report : std::span(chosen.get(), count)) areas.push_back(report.area);
    EXPECT_EQ(areas, c.areas) << c.name;
  }
}

TEST(SelectParticles, ABoxThatOverflowsComesBackAsItWas) {
  Report wild{};
  // The right side wraps to 2147483643 and the bottom to -2; taking the differences wraps them
  // back to a width of -5 and the old height.
  wild.bounds = {INT32_MAX, INT32_MIN, INT32_MAX, -5};
  const ParticleCriterion anySize[] = {{14, -INFINITY, INFINITY}, {15, -INFINITY, INFINITY}};
  const Reports chosen(ovraSelectParticles(Scene(), &wild, 1, 1, anySize, 2, nullptr));
  EXPECT_EQ(std::memcmp(chosen.get(), &wild, sizeof(wild)), 0);
}

TEST(FirstParticleFilter, ChecksItsArgumentsBeforeItWrites) {
  const TestImage image = Scene(), words(OVRA_IMAGE_U16);
  // The first criterion can be met, but the unknown code 50 after it must still fail the call.
  const ParticleRangeCriterion_struct criteria[] = {{0, 0, 2, 0}, {50, 0, 2, 0}};
  EXPECT_EQ(Outcome(ovraParticleFilter(image, image, criteria, 2, 0, 1)), kUnknownParticleMeasure);
  EXPECT_EQ(Outcome(ovraParticleFilter(image, words, criteria, 1, 0, 1)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraParticleFilter(words, image, criteria, 1, 0, 1)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraParticleFilter(image, Drawn({"#"}), criteria, 1, 0, 1)), kBorderTooSmall);
  // The image was the destination of three of these failed calls.
  EXPECT_TRUE(SamePixels(image, Scene()));
}

}  // namespace
