/*
 * Compares the distance map with a slow propagation written out pixel by pixel, then checks
 * hand-computed values and the disc search built on such maps. The circle tests go through the
 * ovra and the GW entry points, and look at the returned records as well as the drawing.
 */
#include "gw/binary.h"
#include "ovra/binary.h"
#include "ovra/images.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

// The expected U8 map, from one sweep down and one up over explicit column and row offsets. It
// needs two rows or more, since a single row would get no sweep at all.
TestImage PropagatedPlainly(const TestImage& source) {
  const int width = source->width, height = source->height;
  std::vector<Point_struct> ways;
  for (const uint8_t pixel : AllPixels<PixelU8>(source))
    ways.push_back({pixel ? 255 : 0, pixel ? 255 : 0});
  const auto square = [](Point_struct way) { return way.x * way.x + way.y * way.y; };
  const auto take = [&](int x, int y, int dx, int dy) {
    Point_struct &own = ways[y * width + x], way = ways[(y + dy) * width + x + dx];
    ++(dx ? way.x : way.y);
    // The longer way is compared before it is capped: from a side of 255 it counts as 256 but is
    // stored as 255. The filter compares in the same order, and capping first could choose other
    // ways.
    if (square(way) < square(own)) own = {std::min(way.x, 255), std::min(way.y, 255)};
  };
  // The row beside comes first, so that both passes along the row can carry on what it brought.
  const auto sweep = [&](int y, int dy) {
    for (int x = 0; x < width; ++x) take(x, y, 0, dy);
    for (int x = 1; x < width; ++x) take(x, y, -1, 0);
    for (int x = width - 2; x >= 0; --x) take(x, y, 1, 0);
  };
  for (int y = 1; y < height; ++y) sweep(y, -1);
  for (int y = height - 2; y >= 0; --y) sweep(y, 1);
  return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
    return std::min(std::sqrt(square(ways[y * width + x])), 255.0);
  });
}

TEST(Danielsson, EqualsThePlainPropagation) {
  for (const TestImage& image :
       {Speckled(90, 70, 0.99), Speckled(900, 3, 0.999, 3), Speckled(1, 30, 0.9)}) {
    // Worked out first, because the call below overwrites the image.
    const TestImage expected = PropagatedPlainly(image);
    ASSERT_TRUE(ovraDanielssonDistance(image, image));
    EXPECT_TRUE(SamePixels(image, expected));
  }
}

TEST(Danielsson, MeasuresASingleRowAndLimitsToTheType) {
  // Any value but 0 is object, so -5 gets a distance too. The second image has no background to
  // measure to.
  const TestImage row = ImageOf<PixelI16>({{-5, 9, 0, 9}}), full = ImageOf<PixelU16>({{1, 1, 1}});
  ASSERT_TRUE(ovraDanielssonDistance(row, row) && ovraDanielssonDistance(full, full));
  EXPECT_TRUE(SamePixels(row, ImageOf<PixelI16>({{2, 1, 0, 1}})));
  // Both sides stay at 65535. The sum of their squares wraps in 32 bits to 65534 * 65534 - 2,
  // whose root rounds to 65534.
  EXPECT_EQ(full.at<PixelU16>(1, 0), 65534);
  // An image needs at least 3 pixels in one direction, and this one has 2 in both.
  EXPECT_EQ(Outcome(ovraDanielssonDistance(TestImage(), Drawn({"##", "#."}))), kNoPixels);
}

TEST(Circles, ReportsRejectedDiscsWithTheirOwnRadii) {
  const TestImage source = DiscImage(260, 130, {{20, 20, 10}, {90, 40, 30}, {190, 65, 60}}),
                  drawing;
  using Words = std::vector<int32_t>;
  // Reads the circles as four words each. Even an empty result must be an array that can be
  // disposed of, and the count must be set, as it starts at -1.
  const auto wordsOf = [&](auto find, float minimum, float maximum) {
    int32_t count = -1;
    auto* const circles =
        reinterpret_cast<int32_t*>(find(drawing, source, minimum, maximum, &count));
    const Words words(circles, circles + 4 * count);
    EXPECT_TRUE(circles && ovraDispose(circles));
    return words;
  };
  // Both limits belong to the range: 10 passes here, and 30 passes below with a maximum of 30.
  EXPECT_EQ(wordsOf(ovraCircles, 10, 20), (Words{20, 20, 10, 1, 90, 40, -30, 1, 190, 65, -60, 1}));
  EXPECT_EQ(wordsOf(ovraFindCircles, NAN, NAN), Words{});
  EXPECT_EQ(wordsOf(ovraFindCircles, 11, 30), (Words{90, 40, 30, 1}));
  // The drawing is that of the last call: nothing at the centre of the rejected disc, 2 at that of
  // the found one, and 255 one radius to its right.
  EXPECT_EQ(drawing.at<PixelU8>(20, 20), 0);
  EXPECT_EQ(drawing.at<PixelU8>(90, 40), 2);
  EXPECT_EQ(drawing.at<PixelU8>(120, 40), 255);
}

TEST(Circles, FindsDiscsThatOverlap) {
  const std::vector<Disc> discs = OverlappingPairs(2);
  const TestImage image = DiscImage(2 * kPairPitch, 2 * kPairPitch, discs);
  const HostArray<DetectedCircle_struct> circles;
  HostError error;
  int32_t count = 0;
  GW_FindCircles(image.ref(), image.ref(), 10, 40, &count, circles, &error);
  EXPECT_EQ(count, 8);
  for (const Disc disc : discs) {
    // Together with the count, this asks for each disc to be found near its place, without extra
    // circles.
    EXPECT_TRUE(std::ranges::any_of(circles.elements(), [&](auto found) {
      return std::hypot(found.x - disc.x, found.y - disc.y) <= 2 &&
             std::abs(found.radius - disc.radius) <= 1.5;
    }));
  }
}

}  // namespace
