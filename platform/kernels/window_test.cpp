// The kernels that stand on FoldWindows, each against its plain rule.
#include <cmath>

#include "platform/kernels/convolve.h"
#include "platform/kernels/correlate.h"
#include "platform/kernels/extreme.h"
#include "testing/checks.h"

namespace {

// With a Sum of 4 bytes FoldWindows takes blocks of 256 / 4 = 64: widths 1 and 31 go pixel by
// pixel, 45 in blocks of 32 and 300 in blocks of 64. The last block of 45 overlaps the first, as
// it starts at 45 - 32 = 13.
constexpr int kWidths[] = {1, 31, 45, 300};  // one for each size of block

template <class P>
TestImage MirroredRandom(int width, int height, int border) {
  TestImage image = WithBorder(RandomImage<P>(width, height), border);
  ThrowIfError(MirrorBorder(image));
  return image;
}

// The plane points into `entries`, which must outlive it and hold whole rows.
template <class T>
Plane<const T> InRowsOf(int width, const std::vector<T>& entries) {
  return {entries.data(), width, width, int(entries.size()) / width};
}

// Calls visit(pixel, weight) over the window of (x, y).
template <class T, class Weight, class Visit>
void ForWindow(Plane<const T> in, int x, int y, Plane<const Weight> weights, Visit visit) {
  for (int r = 0; r < weights.height; ++r) {
    for (int c = 0; c < weights.width; ++c) {
      // Puts the centre where TapsOf does: 4 columns reach from x - 1 to x + 2. At an edge this
      // reads the border, which must be as wide as the reach.
      visit(in(x + c - (weights.width - 1) / 2, y + r - (weights.height - 1) / 2), weights(c, r));
    }
  }
}

// C++ division truncates, so `whole` may be one step too close to zero. For 7 / 2 it is 3 with
// excess 0, and as 3 is odd the result is 4, while 5 / 2 stays 2. The direction comes from the
// operands because `whole` may be 0: -3 / 4 gives 0 with excess 2, thus -1.
int64_t Quotient(int64_t sum, int64_t divisor, QuotientRounding rounding) {
  const int64_t whole = sum / divisor, excess = 2 * std::abs(sum % divisor) - std::abs(divisor);
  const bool away =
      rounding == QuotientRounding::kNearestEven && (excess > 0 || (excess == 0 && whole % 2 != 0));
  return whole + (!away ? 0 : (sum < 0) == (divisor < 0) ? 1 : -1);
}

TEST(ConvolveKernel, IntegersAreExactInEveryWidthOfSum) {
  struct Case {
    int columns;
    std::vector<int32_t> weights;
    int32_t divisor;
  };
  // With pixels of up to 65535, the 24 smallest weights alone add up to about -3.4e15, far outside
  // 32 bits.
  std::vector<int32_t> huge(49, INT32_MAX);
  std::fill_n(huge.begin(), 24, INT32_MIN);
  // Two pixels divided by 2 give a tie whenever their sum is odd. 40000 * 65535 = 2621400000 does
  // not fit into an int32_t.
  const Case cases[] = {
      {3, {1, 2, 1, 2, 4, 2, 1, 2, 1}, 16}, {3, {-1, 0, 1}, 1},   {2, {1, 1}, 2},
      {2, {100, -3, 20, 5}, 122},           {1, {128}, 32767},    {1, {-1, -2, 0, -2}, -6},
      {3, {3000, 40000, -3000}, 80000},     {7, huge, INT32_MIN},
  };
  ForEachType<PixelU8, PixelI16, PixelU16>([&]<class P>(P) {
    for (const int width : kWidths) {
      const TestImage source = MirroredRandom<P>(width, 5, 3), result(P::kType, width, 5);
      for (const Case& c : cases) {
        for (auto rounding : {QuotientRounding::kNearestEven, QuotientRounding::kTowardZero}) {
          const auto weights = InRowsOf(c.columns, c.weights);
          const TestImage expected = GeneratedImage<P>(width, 5, [&](int x, int y) {
            int64_t sum = 0;
            ForWindow(PixelsOf<P>(source), x, y, weights, [&](int64_t p, int w) { sum += p * w; });
            return Saturate<ValueOf<P>>(Quotient(sum, c.divisor, rounding));
          });
          Convolve(PixelsOf<P>(source), WritablePixelsOf<P>(result), weights, c.divisor, rounding);
          EXPECT_TRUE(SamePixels(result, expected)) << "case " << &c - cases;
        }
      }
    }
  });
}

TEST(ConvolveKernel, FloatsAreAddedInTheOrderOfTheWeights) {
  using P = PixelFloat32;
  const std::vector<float> entries = {0.1f, -7, 0, 2.5f, 1e3f, 3};
  const auto weights = InRowsOf(2, entries);
  for (const int width : kWidths) {
    const TestImage source = MirroredRandom<P>(width, 3, 1), result(P::kType, width, 3);
    Convolve(PixelsOf<P>(source), WritablePixelsOf<P>(result), weights, 3);
    const TestImage expected = GeneratedImage<P>(width, 3, [&](int x, int y) {
      float sum = 0;
      // Each weight is divided before it is multiplied, and the products are added row by row:
      // another order can round differently.
      ForWindow(PixelsOf<P>(source), x, y, weights, [&](float p, float w) { sum += p * (w / 3); });
      return sum;
    });
    EXPECT_TRUE(SamePixels(result, expected));
  }
}

TEST(ExtremeKernel, EachRowTakesTheElementOfItsParity) {
  // Any entry but 0 counts, also -1 and 256, whose low byte is 0. `odd` is a single row that looks
  // only at x + 1 and x + 2.
  const std::vector<int32_t> even = {256, 1, 0, 0, 0, -1, 0, 1, 0}, odd = {0, 0, 0, 1, 1};
  const std::vector<int32_t> full(12, 1);
  const ElementByRow sparse{InRowsOf(3, even), InRowsOf(5, odd)};
  const ElementByRow rectangle{InRowsOf(4, full), InRowsOf(4, full)};
  ForEachGreyType([&]<class P>(P) {
    for (const auto& [width, element] :
         {std::pair{1, rectangle}, {300, rectangle}, {45, sparse}, {300, sparse}}) {
      const TestImage source = MirroredRandom<P>(width, 3, 2), result(P::kType, width, 3);
      for (const Extreme extreme : {Extreme::kMinimum, Extreme::kMaximum}) {
        const TestImage expected = GeneratedImage<P>(width, 3, [&](int x, int y) {
          std::vector<ValueOf<P>> under;
          ForWindow(PixelsOf<P>(source), x, y, y % 2 ? element.odd : element.even,
                    [&](auto pixel, int counts) {
                      if (counts) under.push_back(pixel);
                    });
          return extreme == Extreme::kMinimum ? std::ranges::min(under) : std::ranges::max(under);
        });
        WindowExtreme(PixelsOf<P>(source), WritablePixelsOf<P>(result), element, extreme);
        EXPECT_TRUE(SamePixels(result, expected));
      }
    }
  });
}

TEST(CorrelateKernel, AgreesWithThePlainRuleAcrossTilesAndFindsItsPattern) {
  using P = PixelU8;
  const TestImage source = MirroredRandom<P>(530, 70, 12), result(P::kType, 530, 70);
  const uint8_t black = 0;
  // Windows inside this rectangle have squares = 0, where the plain rule gives 0 instead of
  // dividing by it.
  ASSERT_EQ(FillImageRect(source, {100, 10, 140, 50}, &black), kSuccess);
  const auto in = PixelsOf<P>(source);
  for (const auto& [width, height] : {std::pair{1, 1}, {4, 3}, {23, 12}}) {
    const auto pattern = in.part(500, 55, width, height);
    const TestImage expected = GeneratedImage<P>(530, 70, [&](int x, int y) {
      double products = 0, squares = 0, patternSquares = 0;
      // The shift by 1 for even sizes makes each window start at x - width / 2, so 4 columns reach
      // from x - 2 to x + 1, not from x - 1 to x + 2.
      ForWindow(in, x - (1 - width % 2), y - (1 - height % 2), pattern, [&](int p, int t) {
        products += p * t;
        squares += p * p;
        patternSquares += t * t;
      });
      return squares > 0 ? 255 * products / std::sqrt(squares * patternSquares) : 0;
    });
    Correlate(in, pattern, WritablePixelsOf<P>(result));
    EXPECT_TRUE(SamePixels(result, expected)) << "pattern width " << width;
    // Where the pattern was cut out, all three sums are equal, so the score is 255 * s / sqrt(s *
    // s) = 255.
    EXPECT_EQ(result.at<P>(500 + width / 2, 55 + height / 2), 255);
  }
}

}  // namespace
