/*
 * Checks the texture functions against slow, plain versions of the same sums. Filtered redoes the
 * wavelet filtering and PlainStatistics the counting of level pairs, and the tests compare their
 * results with both the `ovra` and the `GW_` functions. The feature test takes its bands from
 * ovraExtractWaveletBands, so it relies on the wavelet tests to vouch for them. The remaining
 * cases pin error codes, the choice of bands and the shapes of results.
 */
#include "gw/texture.h"

#include <map>

#include "classification/texture/wavelet_filters.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/regions.h"

namespace {

using Table = std::vector<std::vector<float>>;
using Values = std::vector<double>;
using testing::Message;

// The index is the band code. A band that was not made is a null pointer.
std::array<float**, 8> BandsOf(const WaveletBandsReport_struct& r) {
  return {r.LLBand, r.LHBand, r.HLBand, r.HHBand, r.LLLLBand, r.LLLHBand, r.LLHLBand, r.LLHHBand};
}

Table TableOf(int width, int height, auto cell) {
  Table table(height, std::vector<float>(width));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) table[y][x] = cell(x, y);
  }
  return table;
}

// Along the rows, and transposed.
Table Filtered(const Table& in, const Values& taps) {
  const int n = int(in[0].size()), length = int(taps.size());
  // Each input row becomes an output column. Filtering twice therefore treats the rows, then the
  // columns, and restores the orientation.
  return TableOf(int(in.size()), n, [&](int line, int k) {
    // The band test compares for exact equality, so the order of the taps and the rounding to
    // float after each one are part of the expected result.
    float sum = 0;
    // Cells beyond an end are taken from the other one: with 6 cells and 4 taps, k = 0 and j = 3
    // read cell (0 + 2 - 3 + 6) % 6 = 5. Adding n keeps the left side of % from being negative.
    for (int j = 0; j < length; ++j)
      sum = float(in[line][(k + length / 2 - j + n) % n] * taps[j] + sum);
    return sum;
  });
}

Values PlainStatistics(const Table& cells, RectBounds area, double low, double high,
                       CooccurrenceOptions_struct options) {
  const auto level = [&](int x, int y) {
    // The clamp keeps the highest value out of a level that does not exist. With 2 levels over
    // 0..255, 127 falls into level 0, 128 into level 1, and 255 gives 1.999998, which is cut to 1.
    const float share = float((cells[y][x] - low - 1e-9) / (high - low));
    return int(float(options.levels) * std::clamp(share, 0.0f, 0.999999f));
  };
  std::map<std::pair<int, int>, double> counts;
  double total = 0;
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      const int u = x + options.displacementX, v = y + options.displacementY;
      // A pair counts only if both of its pixels lie in the area.
      if (u < area.left || u >= area.right || v < area.top || v >= area.bottom) continue;
      // Each pair is entered in both orders, which makes the counts symmetric and adds 2 to the
      // total. A pair within one level raises the same cell twice.
      ++counts[{level(x, y), level(u, v)}], ++counts[{level(u, v), level(x, y)}], total += 2;
    }
  }
  Values s(7);
  double mean = 0, variance = 0;
  // One mean and one variance serve both members of a pair, because the counts are symmetric.
  for (const auto& [cell, count] : counts) mean += cell.first * count / total;
  for (const auto& [cell, count] : counts) {
    const double p = count / total, d = std::abs(cell.first - cell.second);
    // The places in `s` are the feature codes of the library, so their order matters. The map
    // holds only cells that were counted, so the logarithm never meets a zero.
    s[0] += d * p, s[1] += d * d * p, s[2] -= p * std::log(p), s[3] += p / (d + 1);
    s[4] += (cell.first - mean) * (cell.second - mean) * p, s[5] += p * p, s[6] = std::max(s[6], p);
    variance += (cell.first - mean) * (cell.first - mean) * p;
  }
  // An area with a single level has no variance to divide by; its correlation is expected to be 0.
  s[4] = variance < 1e-6 ? 0 : s[4] / variance;
  return s;
}

void ExpectNear(const double* actual, std::span<const double> expected) {
  // The tolerance grows with the square of the value: about 1e-9 near 0 and 1e-5 at 100. `actual`
  // must hold at least as many values as are expected.
  for (size_t i = 0; i < expected.size(); ++i)
    EXPECT_NEAR(actual[i], expected[i], 1e-9 * (1 + expected[i] * expected[i])) << "value " << i;
}

