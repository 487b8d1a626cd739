/*
 * Checks the edge filter against a slow version in double precision, the thinning against small
 * drawings, and Canny against a synthetic disc, drawings and unusual options. PlainStrength
 * supplies the expected values of the first test, and thresholds are applied to them there.
 * Several calls write over their own source, so filtering in place is covered too.
 */
#include <cmath>

#include "filters/window/edge_filter.h"
#include "filters/window/edge_thinning.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

// Works out all six public measures and picks one by its number, so the order of `strengths` must
// follow the numbers of the methods.
template <class P>
double PlainStrength(const TestImage& image, int x, int y, uint32_t method) {
  const auto at = [&](int dx, int dy) { return double(NearestPixelOf<P>(image, x + dx, y + dy)); };
  const auto larger = [](auto... values) { return std::max({std::abs(values)...}); };
  const double middle = method == OVRA_EDGE_PREWITT ? 1 : 2, centre = at(0, 0);
  double across = 0, down = 0, differences = 0;
  for (int i = -1; i <= 1; ++i) {
    across += (at(1, i) - at(-1, i)) * (i ? 1 : middle);
    down += (at(i, 1) - at(i, -1)) * (i ? 1 : middle);
    // The centre itself is among the nine terms but adds 0, hence the division by 8.
    for (int j = -1; j <= 1; ++j) differences += std::abs(centre - at(i, j));
  }
  if (method == kSobelMagnitude && P::kType == OVRA_IMAGE_U8)
    return std::sqrt(std::floor((across * across + down * down) / 16)) + 0.5;
  const double strengths[] = {larger(centre - at(-1, -1), centre - at(0, -1), centre - at(-1, 0)),
                              larger(at(-1, -1) - at(-1, 0), at(0, -1) - centre),
                              larger(across, down) / 3,
                              larger(at(-1, -1) - centre, at(0, -1) - at(-1, 0)),
                              differences / 8,
                              larger(across, down) / 4};
  // Brings kSobelMagnitude down to 5, plain Sobel, for the types other than U8.
  return strengths[std::min(method, 5u)];
}

TEST(EdgeFilter, EveryMethodInEveryType) {
  ForEachGreyType([]<class P>(P) {
    const TestImage source = WithBorder(RandomImage<P>(70, 5), 1), result(P::kType);
    for (const uint32_t method : {0, 1, 2, 3, 4, 5, 1000}) {
      // The magnitude is compared with the threshold before rounding, the expected value after it.
      // With 60, a square of 3552 would be cleared by the filter, yet count here as 59.6 + 0.5, or
      // 60. A threshold of 0 avoids the difference.
      const float threshold = method == kSobelMagnitude ? 0 : 60;
      ASSERT_EQ(EdgeFilterImpl(source, nullptr, result, method, threshold, true), kSuccess);
      const TestImage expected = GeneratedImage<P>(70, 5, [&](int x, int y) {
        const auto strength = Saturate<ValueOf<P>>(PlainStrength<P>(source, x, y, method));
        return strength < threshold && method != OVRA_EDGE_MEAN_DIFFERENCE ? 0 : strength;
      });
      EXPECT_TRUE(NearPixels(result, expected, 1e-3)) << method;  // float sums
    }
    const TestImage before = source;
    // Without the last argument the private method is refused, and the source, here also the
    // destination, must keep its pixels.
    EXPECT_EQ(EdgeFilterImpl(source, nullptr, source, kSobelMagnitude), kBadEdgeFilterMethod);
    EXPECT_TRUE(SamePixels(source, before));
  });
}

TEST(EdgeThinning, LeavesClosedAndAnchoredLines) {
  // The double line keeps its outermost rows and loses its left half between them. The closed ring
  // loses only its corners. The loose line disappears, while the dot next to the right and bottom
  // margins stays as the mark, 5 - 1 = 4, because no later window clears it.
  const std::pair<TestImage, TestImage> cases[] = {
      {Drawn({".99..", ".99..", ".99..", ".99.."}), Drawn({".99..", "..9..", "..9..", ".99.."})},
      {Drawn({"......", ".9999.", ".9..9.", ".9..9.", ".9999.", "......"}),
       Drawn({"......", "..99..", ".9..9.", ".9..9.", "..99..", "......"})},
      {Drawn({".......", ".999...", ".......", ".....9.", "......."}),
       Drawn({".......", ".......", ".......", ".....4.", "......."})}};
  for (const auto& [image, expected] : cases) {
    ThinEdges(WritablePixelsOf<PixelU8>(image), 5);
    EXPECT_TRUE(SamePixels(image, expected));
  }
}

