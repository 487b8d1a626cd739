/*
 * Tests automatic thresholds from the bottom up: first the splitting of bare histograms, then
 * whole images through the C and host functions. The image tests draw scenes whose classes are
 * known, threshold them, mostly through Binarise, and compare pixels, ranges or table entries with
 * what was drawn. Expected numbers follow from the levels in the scene, often as the middle
 * between two of them.
 */
#include "frame/calls/results.h"
#include "gw/threshold.h"
#include "testing/checks.h"
#include "testing/lit_scenes.h"
#include "testing/regions.h"
#include "threshold/automatic/histogram_splits.h"

namespace {

using Ranges = CallerResult<ThresholdRange_struct>;
using Numbers = std::vector<float>;

// Minimum and maximum of each range.
Numbers EndsOf(std::span<const ThresholdRange_struct> ranges) {
  Numbers ends;
  for (const auto& range : ranges) ends.insert(ends.end(), {range.rangeMin, range.rangeMax});
  return ends;
}
// The C result does not carry its length, so the caller gives it. A failed call yields an empty
// list, which shows up as a mismatch and not as a crash.
Numbers EndsOf(const Ranges& ranges, size_t count) {
  return ranges ? EndsOf({ranges.get(), count}) : Numbers{};
}

// Objects become 1 and all else 0. `dark` is passed on as the object type, which needs bright
// objects to be 0 and dark ones 1 in that enum.
Ranges Binarise(GRImage_struct* result, const GRImage_struct* source, uint32_t method, bool dark,
                const ThresholdBounds_struct* bounds = nullptr, const ROI_struct* roi = nullptr) {
  return Ranges(ovraAutoThreshold3(result, source, 2, method, dark, 1, bounds, roi, nullptr));
}

TEST(HistogramSplits, EachMethodFindsItsBin) {
  struct Case {
    const char* name;
    std::vector<std::pair<int, int32_t>> counts;
    std::vector<int> bins;  // by method; -1: any
  };
  // A split is the first bin of the upper class. Method 0 lands midway between two lone levels:
  // (10 + 200) / 2 = 105, and 127.5 for the ends gives 128. The last case has a weighted sum of
  // 270 * 2^24, about 4.5 billion, which overflows even an unsigned 32-bit integer.
  for (const Case& c : {
           Case{"two levels", {{10, 100}, {200, 100}}, {105, 88, 11, 11, 11}},
           Case{"one level", {{50, 5}}, {0, 130, 50, 50, 50}},
           Case{"the ends", {{0, 1000}, {255, 1000}}, {128, 253, 1, -1, 1}},
           Case{"neighbours", {{7, 30}, {8, 10}}, {8, 8, 8, 8, 8}},
           Case{"no gap", {{1, 9}, {2, 9}, {3, 9}, {4, 9}}, {3, -1, 2, -1, 3}},
           Case{"a rare level", {{1, 40}, {2, 3}, {3, 90}}, {3, -1, 3, -1, 3}},
           Case{"sums beyond 32 bits", {{20, 1 << 24}, {250, 1 << 24}}, {135, -1, 21, -1, 21}},
       }) {
    std::vector<int32_t> histogram(256);
    for (const auto& [bin, count] : c.counts) histogram[bin] = count;
    for (int method = 0; method < 5; ++method) {
      if (c.bins[method] < 0) continue;
      EXPECT_EQ(SplitHistogram(histogram, method), c.bins[method]) << c.name << ", " << method;
    }
  }
}

TEST(HistogramSplits, OtsusMethodIgnoresTheContrast) {
  std::vector<int32_t> narrow(256), wide(256);
  // Two humps of 50 levels each, with peaks at 25 and 75. `wide` has the same counts two bins
  // apart, with empty bins between them.
  for (int i = 0; i < 100; ++i)
    narrow[i] = wide[2 * i] = int32_t(1000 * std::exp(-std::pow((i % 50 - 25) / 12.0, 2)));
  EXPECT_EQ(SplitHistogram(narrow, 4), 49);
  // The same level as in the narrow histogram: 2 * 49 = 98.
  EXPECT_EQ(SplitHistogram(wide, 4), 98);
}

TEST(HistogramSplits, EachMethodPartsAPartFromItsGround) {
  std::vector<int32_t> histogram(256);
  for (int i = 0; i <= 10; ++i) {  // no level below 55 or above 185 is used
    // The ground peaks with 900 at bin 60 and falls to 150 at its ends; the part peaks with 300 at
    // bin 180 and falls to 50.
    histogram[55 + i] = 900 - 30 * (i - 5) * (i - 5);
    histogram[175 + i] = 300 - 10 * (i - 5) * (i - 5);
  }
  for (int method = 0; method < 5; ++method) {
    const int split = SplitHistogram(histogram, method);
    // The methods differ, so any split from above the ground's peak to the part's first bin will
    // do. At 175 the whole part is still in the upper class.
    EXPECT_TRUE(split > 60 && split <= 175) << method << ": " << split;
  }
}

TEST(HistogramSplits, LevelsOfUnlikeSizeBecomeClasses) {
  struct Case {
    std::vector<std::pair<int, int32_t>> levels;  // middle and size
    std::vector<int> boundaries;
  };
  // Each boundary lies midway between neighbouring levels, however unlike their sizes: (40 + 120)
  // / 2 = 80 and (120 + 200) / 2 = 160.
  for (const Case& c : {
           Case{{{40, 890}, {120, 40}, {200, 70}}, {80, 160}},
           Case{{{30, 900}, {90, 40}, {150, 60}, {210, 70}}, {60, 120, 180}},
           Case{{{30, 40}, {60, 30}, {100, 900}, {150, 40}, {190, 30}, {230, 20}},
                {45, 80, 125, 170, 210}},
       }) {
    std::vector<int32_t> histogram(256);
    for (const auto& [middle, count] : c.levels) {
      // A symmetric peak of 11 bins, so that the mean of a level is exactly its middle.
      for (int i = -5; i <= 5; ++i) histogram[middle + i] = count * (6 - std::abs(i));
    }
    const std::vector<double> found = MultiClassMeanSplit(histogram, int(c.levels.size()));
    EXPECT_EQ(std::vector<int>(found.begin(), found.end()), c.boundaries);
  }
}

TEST(HistogramSplits, ClassesOfEqualSizeStayWhereOthersAreLittleBetter) {
  std::vector<int32_t> histogram(256, 10);
  std::fill_n(histogram.begin(), 20, 4000);
  // Boundaries lie midway between the means of the classes. Bins 0 to 9 have the mean 4.5, bins 10
  // to 95 about 15.3 and bins 96 to 255 175.5, which gives 9.9 and 95.4. The crowded first 20 bins
  // are thus shared by two classes.
  const std::vector<double> found = MultiClassMeanSplit(histogram, 3);
  EXPECT_NEAR(found[0], 9.9, 0.1);
  EXPECT_NEAR(found[1], 95.4, 0.1);
}

TEST(AutoThreshold, SeparatesPrintFromPaper) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    for (const bool dark : {false, true}) {
      for (const double noise : {0.0, 0.3, 3.0, 10.0}) {
        const TestImage source = EvenlyLitPrint<P>(160, 120, dark, noise), result(P::kType);
        for (const uint32_t method : {0, 2, 4}) {
          ASSERT_TRUE(Binarise(result, source, method, dark));
          EXPECT_LE(ScorePrint<P>(result).wrongPercent, 0.05)
              << "type " << P::kType << ", method " << method << ", noise " << noise << ", "
              << dark;
        }
      }
    }
  });
}

