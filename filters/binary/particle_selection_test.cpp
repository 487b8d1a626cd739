/*
 * Checks hole filling, edge rejection and the size filter on small drawings in which each result
 * can be followed by eye. Several calls work in place, or run again with the other connectivity.
 */
#include "gw/binary.h"
#include "ovra/binary.h"
#include "testing/checks.h"

namespace {

TEST(FillHoles, FillsWhatTheParticlesEncloseWhateverTheirValues) {
  const TestImage source = Drawn({".2...##.", "2.2.#..#", ".2..#.##", "....#.#."}, 200), result;
  // With 4-connected particles the background is 8-connected, so the hole in the ring of 2s leaks
  // out diagonally and stays 0. The call below fills it. The shape on the right is open at the
  // bottom and stays open both times.
  ASSERT_TRUE(ovraFillHoles(result, source, /*connectivity8=*/0));
  EXPECT_TRUE(SamePixels(result, Drawn({".#...##.", "#.#.#..#", ".#..#.##", "....#.#."})));
  ASSERT_TRUE(ovraFillHoles(source, source, /*connectivity8=*/1));
  EXPECT_TRUE(SamePixels(source, Drawn({".#...##.", "###.#..#", ".#..#.##", "....#.#."})));
}

TEST(RejectBorder, RemovesWhatTouchesAnyEdge) {
  const TestImage source = Drawn({"1....6..", ".2.3....", "...3..55", "7.......", "...44..."}),
                  result;
  ASSERT_TRUE(ovraRejectBorder(result, source, /*connectivity8=*/0));
  EXPECT_TRUE(
      SamePixels(result, Drawn({"........", ".2.3....", "...3....", "........", "........"})));
  // The 2 now goes as well, since it touches the 1 in the corner diagonally.
  ASSERT_TRUE(ovraRejectBorder(source, source, /*connectivity8=*/1));
  EXPECT_TRUE(
      SamePixels(source, Drawn({"........", "...3....", "...3....", "........", "........"})));
}

TEST(SizeFilter, KeepsWholeParticlesByWhatSurvives) {
  const TestImage source = WithBorder(Drawn({".777..22.", ".7777.22.", ".777..22."})), result;
  // One erosion leaves something of the 7s but nothing of the 2s, which are two columns wide. The
  // 7s return whole, with the pixel that sticks out.
  ASSERT_TRUE(ovraSizeFilter(result, source, 1, /*erosions=*/1, OVRA_KEEP_LARGE, nullptr));
  EXPECT_TRUE(SamePixels(result, Drawn({".777.....", ".7777....", ".777....."})));
  HostError error;
  GW_RemoveParticle(source.ref(), result.ref(), 1, 0, /*erosions=*/1, /*sizeToKeep=*/2, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"......22.", "......22.", "......22."})));
  EXPECT_EQ(Outcome(ovraSizeFilter(result, source, 1, 1, 2, nullptr)), kBadSizeToKeep);
  // Without erosions the source is copied, even when the small particles are asked for.
  ASSERT_TRUE(ovraSizeFilter(result, source, 1, /*erosions=*/0, OVRA_KEEP_SMALL, nullptr));
  EXPECT_TRUE(SamePixels(result, source));
}

}  // namespace
