/*
 * Checks segmentation, separation and watershed in two ways: against slow reference versions that
 * work pixel by pixel and call none of the tested filters, and on drawn shapes whose number of
 * parts is known. Random input makes the references agree down to ties and scan order. Several
 * tests pass one image as both source and destination, so an expected image has to be worked out
 * before the call.
 */
#include <deque>
#include <map>
#include <set>

#include "frame/regions/labelled_runs.h"
#include "gw/binary.h"
#include "ovra/binary.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

TestImage GrownOnce(const TestImage& image) {
  return GeneratedImage<PixelU8>(image->width, image->height, [&](int x, int y) {
    std::vector<uint8_t> around;
    for (int i = 0; i < 9; ++i) {
      // Columns mirror about the edge pixel: at x = 0 the left neighbour is column 1.
      const int u = std::abs(x + i % 3 - 1);
      const uint8_t label =
          NearestPixelOf<PixelU8>(image, u < image->width ? u : x - 1, y + i / 3 - 1);
      if (label) around.push_back(label);
    }
    const auto votes = [&](uint8_t label) { return std::ranges::count(around, label); };
    const uint8_t own = image.at<PixelU8>(x, y);
    // A labelled pixel keeps its label. On a tie max returns the first, so around = {3, 5, 5, 3}
    // gives 3, the label met first in row order.
    return own || around.empty() ? own : std::ranges::max(around, {}, votes);
  });
}

TEST(Segmentation, EqualsGrowingTheWholeImageRingByRing) {
  for (const TestImage& image :
       {Speckled(40, 25, 0.02), Speckled(9, 9, 0.3), Speckled(1, 20, 0.2), Speckled(5, 1, 0)}) {
    TestImage expected = image;
    // No two pixels of these images are more than 39 steps apart, so 40 rings are enough.
    for (int ring = 0; ring < 40; ++ring) expected = GrownOnce(expected);
    ASSERT_TRUE(ovraSegmentation(image, image));
    EXPECT_TRUE(SamePixels(image, expected));
  }
}

TEST(Separation, CutsDiscsThatOverlap) {
  const TestImage source = DiscImage(2 * kPairPitch, 2 * kPairPitch, OverlappingPairs(2)), result;
  ASSERT_TRUE(ovraSeparation(result, source, 10, nullptr));
  EXPECT_EQ(LabelledRuns(result, true).count(), 8);
  ASSERT_TRUE(ovraSeparation(result, source, 0, nullptr));
  EXPECT_TRUE(SamePixels(result, source));
}

TEST(Separation, SeamsRunThroughTheNeckAlone) {
  // The centres are 49.5 pixels apart and the radii add up to 50, so the neck is a sliver. Rows 9
  // to 14 part the lead from the second disc; a cut through the lead would make a third part.
  const auto isIn = [](int x, int y) {  // the second disc lies below a lead of the first
    const bool onLead = x >= 30 && x < 150 && y >= 6 && y < 9;
    return onLead || std::hypot(x - 30, y - 30) <= 25 || std::hypot(x - 78.5, y - 39.8) <= 25;
  };
  const TestImage parts = WithBorder(GeneratedImage<PixelU8>(160, 70, isIn)), result;
  ASSERT_TRUE(ovraSeparation(result, parts, 12, nullptr));
  EXPECT_EQ(LabelledRuns(result, true).count(), 2);
}

TEST(Separation, TellsApartMoreCoresThan16BitsHold) {
  constexpr int kSide = 257;  // rows of blocks of 3 x 3, joined by single pixels
  const auto chains = [](int x, int y) { return y % 4 == 1 || (y % 4 < 3 && x % 4 < 3); };
  const TestImage image = WithBorder(GeneratedImage<PixelU8>(4 * kSide, 4 * kSide, chains));
  HostError error;
  GW_Separation(image.ref(), image.ref(), 1, 0, HostArray2D(3, 3, std::vector(9, 1)), &error);
  EXPECT_EQ(LabelledRuns(image, true).count(), kSide * kSide);
}