TEST(Cooccurrence, AgreesWithAPlainCountInAClippedRectangle) {
  // Reaches beyond the 31 by 20 image on three sides; the part left is 3..31 by 0..17, as given to
  // PlainStatistics below.
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {3, -5, 99, 17}}});
  ForEachType<PixelU8, PixelI16, PixelU16>([&]<class P>(P) {
    using Limits = std::numeric_limits<ValueOf<P>>;
    const TestImage image = RandomImage<P>(31, 20);
    const Table cells = TableOf(31, 20, [&](int x, int y) { return image.at<P>(x, y); });
    // The area is 17 rows high, so a displacement of -16 leaves pairs from its last row only. The
    // fourth case gives each possible value its own level, 256 for bytes and 65536 for the 16-bit
    // types, and pairs each pixel with itself.
    for (const CooccurrenceOptions_struct o : {CooccurrenceOptions_struct{1, 1, 1},
                                               {5, -1, 2},
                                               {256, 3, -16},
                                               {Limits::max() - Limits::min() + 1, 0, 0},
                                               {sizeof(ValueOf<P>) == 1 ? 2 : 257, 1, 0}}) {
      SCOPED_TRACE(Message() << "type " << P::kType << ", " << o.levels << " levels");
      const Point_struct displacement{o.displacementX, o.displacementY};
      double* values;
      ASSERT_TRUE(ovraCooccurrenceMatrix(image, roi, o.levels, &displacement, nullptr, 0, nullptr,
                                         nullptr, nullptr, &values, nullptr));
      ExpectNear(Owned(values).get(),
                 PlainStatistics(cells, {3, 0, 31, 17}, Limits::min(), Limits::max(), o));
    }
  });
}

TEST(Cooccurrence, GivesTheMatrixAndTheListedFeatures) {
  const TestImage image = ImageOf<PixelU8>({{0, 127, 128, 255}});
  const Point_struct right{1, 0};
  // Two levels turn the row into 0, 0, 1, 1. Its three pairs, counted both ways, give 2, 1, 1 and
  // 2 of 6.
  const Values matrix{1 / 3.0, 1 / 6.0, 1 / 6.0, 1 / 3.0};
  // Starts with the wrong shape and other values, so the call has to replace all of it.
  HostArray2D<double> cells(1, 5, {9, 9, 9, 9, 9});
  HostArray<double> values;
  HostError error;
  // The values must come in the order asked for: feature 5 is 2/9 + 2/36 = 5/18, and feature 0 is
  // the 1/3 of pairs that differ by one level.
  GW_CooccurrenceMatrix(image.ref(), nullptr, 2, &right, HostArray<int32_t>{5, 0}, cells, values,
                        &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(cells.cells(), matrix);
  ExpectNear(values.elements().data(), Values{5 / 18.0, 1 / 3.0});

  double* block;
  int32_t rows, count;
  const auto measure = [&](const ROI_struct* roi, int levels, Point_struct step, int32_t feature) {
    return Outcome(ovraCooccurrenceMatrix(image, roi, levels, &step, &feature, 1, &block, &rows,
                                          nullptr, nullptr, &count));
  };
  ASSERT_EQ(measure(nullptr, 2, right, 6), kSuccess);
  ExpectNear(Owned(block).get(), matrix);
  EXPECT_EQ(std::pair(rows, count), std::pair(2, 1));
  // The calls from here on are expected to fail. They leave `block` as it is, so there is no new
  // matrix to release.
  EXPECT_EQ(measure(nullptr, 2, right, -1), kTextureBadFeature);
  EXPECT_EQ(measure(nullptr, 257, right, 0), kTextureBadGrayLevels);
  // A displacement that would overflow if it were negated.
  EXPECT_EQ(measure(nullptr, 2, {INT32_MIN, 0}, 0), kNoPixels);
  // This rectangle starts at column 9 of an image 4 pixels wide, so nothing is left after
  // clipping.
  EXPECT_EQ(measure(RegionOf({{OVRA_CONTOUR_RECT, {9, 0, 20, 1}}}), 2, right, 0), kNoPixels);
  EXPECT_EQ(measure(RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 4, 1}}}), 2, right, 0),
            kContourTypeNotSupported);
}