TEST(AutoThreshold, KeepsCleanLevelsOfANarrow16BitRangeApart) {
  for (const int low : {-900, 0, 1000}) {
    // A contrast of 256 spans 257 values, the most for which ThresholdOf16Bits always places the
    // threshold straight from the coarse split. 257 is the first contrast beyond that, and 511
    // puts exactly two values in each coarse bin.
    for (const int contrast : {1, 2, 110, 255, 256, 257, 300, 511}) {
      const auto source = GeneratedImage<PixelI16>(
          64, 48, [=](int x, int y) { return low + contrast * IsPrint(x, y, 64, 48); });
      const TestImage result(OVRA_IMAGE_I16);
      for (const uint32_t method : {0, 2, 4}) {
        ASSERT_TRUE(Binarise(result, source, method, /*dark=*/false));
        EXPECT_EQ(ScorePrint<PixelI16>(result).wrongPercent, 0) << low << " " << contrast;
      }
    }
  }
}

TEST(AutoThreshold, KeepsLevelsWholeAtAnyDepth) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    for (const int contrast : {1, 40, 1000}) {
      // Skips contrasts whose highest level, 20 + 3 * contrast, does not fit the type: 1000 is too
      // much for U8.
      if (3 * contrast > kHighest<ValueOf<P>> - 20) continue;
      // Four levels in strips of 3, 66, 29 and 2 columns. The split has to fall between the two
      // large ones, at column 69, and leave each rare level whole beside its neighbour.
      const TestImage result(P::kType), source = GeneratedImage<P>(100, 30, [=](int x, int) {
                                          return 20 + contrast * ((x >= 3) + (x >= 69) + (x >= 98));
                                        });
      for (const uint32_t method : {0, 2, 4}) {
        ASSERT_TRUE(Binarise(result, source, method, /*dark=*/false));
        EXPECT_TRUE(
            SamePixels(result, GeneratedImage<P>(100, 30, [](int x, int) { return x >= 69; })))
            << "type " << P::kType << ", method " << method << ", contrast " << contrast;
      }
    }
  });
}

