/*
 * Checks the sampling stages one by one on small made-up images whose results can be worked out by
 * hand or by a plain second method. Modules are sampled, measured, classified and scored
 * separately, and the trial loop runs with a fake decoder that records what it is given. The last
 * tests cover the planning of scan lines and the ordering of edges from the code search.
 */
#include "codes/code_search.h"
#include "codes/matrix/sampling/classification.h"
#include "codes/matrix/sampling/clock_tracks.h"
#include "codes/matrix/sampling/module_counts.h"
#include "codes/matrix/sampling/trials.h"
#include "testing/checks.h"

namespace {

using testing::ElementsAre;

LevelGrid LevelsOf(const TestImage& image) {
  LevelGrid levels;
  levels.Load(image);
  return levels;
}

std::vector<int32_t> AllFilters(const TestImage& cell) {
  const LevelGrid levels = LevelsOf(cell);
  // The whole image is one cell, and one sampler serves all filters, so results that they share
  // are exercised too.
  CellSampler sampler(levels, {{0, levels.rows}, {0, levels.columns}});
  std::vector<int32_t> values;
  for (int filter = 0; filter <= OVRA_CELL_FILTER_VERY_LOW_AVERAGE; ++filter) {
    LevelGrid cells;
    sampler.SampleCellGrid(filter, cells);
    values.push_back(cells.level(0, 0));
  }
  return values;
}

TEST(CellSampler, FiltersRoundByPixelType) {
  EXPECT_THAT(AllFilters(ImageOf<PixelU8>({{8, 0, 3}, {5, 1, 7}, {2, 6, 4}})),
              ElementsAre(4, 3, 1, 7, 2, 8, 0));
  EXPECT_THAT(AllFilters(ImageOf<PixelI16>({{-2, -1}, {5, 6}})),
              ElementsAre(2, -1, 2, 6, -1, 6, -2));
  // The mean of -1.5 has to become -2. Counted from -32768 the levels are 32767 and 32766, and
  // half their sum rounds down to 32766.
  EXPECT_EQ(AllFilters(ImageOf<PixelI16>({{-1, -2}}))[0], -2);
  // With a single pixel the filters must agree, and what shows is the mean of its colours: 94 / 3
  // gives 31.
  EXPECT_THAT(AllFilters(ImageOf<PixelRGB32>({{{30, 31, 33, 0}}})), testing::Each(31));
  EXPECT_THAT(AllFilters(ImageOf<PixelRGBU64>({{{60000, 60001, 60003, 0}}})), testing::Each(60001));
}

TEST(CellSampler, MediansOfUnevenCellsAgreeWithSorting) {
  const LevelGrid levels = LevelsOf(RandomImage<PixelI16>(60, 40));
  // The first row and the second column are one pixel wide, so their crossing is a cell of a
  // single pixel.
  const std::vector tops{0, 1, 3, 10, 15, 29, 40}, lefts{0, 7, 8, 11, 20, 26, 31, 47, 60};
  LevelGrid cells;
  CellSampler(levels, {tops, lefts}).SampleCellGrid(OVRA_CELL_FILTER_MEDIAN, cells);
  ForEachModuleInBand(cells.rows, cells.columns, 0, [&](int row, int column) {
    std::vector<int32_t> all;
    for (int y = tops[row]; y < tops[row + 1]; ++y) {
      for (int x = lefts[column]; x < lefts[column + 1]; ++x) all.push_back(levels.level(y, x));
    }
    std::ranges::sort(all);
    // The expected median lies just below the middle: index 3 of 9 values, 1 of 4, and 0 of a
    // single one.
    EXPECT_EQ(cells.level(row, column), all[(all.size() - 1 - (all.size() > 1)) / 2]);
  });
}

TEST(ClockTracks, PutTheBordersOfEvenModulesBetweenTheirPixels) {
  for (const int size : {4, 5, 7}) {
    // The chequered pattern alternates along the top and the right side, which are the tracks
    // followed. Its edges lie half a pixel before a module's first pixel, at 3.5 for size 4, and
    // must round up to the even boundary.
    const TestImage upright = GeneratedImage<PixelU8>(20 * size, 12 * size, [=](int x, int y) {
      return (x / size + y / size) % 2 == 0 ? 20 : 235;
    });
    const auto measured = FindClockTrackEdges(upright, /*contrast=*/200, size, 12, 20);
    ASSERT_TRUE(measured);
    const CellBoundaries even = CellBoundaries::Uniform(12, 20, size);
    EXPECT_EQ(measured->rows, even.rows) << size;
    EXPECT_EQ(measured->columns, even.columns) << size;
  }
}

TEST(Classification, MarksLevelsNearTheThresholdAsDoubtful) {
  ModuleGrid modules;
  // The doubtful zone is 100 / 20 = 5 wide, exclusive: 96 and 104 are 4 away and doubtful, while
  // 95 and 105 are not.
  ThresholdCellGrid(LevelsOf(ImageOf<PixelU8>({{95, 96, 104, 105}})), 100, 0, modules);
  EXPECT_THAT(modules.values, ElementsAre(1, 3, 2, 0));
}

TEST(Classification, NeighboursDecideUnderUnevenLight) {
  // No single threshold could part these: the light module at x = 0, y = 0 and the dark one at x =
  // 10, y = 1 are both 293. Direct neighbours differ by 90 to 110, well above the contrast of 100
  // / 4 = 25.
  const auto checks = [](int x, int y) { return 293 + 10 * x - (x + y) % 2 * 100; };
  ModuleGrid modules;
  // The threshold of -1 sends all modules to their neighbours, and 30 columns use both the runs of
  // eight and the single modules at the sides.
  PrepareSymbolImage(LevelsOf(GeneratedImage<PixelI16>(30, 4, checks)), -1, 0, 0, 100, modules);
  ForEachModuleInBand(4, 30, 0, [&](int y, int x) { EXPECT_EQ(modules.at(y, x), (x + y) % 2); });
}

TEST(FinderScore, FindsTheTurnOfSquaresAndMirroredRectangles) {
  for (const auto& [columns, mirrored] : {std::pair(8, false), {18, false}, {18, true}}) {
    ModuleGrid modules;
    modules.Resize(8, columns);
    ImposeDataMatrixBorder(modules);
    for (int row = 0; row < 8 && mirrored; ++row) std::ranges::reverse(modules.plane().line(row));
    for (int turns = 0; turns < 4; ++turns) {
      const FinderScore score = ScoreFinderPattern(modules, true);
      EXPECT_EQ(score.percent, 100);
      // Mirrored rectangles are found at 0, 3, 2 and 1 quarter turns as the loop goes on, so only
      // odd or even is compared for them.
      EXPECT_EQ(score.quarterTurns % (mirrored ? 2 : 4), turns % (mirrored ? 2 : 4));
      const ModuleGrid before = modules;
      modules.Resize(before.columns, before.rows);
      ForEachModuleInBand(modules.rows, modules.columns, 0, [&](int row, int column) {
        // Turns the grid a quarter counterclockwise: the right column becomes the top row.
        modules.at(row, column) = before.at(column, before.columns - 1 - row);
      });
    }
  }
}

TEST(SamplingTrials, KeepTheFewestErrorsAndDecodeNothingTwice) {
  const TestImage image = RandomImage<PixelU8>(50, 50);
  SymbolSamplingImages images(image);
  std::vector<ModuleGrid> seen;
  std::vector<size_t> kept;
  // The first attempt fails, the third has the fewest errors, and the others report 5. A matrix
  // seen before fails the test.
  const auto decode = [&](const ModuleGrid& modules) -> std::optional<uint32_t> {
    EXPECT_EQ(std::ranges::count(seen, modules), 0);
    seen.push_back(modules);
    if (seen.size() == 1) return {};
    return seen.size() == 3 ? 2 : 5;
  };
  const auto best =
      RunSamplingTrials({image, {{{0, 0}, {49, 0}, {49, 49}, {0, 49}}}, 10, 10, 0, 19, {}}, images,
                        decode, [&] { kept.push_back(seen.size()); });
  ASSERT_TRUE(best);
  // Keeping happens at the first success and at the improvement from 5 to 2, and not for the later
  // results of 5.
  EXPECT_THAT(kept, ElementsAre(2, 3));
  EXPECT_EQ(best->errors, 2u);
  EXPECT_EQ(best->options.cellSampleSize, 3);
  EXPECT_EQ(best->options.cellFilterMode, OVRA_CELL_FILTER_CENTRAL_AVERAGE);
}

TEST(ScanLines, AlternateFromTheMiddleToTheEdges) {
  const ScanLines lines = PlanScanLines(TestImage(OVRA_IMAGE_U8, 640, 480), nullptr, 3);
  EXPECT_EQ(lines.length, 625);
  // The first line is at half the height, 480 / 2 = 240, and the last must come within two pixels
  // of the top.
  EXPECT_EQ(lines.starts[0], (PointFloat{7, 240}));
  EXPECT_EQ(lines.starts[2], (PointFloat{7, 238}));
  EXPECT_LE(lines.starts.back().y, 2);
}

TEST(OrderFoundEdges, PutsTheStrongerHalfFirstAndDropsCrowdedEdges) {
  std::vector<EdgeRecord> all, spaced;
  for (const auto& [position, strength] : {std::pair(10, 9), {20, 5}, {35, 3}, {40, 7}}) {
    EdgeRecord& edge = all.emplace_back();
    edge.position = position, edge.strength = strength;
  }
  // Ordering changes the vector in place, so the second case needs its copy beforehand.
  spaced = all;
  OrderFoundEdges(all);
  OrderFoundEdges(spaced, 0, 10);
  const auto at = [](double position) { return testing::Field(&EdgeRecord::position, position); };
  EXPECT_THAT(all, ElementsAre(at(40), at(20), at(10), at(35)));
  // Both edges that go are close to a kept one: 35 is 5 away from 40, and 10 is 10 away from 20.
  EXPECT_THAT(spaced, ElementsAre(at(40), at(20)));
}

}  // namespace
