/*
 * Checks histograms, block statistics and region measurements against slow, plain recomputations,
 * and pins edge cases to results worked out by hand. In the randomized tests ValuesWhere gathers
 * the pixels that a test's own rule selects, and ExpectStatisticsOf derives mean, deviation and
 * extremes from them to compare with the report. Some tests go through the exported calls, others
 * call the Impl functions directly.
 */
#include "gw/statistics.h"

#include <cmath>
#include <numeric>

#include "operators/statistics/histogram.h"
#include "operators/statistics/quantify.h"
#include "testing/calibration.h"
#include "testing/checks.h"

namespace {

using Counts = std::vector<int32_t>;

// Works in double and divides by the full count, not by count - 1, so the deviation is that of a
// whole population. `values` must not be empty, as nothing has no minimum or maximum.
void ExpectStatisticsOf(const std::vector<double>& values, const auto& report) {
  const double count = double(values.size());
  const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
  double squares = 0;
  for (const double value : values) squares += (value - mean) * (value - mean);
  EXPECT_FLOAT_EQ(float(report.mean), float(mean));
  EXPECT_FLOAT_EQ(float(report.stdDev), float(std::sqrt(squares / count)));
  EXPECT_EQ(report.min, std::ranges::min(values));
  EXPECT_EQ(report.max, std::ranges::max(values));
}

// The pixels for which chosen(x, y) holds.
template <class P>
std::vector<double> ValuesWhere(const TestImage& image, auto chosen) {
  std::vector<double> values;
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      if (chosen(x, y)) values.push_back(PixelsOf<P>(image)(x, y));
    }
  }
  return values;
}

TEST(HistogramThreads, AgreesWithThePlainRule) {
  ForEachGreyType([]<class P>(P) {
    constexpr bool kIsFloat = P::kType == OVRA_IMAGE_FLOAT;
    const float low = 10, high = P::kType == OVRA_IMAGE_U8 ? 209 : 909;
    const auto image = RandomImage<P>(701, 400), mask = RandomImage<PixelU8>(701, 400, 2);
    // Mask pixel (x - 3, y + 2) now lies on image pixel (x, y), so columns 0 to 2 and rows 398 and
    // 399 have no mask and must not be counted.
    ASSERT_EQ(SetOffset(mask, 3, -2), kSuccess);
    for (const bool masked : {false, true}) {
      const auto values = ValuesWhere<P>(image, [&](int x, int y) {
        const float pixel = PixelsOf<P>(image)(x, y);
        return pixel >= low && pixel <= high &&
               (!masked || (x >= 3 && y < 398 && PixelsOf<PixelU8>(mask)(x - 3, y + 2)));
      });
      for (const int classCount : {1, 7, 80, 256}) {
        Counts expected(classCount);
        for (const double value : values) {
          // An integer pixel counts as one unit wide and is placed by its centre; a centre on a
          // boundary goes to the lower class. With limits 10 and 209 and 80 classes, value 12
          // gives 2.5 * 80 / 200 = 1, and ceil(1) - 1 puts it in class 0. A float equal to `high`
          // would land one past the end, hence the std::min below.
          const double position =
              kIsFloat ? (float(value) - low) * (float(classCount) / (high - low))
                       : std::ceil((value - low + 0.5) * classCount / (high - low + 1)) - 1;
          ++expected[std::min(int(position), classCount - 1)];
        }
        const CallerResult<HistogramReport_struct> report(
            ovraHistogram(image, classCount, low, high, masked ? mask.get() : nullptr));
        ASSERT_TRUE(report);
        EXPECT_EQ(Counts(report->histogram, report->histogram + report->classCount), expected);
        EXPECT_EQ(report->numPixels, std::ssize(values));
        ExpectStatisticsOf(values, *report);
      }
    }
  });
}

