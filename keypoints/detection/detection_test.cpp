/*
 * Checks both keypoint detectors through their exported functions, mostly against slow and direct
 * versions of the same rules. Fast and Tensor run a detector and flatten its report into a
 * FoundList; PlainFast with Suppressed, and PlainTensor, build the expected list in the same
 * row-by-row order, so that lists can be compared index by index. A drawn chessboard with known
 * crossings tests the pyramid, for which there is no plain version. The remaining tests cover core
 * counts, regions, odd input, and real-world points for both kinds of caller.
 */
#include "filters/window/convolution_kernel.h"
#include "geometry/points.h"
#include "gw/keypoints.h"
#include "ovra/images.h"
#include "testing/attached_calibration.h"
#include "testing/calibration.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/regions.h"

namespace {

struct Found {
  float x, y;
  double strength;
  // Exact, even for the floating-point members, so it suits whole-number FAST results and repeated
  // runs; tensor results are compared with the plain rule by tolerance instead.
  bool operator==(const Found&) const = default;
};
using FoundList = std::vector<Found>;

FoundList ListOf(KeypointReport_struct* result) {
  // Takes ownership first, so the report is released on return. A null report gives an empty list.
  const auto report = Owned(result);
  EXPECT_EQ(Outcome(result), kSuccess);
  FoundList list;
  for (int i = 0; report && i < report->numKeypoints; ++i)
    list.push_back({report->keypoints[i].x, report->keypoints[i].y, report->strengths[i]});
  return list;
}

FoundList Fast(const TestImage& image, int threshold, bool suppresses,
               const ROI_struct* roi = nullptr) {
  return ListOf(ovraFastDetection(image, roi, threshold, suppresses));
}
FoundList Tensor(const TestImage& image, CornerDetectionOptions_struct options, int levels = 0,
                 const ROI_struct* roi = nullptr) {
  return ListOf(ovraCornerDetection(image, roi, &options, levels));
}

// The largest threshold the pixel passes: over the 16 arcs of nine neighbours on the circle, the
// weakest difference within an arc, taken for brighter and for darker arcs. If the differences of
// an arc run from 30 to 80, it counts 30; if they run from -60 to -25, it counts 25. An arc with
// both signs adds nothing, as best starts at 0.
template <class T>
int PlainContrast(Plane<const T> pixels, int x, int y) {
  constexpr int kAcross[] = {0, 1, 2, 3, 3, 3, 2, 1, 0, -1, -2, -3, -3, -3, -2, -1};
  int best = 0;
  for (int start = 0; start < 16; ++start) {
    std::array<int, 9> arc;
    // One table serves both axes, since y runs a quarter turn, or 4 of 16 steps, ahead of x: step
    // 0 is (0, 3) and step 4 is (3, 0).
    for (int i = start; i < start + 9; ++i)
      arc[i - start] = pixels(x + kAcross[i % 16], y + kAcross[(i + 4) % 16]) - pixels(x, y);
    best = std::max({best, std::ranges::min(arc), -std::ranges::max(arc)});
  }
  return best;
}

template <class T>
FoundList PlainFast(Plane<const T> pixels, int threshold, int highestScore) {
  FoundList list;
  for (int y = 3; y < pixels.height - 3; ++y) {
    for (int x = 3; x < pixels.width - 3; ++x) {
      // The threshold is held against the uncapped contrast; only the reported score is limited.
      if (const int contrast = PlainContrast(pixels, x, y); contrast >= threshold)
        list.push_back({float(x), float(y), double(std::min(contrast, highestScore))});
    }
  }
  return list;
}

// Rivals are looked up in the full list and not in the shrinking one, so a corner that is dropped
// still drops its weaker neighbours: of 50, 40 and 30 side by side only 50 stays. Equal neighbours
// remove each other. As positions are unique, a != b only keeps a corner from being its own rival.
FoundList Suppressed(const FoundList& all) {
  FoundList kept = all;
  std::erase_if(kept, [&](const Found& a) {
    return std::ranges::any_of(all, [&](const Found& b) {
      return a != b && std::abs(a.x - b.x) <= 1 && std::abs(a.y - b.y) <= 1 &&
             b.strength >= a.strength;
    });
  });
  return kept;
}

TEST(FastDetection, AgreesWithThePlainRule) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const int threshold = P::kType == OVRA_IMAGE_U8 ? 20 : 5000;
    // The circle takes 3 pixels on either side, so these widths leave 0, 1, 31, 64, 65 and 144
    // centres: none, less than a block of 64, exactly one, one more than that, and two with a
    // remainder.
    for (const int width : {6, 7, 37, 70, 71, 150}) {
      const TestImage image = RandomImage<P>(width, 20);
      const FoundList expected = PlainFast(PixelsOf<P>(image), threshold, kHighest<ValueOf<P>>);
      EXPECT_EQ(Fast(image, threshold, false), expected) << width;
      EXPECT_EQ(Fast(image, threshold, true), Suppressed(expected)) << width;
    }
  });
}