TEST(Wavelets, BandsAreThePeriodicConvolutions) {
  // With several cores the bands must still match the plain result bit for bit.
  const ScopedCores cores(3);
  for (const auto [type, width, height] : {std::array{13, 2, 2},
                                           {14, 6, 37},
                                           {16, 41, 5},
                                           {20, 300, 90},
                                           {30, 30, 33},
                                           {38, 19, 12}}) {
    const TestImage image = RandomImage<PixelI16>(width, height);
    const WaveletOptions_struct options{uint32_t(type), 100};
    // The null list comes with a count of 3 and must still be taken as no list, as all eight bands
    // are read below.
    const auto report = Owned(ovraExtractWaveletBands(image, &options, nullptr, 3));
    ASSERT_TRUE(report);
    const auto [low, high] = Classification::LoadWaveletFilters(type);
    Table source = TableOf(width, height, [&](int x, int y) { return image.at<PixelI16>(x, y); });
    for (int band = 0; band < 8; ++band) {
      // The last four bands are made from the low band of the first level, so the loop has to go
      // upwards.
      if (band == OVRA_BAND_LLLL) source = Filtered(Filtered(source, low), low);
      const Table actual =
          TableOf(width, height, [&](int x, int y) { return BandsOf(*report)[band][y][x]; });
      EXPECT_TRUE(actual ==
                  Filtered(Filtered(source, band & 2 ? high : low), band & 1 ? high : low))
          << "wavelet " << type << ", band " << band;
    }
  }
  // The comparison above uses the loaded filters on both sides and would miss a flipped sign or
  // reversed order of the taps. These figures pin both.
  ExpectNear(Classification::LoadWaveletFilters(0).high.data(),
             Values{-0.1294095226, -0.2241438680, 0.8365163037, -0.4829629131});
  ExpectNear(Classification::LoadWaveletFilters(20).high.data(),
             Values{-0.3535533906, -1.0606601718, 1.0606601718, 0.3535533906});
}

TEST(Wavelets, PassTheMeanToTheLowBandsAndOrthogonalOnesKeepTheEnergy) {
  const TestImage image = RandomImage<PixelU8>(32, 32);
  double sum = 0, energy = 0;
  for (const double pixel : AllPixels<PixelU8>(image)) sum += pixel, energy += pixel * pixel;
  for (uint32_t type = 0; type < 40; ++type) {
    SCOPED_TRACE(Message() << "wavelet " << type);
    const WaveletOptions_struct options{type, 100};
    const auto report = Owned(ovraExtractWaveletBands(image, &options, nullptr, 0));
    double bandEnergy = 0;
    for (int band = 0; band < 8; ++band) {
      double bandSum = 0;
      for (int i = 0; i < 32 * 32; ++i) {
        const double cell = BandsOf(*report)[band][i / 32][i % 32];
        bandSum += cell;
        // Each orthogonal pass doubles the energy over its two outputs, so bands after two passes
        // count a quarter and those after four a sixteenth. Band 0 is left out because bands 4 to
        // 7 split its energy further.
        if (band > 0) bandEnergy += cell * cell / (band < 4 ? 4 : 16);
      }
      // The low taps add up to the square root of 2, so two passes double the sum of the pixels
      // and four make it fourfold. The high taps add up to 0.
      EXPECT_NEAR(bandSum / sum, band == 0 ? 2 : band == 4 ? 4 : 0, 1e-6);
    }
    if (type <= 13 || (type >= 26 && type <= 37)) {
      EXPECT_NEAR(bandEnergy / energy, 1, 1e-6);
    }
  }
}