TEST(HistogramThreads, ALarge16BitImageIsCountedWithoutAScanForItsRange) {
  // Column x holds 3 * x - 4000, from -4000 to 2000, so each of the 2001 classes takes exactly one
  // column of 1100 pixels. The mean is the middle column's value, 3 * 1000 - 4000 = -1000.
  const auto image = GeneratedImage<PixelI16>(2001, 1100, [](int x, int) { return 3 * x - 4000; });
  for (const int cores : {1, 0}) {
    const ScopedCores scope(cores);
    HistogramReport report;
    ASSERT_EQ(ComputeHistogramImpl(image, nullptr, 2001, {}, report), kSuccess);
    EXPECT_EQ(Counts(report.histogram.begin(), report.histogram.end()), Counts(2001, 1100));
    EXPECT_EQ(report.start, -4000);
    EXPECT_EQ(report.mean, -1000);
  }
}

TEST(Histogram, RangesAndClasses) {
  struct Case {
    const char* name;
    TestImage image;
    int classCount;
    GW_FloatRange range;
    Counts counts;
    float start, width;
  };
  const auto bytes = ImageOf<PixelU8>({{0, 127, 128, 255}});
  const auto words = ImageOf<PixelI16>({{-5, -5, 6}});
  const auto floats = ImageOf<PixelFloat32>({{1, 2, 5, NAN}});
  // Integer widths count both ends: I16 from -5 to 6 is 12 values, so 3 classes are 4 wide, and 0
  // to 99.9 ends at 99, so 2 classes are 50 wide. Floats use the plain difference, (5 - 1) / 2 =
  // 2, and the NaN is counted nowhere. Limits beyond U8 are cut to 0 and 255.
  for (const Case& c : {Case{"U8 is not narrowed", ImageOf<PixelU8>({{9}}), 2, {}, {1, 0}, 0, 128},
                        Case{"a maximum of 0 is 255", bytes, 2, {128, 0}, {1, 1}, 128, 64},
                        Case{"at least one class", bytes, -3, {-1e30f, 1e30f}, {4}, 0, 256},
                        Case{"reversed", bytes, 2, {20, 10}, {0, 0}, 0, 0},
                        Case{"I16 is narrowed", words, 3, {}, {2, 0, 1}, -5, 4},
                        Case{"from 0 is not", words, 2, {0, 99.9f}, {1, 0}, 0, 50},
                        Case{"the maximum is in the last class", floats, 2, {}, {2, 1}, 1, 2},
                        Case{"a range of one value", floats, 2, {2, 2}, {1, 0}, 2, 0},
                        Case{"no pixels", TestImage(OVRA_IMAGE_U16), 2, {}, {0, 0}, 0, 0}}) {
    // The 9s expose a checked result that the call leaves unwritten; the array must also shrink to
    // the class count.
    const HostArray<int32_t> counts{9, 9, 9, 9};
    GW_HistogramReport report{counts, 9, 9, 9, 9, 9, 9, 9};
    GW_GRImage_struct none{};
    HostError error;
    GW_Histogram(c.image.ref(), &none, c.classCount, &c.range, &report, &error);
    EXPECT_EQ(error.Take(), kSuccess) << c.name;
    EXPECT_EQ(counts.elements(), c.counts) << c.name;
    EXPECT_EQ(report.start, c.start) << c.name;
    EXPECT_EQ(report.width, c.width) << c.name;
  }
  HistogramReport report;
  ASSERT_EQ(ComputeHistogramImpl(bytes, nullptr, 1000, {}, report), kSuccess);
  EXPECT_EQ(report.histogram.size(), 256u);
  EXPECT_EQ(ComputeHistogramImpl(bytes, words, 2, {}, report), kTypeNotSupported);
  // The mask hides the 6, so the range comes from the two -5s alone and is one value wide; the
  // whole row would give 12.
  ASSERT_EQ(ComputeHistogramImpl(words, Drawn({"##."}), 1, {}, report), kSuccess);
  EXPECT_EQ(report.width, 1);
}