TEST(FastDetection, ScoresAtTheEndsOfTheRange) {
  const auto scoreOf = [](const TestImage& image, int threshold) {
    const FoundList list = Fast(image, threshold, true);
    return list.empty() ? -1 : list[0].strength;
  };
  // In a 7 by 7 image only (3, 3) has a whole circle around it, so a list has at most one entry.
  const auto dot = [](int x, int y) { return x == 3 && y == 3 ? 65535 : 0; };
  const TestImage narrow = GeneratedImage<PixelU8>(7, 7, dot),
                  wide = GeneratedImage<PixelU16>(7, 7, dot);
  // Scores stop at 254 until the threshold itself is 255, which only a score of 255 can meet. From
  // 256 on nothing passes, and negative thresholds act like 0.
  for (const auto [threshold, score] :
       {std::array{INT32_MIN, 254}, {0, 254}, {254, 254}, {255, 255}, {256, -1}, {INT32_MAX, -1}})
    EXPECT_EQ(scoreOf(narrow, threshold), score) << threshold;
  // With 12 bits the highest value is 4095, so the score is capped at 4094 below that threshold
  // and at 4095 from there on, although the dot's contrast is far greater.
  ovraSetBitDepth(wide, 12);
  EXPECT_EQ(scoreOf(wide, 4094), 4094);
  EXPECT_EQ(scoreOf(wide, 5000), 4095);
}

TEST(FastDetectionThreads, GivesTheFirstCornersInOrderOnAnyNumberOfCores) {
  // At threshold 0 a flat image makes each of its 1000 by 394 centres a corner with score 0, far
  // beyond the limit of 65536. That is 65 full rows and 536 more, so the last one kept is number
  // 535 of row 65, shifted by the radius of 3.
  const TestImage flat = GeneratedImage<PixelU8>(1006, 400, [](int, int) { return 9; });
  const FoundList all = Fast(flat, 0, false);
  ASSERT_EQ(all.size(), 65536u);
  EXPECT_EQ(all.back(), (Found{3 + 535, 3 + 65, 0}));

  const TestImage noise = RandomImage<PixelU8>(700, 400);
  const FoundList spread = Fast(noise, 60, true);
  // Limits the cores only from here on, so the list above comes from the default number.
  const ScopedCores one(1);
  EXPECT_EQ(Fast(noise, 60, true), spread);
}

// The measure of every pixel, in double precision.
std::vector<double> PlainMeasure(const TestImage& image, CornerDetectionOptions_struct options) {
  const int width = image->width, height = image->height, side = options.windowSize;
  const auto mirrored = [](int at, int size) {
    // Reflects with the edge pixel repeated: -1 gives 0, -2 gives 1, and size gives size - 1.
    // Holds for overhangs up to the size itself.
    return at < 0 ? -1 - at : std::min(at, 2 * size - 1 - at);
  };
  const auto pixel = [&](int x, int y) {
    return double(PixelsOf<PixelU16>(image)(mirrored(x, width), mirrored(y, height)));
  };
  const PredefinedKernel& gaussian = LookupPredefinedKernel(4, side, side == 3 ? 4 : 0);
  std::vector<double> measure;
  for (int at = 0; at < width * height; ++at) {
    double xx = 0, yy = 0, xy = 0;
    for (int tap = 0; tap < side * side; ++tap) {
      // A tap outside the image takes the gradient at the mirrored pixel, with its sign unchanged.
      // That pixel may lie on the border, so the reads below are mirrored once more.
      const int x = mirrored(at % width + tap % side - side / 2, width);
      const int y = mirrored(at / width + tap / side - side / 2, height);
      double gx = 0, gy = 0;
      // Listing 0 twice gives the Sobel weights 1, 2, 1.
      for (const int i : {-1, 0, 0, 1}) {
        gx += pixel(x + 1, y + i) - pixel(x - 1, y + i);
        gy += pixel(x + i, y + 1) - pixel(x + i, y - 1);
      }
      const double weight = gaussian.weights[tap] / gaussian.divisor;
      xx += weight * gx * gx, yy += weight * gy * gy, xy += weight * gx * gy;
    }
    const double trace = xx + yy, determinant = xx * yy - xy * xy;
    // In a flat window determinant / trace is 0 / 0. With 0 as its first argument std::max then
    // returns 0, because a comparison with NaN is false; swapped arguments would let the NaN
    // through.
    measure.push_back(
        std::max(0., options.response ? determinant / trace : determinant - 0.04 * trace * trace));
  }
  return measure;
}