TEST(CannyThreads, FindsTheThinOutlineOfADiscInNoise) {
  constexpr double kRadius = 50;
  std::mt19937 random(1);
  std::normal_distribution<double> noise(0, 5);
  // The signed distance from the outline, negative inside the disc. The centre lies off the pixel
  // grid.
  const auto offOutline = [](int x, int y) { return std::hypot(x - 100.3, y - 90.6) - kRadius; };
  const TestImage image = GeneratedImage<PixelU8>(170, 150, [&](int x, int y) {
    // A ramp one pixel wide, from 160 inside to 100 outside, with 130 on the outline itself.
    return 100 + 60 * std::clamp(0.5 - offOutline(x, y), 0.0, 1.0) + noise(random);
  });
  const CannyOptions_struct options{1.5, 0.97f, 0.5, 9};
  ASSERT_TRUE(ovraCannyEdgeFilter(image, image, &options));
  int on = 0, off = 0;
  for (int y = 0; y < image->height; ++y) {
    // The division counts a pixel of 255 as 1 and anything less as 0.
    for (int x = 0; x < image->width; ++x)
      (std::abs(offOutline(x, y)) <= 1 ? on : off) += image.at<PixelU8>(x, y) / 255;
  }
  EXPECT_EQ(off, 0);
  // Each eighth of the circle spans 50 / sqrt(2), or about 35, columns or rows, with one pixel in
  // each: 283 in all. Steps along the sides alone take 8 * 50 = 400.
  EXPECT_GE(on, 4 * std::sqrt(2) * kRadius);  // a ring that is connected at corners
  EXPECT_LE(on, 8 * kRadius);                 // and at sides
}

// A neighbour between two pixels can be as high as the ridge, but for the last bits of its weights.
TEST(Canny, WeighsNeighboursInDoublePrecision) {
  const TestImage image = Drawn({"1....", "...21", ".1112", "21.12", "22.22", "112.."});
  ASSERT_TRUE(ovraCannyEdgeFilter(image, image, nullptr));
  EXPECT_TRUE(
      SamePixels(image, Drawn({".....", "..#..", ".....", ".#...", ".....", "....."}, 255)));
}

TEST(Canny, KeepsItsMarginEmptyAndChecksItsOptions) {
  const TestImage step = Drawn({"...59999", "...59999", "...59999", "...59999", "...59999"}), edges;
  ASSERT_TRUE(ovraCannyEdgeFilter(edges, step, nullptr));
  EXPECT_TRUE(
      SamePixels(edges, Drawn({"........", "...#....", "...#....", "........", "........"}, 255)));
  // A single row leaves no room inside the margin, but is still accepted.
  EXPECT_TRUE(ovraCannyEdgeFilter(edges, Drawn({"19191"}), nullptr));
  // The last field is the window size: 8 is even, 259 and -1 are odd but out of range, and 257
  // passes. A NaN is refused in the first field but not in the second or third.
  for (const auto& [options, code] :
       {std::pair{CannyOptions_struct{1, 0.7f, 0.2f, 8}, kWindowSizeNotOdd},
        {{1, 0.7f, 0.2f, 259}, kBadKernelSize},
        {{1, 0.7f, 0.2f, -1}, kBadKernelSize},
        {{NAN, 0.7f, 0.2f, 9}, kInternalError},
        {{1e-30f, 7, NAN, 257}, kSuccess},
        {{INFINITY, NAN, -1, 1}, kSuccess}}) {
    EXPECT_EQ(Outcome(ovraCannyEdgeFilter(edges, step, &options)), code);
  }
}

}  // namespace
