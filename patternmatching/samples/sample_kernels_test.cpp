/*
 * Checks centring, scaling, rounding of counts and the choice among equal ring shifts on inputs
 * small enough to work out by hand.
 */
#include "patternmatching/samples/sample_kernels.h"

#include <gmock/gmock.h>

#include "patternmatching/samples/samples.h"
#include "testing/checks.h"

using namespace PatternMatching;
using testing::ElementsAre;

// The mean of 0 and 4 is 2, the squares sum to 8, and 16384 / 2.828 truncates to 5792, so 2
// becomes 11584. SubtractMean then overwrites `centred` with -2 and 2, which the next check relies
// on.
TEST(SampleKernels, CentreAndScale) {
  const uint16_t values[] = {0, 4}, wide[] = {40000, 1};
  int16_t centred[2];
  NormalizeSamplesQ14(values, centred, Generation::kSecond);
  EXPECT_THAT(centred, ElementsAre(-11584, 11584));
  EXPECT_EQ(SubtractMean(values, centred), 8u);
  EXPECT_EQ(std::pair(FixedPointFactor(8, Generation::kSecond), int(centred[1])),
            std::pair(5792, 2));
  EXPECT_EQ(CenterSamplesU16(std::span(values, 1), centred), 1);
  EXPECT_EQ(RangeOfU16(wide), 39999u);
  for (const auto& [count, down, nearest] :
       {std::tuple(29, 29, 29), {30, 30, 36}, {42, 36, 48}, {239, 228, 240}, {275, 240, 300}})
    EXPECT_EQ(std::pair(RoundSampleCount(count, false), RoundSampleCount(count, true)),
              std::pair(down, nearest));
}

// Shift s multiplies ring[59] by twice[s + 59], so shifts 2 and 5 meet a 3 and tie at 9.
TEST(SampleKernels, TheLowestAllowedOfTheBestShiftsWins) {
  std::array<int16_t, 2 * kRingSize> twice{};
  std::array<int16_t, kRingSize> ring{};
  twice[1] = twice[4] = twice[61] = twice[64] = ring[59] = 3;
  std::vector<uint16_t> allowed(kRingSize, 1);
  allowed[2] = 0;
  EXPECT_EQ(BestRingShift(twice, ring).shift, 2);
  EXPECT_EQ(BestRingShift(twice, ring, allowed).shift, 5);
}
