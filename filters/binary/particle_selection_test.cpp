#include "filters/binary/particle_selection.h"

#include "testing/checks.h"

namespace {

TEST(FillHoles, FillsWhatTheParticlesEncloseWhateverTheirValues) {
  const TestImage source = Drawn({".2...##.", "2.2.#..#", ".2..#.##", "....#.#."}, 200), result;
  ASSERT_EQ(FillHolesImpl(source, result, /*eightConnected=*/false), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({".#...##.", "#.#.#..#", ".#..#.##", "....#.#."})));
  ASSERT_EQ(FillHolesImpl(source, source, /*eightConnected=*/true), kSuccess);
  EXPECT_TRUE(SamePixels(source, Drawn({".#...##.", "###.#..#", ".#..#.##", "....#.#."})));
}

TEST(RejectBorder, RemovesWhatTouchesAnyEdge) {
  const TestImage source = Drawn({"1....6..", ".2.3....", "...3..55", "7.......", "...44..."}),
                  result;
  ASSERT_EQ(RejectBorderImpl(source, result, /*eightConnected=*/false), kSuccess);
  EXPECT_TRUE(
      SamePixels(result, Drawn({"........", ".2.3....", "...3....", "........", "........"})));
  ASSERT_EQ(RejectBorderImpl(source, source, /*eightConnected=*/true), kSuccess);
  EXPECT_TRUE(
      SamePixels(source, Drawn({"........", "...3....", "...3....", "........", "........"})));
}

TEST(SizeFilter, KeepsWholeParticlesByWhatSurvives) {
  const TestImage source = WithBorder(Drawn({".777..22.", ".7777.22.", ".777..22."})), result;
  ASSERT_EQ(SizeFilterImpl(source, result, {}, 1, /*keepSmall=*/false, true), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({".777.....", ".7777....", ".777....."})));
  ASSERT_EQ(SizeFilterImpl(source, result, {}, 1, /*keepSmall=*/true, true), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({"......22.", "......22.", "......22."})));
  ASSERT_EQ(SizeFilterImpl(source, result, {}, 0, /*keepSmall=*/true, true), kSuccess);
  EXPECT_TRUE(SamePixels(result, source));
}

}  // namespace
