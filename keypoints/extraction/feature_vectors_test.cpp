/*
 * Checks the feature vectors against a plain reference and against small images whose histograms
 * can be worked out by hand. Extract wraps the C function and turns a null report into an empty
 * vector. PlainGradients finds the bin of each pixel with atan2, and so checks the table of slots
 * that the tested code uses for most directions.
 */
#include <numeric>

#include "gw/keypoints.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/regions.h"

namespace {

using Features = std::vector<float>;

Features Extract(const TestImage& image, int method, int bins, int across = 1, int down = 1,
                 const ROI_struct* roi = nullptr) {
  const auto report = Owned(ovraFeatureExtraction(image, roi, bins, across, down, method));
  return report ? Features(report->features, report->features + report->numFeatures) : Features{};
}

template <class T>
Features PlainGradients(Plane<const T> pixels, int bins) {
  const auto at = [&](int x, int y) {
    return pixels(std::clamp(x, 0, pixels.width - 1), std::clamp(y, 0, pixels.height - 1));
  };
  std::vector<double> sums(bins);
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) {
      int gx = 0, gy = 0;
      for (const int i : {-1, 0, 1}) {
        gx += at(x + 1, y + i) - at(x - 1, y + i);
        gy += at(x + i, y + 1) - at(x + i, y - 1);
      }
      gx = Saturate<int16_t>(gx), gy = Saturate<int16_t>(gy);
      const double degrees = std::atan2(gy, gx) * 180 / std::numbers::pi;
      const int bin = int(float(bins * (degrees < 0 ? degrees + 180 : degrees) / 180));
      // Exactly 180 degrees, from gy = 0 and a negative gx, gives the number of bins itself and
      // wraps to bin 0, which is where the tested code counts gradients with gy == 0.
      sums[bin % bins] += std::abs(gx) + std::abs(gy);
    }
  }
  Features shares;
  for (const double sum : sums)
    shares.push_back(float(sum / std::reduce(sums.begin(), sums.end())));
  return shares;
}

TEST(OrientedGradients, AgreeWithThePlainRule) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage image = RandomImage<P>(101, 90);
    // With 4 bins, gradients of equal |gx| and |gy| lie exactly on an edge, which tries the slots
    // in doubt. The floats can be compared exactly, as both sides divide the same whole sums as
    // doubles.
    for (const int bins : {2, 4, 9, 180})
      EXPECT_EQ(Extract(image, OVRA_FEATURES_HOG, bins), PlainGradients(PixelsOf<P>(image), bins));
  });
}

TEST(OrientedGradients, OfARegionAreThoseOfItsPixelsCutOut) {
  const TestImage image = RandomImage<PixelU8>(40, 30);
  const TestImage part = GeneratedImage<PixelU8>(
      20, 24, [&](int x, int y) { return image.at<PixelU8>(x + 5, y + 6); });
  // The bottom of 99 is cut at the image's height of 30, which leaves 20 x 24 pixels, the size of
  // part.
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {5, 6, 25, 99}}});
  const Features expected = Extract(part, OVRA_FEATURES_HOG, 9, 2, 3);
  EXPECT_EQ(Extract(image, OVRA_FEATURES_HOG, 9, 2, 3, roi), expected);

  HostArray<float> features;
  HostError error;
  GW_FeatureExtraction(image.ref(), HostRegion(roi), 2, 3, 9, OVRA_FEATURES_HOG, features, &error);
  EXPECT_EQ(features.elements(), expected);
}

TEST(BinaryPatterns, HaveABitForEachBrighterNeighbour) {
  constexpr Point_struct kNeighbours[] = {{0, 1}, {0, 2}, {1, 2}, {2, 2},
                                          {2, 1}, {2, 0}, {1, 0}, {0, 0}};
  for (int bit = 0; const auto [x, y] : kNeighbours) {
    // An image of 3 x 3 has a single pixel with all its neighbours, so the bin of that pixel holds
    // a share of 1.
    const TestImage image = GeneratedImage<PixelI16>(3, 3, [](int, int) { return -1; });
    image.at<PixelI16>(x, y) = 1;
    EXPECT_EQ(Extract(image, OVRA_FEATURES_LBP, 256)[1 << bit++], 1);
  }
  // Code 255 goes to bin 8. A histogram of 8 bins has no such bin, so it stays all 0.
  const TestImage pit = Drawn({"###", "#.#", "###"});
  EXPECT_EQ(Extract(pit, OVRA_FEATURES_LBP, 256)[8], 1);
  EXPECT_EQ(Extract(pit, OVRA_FEATURES_LBP, 8), Features(8));
}

TEST(FeatureVectors, OrderAndNumberOfCells) {
  const TestImage upperRight = Drawn({"...#", "....", "....", "...."});
  // The bright pixel is the upper right neighbour of the pixel in column 1, row 0 of the cells:
  // code 32, bin 8 * 32 / 255 = 1. Counted column by column, that cell is the third.
  EXPECT_EQ(Extract(upperRight, OVRA_FEATURES_LBP, 8, 2, 2),
            (Features{1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0,
                      0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}));
  // Counted row by row, the same cell is the second. Its gradients point right and up, which after
  // the half turn lies between 90 and 180 degrees, so bin 1; the flat cells give zeros.
  EXPECT_EQ(Extract(upperRight, OVRA_FEATURES_HOG, 2, 2, 2), (Features{0, 0, 0, 1, 0, 0, 0, 0}));
  EXPECT_EQ(Extract(RandomImage<PixelU8>(10, 3), OVRA_FEATURES_HOG, 2, 4).size(), 5 * 2u);
}

TEST(FeatureVectors, RefuseWhatCannotBeCounted) {
  const TestImage image = RandomImage<PixelU8>(20, 20);
  const auto regionOf = [](uint32_t kind, int from) {
    return RegionOf({{kind, {from, from, from + 9, from + 9}}});
  };
  for (const int method : {OVRA_FEATURES_HOG, OVRA_FEATURES_LBP}) {
    const auto outcome = [&](const ROI_struct* roi, int bins, int cells) {
      return Outcome(ovraFeatureExtraction(image, roi, bins, cells, 1, method));
    };
    EXPECT_EQ(outcome(nullptr, 1, 1), kBadHistogramBins);
    EXPECT_EQ(outcome(nullptr, method ? 257 : 181, 1), kBadHistogramBins);
    EXPECT_EQ(outcome(nullptr, 9, 0), kFeatureNoCells);
    EXPECT_EQ(outcome(nullptr, 9, -1), kFeatureTooManyCells);
    // From 17, at most 3 columns lie within the image, too few for 4 cells; from -50 and 50, none
    // do.
    for (const int from : {-50, 17, 50})
      EXPECT_EQ(outcome(regionOf(OVRA_CONTOUR_RECT, from), 9, 4), kFeatureTooManyCells);
    EXPECT_EQ(outcome(regionOf(OVRA_CONTOUR_OVAL, 0), 9, 1), kContourTypeNotSupported);
    EXPECT_EQ(outcome(regionOf(OVRA_CONTOUR_LINE, 0), 9, 1), kRegionNotClosed);
    EXPECT_EQ(Outcome(ovraFeatureExtraction(Drawn({"..", ".."}), nullptr, 9, 1, 1, method)),
              kNoPixels);
  }
  // An unknown method gives null without counting as a failure.
  EXPECT_EQ(ovraFeatureExtraction(image, nullptr, 9, 1, 1, 2), nullptr);
  EXPECT_EQ(FailedFunction(), "");
}

}  // namespace
