/*
 * Checks labelling through its C call. A plain flood fill gives the expected labels and count for
 * images of many widths and densities, and small drawn images cover the limit of the labels, the
 * border and the refusals.
 */
#include "ovra/label.h"

#include "testing/checks.h"
#include "testing/particles.h"

namespace {

// Numbers the particles in the order in which a scan by rows first meets them. The comparison is
// exact, so the tested call has to number them in that order too.
template <class P>
std::pair<TestImage, int32_t> LabelByFlooding(const TestImage& source, bool eightConnected) {
  const TestImage result(OVRA_IMAGE_U16, source->width, source->height);
  const auto pixels = PixelsOf<P>(source);
  const auto labels = WritablePixelsOf<PixelU16>(result);
  int32_t count = 0;
  for (int start = 0; start < pixels.width * pixels.height; ++start) {
    std::vector<Point_struct> open{{start % pixels.width, start / pixels.width}};
    // The number is only proposed here. `count` takes it once a pixel gets it, so a start on the
    // background or on a labelled pixel uses up none.
    const int32_t label = count + 1;
    while (!open.empty()) {
      const auto [x, y] = open.back();
      open.pop_back();
      if (x < 0 || y < 0 || x >= pixels.width || y >= pixels.height) continue;
      // Skipping pixels that have a label is what ends the fill.
      if (!pixels(x, y) || labels(x, y)) continue;
      labels(x, y) = count = label;
      for (int d : {-1, 1}) {
        open.insert(open.end(), {{x + d, y}, {x, y + d}});
        if (eightConnected) open.insert(open.end(), {{x + d, y + d}, {x + d, y - d}});
      }
    }
  }
  return {result, count};
}

template <class P>
void ExpectFloodedLabels(int width, int height, int percent) {
  SCOPED_TRACE(testing::Message() << width << " x " << height << ", " << percent << "%");
  const TestImage source = Speckles<P>(width, height, percent);
  // Random contents show up any pixel that the call fails to write, background included.
  const TestImage labels = RandomImage<PixelU16>(width, height);
  for (bool eightConnected : {false, true}) {
    const auto [expected, expectedCount] = LabelByFlooding<P>(source, eightConnected);
    int32_t count = -1;
    EXPECT_EQ(Outcome(ovraLabel(labels, source, eightConnected, &count)), kSuccess);
    EXPECT_EQ(count, expectedCount);
    EXPECT_TRUE(SamePixels(labels, expected));
  }
}

TEST(Label, AgreesWithFlooding) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    // Width 0 covers images without pixels; 63 to 65 lie around a multiple of 64.
    for (int width : {0, 1, 63, 64, 65, 200}) {
      for (int percent : {0, 30, 55, 95, 100}) ExpectFloodedLabels<P>(width, 23, percent);
    }
  });
}

TEST(LabelThreads, ParticlesAreJoinedAcrossBands) {
  for (int percent : {42, 60}) ExpectFloodedLabels<PixelU16>(900, 601, percent);
}

TEST(Label, InPlaceLabelsStopAtTheLargestValueButTheCountGoesOn) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage dots = Dots<P>(300, 220);
    int32_t count = 0;
    EXPECT_EQ(Outcome(ovraLabel(dots, dots, 1, &count)), kSuccess);
    EXPECT_EQ(count, 66000);
    // The dots lie on even coordinates, so x = 400 is the 201st of the first row. The last of the
    // 300 * 220 dots, at (598, 438), gets the limit: 255, 65535, or the same 16 bits as -1 in I16.
    EXPECT_EQ(dots.at<P>(400, 0), 201);
    EXPECT_EQ(dots.at<P>(598, 438), ValueOf<P>(-1));
  });
}

TEST(Label, NeedsABorderAndClearsIt) {
  const TestImage source = WithBorder(Drawn({"#.", ".#"}), 1), labels;
  source.at<PixelU8>(-1, 0) = 9;
  // 8-connectivity needs 2 pixels of border and the source has 1.
  EXPECT_EQ(Outcome(ovraLabel(labels, source, 1, nullptr)), kBorderTooSmall);
  EXPECT_EQ(Outcome(ovraLabel(labels, source, 0x10000, nullptr)), kSuccess);  // 16 bits count
  EXPECT_TRUE(SamePixels(labels, Drawn({"1.", ".2"})));
  EXPECT_EQ(source.at<PixelU8>(-1, 0), 0);
}

TEST(Label, RefusesOtherTypes) {
  const TestImage floats(OVRA_IMAGE_FLOAT);
  int32_t count = 5;
  EXPECT_EQ(Outcome(ovraLabel(TestImage(), floats, 0, &count)), kTypeNotSupported);
  // The count was 5, so even a refused call sets it.
  EXPECT_EQ(count, 0);
  EXPECT_EQ(Outcome(ovraLabel(floats, Dots(2, 2), 0, &count)), kTypesDiffer);
}

}  // namespace