// The variance is only 2/9, while the squares are about 3.6e9, where neighbouring floats lie 256
// apart: subtracting float sums of squares would lose it.
TEST(Histogram, ASmallDeviationSurvivesALargeMean) {
  HistogramReport report;
  ASSERT_EQ(
      ComputeHistogramImpl(ImageOf<PixelU16>({{60000, 60000, 60001}}), nullptr, 2, {}, report),
      kSuccess);
  EXPECT_NEAR(report.stdDev, std::sqrt(2.0) / 3, 1e-5);
}

TEST(BlockStatisticsThreads, AgreesWithThePlainRule) {
  ForEachGreyType([]<class P>(P) {
    const auto image = RandomImage<P>(1100, 250);
    for (const BlockSize size : {BlockSize{300, 100}, {1100, 250}, {550, 63}}) {
      const CallerResult<BlockStatisticsResult> result(ovraBlockStatistics(image, size, 1));
      ASSERT_TRUE(result);
      // Blocks at the right and bottom may be cut off: 300 by 100 gives 1099 / 300 + 1 = 4
      // columns, the last 200 wide, and 3 rows, the last 50 high.
      ASSERT_EQ(result->columns, 1099 / size.width + 1);
      ASSERT_EQ(result->rows, 249 / size.height + 1);
      ASSERT_EQ(result->count, result->columns * result->rows);
      for (int i = 0; i < result->count; ++i) {
        const auto inBlock = [&](int x, int y) {
          return y / size.height * result->columns + x / size.width == i;
        };
        ExpectStatisticsOf(ValuesWhere<P>(image, inBlock), result->reports[i]);
      }
    }
  });
}

