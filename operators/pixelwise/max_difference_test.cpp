/*
 * Tests the exported function, not the engine behind it, so its output pointers and error struct
 * take part. Random-like images are compared with a plain loop over the channels; float edge
 * cases, use in place and refusals have results written out by hand.
 */
#include "gw/max_difference.h"

#include <array>
#include <cmath>

#include "testing/channels.h"
#include "testing/checks.h"

namespace {

// The starting values are ones that a successful call cannot produce for `identical` and `maxima`,
// so an output that was never written stands out.
struct Report {
  Status status;
  uint8_t identical = 7;
  std::array<double, 4> maxima{-1, -1, -1, -1};
  uint32_t count = 7;
};

Report Compare(const TestImage& a, const TestImage& b, const TestImage& shown) {
  Report report;
  HostError error;
  GW_MaxDifferencePlusVisualization(a.ref(), b.ref(), shown.ref(), &report.identical,
                                    report.maxima.data(), &report.count, &error);
  report.status = error.Take();
  return report;
}

void ExpectThePlainRule(uint32_t type, int width, int height) {
  SCOPED_TRACE(testing::Message() << "type " << type << ", width " << width);
  const TestImage a = AwkwardImage(type, width, height, 1), shown;
  const TestImage b = AwkwardImage(type, width, height, 2);
  std::array<double, 4> maxima{};
  uint32_t count = 0;
  const TestImage expected = GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
    double sum = 0;
    for (int k = 0; k < ChannelCount(type); ++k) {
      // Maxima are reported in the order 2, 1, 0, 3 of the channels, the same as in ChannelsOf.
      const int channel = std::array{2, 1, 0, 3}[k];
      // The cut to float matches the kernel, which subtracts in single precision; a double would
      // keep digits that it has lost.
      const double d = std::abs(float(ChannelAt(a, x, y, channel) - ChannelAt(b, x, y, channel)));
      maxima[k] = std::max(maxima[k], d);
      sum += d;
    }
    count += std::round(sum) != 0;
    return std::min(std::round(sum), 255.0);
  });
  const Report report = Compare(a, b, shown);
  ASSERT_EQ(report.status, kSuccess);
  EXPECT_TRUE(SamePixels(shown, expected));
  EXPECT_EQ(report.maxima, maxima);
  EXPECT_EQ(report.count, count);
  EXPECT_EQ(report.identical, maxima == decltype(maxima){});
}

TEST(MaxDifferenceThreads, AgreesWithThePlainRule) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16, OVRA_IMAGE_FLOAT,
                              OVRA_IMAGE_RGB32, OVRA_IMAGE_RGBU64}) {
    // Width 0 must succeed with zero maxima, and 131 leaves a rest after whole vectors.
    for (const int width : {0, 1, 131}) ExpectThePlainRule(type, width, 3);
  }
  ExpectThePlainRule(OVRA_IMAGE_FLOAT, 400, 300);
}

TEST(MaxDifference, EdgesOfFloats) {
  // `a` and `b` fill whole images, and `shown` is the byte expected in all 70 pixels. For the
  // second case, 1.25 + 1.25 = 2.5 is shown as 3. The first has a maximum above 0 and yet shows 0,
  // so the images are not identical although the count is 0.
  struct Case {
    const char* name;
    Complex_struct a, b;
    std::array<double, 4> maxima;
    uint8_t shown;
  };
  for (const Case& c : {
           Case{"too small to be seen", {0.49999997f, 0}, {0, 0}, {0.49999997f}, 0},
           Case{"the sum is rounded, a half up", {1, 0.25f}, {2.25f, 1.5f}, {1.25, 1.25}, 3},
           Case{"equal, though no numbers", {NAN, INFINITY}, {NAN, INFINITY}, {}, 0},
           Case{"NaN is not a number's equal", {0, NAN}, {-0.f, 1}, {0, INFINITY}, 255},
       }) {
    const TestImage shown;
    const auto filled = [](Complex_struct pixel) {
      return GeneratedImage<PixelComplex>(70, 1, [&](int, int) { return pixel; });
    };
    const Report report = Compare(filled(c.a), filled(c.b), shown);
    EXPECT_EQ(report.maxima, c.maxima) << c.name;
    EXPECT_EQ(report.identical, c.maxima == decltype(c.maxima){}) << c.name;
    EXPECT_EQ(report.count, c.shown ? 70u : 0) << c.name;
    EXPECT_EQ(AllPixels<PixelU8>(shown), std::vector(70, c.shown)) << c.name;
  }
}

TEST(MaxDifference, WorksInPlaceAndRefusesUnlikeImages) {
  const TestImage a = Drawn({"905"}), b = Drawn({"275"}), deep(OVRA_IMAGE_U16, 3, 1);
  EXPECT_EQ(Compare(a, deep, b).status, kTypeNotSupported);
  EXPECT_EQ(Compare(a, b, deep).status, kTypeNotSupported);
  EXPECT_EQ(Compare(a, Drawn({"12"}), b).status, kSizesDiffer);
  // The differences are 7, 7 and 0, which makes two visible pixels. This call overwrites `a`, so
  // it follows the refusals that still need it.
  EXPECT_EQ(Compare(a, b, a).count, 2u);
  EXPECT_TRUE(SamePixels(a, Drawn({"770"})));
}

}  // namespace
