/*
 * Checks the histograms, rectangles, Kalman filter and shapes of the trackers against numbers
 * worked out by hand. The images are small or drawn for the purpose, so each expected value
 * follows from a few pixels or a short formula.
 */
#include "testing/checks.h"
#include "testing/films.h"
#include "testing/regions.h"
#include "tracking/objects/modelling.h"
#include "tracking/objects/shape.h"

namespace {

using namespace Tracking;

TEST(TrackingHistograms, WordsFallIntoBinsWithRoundedLimits) {
  ForEachType<PixelI16, PixelU16>([]<class P>(P) {
    const TestImage all =
        GeneratedImage<P>(256, 256, [](int x, int y) { return kLowest<ValueOf<P>> + 256 * y + x; });
    for (const int bins : {2, 7, 255, 256}) {
      std::vector<uint16_t> expected;
      // The image holds every word once in rising order, so the entries must come out sorted. For
      // 2 bins the first limit is 32767.5 + 0.5 = 32768; the last is 65535, which leaves the final
      // word to the resize below.
      for (int k = 1; k <= bins; ++k)
        expected.resize(size_t(float(k) * float(65535.0 / bins) + 0.5), k - 1);
      expected.resize(65536, bins - 1);
      EXPECT_TRUE(std::ranges::equal(BinnedWindow(SearchArea(all), BoundsOf(all), bins).entries(),
                                     expected))
          << bins;
    }
  });
}

TEST(TrackingHistograms, EntriesOfSmallWindowsAndOfColours) {
  const auto entries = [](const TestImage& image, int bins) {
    const BinnedWindow window(SearchArea(image), BoundsOf(image), bins);
    // Copied, because the span points into a window that ends with this lambda.
    return std::vector<int>(window.entries().begin(), window.entries().end());
  };
  // Four pixels in four bins make a sparse window, where 32 already falls into entry 1. The five
  // pixels of the next check do not, and there 64 is the first to do so.
  EXPECT_EQ(entries(ImageOf<PixelU8>({{0, 31, 32, 255}}), 4), (std::vector{0, 0, 1, 3}));
  EXPECT_EQ(entries(ImageOf<PixelU8>({{0, 63, 64, 191, 192}}), 4), (std::vector{0, 0, 1, 2, 3}));
  EXPECT_EQ(entries(ImageOf<PixelI16>({{-32768, -1, 0, 32767}}), 4), (std::vector{0, 1, 2, 3}));
  // With 4 bins, 0 to 15 are colours, 16 is dark and 17 light. The last pixel has just enough
  // saturation for a colour: 3 * 4 + 0 = 12.
  EXPECT_EQ(entries(ImageOf<PixelHSL32>({{{127, 9, 0, 0}, {128, 9, 0, 0}, {0, 10, 255, 0}}}), 4),
            (std::vector{16, 17, 12}));
}

TEST(TrackingHistograms, BackgroundIsTheRingAndWhatTheMaskLeavesOut) {
  const TestImage image =
      GeneratedImage<PixelU8>(9, 9, [](int x, int y) { return x == 4 && y == 4 ? 255 : 0; });
  const TestImage mask = Drawn({"...", ".##", "..."});
  const BinnedWindow window(SearchArea(image), {3, 3, 6, 6}, 2);
  const TrackedObjectState kernel = KernelTableFor(window.bounds());
  const HistogramModel masked = window.Histograms(kernel, PixelsOf<PixelU8>(mask));
  EXPECT_NEAR(masked.object[1], 1 / (1 + 7 / 9.0), 1e-6);
  EXPECT_EQ(masked.background, (std::vector{1.0, 0.0}));
  const HistogramModel plain = window.Histograms(kernel);
  // The ring is 2 pixels thick, half of 3 rounded up: 7 x 7 less 3 x 3 makes 40 dark pixels. The
  // only bright one counts by its kernel weight.
  EXPECT_NEAR(plain.background[1], kernel.weights[4] / (plain.weightSum + 2 * 7 * 2 + 2 * 3 * 2),
              1e-9);
}

TEST(ObjectRectangles, MeasureAnEllipseAtAnyAngle) {
  for (const double angle : {0, 13, 45, 90, 170}) {
    const FilmEllipse ellipse{{60.5, 59}, 70, 26, angle};
    const TestImage frame = GeneratedImage<PixelU8>(120, 120, [](int, int) { return 0; });
    ellipse.Paint<PixelU8>(frame, 255);
    // Only the bright entry has weight, so the moments are the ellipse's alone.
    const ObjectRectangle found = RectangleOfMoments(
        BinnedWindow(SearchArea(frame), BoundsOf(frame), 2).Moments(std::array{0.0, 1.0}, {}));
    EXPECT_LT(AxisError(found.angle, angle), 0.4);
    EXPECT_NEAR(found.length, 69.5, 1);
    EXPECT_NEAR(found.breadth, 25.5, 1);
  }
}

TEST(ObjectRectangles, ChangeWithinTheirLimits) {
  struct Case {
    const char* name;
    ObjectRectangle previous, wanted, expected;
  };
  // Sizes may change by a tenth, here to 36 to 44 and 18 to 22. The slim case gives 44 / 18 =
  // 2.44, above 2 * 1.2, so the old size stays.
  for (const Case& c : {Case{"down towards 175", {10, 40, 20}, {175, 40, 20}, {8, 40, 20}},
                        Case{"down through 0", {1, 40, 20}, {170, 40, 20}, {179, 40, 20}},
                        Case{"up through 180", {179, 40, 20}, {10, 40, 20}, {1, 40, 20}},
                        Case{"level stays 0", {1, 40, 20}, {180, 40, 20}, {0, 40, 20}},
                        Case{"growth", {9, 40, 20}, {9, 80, 21}, {9, 44, 21}},
                        Case{"too slim", {9, 40, 20}, {9, 80, 5}, {9, 40, 20}},
                        Case{"too small", {9, 10, 10}, {9, 9, 9}, {9, 10, 10}}}) {
    const auto [angle, length, breadth] = LimitedRectangle(c.wanted, c.previous, {0.1, 2, 0.2});
    EXPECT_EQ(std::tie(angle, length, breadth),
              std::tie(c.expected.angle, c.expected.length, c.expected.breadth))
        << c.name;
  }
  EXPECT_EQ(WordsOf(CornersOf({90, 40, 20}, {100, 50})),
            (std::vector{90, 70, 90, 30, 110, 30, 110, 70}));
}

TEST(ObjectKalmanFilter, TrustsASharpPeak) {
  KalmanFilter filter = NewKalmanFilter({0, 0, 8, 0, 4});
  // The similarity drops by 1 along y but not at all along x, so the noise is 0.16 for y and 32
  // for x.
  UpdateKalmanFilter(filter, {42, 42, 10, 0, 4},
                     [](Point_struct p) { return p.y == 42 ? 1.f : 0.f; });
  EXPECT_NEAR(filter.state[0], 42 * 10 / (10 + 32.0), 1e-4);
  EXPECT_NEAR(filter.state[1], 42 * 10 / (10 + 0.16), 1e-4);
  EXPECT_NEAR(filter.state[2], 8 + 2 * 2 / (2 + 8.0), 1e-4);
  EXPECT_NEAR(filter.covariance[0], 10 * 32 / 42.0, 1e-4);
}

TEST(ObjectShapes, TurnWithANewPosition) {
  ExtendedTrackedObjectRecord object;
  EXPECT_EQ(StatusOf([&] { RepositionObject(object, {}, 0); }), kTrackingNoExtendedMeanShiftData);
  object.shapeCovariance = {400, 0, 0, 100};
  // At 30 degrees xx is 400 * 0.75 + 100 * 0.25 = 325.
  RepositionObject(object, {5, 6}, 30);
  EXPECT_EQ(object.state.width, 101);
  for (int i = 0; const double expected : {325.0, 129.9, 129.9, 175.0})
    EXPECT_NEAR(object.shapeCovariance[i++], expected, 0.1);
  for (const auto& [given, stored] :
       {std::pair(270, 90), {-90, 90}, {360, 0}, {540, 180}, {180, 180}}) {
    RepositionObject(object, {}, given);
    EXPECT_EQ(object.rectangle.angle, stored);
  }
}

}  // namespace