TEST(AutoThreshold, AStrayPixelMovesNoLevel) {
  const auto isStray = [](int x, int y) { return x == 0 && y == 0; };
  const TestImage result(OVRA_IMAGE_U16),
      source = GeneratedImage<PixelU16>(100, 30, [=](int x, int y) {
        // The stray 300 stretches the range from 4 values to 281. That is more than the 257 that
        // are always placed from the coarse split, so the fine bins and IsWholeLevelBelow can come
        // into play.
        return isStray(x, y) ? 300 : 20 + (x >= 3) + (x >= 69) + (x >= 98);
      });
  for (const uint32_t method : {0, 2}) {
    ASSERT_TRUE(Binarise(result, source, method, /*dark=*/false));
    EXPECT_TRUE(SamePixels(
        result,
        GeneratedImage<PixelU16>(100, 30, [=](int x, int y) { return x >= 69 || isStray(x, y); })))
        << method;
  }
}

TEST(AutoThreshold, NegativeValuesArePartedLikePositiveOnes) {
  const auto binarised = [](int offset, uint32_t method, bool dark) {
    const TestImage result(OVRA_IMAGE_I16);
    // Values reach 251 * 18 = 4518 above the offset, so with -7000 all are negative. A shift must
    // not change which pixels are objects.
    Binarise(
        result,
        GeneratedImage<PixelI16>(64, 48, [=](int x, int y) { return offset + 251 * (x * y % 19); }),
        method, dark);
    return AllPixels<PixelI16>(result);
  };
  for (uint32_t method = 0; method < 5; ++method) {
    for (const bool dark : {false, true})
      EXPECT_EQ(binarised(-7000, method, dark), binarised(0, method, dark)) << method << dark;
  }
}

TEST(AutoThreshold, ACameraFrameMayUseAllItsBits) {
  for (const uint32_t depth : {9, 12, 14, 15}) {
    const int full = (1 << depth) - 1;
    // At 12 bits the print is 3685 and the ground 585. The print lies beyond 2047, the highest
    // value of 12 bits with sign, as in a camera's frame without negative values.
    const auto source = GeneratedImage<PixelI16>(
        64, 48, [=](int x, int y) { return IsPrint(x, y, 64, 48) ? full * 9 / 10 : full / 7; });
    ASSERT_EQ(SetBitDepth(source, depth), kSuccess);
    const TestImage result(OVRA_IMAGE_I16);
    EXPECT_EQ(Binarise(result, source, 4, /*dark=*/false)->rangeMax, full);
    EXPECT_EQ(ScorePrint<PixelI16>(result).wrongPercent, 0) << depth;

    HostArray<int16_t> table;
    HostArray<ThresholdRange_struct> ranges;
    HostError error;
    // The threshold is optional, so null is passed for it.
    GW_AutoBThreshold(source.ref(), 4, nullptr, table, ranges, &error);
    // In a table that starts at -2048, entry 3685 would stand for 3685 - 4096 = -411 and hold
    // class 0.
    EXPECT_EQ(table.elements()[full * 9 / 10], 1) << depth;
    EXPECT_EQ(table.elements()[full / 7], 0) << depth;
  }
}