// The flood as one queue, with one flag that tells whether the latest line is firm.
TestImage FloodedPlainly(const TestImage& source, int neighbours, int& zones) {
  enum { kUnreached = -1, kWaiting = -2, kQueued = -3 };
  const int w = source->width, h = source->height;
  const std::vector<int> all = {-w, 1, w, -1, 1 - w, w + 1, w - 1, -w - 1};
  const auto moves = std::span(all).first(neighbours);
  // The highest level comes first. The outermost pixels are left out and stay kUnreached, which
  // keeps p + move inside the array.
  std::map<int, std::vector<int>, std::greater<>> levels;
  for (int y = 1; y < h - 1; ++y) {
    for (int x = 1; x < w - 1; ++x) levels[source.at<PixelI16>(x, y)].push_back(y * w + x);
  }
  std::vector<int> label(w * h, kUnreached);
  std::deque<int> queue;
  bool firm = true;
  for (const auto& [level, pixels] : levels) {
    for (const int p : pixels) {
      label[p] = kWaiting;
      for (const int move : moves) {
        // A pixel is queued once for each labelled neighbour, so it may be scanned again when firm
        // already speaks of another pixel's line.
        if (label[p + move] >= 0) label[p] = kQueued, queue.push_back(p);
      }
    }
    for (; !queue.empty(); queue.pop_front()) {
      for (const int move : moves) {
        int &own = label[queue.front()], &other = label[queue.front() + move];
        // Neighbours 0 then 3 make a loose line and then zone 3; neighbours 3 then 5 make zone 3
        // and then a firm line, which a further 5 leaves at 0.
        if (other > 0 && (own == kQueued || (own == 0 && !firm))) own = other;
        if (other > 0 && own > 0 && own != other) own = 0, firm = true;
        if (other == 0 && own == kQueued) own = 0, firm = false;
        if (other == kWaiting) other = kQueued, queue.push_back(queue.front() + move);
      }
    }
    for (const int p : pixels) {
      // Pixels still waiting touch nothing labelled, so they are a new maximum, whose whole
      // plateau gets one number.
      if (label[p] != kWaiting) continue;
      for (label[p] = ++zones, queue = {p}; !queue.empty(); queue.pop_front()) {
        for (const int move : moves) {
          const int q = queue.front() + move;
          if (label[q] == kWaiting) label[q] = zones, queue.push_back(q);
        }
      }
    }
  }
  return GeneratedImage<PixelU8>(w, h, [&](int x, int y) {
    // Zones above 255 share the value 255, so the test compares the count as well.
    return std::min(label[std::clamp(y, 1, h - 2) * w + std::clamp(x, 1, w - 2)], 255);
  });
}

TEST(Watershed, EqualsThePlainFlood) {
  std::mt19937 random(1);
  for (const int levels : {1, 3, 65536}) {
    const TestImage source =
        GeneratedImage<PixelI16>(60, 41, [&](int, int) { return random() % levels - 32768; });
    for (const int neighbours : {4, 8}) {
      const TestImage result;
      int32_t zones = 0, expected = 0;
      ASSERT_TRUE(ovraWatershedTransform(result, source, neighbours == 8, &zones));
      EXPECT_TRUE(SamePixels(result, FloodedPlainly(source, neighbours, expected))) << levels;
      EXPECT_EQ(zones, expected);
    }
  }
}

TEST(Watershed, GivesEachDiscOfADistanceMapItsZone) {
  const std::vector<Disc> discs = OverlappingPairs(2);
  const TestImage image = DiscImage(2 * kPairPitch, 2 * kPairPitch, discs);
  HostError error;
  GW_Danielsson(image.ref(), image.ref(), &error);
  GW_WatershedTransform(image.ref(), image.ref(), 1, nullptr, &error);
  // With 0 in the set from the start, insert fails for a centre on a line as well as for a zone
  // met twice.
  std::set<int> zones = {0};
  for (const Disc disc : discs)
    EXPECT_TRUE(zones.insert(image.at<PixelU8>(int(disc.x), int(disc.y))).second);
}

}  // namespace