// A corner is a pixel whose measure is the highest of its 3 by 3 neighbourhood. Its position is
// the mean of the nine pixel centres weighted by their measures, and its strength follows the
// detector's scale.
FoundList PlainTensor(const TestImage& image, CornerDetectionOptions_struct options) {
  const std::vector<double> values = PlainMeasure(image, options);
  const Plane<const double> measure{values.data(), image->width, image->width, image->height};
  FoundList list;
  for (int y = 2; y < measure.height - 2; ++y) {
    for (int x = 2; x < measure.width - 2; ++x) {
      PointDouble moment{};
      double total = 0, highest = 0;
      for (int i = 0; i < 9; ++i) {
        const Point_struct p{x + i % 3 - 1, y + i / 3 - 1};
        moment = moment + measure(p.x, p.y) * PixelCentre(p);
        total += measure(p.x, p.y);
        highest = std::max(highest, measure(p.x, p.y));
      }
      // Between powers of two the strength is linear in the logarithm. For determinant / trace, a
      // measure of 56.25 is 9 units, so v is 1.585 and the strength 2 * 1.585 = 3.17, where the
      // plain root would give 3.
      const double v =
          options.response ? std::log2(highest / 6.25) / 2 : std::log2(highest / 131.25) / 4;
      const double strength = std::exp2(std::floor(v)) * (1 + v - std::floor(v));
      if (measure(x, y) == highest && strength > options.threshold)
        list.push_back({float(moment.x / total), float(moment.y / total), strength});
    }
  }
  return list;
}

TEST(CornerDetection, AgreesWithThePlainRuleOverAll16Bits) {
  const TestImage image = RandomImage<PixelU16>(37, 55);
  for (const CornerDetectionOptions_struct options :
       {CornerDetectionOptions_struct{0, 3, 0}, {0, 5, 22000}, {1, 7, 20000}}) {
    const FoundList found = Tensor(image, options), expected = PlainTensor(image, options);
    // Keeps the comparison from passing on nearly empty lists; the next check makes the shared
    // index valid for both.
    ASSERT_GT(expected.size(), 10u);
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); ++i) {
      EXPECT_LT(std::hypot(found[i].x - expected[i].x, found[i].y - expected[i].y), 1e-3);
      EXPECT_NEAR(found[i].strength / expected[i].strength, 1, 1e-5);
    }
  }
}

// Squares of 24 pixels, turned by 20 degrees.
struct Chessboard {
  // Turns by 20 degrees and divides by 24, so that crossings fall on whole coordinates.
  // PixelsFromCrossing multiplies by 24 to get back to pixels.
  static PointDouble InSquares(PointDouble p) {
    constexpr PointDouble kAxis{0.93969 / 24, 0.34202 / 24};
    return {Dot(kAxis, p), Cross(kAxis, p)};
  }
  static PointDouble NearestCrossing(PointDouble p) {
    return {std::round(InSquares(p).x), std::round(InSquares(p).y)};
  }
  static double PixelsFromCrossing(PointDouble p) {
    return 24 * PointLength(InSquares(p) - NearestCrossing(p));
  }
  template <class P>
  static TestImage Image(int side, int gain) {
    return GeneratedImage<P>(side, side, [&](int x, int y) {
      // Swings between about -1 and 1 and changes sign at whole numbers, within a pixel or two.
      // The product of two such edges makes alternating squares of 228 and 28, times the gain.
      const auto edge = [](double at) { return std::tanh(12 * std::sin(std::numbers::pi * at)); };
      const PointDouble at = InSquares(PixelCentre({x, y}));
      return gain * (128 + 100 * edge(at.x) * edge(at.y));
    });
  }
};