TEST(AutoThreshold, SumsAndDifferencesGoBeyondTheDepthOfTheirFrames) {
  struct Case {
    uint32_t type;
    int ground, print;
    float rangeMin, rangeMax;  // NAN: the threshold
  };
  // With a recorded depth of 12 bits, 6200 lies above 4095 and -2900 below -2048. The depth is
  // then set aside, and the open end of the objects is that of the whole type.
  for (const Case& c :
       {Case{OVRA_IMAGE_U16, 1400, 6200, NAN, 65535}, Case{OVRA_IMAGE_I16, 1400, 6200, NAN, 32767},
        Case{OVRA_IMAGE_I16, 0, -2900, -32768, NAN}}) {
    ForPixelType<PixelI16, PixelU16>(c.type, [&]<class P>(P) {
      const auto source = GeneratedImage<P>(
          64, 48, [&](int x, int y) { return IsPrint(x, y, 64, 48) ? c.print : c.ground; });
      ASSERT_EQ(SetBitDepth(source, 12), kSuccess);
      const TestImage result(c.type);
      const Ranges objects = Binarise(result, source, 4, /*dark=*/c.print < c.ground);
      EXPECT_EQ(ScorePrint<P>(result).wrongPercent, 0) << c.print;
      EXPECT_TRUE(std::isnan(c.rangeMin) || objects->rangeMin == c.rangeMin) << c.print;
      EXPECT_TRUE(std::isnan(c.rangeMax) || objects->rangeMax == c.rangeMax) << c.print;

      HostArray<int16_t> table;
      HostArray<ThresholdRange_struct> ranges;
      HostError error;
      GW_AutoBThreshold(source.ref(), 4, nullptr, table, ranges, &error);
      // All 16 bits have entries, not just the 4096 levels of the recorded depth.
      ASSERT_EQ(table.elements().size(), 65536u);
      // A negative value wraps round to its entry: -2900 has 65536 - 2900 = 62636. The host
      // function always looks for bright objects, so where the print is darker, the ground is
      // class 1.
      EXPECT_EQ(table.elements()[uint16_t(c.print)], c.print > c.ground);
      EXPECT_EQ(table.elements()[c.ground], c.print < c.ground);
    });
  }
}

TEST(AutoThreshold, APlainRegionIsAllObject) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage plain = ImageOf<P>({{100, 100}}), result(P::kType);
    // These methods find dark objects in a mirrored histogram. For U8 the level 100 moves to bin
    // 155, a single level is its own split, and 255 - 155 = 100 leads back to it. Dark objects
    // include the threshold, so every pixel is one.
    for (const uint32_t method : {2, 3, 4}) {
      ASSERT_TRUE(Binarise(result, plain, method, /*dark=*/true));
      EXPECT_TRUE(SamePixels(result, ImageOf<P>({{1, 1}}))) << method;
    }
  });
}

TEST(AutoThreshold, HalvesARampWithinTwoCoarseBins) {
  const auto ramp = GeneratedImage<PixelU16>(250, 160, [](int x, int y) { return 250 * y + x; });
  const TestImage result(OVRA_IMAGE_U16);
  for (const uint32_t depth : {0, 4, 12}) {  // the last two are too few for these pixels
    ASSERT_EQ(SetBitDepth(ramp, depth), kSuccess);
    // The ramp has each value from 0 to 39999 once, so half lies below 20000. Two coarse bins are
    // 2 * 40000 / 256 = 312 values wide; at a depth of 4 there are only 16 levels, of 2500 values
    // each.
    for (const uint32_t method : {0, 2, 4})
      EXPECT_NEAR(Binarise(result, ramp, method, false)->rangeMin, 20000, depth == 4 ? 2500 : 312);
  }
}

