/*
 * Draws Data Matrix symbols with known flaws, reads them so that the grading data get onto the
 * image, and compares the grades with values worked out from the drawing. An image must be read
 * before it can be graded: GradesOf draws, prepares and grades in one step, while tests that alter
 * the image call Prepare or a reader themselves. The last two tests need no reader and hand cell
 * grids straight to the measuring functions.
 */
#include "codes/matrix/grading/fixed_pattern.h"
#include "codes/matrix/grading/references.h"
#include "gw/data_matrix.h"
#include "ovra.h"
#include "platform/services/images/convert.h"
#include "testing/checks.h"
#include "testing/data_matrix_reads.h"
#include "testing/extra_info.h"
#include "testing/old_data_matrix.h"

namespace {

using namespace DataMatrixGrading;

// Ink and paper lie 215 of 255 levels apart, or 84 percent, well above the 70 that the best
// contrast grade needs.
constexpr SymbolScene kGood{.moduleSize = 8, .degrees = 20, .ink = 20, .paper = 235, .margin = 25};

// Prepares all four grades.
float Prepare(const TestImage& image, bool rectangle = false) {
  DataMatrixReader reader;
  reader.gradingMode = OVRA_DATA_MATRIX_PREPARE_GRADING;
  reader.symbol.rectangle = rectangle;
  // The result of this read is dropped unchecked; the read below must find the symbol. Tests that
  // want only the ISO 15415 or DPM grade make do with a DataMatrixReader.
  ovraDispose(ovraReadDataMatrixBarcode2(image, nullptr, reader.gradingMode, &reader.symbol,
                                         nullptr, nullptr));
  EXPECT_TRUE(reader.Read(image)->found);
  return reader.meanLight;
}

struct Grades {
  explicit Grades(const TestImage& image) {
    EXPECT_TRUE(ovraGradeDataMatrixBarcodeAIM(image, &aim));
    EXPECT_TRUE(ovraGradeDataMatrixBarcodeISO16022(image, &iso16022));
    EXPECT_TRUE(ovraGradeDataMatrixBarcodeISO15415(image, &iso15415));
    // Without a calibration the minimum reflectance gets the best grade, so the overall grade
    // depends on the cells alone.
    EXPECT_TRUE(ovraGradeDataMatrixBarcodeAIMDPM(image, nullptr, &dpm));
  }
  // Tests that compare the grades one by one rely on this order: AIM, ISO 16022, ISO 15415, DPM.
  std::array<uint32_t, 4> overall() const {
    return {aim.overallGrade, iso16022.overallGrade, iso15415.basic.overallGrade,
            dpm.cells.basic.overallGrade};
  }