// Checks both directions: a corner found well inside the image must lie near a crossing, and a
// crossing well inside must have been found. The second margin is wider, so a crossing between 12
// and 16 pixels from the border may be missed, but a corner there must still be right.
void ExpectTheCrossingsAlone(const FoundList& found, int side, double tolerance) {
  const auto isInner = [&](PointDouble p, int margin) {
    return std::min({p.x, p.y, side - p.x, side - p.y}) > margin;
  };
  std::vector<PointDouble> crossings;
  for (const auto& [x, y, strength] : found) {
    if (!isInner({x, y}, 12)) continue;
    EXPECT_LT(Chessboard::PixelsFromCrossing({x, y}), tolerance) << x << ", " << y;
    crossings.push_back(Chessboard::NearestCrossing({x, y}));
  }
  for (int i = 0; i < side * side; ++i) {
    const PointDouble p = PixelCentre({i % side, i / side});
    // Half the diagonal of a pixel is 0.707, so at least one pixel centre lies this close to any
    // crossing.
    if (!isInner(p, 16) || Chessboard::PixelsFromCrossing(p) > 0.71) continue;
    // Exact comparison works here because both sides are rounded to whole numbers.
    EXPECT_GT(std::ranges::count(crossings, Chessboard::NearestCrossing(p)), 0);
  }
}

TEST(CornerDetection, FindsTheCrossingsOfAChessboardAndNothingElse) {
  constexpr int kSide = 160;
  const TestImage narrow = Chessboard::Image<PixelU8>(kSide, 1);
  const TestImage wide = Chessboard::Image<PixelU16>(kSide, 257);
  for (const int response : {OVRA_CORNER_HARRIS, OVRA_CORNER_DET_OVER_TRACE}) {
    for (const int levels : {0, 1}) {  // halved twice, a square would be smaller than the window
      ExpectTheCrossingsAlone(Tensor(narrow, {response, 7, 20}, levels), kSide, 1.8);
      ExpectTheCrossingsAlone(Tensor(wide, {response, 7, 20 * 257}, levels), kSide, 1.8);
    }
  }
  // The side of 160 allows 3 halvings, so -1, taken as unsigned, ends at the same level as 3.
  EXPECT_EQ(Tensor(narrow, {0, 3, 5}, -1), Tensor(narrow, {0, 3, 5}, 3));
}

TEST(CornerDetectionThreads, IsTheSameOnAnyNumberOfCores) {
  const TestImage noise = RandomImage<PixelI16>(400, 400);
  const FoundList spread = Tensor(noise, {0, 5, 2}, 1);
  const ScopedCores one(1);
  EXPECT_EQ(Tensor(noise, {0, 5, 2}, 1), spread);
}

TEST(Detection, SearchesARectangleAsIfItWereCutOut) {
  const TestImage image = RandomImage<PixelU8>(90, 80);
  // Runs a detector on a copy of the columns up to 59 and rows up to 78, starting at (left, top),
  // and moves the results back to the image's coordinates.
  const auto inPart = [&](int left, int top, auto detect) {
    FoundList list = detect(GeneratedImage<PixelU8>(
        60 - left, 79 - top, [&](int x, int y) { return image.at<PixelU8>(left + x, top + y); }));
    for (Found& found : list) found = {found.x + left, found.y + top, found.strength};
    return list;
  };
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {10, -5, 60, 500}}});
  EXPECT_EQ(Fast(image, 20, true, roi), inPart(10, 0, [](auto&& p) { return Fast(p, 20, true); }));
  const FoundList found = Tensor(image, {0, 3, 5}, 1, roi);
  // Starts one pixel further in than for FAST, matching the inset of 1 that the tensor detector
  // gives its search window. Its fractional positions are rounded before the shift, hence the
  // tolerance below.
  const FoundList expected = inPart(11, 1, [](auto&& p) { return Tensor(p, {0, 3, 5}, 1); });
  ASSERT_EQ(found.size(), expected.size());
  EXPECT_NEAR(found.back().x, expected.back().x, 1e-4);
  EXPECT_NEAR(found.back().y, expected.back().y, 1e-4);
}

TEST(Detection, KeepsToARotatedRectangle) {
  const TestImage image = RandomImage<PixelU8>(100, 100);
  const AutoROI diamond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {25, 25, 75, 75, 45000}}});
  for (const FoundList& list :
       {Fast(image, 20, false, diamond), Tensor(image, {0, 3, 0}, 0, diamond)}) {
    double furthest = 0;
    for (const Found& p : list)
      furthest = std::max<double>(furthest, std::abs(p.x - 50) + std::abs(p.y - 50));
    // A square of side 50 turned by 45 degrees reaches 25 * sqrt(2) from its centre, and its edges
    // have a constant |dx| + |dy|. Both an ignored turn and a region cut too small would miss this
    // value.
    EXPECT_NEAR(furthest, 25 * std::sqrt(2), 2.5);
  }
  const AutoROI upright = RegionOf({{OVRA_CONTOUR_RECT, {25, 25, 75, 75}}});
  // Quarter turns map the square onto itself, so the lists must match exactly.
  for (const int angle : {0, 90000, 180000, 270000, 360000}) {
    const AutoROI turned = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {25, 25, 75, 75, angle}}});
    EXPECT_EQ(Fast(image, 20, false, turned), Fast(image, 20, false, upright)) << angle;
    EXPECT_EQ(Tensor(image, {0, 3, 0}, 0, turned), Tensor(image, {0, 3, 0}, 0, upright)) << angle;
  }
}