TEST(AutoThreshold, BoundsAndRegionLimitTheObjects) {
  const TestImage source = Drawn({"1155", "1599"}), result;
  const ThresholdBounds_struct late{7, 8}, reversed{8, 7}, notANumber{NAN, 8};
  // The lower bound lifts the threshold above the fives, so only the nines remain objects. Their
  // range still ends at 255, because the bounds limit the threshold and not the objects.
  EXPECT_EQ(EndsOf(Binarise(result, source, 4, false, &late), 1), (Numbers{7, 255}));
  EXPECT_TRUE(SamePixels(result, Drawn({"....", "..11"})));
  EXPECT_EQ(Outcome(!!Binarise(result, source, 4, false, &reversed)), kBadThresholdLimits);
  // Comparisons with NAN are false, so the check has to demand the right order and not look for a
  // wrong one.
  EXPECT_EQ(Outcome(!!Binarise(result, source, 4, false, &notANumber)), kBadThresholdLimits);
  EXPECT_EQ(Outcome(!!Binarise(result, source, 5, false)), kBadThresholdMethod);
  EXPECT_EQ(Outcome(!!Binarise(result, TestImage(OVRA_IMAGE_FLOAT), 4, false)), kTypeNotSupported);

  GW_FloatRange bounds{0, 255};
  HostError error;
  // The region holds just fives and nines. Method 0 puts the threshold midway, at 7, so the fives
  // become 3 and the range of the dark objects ends at 7.
  GW_AutoBThreshold3(source.ref(), result.ref(), 0, OVRA_DARK_OBJECTS, 3, &bounds,
                     HostRegion(RegionOf({{OVRA_CONTOUR_RECT, {2, 0, 4, 2}}})), &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({"..33", "...."})));
  EXPECT_EQ((Numbers{bounds.minimum, bounds.maximum}), (Numbers{0, 7}));
}

TEST(AutoThreshold, TwoClassesOfASignedImageWithADepth) {
  const TestImage source = ImageOf<PixelI16>({{-900, -900, -100, 300}}), result(OVRA_IMAGE_I16);
  ASSERT_EQ(SetBitDepth(source, 12), kSuccess);
  // The mask leaves out 300, so 801 values from -900 to -100 count. The split is the empty coarse
  // bin 128, and -900 + (801 * 128 + 128) / 256 = -499 starts the upper class.
  const Ranges ranges(ovraAutoThreshold2(result, source, 2, 0, Drawn({"111."})));
  EXPECT_EQ(EndsOf(ranges, 2), (Numbers{-2048, -500, -499, 4095}));
  // The last pixel is above the threshold but outside the mask, hence 0.
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelI16>({{0, 0, 1, 0}})));

  HostArray<int16_t> table;
  HostArray<ThresholdRange_struct> hostRanges;
  HostError error;
  int32_t threshold = 1;
  GW_AutoBThreshold2(source.ref(), Drawn({"111."}).ref(), 0, &threshold, table, hostRanges, &error);
  EXPECT_EQ(threshold, -499);
  ASSERT_EQ(table.elements().size(), 4096u);
  // Class 0 has the values from -2048 to -500, which are 1549 entries.
  EXPECT_EQ(std::ranges::count(table.elements(), 0), 2048 - 499);
  EXPECT_EQ(table.elements()[4096 - 500], 0);
  EXPECT_EQ(table.elements()[4096 - 499], 1);
  EXPECT_EQ(hostRanges.elements()[1].useNewValue, 128);

  for (uint32_t method = 0; method < 5; ++method) {
    // `threshold` still holds -499 from the call above, so the 0 shows that it is written even
    // when no pixel counts.
    GW_AutoBThreshold2(source.ref(), Drawn({"...."}).ref(), method, &threshold, table, hostRanges,
                       &error);
    EXPECT_EQ(threshold, 0) << "an empty mask, method " << method;
  }
  // The cluster is shared by all the calls above and keeps an error once it has one, so a single
  // check at the end will do.
  EXPECT_EQ(error.Take(), kSuccess);
}

