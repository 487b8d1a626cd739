/*
 * Checks the location, height and second derivative of extremes, first on an exact parabola, then
 * on a table of short series with the locations or refusals they should give.
 */
#include "frame/calls/results.h"
#include "gw/profiles.h"
#include "testing/checks.h"

namespace {

using Series = std::vector<double>;

TEST(Extremes, FindsTheVertexOfAParabolaAtAnyWidth) {
  Series values;
  // Each window lies on the same parabola and so gives the same vertex; the second derivative is 2
  // * -0.25 = -0.5.
  for (int t = 0; t < 20; ++t) values.push_back(7 - 0.25 * (t - 9.3) * (t - 9.3));
  for (int width = 3; width <= 12; ++width) {
    const ExtremeOptions options{0, width};
    int32_t count;
    const CallerResult<ExtremeReport> peak(
        ovraDetectExtremes(values.data(), 20, OVRA_PEAKS, &options, &count));
    ASSERT_EQ(count, 1) << width;
    EXPECT_NEAR(peak->location, 9.3, 1e-12);
    EXPECT_NEAR(peak->amplitude, 7, 1e-12);
    EXPECT_NEAR(peak->secondDerivative, -0.5, 1e-12);
  }
}

TEST(Extremes, ThresholdsPlateausAndRefusals) {
  struct Case {
    const char* name;
    Series values;
    double threshold;
    int width, kind;
    Series locations;
    Status status = kSuccess;
  };
  // A peak at the threshold is not above it. Both windows over the two equal samples have their
  // vertex at 1.5, which is reported once. In the bar and the saw tooth the vertex leaps over the
  // middle: the tooth's windows centred on 3 and 4 give 3.5. The NaN keeps the flanks of the gap
  // from being joined in that way.
  for (const Case& c : {Case{"two peaks", {0, 4, 0, 6, 0}, 0, 3, 0, {1, 3}},
                        Case{"at the threshold", {0, 4, 0, 6, 0}, 4, 3, 0, {3}},
                        Case{"a valley", {0, 4, 1, 4, 0}, 2, 3, 5, {2}},
                        Case{"two equal samples", {0, 4, 4, 0}, 0, 3, 0, {1.5}},
                        Case{"a plateau", Series(30, 100.1), 0, 7, 0, {}},
                        Case{"a bar", {0, 0, 0, 4, 4, 4, 4, 4, 4, 0, 0, 0}, 2, 5, 0, {5.5}},
                        Case{"a saw tooth", {9, 10, 11, 12, 13, 13, 0, 1, 2, 3}, 8, 5, 0, {3.5}},
                        Case{"a gap", {0, 5, 8, 10, 11, NAN, 11, 10, 8, 5, 0}, 0, 5, 0, {}},
                        Case{"too short", {1}, 0, 2, 0, {}, kTooFewPoints},
                        Case{"too narrow", {1, 2}, 0, 2, 0, {}, kBadFilterWidth}}) {
    const HostArray<double> values(c.values), locations;
    // Starts at -1 to show that a refusal writes 0 too.
    int32_t count = -1;
    HostError error;
    GW_PeakValleyDetect(values, c.threshold, c.width, c.kind, &count, locations, nullptr, nullptr,
                        &error);
    EXPECT_EQ(error.Take(), c.status) << c.name;
    EXPECT_EQ(locations.elements(), c.locations) << c.name;
    EXPECT_EQ(count, std::ssize(c.locations)) << c.name;
  }
  const double values[3] = {};
  EXPECT_EQ(Outcome(ovraDetectExtremes(values, 3, 2, nullptr, nullptr)), kBadPeakMode);
}

}  // namespace