TEST(Detection, OddRegionsImagesAndOptions) {
  const TestImage image = RandomImage<PixelU8>(70, 70);
  // Beyond the image at the far end, beyond it at the near end, with its sides reversed, and too
  // small for a circle 7 pixels wide.
  for (const std::vector<int32_t>& words :
       {std::vector{200, 200, 300, 300}, {-90, -90, -9, -9}, {50, 50, 10, 10}, {9, 9, 14, 14}}) {
    const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, words}});
    EXPECT_TRUE(Fast(image, 1, false, roi).empty());
    EXPECT_TRUE(Tensor(image, {0, 7, 0}, -1, roi).empty());
  }
  // No result is compared; ListOf still expects success for images narrower than the window, down
  // to no columns.
  for (int side = 0; side < 8; ++side) Tensor(RandomImage<PixelU8>(side, 5), {0, 7, 0});
  // An unknown response finds nothing but is no error. A NaN threshold also finds nothing, as no
  // strength compares greater than it.
  EXPECT_TRUE(Tensor(image, {2, 3, 0}).empty());
  EXPECT_TRUE(Tensor(image, {0, 3, NAN}).empty());

  // Apart from the null options, the calls below have one thing wrong each, so the expected error
  // cannot come from another check.
  const CornerDetectionOptions_struct good{0, 3, 1}, even{0, 4, 1};
  const TestImage floats(OVRA_IMAGE_FLOAT, 9, 9);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 9, 9}}});
  EXPECT_EQ(Outcome(ovraFastDetection(image, oval, 9, 1)), kBadRegion);
  EXPECT_EQ(Outcome(ovraFastDetection(TestImage(), nullptr, 9, 1)), kNoPixels);
  EXPECT_EQ(Outcome(ovraFastDetection(floats, nullptr, 9, 1)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraCornerDetection(floats, nullptr, &good, 0)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraCornerDetection(image, nullptr, &even, 0)), kCornerBadWindowSize);
  EXPECT_EQ(Outcome(ovraCornerDetection(image, nullptr, nullptr, 0)), kNullPointer);
}

TEST(Detection, ReportsRealWorldPointsToBothKindsOfCaller) {
  ShiftedCalibration calibration({100, 200});
  // Compared with the shifted x: the dot at 10 lands on 110 and is valid, the one at 20 lands on
  // 120 and is not. Its converted position is reported all the same.
  calibration.validBelowX = 115;
  const TestImage image = GeneratedImage<PixelU8>(
      30, 20, [](int x, int y) { return y == 8 && (x == 10 || x == 20) ? 90 : 0; });
  EXPECT_EQ(Owned(ovraFastDetection(image, nullptr, 20, 1))->realWorldValid, nullptr);
  Calibrate(image, calibration);
  const auto report = Owned(ovraFastDetection(image, nullptr, 20, 1));
  EXPECT_EQ(report->realWorldKeypoints[1], (PointFloat{120, 208}));
  EXPECT_EQ(report->realWorldValid[0], 1);

  HostArray<PointFloat> points, realPoints;
  HostArray<double> strengths;
  HostArray<int32_t> valid;
  HostError error;
  GW_FastDetection(image.ref(), nullptr, 20, 1, points, strengths, realPoints, valid, &error);
  EXPECT_EQ(points.elements(), (std::vector<PointFloat>{{10, 8}, {20, 8}}));
  EXPECT_EQ(strengths.elements(), (std::vector<double>{90, 90}));
  EXPECT_EQ(valid.elements(), (std::vector{1, 0}));
  const CornerDetectionOptions_struct options{0, 3, 5};
  // Leaves out the dot at x = 20. The arrays are reused from the call above, so a single element
  // at the end also shows that old contents are replaced.
  HostRegion leftHalf(RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 16, 20}}}));
  GW_CornerDetection(image.ref(), leftHalf, &options, 0, points, strengths, realPoints, valid,
                     &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(realPoints.elements(), (std::vector<PointFloat>{{110, 208}}));
}

}  // namespace