  AIMGradeReport_struct aim{}, iso16022{};
  ISO15415GradeReport_struct iso15415{};
  AIMDPMGradeReport_struct dpm{};
};

Grades GradesOf(const SymbolModules& modules, const SymbolScene& scene = kGood) {
  const TestImage image = DrawSymbol(modules, scene).image;
  Prepare(image, modules.rows != modules.columns);
  return Grades(image);
}

TEST(Grading, AFlawlessSymbolGetsTheBestGrades) {
  for (const auto& [rows, columns] : {std::pair(12, 12), {32, 32}, {12, 36}}) {
    // The variants turn the symbol to 20, 110, 200 and 290 degrees. The last two are mirrored, and
    // the second and fourth have light ink on dark paper.
    for (int variant = 0; variant < 4; ++variant) {
      SCOPED_TRACE(testing::Message() << rows << " x " << columns << ", variant " << variant);
      SymbolScene scene = kGood;
      scene.degrees += 90 * variant;
      scene.mirrored = variant >= 2;
      if (variant % 2 == 1) std::swap(scene.ink, scene.paper);
      const Grades grades = GradesOf(FillDataMatrix(rows, columns).modules, scene);
      EXPECT_THAT(grades.overall(), testing::Each(4));
      EXPECT_NEAR(grades.aim.printGrowth.value, 0, 0.2);
      EXPECT_NEAR(grades.iso15415.basic.contrast.value, 215 / 2.55, 3);
      // The cell contrast is relative to the light level instead of the pixel range: 215 / 235 is
      // about 0.91, where the line above expects 84 percent.
      EXPECT_NEAR(grades.dpm.cells.basic.contrast.value, 215.0 / 235, 0.03);
    }
  }
}

TEST(Grading, FollowsAGridThatTheReaderMeasured) {
  SymbolScene scene = kGood;
  scene.degrees = 0;
  const TestImage even = DrawSymbol(FillDataMatrix(20, 20).modules, scene).image;
  // The middle columns lie most of a module to one side.
  const TestImage image = GeneratedImage<PixelU8>(even->width, even->height, [&](int x, int y) {
    // The 20 modules of 8 pixels span 160 pixels. The shift is 0 at both ends and greatest in the
    // middle, 24 * 0.5 * 0.5 = 6 pixels or 0.75 of a module, so the outline stays put while evenly
    // spaced sampling would miss the middle columns.
    const double along = std::clamp((x - scene.margin) / 160.0, 0.0, 1.0);
    return even.at<PixelU8>(x + int(std::lround(24 * along * (1 - along))), y);
  });
  DataMatrixReader reader;
  reader.gradingMode = OVRA_DATA_MATRIX_PREPARE_GRADING;
  ASSERT_TRUE(reader.Read(image)->found);
  ISO15415GradeReport_struct report{};
  ASSERT_TRUE(ovraGradeDataMatrixBarcodeISO15415(image, &report));
  EXPECT_EQ(report.basic.unusedErrorCorrection.value, 1);
  EXPECT_GE(report.modulationGrade, 2u);  // boundaries are truncated to fifths of a module
}

TEST(Grading, MeasuresContrastAndStretch) {
  SymbolScene scene = kGood;
  scene.ink = 70, scene.paper = 190, scene.rowHeight = 1.09;
  const Grades grades = GradesOf(FillDataMatrix(20, 20).modules, scene);
  EXPECT_NEAR(grades.iso16022.contrast.value, 120 / 2.55, 3);
  // 120 levels are 47 percent, between the limits 40 and 55.
  EXPECT_EQ(grades.iso16022.contrast.grade, 2u);
  EXPECT_NEAR(grades.iso16022.axialNonUniformity.value, 0.09, 0.008);
  // The DPM contrast is 120 / 190 = 0.63, far above its best limit of 0.3, so contrast cannot be
  // what brings that grade down to 2.
  EXPECT_THAT(grades.overall(), testing::Each(2));
}

TEST(Grading, WrongCodewordsUseUpTheCorrection) {
  SymbolModules modules = FillDataMatrix(20, 20).modules;
  // Flipping one module of a codeword is enough to make the whole codeword wrong.
  for (const int codeword : {3, 11, 17, 30})
    modules.ink[CodewordModules(*FindDataMatrixSize(20, 20))[8 * codeword]] ^= 1;
  const Grades grades = GradesOf(modules);
  // A 20 x 20 symbol has 18 codewords for error correction, and each wrong codeword uses up two:
  // 18 - 4 * 2 leaves 10. The share of 0.56 lies between the limits 0.5 and 0.62, which makes
  // grade 3.
  EXPECT_FLOAT_EQ(grades.aim.unusedErrorCorrection.value, 10.f / 18);
  EXPECT_THAT(grades.overall(), testing::Each(3));
}

TEST(Grading, AMissingFinderModuleCostsAGrade) {
  SymbolModules modules = FillDataMatrix(20, 20).modules;
  modules.at(9, 0) = 0;
  const Grades grades = GradesOf(modules);
  // The first two reports have no grade for fixed pattern damage, so they stay at 4.
  EXPECT_THAT(grades.overall(), testing::ElementsAre(4, 4, 3, 3));
  // One grade of 3 and four of 4 average 3.8.
  EXPECT_FLOAT_EQ(grades.iso15415.fixedPatternDamage.value, 3.8f);
}

TEST(Grading, PrintGrowthCountsOnlyInTheAIMGrade) {
  const SymbolModules modules = FillDataMatrix(16, 16).modules;
  SymbolScene scene{.moduleSize = 12, .ink = 20, .paper = 235};
  const TestImage image = DrawSymbol(modules, scene).image;
  // Painting the symbol again 2 pixels to the right, down and both ways thickens the ink by a
  // sixth of the 12-pixel module.
  for (const PointDouble spread : {PointDouble{2, 0}, {0, 2}, {2, 2}}) {
    scene.offset = spread;
    PaintSymbol(image, modules, scene);
  }
  Prepare(image);
  const Grades grades(image);
  EXPECT_GT(grades.aim.printGrowth.value, 0.5);
  EXPECT_EQ(grades.aim.overallGrade, grades.aim.printGrowth.grade);
  // The same growth is measured here too but does not count towards the overall grade.
  EXPECT_EQ(grades.iso16022.overallGrade, 4u);
}

TEST(Grading, DeepAndColourImagesAndTheCalibration) {
  const TestImage grey = DrawSymbol(FillDataMatrix(14, 14).modules, kGood).image;
  const TestImage colour(OVRA_IMAGE_RGB32);
  ThrowIfError(Convert(grey, colour));
  // The integer division leaves 16 levels, 4000 apart and starting at the lowest 16-bit value: ink
  // of 20 becomes -28768 and paper of 235 becomes 23232. This tries negative pixels and nearly the
  // full range.
  const TestImage deep = GeneratedImage<PixelI16>(grey->width, grey->height, [&](int x, int y) {
    return grey.at<PixelU8>(x, y) / 16 * 4000 - 32768;
  });
  EXPECT_NEAR(Prepare(colour), 235.0 / 255, 0.02);
  EXPECT_THAT(Grades(colour).overall(), testing::Each(4));

  DataMatrixReader reader;
  // The edge threshold is in pixel values, so it has to grow with the range; 8000 is two of the
  // steps above.
  reader.gradingMode = OVRA_DATA_MATRIX_PREPARE_GRADING, reader.search.edgeThreshold = 8000;
  ASSERT_TRUE(reader.Read(deep)->found);
  AIMDPMGradeReport_struct report;
  // The calibration light equals the measured light and cancels out, which leaves 1 / 20 * 0.8 =
  // 0.04. That is under 0.05, so the reflectance alone pulls the overall grade to 0.
  AIMDPMCalibration_struct calibration{0.8, 1, reader.meanLight, 20};
  HostError error;
  GW_GradeDataMatrixBarcodeAIMDPM(deep.ref(), &calibration, &report, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(report.cells.fixedPatternDamage.grade, 4u);
  EXPECT_FLOAT_EQ(report.minimumReflectance.value, 0.04f);
  EXPECT_EQ(report.cells.basic.overallGrade, 0u);
  // Zero turns the reflectance grade off, whereas the negative value further down is an error.
  calibration.systemResponse = 0;
  EXPECT_TRUE(ovraGradeDataMatrixBarcodeAIMDPM(deep, &calibration, &report));
  EXPECT_EQ(report.minimumReflectance.value, 0);
  calibration.systemResponse = -0.5;
  EXPECT_EQ(Outcome(ovraGradeDataMatrixBarcodeAIMDPM(deep, &calibration, &report)),
            kGradingBadCalibration);
}

TEST(Grading, TheBitDepthOfACameraChangesNoGrade) {
  const TestImage grey = DrawSymbol(FillDataMatrix(14, 14).modules, kGood).image;
  const float meanLight = Prepare(grey);
  const Grades expected(grey);
  for (const uint32_t bits : {10u, 12u, 14u}) {
    SCOPED_TRACE(bits);
    const TestImage deep = GeneratedImage<PixelI16>(grey->width, grey->height, [&](int x, int y) {
      // Stretches 0 to 255 over the whole range of the bit depth: at 10 bits, paper of 235 becomes
      // 942 of 1023.
      return grey.at<PixelU8>(x, y) * ((1 << bits) - 1) / 255;
    });
    ThrowIfError(SetBitDepth(deep, bits));
    DataMatrixReader reader;
    reader.gradingMode = OVRA_DATA_MATRIX_PREPARE_GRADING;
    // Scales the threshold like the pixels, by 4, 16 and 64 for the three depths.
    reader.search.edgeThreshold <<= bits - 8;
    ASSERT_TRUE(reader.Read(deep)->found);
    EXPECT_NEAR(reader.meanLight, meanLight, 0.01);
    AIMDPMGradeReport_struct dpm{};
    ISO15415GradeReport_struct iso{};
    ASSERT_TRUE(ovraGradeDataMatrixBarcodeAIMDPM(deep, nullptr, &dpm));
    ASSERT_TRUE(ovraGradeDataMatrixBarcodeISO15415(deep, &iso));
    EXPECT_EQ(dpm.cells.basic.overallGrade, 4u);
    EXPECT_EQ(iso.basic.overallGrade, 4u);
    EXPECT_NEAR(iso.basic.contrast.value, expected.iso15415.basic.contrast.value, 1);
  }
}

TEST(Grading, DataLastUntilThePixelsAreWritten) {
  const TestImage image = DrawSymbol(FillDataMatrix(12, 12).modules, kGood).image, copy;
  AIMGradeReport_struct report;
  EXPECT_EQ(Outcome(ovraGradeDataMatrixBarcodeAIM(image, &report)), kDataMatrixNoGradingData);
  const ScopedClasses<TestTemplate> classes;
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  Prepare(image);
  DataMatrixReader refused;
  // A read that fails this way must leave the data of the earlier read alone, as the grades of the
  // copy show. KindsOf names only the template although the grading data are still there.
  refused.search.maxIterations = 0;
  EXPECT_FALSE(refused.Read(image));
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
  ASSERT_TRUE(ovraDuplicate(copy, image));
  EXPECT_THAT(Grades(copy).overall(), testing::Each(4));

  // Flipping in place writes the pixels, after which the old measurements no longer describe them.
  ASSERT_TRUE(ovraFlip(image, image, 0));
  EXPECT_EQ(Outcome(ovraGradeDataMatrixBarcodeISO16022(image, &report)), kDataMatrixNoGradingData);
}

TEST(Grading, OlderLevelsHaveNoModulationGrade) {
  const TestImage image = DrawSymbol({15, 15, OldDataMatrixModules("A", 50, 15)}, kGood).image;
  Prepare(image);
  ISO15415GradeReport_struct report;
  // ISO 15415 insists on ECC 200; ISO 16022 makes no such check and grades the same symbol.
  EXPECT_EQ(Outcome(ovraGradeDataMatrixBarcodeISO15415(image, &report)), kGradingEccNotSupported);
  EXPECT_TRUE(ovraGradeDataMatrixBarcodeISO16022(image, &report.basic));
  EXPECT_EQ(report.basic.overallGrade, 4u);
}

TEST(FixedPattern, GradesDamageByItsPlaces) {
  struct Case {
    const char* name;
    std::vector<Point_struct> cells;
    int level;
    uint32_t grade;
    int rows = 26, columns = 26;
  };
  // Places are x, y in a grid with a quiet zone of one cell, so modules count from 1 and 26 is the
  // last row or column. Column 1 and row 26 are the finder, row 1 is the clock and row 0 lies
  // outside. At 32 x 32 the inner solid sides are column 17 and row 16.
  for (const Case& c : {Case{"two gaps four apart", {{1, 5}, {1, 9}}, 200, 3},
                        Case{"two gaps three apart", {{1, 5}, {1, 8}}, 200, 0},
                        Case{"three gaps in a row", {{4, 26}, {5, 26}, {6, 26}}, 200, 2},
                        Case{"four gaps in a row", {{4, 26}, {5, 26}, {6, 26}, {7, 26}}, 200, 0},
                        Case{"a pale finder module", {{1, 5}}, 95, 3},
                        Case{"three of five clock modules", {{5, 1}, {7, 1}, {9, 1}}, 65, 2},
                        Case{"two spots above the clock", {{5, 0}, {15, 0}}, 0, 1},
                        Case{"a short inner side", {}, 0, 4, 8, 32},
                        Case{"a gap in the upper inner side", {{17, 9}}, 200, 3, 32, 32},
                        Case{"a gap in the right inner side", {{25, 16}}, 200, 3, 32, 32}}) {
    const SymbolModules modules = FillDataMatrix(c.rows, c.columns).modules;
    LevelGrid cells;
    cells.Load(GeneratedImage<PixelU8>(c.columns + 2, c.rows + 2, [&](int x, int y) {
      // The remainders are 0 just on the outer ring, which stays light and is never looked up in
      // the modules.
      return x % (c.columns + 1) > 0 && y % (c.rows + 1) > 0 && modules.at(y - 1, x - 1) ? 0 : 200;
    }));
    for (const auto [x, y] : c.cells) cells.at(y, x) = uint16_t(c.level);
    const DataMatrixSymbolGeometry& size = *FindDataMatrixSize(c.rows, c.columns);
    EXPECT_EQ(GradeFixedPatternDamage(cells, size, {100, 100, 100}, false).grade, c.grade)
        << c.name;
  }
}

TEST(CellContrast, SplitsMidwayBetweenTwoLevels) {
  LevelGrid cells;
  cells.Load(GeneratedImage<PixelU8>(10, 10, [](int x, int) { return x < 6 ? 40 : 200; }));
  const CellContrast contrast = ComputeCellContrastReference(cells);
  // Thresholds from 41 to 200 all split the two levels with no variance, and (41 + 200) / 2 is
  // 120. The ratio is (200 - 40) / 200.
  EXPECT_EQ(contrast.reference.globalThreshold, 120);
  EXPECT_FLOAT_EQ(contrast.ratio, 0.8f);
  EXPECT_FLOAT_EQ(contrast.meanLight, 200.f / 255);
}

}  // namespace