TEST(AutoThreshold, FourStepsBecomeFourClasses) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const auto step = [](int x, int) { return x / 20; };
    const auto source =
        NoisyImage<P>(80, 40, 5 * (sizeof(ValueOf<P>) == 1 ? 1 : 257),
                      [&](int x, int y) { return OverWholeRange<P>(45 + 55 * step(x, y)); });
    const TestImage second(P::kType), third(P::kType);
    const Ranges ranges(ovraAutoThreshold(second, source, 4, 0));
    // The zeros and nulls do not matter for four classes, so both functions must agree.
    EXPECT_EQ(
        EndsOf(ranges, 4),
        EndsOf(Ranges(ovraAutoThreshold3(third, source, 4, 0, 0, 0, nullptr, nullptr, nullptr)),
               4));
    // The third class starts midway between the steps 100 and 155. The tolerance is one level of 8
    // bits, which is 65535 / 255 = 257 in 16 bits.
    EXPECT_NEAR(ranges.get()[2].rangeMin, OverWholeRange<P>(127.5),
                sizeof(ValueOf<P>) == 1 ? 1 : 257);
    EXPECT_TRUE(SamePixels(second, GeneratedImage<P>(80, 40, step)));
    EXPECT_TRUE(SamePixels(third, second));
  });
}

TEST(AutoThreshold, ClassesForTheHost) {
  const TestImage three = ImageOf<PixelU8>({{10, 20, 200}});
  HostArray<int16_t> table;
  HostArray<int32_t> wideTable;
  HostArray<ThresholdRange_struct> ranges;
  HostError error;
  GW_AutoMThreshold(three.ref(), 2, table, ranges, &error);
  // 10 and 20 have the mean 15, and (15 + 200) / 2 = 107.5 parts them from 200.
  EXPECT_EQ(EndsOf(ranges.elements()), (Numbers{0, 107, 108, 255}));
  GW_AutoMThreshold(three.ref(), 5, table, ranges, &error);
  // Three levels cannot fill five classes. The two empty ones come first, as ranges from 0 to -1,
  // and the others meet midway between levels, at 15 and 110.
  EXPECT_EQ(EndsOf(ranges.elements()), (Numbers{0, -1, 0, -1, 0, 14, 15, 109, 110, 255}));
  // Empty classes are numbered too, so the class from 15 to 109 is the fourth, number 3.
  EXPECT_EQ(table.elements()[15], 3);
  GW_AutoMThreshold2(three.ref(), Drawn({"..."}).ref(), 2, table, ranges, &error);
  EXPECT_EQ(EndsOf(ranges.elements()), (Numbers{0, -1, 0, 255}));

  const TestImage wide = ImageOf<PixelI16>({{-1001, 999}});
  GW_AutoMThreshold2(wide.ref(), nullptr, 2, table, ranges, &error);
  EXPECT_EQ(EndsOf(ranges.elements()), (Numbers{0, 127, 128, 255}));
  GW_AutoMThreshold3(wide.ref(), nullptr, 2, wideTable, ranges, &error);
  EXPECT_EQ(EndsOf(ranges.elements()), (Numbers{-32768, -2, -1, 32767}));
  // Entries 65534 and 65535 are those of -2 and -1, on either side of the boundary midway between
  // -1001 and 999.
  EXPECT_EQ(wideTable.elements()[65534], 0);
  EXPECT_EQ(wideTable.elements()[65535], 1);
  GW_AutoMThreshold3(RandomImage<PixelU16>(64, 64).ref(), nullptr, 1000, wideTable, ranges, &error);
  // Without negative values the entries stand in the order of the pixel values, so class numbers
  // must never fall.
  EXPECT_TRUE(std::ranges::is_sorted(wideTable.elements()));
  EXPECT_EQ(error.Take(), kSuccess);

  GW_AutoMThreshold2(wide.ref(), nullptr, 257, table, ranges, &error);
  // In steps 257 classes are refused, though 1000 were accepted in values above.
  EXPECT_EQ(error.Take(), kBadThresholdClassCount);
}

TEST(AutoThreshold, TheMaskMayBeTheDestination) {
  const TestImage mask = Drawn({"11.1"});
  // The third pixel is a nine of class 2 outside the mask. If the painted classes served as the
  // mask, it would keep its 2.
  EXPECT_TRUE(Ranges(ovraAutoThreshold2(mask, Drawn({"1599"}), 3, 0, mask)));
  EXPECT_TRUE(SamePixels(mask, Drawn({".1.2"})));
}

}  // namespace