TEST(BlockStatistics, HugeConstantValuesAndHugeBlocks) {
  const auto image = GeneratedImage<PixelFloat32>(37, 11, [](int, int) { return 3.3e12f; });
  const BlockSize huge{INT32_MAX, INT32_MAX};
  for (const int findExtremes : {1, -1}) {
    const HostArray<BlockStatisticReport_struct> reports;
    int32_t columns, rows;
    HostError error;
    GW_BlockStatistics(image.ref(), &huge, findExtremes, reports, &columns, &rows, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    ASSERT_EQ(reports.elements().size(), 1u);
    EXPECT_EQ(reports.elements()[0].min, findExtremes > 0 ? 3.3e12f : 0);
    EXPECT_EQ(reports.elements()[0].stdDev, 0);
  }
  // This call refuses a block one pixel wider than the 37 of the image, whereas GW_BlockStatistics
  // above takes INT32_MAX and returns a single block.
  EXPECT_EQ(Outcome(ovraBlockStatistics(image, {38, 1}, 0)), kBadBlockSize);
  EXPECT_EQ(Outcome(ovraBlockStatistics(image, {0, 1}, 0)), kBadBlockSize);
}

TEST(Quantify, MeasuresEachLabel) {
  ForEachGreyType([]<class P>(P) {
    const auto image = RandomImage<P>(20, 5), labels = Drawn({"1111111111.33", "3..........11"});
    ASSERT_EQ(SetOffset(labels, 2, 1), kSuccess);
    const auto labelAt = [&](int x, int y) {
      return x >= 2 && x < 15 && y >= 1 && y < 3 ? labels.at<PixelU8>(x - 2, y - 1) : 0;
    };
    // A pixel covers 0.5 * 0.5 = 0.25, so the 12 pixels with label 1 have an area of 3. All 15
    // labelled pixels are 15 percent of the image's 100.
    image->unit = 1;
    image->xStep = image->yStep = 0.5f;
    QuantifyReport global;
    TypedArray1D<QuantifyReport> regions;
    ASSERT_EQ(QuantifyRegionsImpl(image, labels, global, regions), kSuccess);
    // There is a report for each number up to the largest label: regions[i] is label i + 1, and
    // the unused label 2 gets a mean of 0.
    ASSERT_EQ(regions.size(), 3u);
    ExpectStatisticsOf(ValuesWhere<P>(image, labelAt), global);
    ExpectStatisticsOf(ValuesWhere<P>(image, [&](int x, int y) { return labelAt(x, y) == 3; }),
                       regions[2]);
    EXPECT_EQ(regions[1].mean, 0);
    EXPECT_EQ(regions[0].area, 3);
    EXPECT_EQ(global.percent, 15);

    ASSERT_EQ(QuantifyRegionsImpl(image, nullptr, global, regions), kSuccess);
    EXPECT_TRUE(regions.empty());
    ExpectStatisticsOf(ValuesWhere<P>(image, [](int, int) { return true; }), global);
  });
}

TEST(QuantifyThreads, RegionsReachOverBandsAndTiles) {
  ForEachGreyType([]<class P>(P) {
    const auto image = RandomImage<P>(1100, 1000);
    // Makes diagonal stripes numbered 0 to 2, as x + y reaches 2098. Label 2 begins in row 301 and
    // widens down to row 999, so its report combines many rows.
    const auto labelAt = [](int x, int y) { return (x + y) / 700; };
    const auto labels = GeneratedImage<PixelU16>(1100, 1000, labelAt);
    QuantifyReport global;
    TypedArray1D<QuantifyReport> regions;
    ASSERT_EQ(QuantifyRegionsImpl(image, labels, global, regions), kSuccess);
    ASSERT_EQ(regions.size(), 2u);
    ExpectStatisticsOf(ValuesWhere<P>(image, [&](int x, int y) { return labelAt(x, y) == 2; }),
                       regions[1]);
    ASSERT_EQ(QuantifyRegionsImpl(image, nullptr, global, regions), kSuccess);
    ExpectStatisticsOf(ValuesWhere<P>(image, [](int, int) { return true; }), global);
  });
}

TEST(Quantify, OddLabels) {
  const auto image = ImageOf<PixelU8>({{5}});
  QuantifyReport2 global;
  TypedArray1D<QuantifyReport2> regions;
  // The label -1 is read by its bits as 65535, which makes 65535 regions with the only pixel in
  // the last.
  ASSERT_EQ(Quantify2Impl(image, ImageOf<PixelI16>({{-1}}), global, regions), kSuccess);
  ASSERT_EQ(regions.size(), 65535u);
  EXPECT_EQ(regions[65534].mean, 5);
  ASSERT_EQ(Quantify2Impl(image, Drawn({"."}), global, regions), kSuccess);
  EXPECT_TRUE(regions.empty() && std::isnan(global.min) && std::isnan(global.mean));
  ASSERT_EQ(Quantify2Impl(TestImage(), nullptr, global, regions), kSuccess);
  EXPECT_EQ(global.mean, 0);
  EXPECT_EQ(Quantify2Impl(image, ImageOf<PixelFloat32>({{1}}), global, regions), kTypeNotSupported);
}

TEST(Quantify, CalibratedAreas) {
  // Halving both axes gives a pixel an area of 0.25, which neither the shift nor the flipped y may
  // change. Transform reports failure from x = 4 on, where 7 + 4 / 2 reaches 9.
  struct HalfSize final : StandInCalibration {
    bool Transform(PointDouble& point, Towards) const override {
      point = {7 + point.x / 2, 9 - point.y / 2};
      return point.x < 9;
    }
  } calibration;
  calibration.SetLinear(true);
  const ImageCalibrationView view(calibration);
  const TestImage image(OVRA_IMAGE_U8, 9, 5);
  QuantifyReport2 global;
  TypedArray1D<QuantifyReport2> regions;
  ASSERT_EQ(Quantify2Impl(image, Drawn({"11222"}), view, global, regions), kSuccess);
  EXPECT_EQ(regions[0].area, 0.5f);
  EXPECT_EQ(global.area, 1.25f);
  EXPECT_EQ(global.calibrationValid, 1);

  // All 45 pixels still add up to 45 * 0.25 = 11.25, but the calibration is now reported as not
  // valid.
  calibration.SetLinear(false);
  ASSERT_EQ(Quantify2Impl(image, nullptr, view, global, regions), kSuccess);
  EXPECT_EQ(global.area, 11.25f);
  EXPECT_EQ(global.calibrationValid, 0);
}

}  // namespace