TEST(Wavelets, MakeTheNamedBandsOrTheStrongest) {
  const TestImage stripes = GeneratedImage<PixelU8>(16, 16, [](int x, int) { return x % 2 * 99; });
  const TestImage black(OVRA_IMAGE_U8, 16, 16);
  const auto made = [](const TestImage& image, WaveletOptions_struct options,
                       std::vector<int32_t> bands = {}) {
    const auto report = Owned(ovraExtractWaveletBands(image, &options, bands.data(), bands.size()));
    std::string codes;
    // A failed call gives no report and so an empty string of codes.
    for (int band = 0; report && band < 8; ++band) {
      if (BandsOf(*report)[band]) codes += char('0' + band);
    }
    return std::pair(Outcome(bool(report)), codes);
  };
  // The stripes change only along the rows, so the strongest band is the one that is high there
  // and low down the columns.
  EXPECT_EQ(made(stripes, {13, 0}).second, "2");
  // Black has no energy to rank the bands by. Six bands come back, without the low ones, 0 and 4.
  EXPECT_EQ(made(black, {13, 50}).second, "123567");
  // With a list, the energy of 150 is not looked at. Band 5 brings band 0 along, from which it is
  // made, and naming it twice does no harm.
  EXPECT_EQ(made(stripes, {13, 150}, {5, 5}).second, "05");
  EXPECT_EQ(made(stripes, {13, 150}).first, kTextureBadEnergyOrBands);
  // Type and band are both wrong here; the type is reported.
  EXPECT_EQ(made(stripes, {40, 100}, {8}).first, kTextureBadWaveletType);
  EXPECT_EQ(made(stripes, {13, 100}, {-1}).first, kTextureBadWaveletBand);
  EXPECT_EQ(made(stripes, {12, 100}).first, kNoPixels);

  const WaveletOptions_struct strongest{13, 0};
  // `ll` begins with one row, to show that a band that is not chosen is emptied and not left as it
  // was.
  HostArray2D<float> ll(1, 1), hl;
  HostError error;
  GW_ExtractWaveletBanks(stripes.ref(), ll, nullptr, hl, nullptr, nullptr, nullptr, nullptr,
                         nullptr, &strongest, nullptr, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(std::pair(ll.rows(), hl.rows()), std::pair(0u, 16u));
}

TEST(TextureFeatures, AreTheStatisticsOfEachBandInEachWindow) {
  const TestImage image = RandomImage<PixelU8>(40, 21);
  const WaveletOptions_struct haar{OVRA_WAVELET_HAAR, 100};
  const CooccurrenceOptions_struct pairs{15, -2, 1};
  const auto bands = Owned(ovraExtractWaveletBands(image, &haar, nullptr, 0));
  const int32_t listed[] = {3, 1, 0, 4, 6};
  // One range for each band in `listed`, written out by hand so that the ranges used by the
  // library are checked too.
  const double ranges[][2] = {{-127.5, 127.5}, {-255, 255}, {0, 510}, {0, 1020}, {-500, 500}};
  struct Case {
    int step;
    bool sliding;
    std::vector<int> lefts, tops;
  };
  // Windows 15 wide in 40 columns start at 25 at the latest: with a step of 9 the fourth is pulled
  // back from 27. The 12 rows in 21 likewise end at a start of 9.
  for (const Case& c : {Case{0, true, {0, 15, 25}, {0, 9}}, Case{9, true, {0, 9, 18, 25}, {0, 9}},
                        Case{0, false, {0}, {0}}}) {
    const WindowOptions_struct window{15, 12, c.step};
    const auto report = Owned(
        ovraExtractTextureFeatures(image, nullptr, &window, &haar, listed, 5, &pairs, c.sliding));
    ASSERT_EQ(report->textureFeaturesRows, c.lefts.size() * c.tops.size());
    ASSERT_EQ(report->textureFeaturesCols, 25);
    for (int i = 0; i < report->textureFeaturesRows; ++i) {
      // Windows are numbered row by row: in the first case window 4 has left 15 and top 9.
      const int left = c.lefts[i % c.lefts.size()], top = c.tops[i / c.lefts.size()];
      const RectBounds area{left, top, c.sliding ? left + 15 : 40, c.sliding ? top + 12 : 21};
      for (int k = 0; k < 5; ++k) {
        const Table cells =
            TableOf(40, 21, [&](int x, int y) { return BandsOf(*bands)[listed[k]][y][x]; });
        const Values expected = PlainStatistics(cells, area, ranges[k][0], ranges[k][1], pairs);
        // Each band has five values in a row of the table, the first five of the seven that
        // PlainStatistics gives.
        ExpectNear(report->textureFeatures[i] + 5 * k, std::span(expected).first(5));
      }
    }
  }
}

TEST(TextureFeatures, CheckTheWindowAndReportTheChosenBands) {
  const TestImage image = RandomImage<PixelU8>(40, 21);
  const WaveletOptions_struct wavelet{20, 100};
  const CooccurrenceOptions_struct pairs{16, 1, 1};
  // Clipped to the image, the region is 30 by 20 pixels.
  HostRegion region(RegionOf({{OVRA_CONTOUR_RECT, {10, 0, 99, 20}}}));
  HostArray<int32_t> bands;
  HostArray2D<double> features;
  HostError error;
  // In turn: a window wider than the region, one too narrow for a pair one column apart, a
  // negative step, and a step longer than the window is high. Only the last case passes.
  for (const auto& [window, code] : {std::pair(WindowOptions_struct{31, 15, 0}, kNoPixels),
                                     {{1, 5, 0}, kBadWindowSize},
                                     {{15, 15, -1}, kBadStepSize},
                                     {{15, 14, 15}, kBadStepSize},
                                     {{15, 15, 0}, kSuccess}}) {
    // `bands` is shared by all cases. The failed ones must leave it empty, or the last would get a
    // list and choose nothing.
    GW_ExtractTextureFeatures(image.ref(), region, &window, &wavelet, bands, &pairs, 1, features,
                              &error);
    EXPECT_EQ(error.Take(), code);
  }
  EXPECT_EQ(bands.elements(), (std::vector{0, 1, 2, 3, 4, 5, 6, 7}));
  // Two windows across and two down, the lower ones pulled back to row 5, with 5 features for each
  // of 8 bands.
  EXPECT_EQ(std::pair(features.rows(), features.columns()), std::pair(4u, 40u));
}

}  // namespace
