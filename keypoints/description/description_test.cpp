/*
 * Checks the sampling patterns against fixed numbers and the descriptors against a slow
 * recomputation. PlainMeans averages each box pixel by pixel; BitsOffThePlainRule takes the
 * direction from the means at orientation 0, averages again at the orientation found and counts
 * the bits that differ. The remaining tests cover the number of cores, keypoints near the edge and
 * refused arguments.
 */
#include "keypoints/description/description.h"

#include "geometry/points.h"
#include "keypoints/description/sampling_pattern.h"
#include "testing/checks.h"
#include "testing/owned.h"

namespace {

using namespace Description;

std::vector<int> NumbersOf(PointPair pair) { return {pair.first, pair.second}; }

TEST(SamplingPattern, HasTheKnownPairsAndWeights) {
  const SamplingPattern &freak = FreakPattern(), &brisk = BriskPattern();
  EXPECT_NEAR(freak.turned[0].x[1], 1.5242, 1e-4);
  // Pair 874 of all pairs: those whose first point is 42 start at 42 * 41 / 2 = 861, and 874 - 861
  // = 13.
  EXPECT_EQ(NumbersOf(freak.descriptionPairs[7]), (std::vector{42, 13}));
  EXPECT_EQ(freak.weightsX[0] * 2048, 2015);
  EXPECT_EQ(freak.weightsY[0] * 2048, -1163);
  EXPECT_NEAR(brisk.sigma[59], 1.65148, 1e-5);
  EXPECT_EQ(brisk.descriptionPairs.size(), 387u);
  EXPECT_EQ(brisk.orientationPairs.size(), 1087u);
  EXPECT_EQ(NumbersOf(brisk.orientationPairs[0]), (std::vector{17, 11}));
  EXPECT_EQ(brisk.weightsX[0] * 1024, 246);
  EXPECT_EQ(brisk.weightsY[0] * 1024, -55);
}

// Pixel by pixel, in double precision.
template <class T>
std::vector<double> PlainMeans(Plane<const T> pixels, const SamplingPattern& pattern,
                               int orientation, PointFloat keypoint) {
  std::vector<double> means;
  for (int i = 0; i < pattern.points; ++i) {
    const double sigma = pattern.sigma[i], cx = keypoint.x + pattern.turned[orientation].x[i],
                 cy = keypoint.y + pattern.turned[orientation].y[i];
    // The length that pixel `at`, reaching from at - 0.5 to at + 0.5, shares with the box. With
    // centre 10.2 and sigma 0.5, pixel 10 gets 0.8 and pixel 11 gets 0.2.
    const auto share = [&](double centre, int at) {
      return std::max(0., std::min(at + 0.5, centre + sigma) - std::max(at - 0.5, centre - sigma));
    };
    double sum = 0;
    for (int y = int(cy - sigma); y <= cy + sigma + 1; ++y) {
      for (int x = int(cx - sigma); x <= cx + sigma + 1; ++x)
        sum += share(cx, x) * share(cy, y) * pixels(x, y);
    }
    means.push_back(sum / (4 * sigma * sigma));
  }
  return means;
}

template <class T>
int BitsOffThePlainRule(Plane<const T> pixels, const SamplingPattern& pattern, PointFloat keypoint,
                        const BinaryDescriptor& descriptor) {
  std::vector<double> means = PlainMeans(pixels, pattern, 0, keypoint);
  PointDouble direction{};
  for (size_t i = 0; const auto [first, second] : pattern.orientationPairs) {
    const PointDouble weight{pattern.weightsX[i], pattern.weightsY[i]};
    direction = direction + (means[first] - means[second]) * weight;
    ++i;
  }
  // atan2 gives -36 to 36 steps. Adding 72 keeps the number positive, so that int() rounds down
  // and % 72 yields 0 to 71: the direction (0, -1) gives -18 + 72 = 54. The pattern with 43
  // points, FREAK, takes the nearest step instead.
  const double steps = std::atan2(direction.y, direction.x) / std::numbers::pi * 36 + 72;
  means = PlainMeans(pixels, pattern, int(steps + (pattern.points == 43 ? 0.5 : 0)) % 72, keypoint);
  int wrong = 0;
  for (size_t bit = 0; bit < 512; ++bit) {
    const auto& pairs = pattern.descriptionPairs;
    // BRISK has 387 pairs, so its bits from 387 on must be 0.
    const bool set = bit < pairs.size() && means[pairs[bit].first] > means[pairs[bit].second];
    wrong += set != (descriptor[bit / 8] >> bit % 8 & 1);
  }
  return wrong;
}

TEST(Description, AgreesWithThePlainRuleInAnyOrderOfKeypoints) {
  // Some lie just inside the border of 25 pixels that FREAK needs in an image of 80 by 300, and
  // they are not sorted by row or column.
  const std::vector<PointFloat> keypoints{{40, 274.9f},     {25.01f, 25.01f}, {54.9f, 130},
                                          {33.5f, 150.25f}, {47, 31},         {30, 130}};
  ForEachType<PixelU8, PixelI16, PixelU16>([&]<class P>(P) {
    const TestImage image = RandomImage<P>(80, 300);
    for (const int type : {OVRA_DESCRIPTOR_FREAK, OVRA_DESCRIPTOR_BRISK}) {
      const FeatureSet set = DescribeKeypoints(image, keypoints, type);
      ASSERT_EQ(set.keypoints, keypoints);
      for (size_t i = 0; i < keypoints.size(); ++i) {
        // The weights of the pixels are whole numbers, which can turn a close comparison.
        EXPECT_LE(BitsOffThePlainRule(PixelsOf<P>(image), type ? BriskPattern() : FreakPattern(),
                                      keypoints[i], set.descriptors[i]),
                  3);
      }
    }
  });
}

TEST(DescriptionThreads, IsTheSameOnAnyNumberOfCoresAlsoWhereTheSumsWrap) {
  // The pixels add up to about 360000 * 32768 = 1.2e10, more than 32 bits hold.
  const TestImage image = RandomImage<PixelU16>(600, 600);
  std::vector<PointFloat> keypoints;
  for (int i = 0; i < 500; ++i) keypoints.push_back({570, float(30 + i)});
  const FeatureSet spread = DescribeKeypoints(image, keypoints, OVRA_DESCRIPTOR_FREAK);
  // Comes after `spread` is made, so that only the later calls run under the limit.
  const ScopedCores one(1);
  EXPECT_EQ(DescribeKeypoints(image, keypoints, 0).descriptors, spread.descriptors);
  EXPECT_EQ(DescribeKeypoints(image, {&keypoints.back(), 1}, 0).descriptors[0],
            spread.descriptors.back());
}

TEST(Description, DropsKeypointsNearTheEdgeAndFailsWithoutAny) {
  const TestImage image = RandomImage<PixelU8>(51, 51);
  // In 51 pixels a border of 25 leaves positions above 25 and below 26, so FREAK keeps the last
  // point alone.
  const PointFloat points[] = {{25, 25.5}, {NAN, 25.5}, {25.5, 26},  {-1e30f, INFINITY},
                               {16, 20},   {20, 35},    {25.5, 25.5}};
  const auto freak = Owned(ovraFeatureDescription(image, points, 7, OVRA_DESCRIPTOR_FREAK));
  ASSERT_EQ(freak->numKeypoints, 1);
  EXPECT_EQ(freak->keypoints[0], points[6]);
  EXPECT_EQ(freak->descriptors[0].length, 64);
  // Three points also lie further than BRISK's border of 16 from the edges; (16, 20) and (20, 35)
  // lie exactly on it.
  EXPECT_EQ(Owned(ovraFeatureDescription(image, points, 7, 9))->numKeypoints, 3);

  EXPECT_EQ(Outcome(ovraFeatureDescription(image, points, 6, 0)), kNoKeypoints);
  EXPECT_EQ(Outcome(ovraFeatureDescription(image, points, -1, 0)), kNoKeypoints);
  EXPECT_EQ(Outcome(ovraFeatureDescription(image, nullptr, 1, 0)), kNullPointer);
  // The type of the image is reported even though there are no keypoints either.
  EXPECT_EQ(Outcome(ovraFeatureDescription(TestImage(OVRA_IMAGE_FLOAT), points, 0, 0)),
            kTypeNotSupported);
}

}  // namespace
