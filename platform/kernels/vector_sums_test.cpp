/*
 * Compares the sums with closed formulas, on lengths that fill whole blocks and leave a remainder.
 */
#include "platform/kernels/vector_sums.h"

#include <numeric>

#include "testing/checks.h"

TEST(VectorSums, AreExactAtTheExtremes) {
  for (const int16_t value : {-32768, -1, 32767}) {
    const std::vector<int16_t> lowest(70001, -32768), values(70001, value);
    EXPECT_EQ(DotProductI16To64(lowest, values), int64_t{-32768} * value * 70001);
    EXPECT_EQ(SumI16(values), int64_t{value} * 70001);
  }
  std::vector<float> floats(37);
  std::iota(floats.begin(), floats.end(), 1e6f);
  // The squares of 1e6 + i for i up to 36, expanded: the i add up to 666, their squares to 16206.
  EXPECT_EQ(DotProductF32(floats, floats), 37e12 + 2e6 * 666 + 16206);
}
