/*
 * Resamples a located symbol to an upright image with a fixed number of pixels per module, and
 * grades it by that image and by its corners. The constructor picks the region, with a ring of
 * quiet zone where the image has room; `margin_` records which, and later steps shift their rows,
 * columns and pixels by it. SampleGradingGrid yields cells of the kind that GradeCells takes.
 * GradeCells starts from GradeBasics and can only lower the overall grade by its further measures.
 */
#include "codes/matrix/grading/grader.h"

#include "codes/matrix/grading/fixed_pattern.h"
#include "codes/matrix/sampling/cell_sampler.h"
#include "geometry/sampling/sampling.h"
#include "platform/services/images/convert.h"

namespace DataMatrixGrading {
namespace {

const DataMatrixSymbolGeometry& SizeOf(const GradedSymbol& symbol) {
  // The size must be one that FindDataMatrixSize knows, since the result is dereferenced at once.
  return *FindDataMatrixSize(symbol.rows, symbol.columns);
}

// The check codewords that may be used up, for ECC 200. Where erasures take more than half of them,
// three are kept back against a wrong read, unless the size reserves one anyway.
int CorrectionCapacity(const GradedSymbol& symbol) {
  const int check = SizeOf(symbol).TotalCheckCodewords();
  const int reserved = SizeOf(symbol).ReservedCodewords();
  // With 28 check codewords and none reserved, 14 erasures leave all 28 and 15 leave 25.
  return check - (reserved == 0 && symbol.erasureCount > check / 2 ? 3 : reserved);
}

float ComputeUnusedErrorCorrection(const GradedSymbol& symbol) {
  if (symbol.ecc != 200) return 1;  // only erasures would count, and there are none
  // An error costs two check codewords, an erasure one: 2 errors and 4 erasures out of 28 leave 1
  // - 8/28, about 0.71.
  return 1 - float(symbol.erasureCount + 2 * symbol.errorCount) / float(CorrectionCapacity(symbol));
}

float ComputeAxialNonUniformity(const GradedSymbol& symbol) {
  auto [width, height] = symbol.Extents();
  // A rectangle has more columns than rows, so its longer extent belongs to the columns, whichever
  // corner the outline starts from.
  if (symbol.rows != symbol.columns && width < height) std::swap(width, height);
  const float across = width / float(symbol.columns), down = height / float(symbol.rows);
  return std::abs(across - down) / ((across + down) / 2);
}

// How far the inner modules lie at most from a grid that is parallel to the bottom side.
float MeasureGridNonUniformity(const GradedSymbol& symbol) {
  const auto [p0, p1, p2, p3] = symbol.corners;
  const auto rows = float(symbol.rows), columns = float(symbol.columns);
  float largest = 0;
  for (int row = 1; row < symbol.rows - 1; ++row) {
    const float down = (float(row) + 0.5f) / rows;
    const PointFloat line = (p1 + down * (p2 - p1)) - (p0 + down * (p3 - p0));
    for (const float column : {1.f, columns - 2}) {  // the distance is convex along a row
      // Both points are measured from the row's left end. One goes half a module of the top side
      // and then `column` modules along the row, the other `column` + 0.5 modules in the direction
      // of the bottom side. With 10 x 10 modules and parallel sides of 100 above and 110 below,
      // row 1 and column 8 give 5 + 81.2 against 93.5, which is 7.3 pixels or 0.66 of a bottom
      // module.
      largest = std::max(largest, SegmentLength((p1 - p0) / (2 * columns) + column / columns * line,
                                                (column + 0.5f) / columns * (p2 - p3)));
    }
  }
  return largest / (SegmentLength(p3, p2) / columns);
}

GradedValue GradedAtMost(float value, const GradeLimits& limits) {
  // The sign stays in the value: a print growth of -0.6 is graded as 0.6.
  return {GradeAtMost(std::abs(value), limits), value};
}

// A camera's levels run from 0 to 2^depth - 1, and contrast counts as a part of that. Without a
// depth they may lie anywhere in the pixel type.
void LimitToBitDepth(uint32_t depth, LevelGrid& levels) {
  if (depth == 0 || depth >= 16) return;
  const int32_t lowest = levels.lowest, highest = (1 << depth) - 1;
  // Stored values count from `lowest`, so with a `lowest` of 100 a stored 50 is the level 150.
  // Afterwards they count from 0, which is why `lowest` is reset only below.
  for (uint16_t& value : levels.values) value = uint16_t(Limited(value + lowest, 0, highest));
  levels.lowest = 0, levels.span = highest;
}

}  // namespace

int ComputeGradingModuleSize(const GradedSymbol& symbol) {
  const auto [p0, p1, p2, p3] = symbol.corners;
  const float pitch = std::max(SegmentLength(p3, p2) / float(symbol.columns),
                               SegmentLength(p0, p3) / float(symbol.rows));
  // A pitch of 4.2 gives 7, one of 8.5 gives 9 and one of 20 gives 11.
  return RoundHalfAway(Limited(pitch, 7.f, 11.f));
}

DataMatrixGrader::DataMatrixGrader(const GRImage_struct* image, const GradedSymbol& symbol,
                                   int moduleSize)
    : symbol_(symbol), moduleSize_(moduleSize), images_(image) {
  // The ring is given up if too little of it lies in the image. If the bare symbol does not fit
  // either, nothing is resampled and `fits_` stays false.
  fits_ = PlaceGradingRegion(image, 1) || PlaceGradingRegion(image, 0);
  if (!fits_) return;
  LimitToBitDepth(BitDepthOf(image), images_.levels);
  if (image->type != OVRA_IMAGE_RGB32) return;
  const AutoGRImage grey(OVRA_IMAGE_U8);
  ThrowIfError(ConvertPixels(images_.work, grey));
  greyed_.Load(grey);
}

bool DataMatrixGrader::PlaceGradingRegion(const GRImage_struct* image, int margin) {
  const auto [p0, p1, p2, p3] = symbol_.corners;
  // A module of the margin is 1 / (columns - 1) of a side, a little more than one of the symbol.
  // Grades depend on that, and on the last bits of the corners, which decide how pixels round.
  const float columnSteps = float(symbol_.columns - 1), rowSteps = float(symbol_.rows - 1);
  const PointFloat top = (p1 - p0) / columnSteps, bottom = (p2 - p3) / columnSteps;
  const PointFloat left = (p3 - p0) / rowSteps, right = (p2 - p1) / rowSteps;
  const float modules = float(margin);
  const SymbolCorners outline{p0 - modules * (top + left), p1 + modules * (top - right),
                              p2 + modules * (bottom + right), p3 + modules * (left - bottom)};
  const int height = (symbol_.rows + 2 * margin) * moduleSize_;
  const int width = (symbol_.columns + 2 * margin) * moduleSize_;

  const SampleBounds<float> bounds(PixelsOf<PixelU8>(image));  // of any type: only the size counts
  const auto isInside = [&](PointFloat corner) { return bounds.Contains(corner); };
  // One of the four corner pixels may lie outside the image. The test takes the pixel centres of
  // the resampled region, not the outline's own corners.
  if (std::ranges::count_if(CornerPixelCentres(outline, height, width), isInside) < 3) return false;
  ResampleSymbolRegion(outline, image, images_, height, width);
  margin_ = margin;
  return true;
}

std::vector<int> DataMatrixGrader::Boundaries(const std::vector<double>& spacings) const {
  std::vector<int> boundaries(margin_, 0);
  // Stays a double so that the truncation of one boundary does not carry into the next. Spacings
  // of 1.25 and 0.75 with a margin of 1 and 8 pixels per module give 0, 8, 18, 24 and 32.
  double position = margin_ * moduleSize_;
  boundaries.push_back(int(position));
  for (const double spacing : spacings)
    boundaries.push_back(int(position += moduleSize_ * spacing));
  if (margin_ > 0) boundaries.push_back((int(spacings.size()) + 2) * moduleSize_);
  return boundaries;
}

LevelGrid DataMatrixGrader::SampleGradingGrid() const {
  const CellBoundaries boundaries =
      symbol_.rowSpacings.empty()
          ? CellBoundaries::Uniform(symbol_.rows + 2 * margin_, symbol_.columns + 2 * margin_,
                                    moduleSize_)
          : CellBoundaries{Boundaries(symbol_.rowSpacings), Boundaries(symbol_.columnSpacings)};
  LevelGrid sampled;
  CellSampler(images_.levels, boundaries).SampleCellGrid(OVRA_CELL_FILTER_CENTRAL_AVERAGE, sampled);
  LevelGrid cells = sampled;
  Reflect(sampled, symbol_.reflection, cells);
  return cells;
}

float DataMatrixGrader::MeasurePrintGrowth(int32_t threshold) const {
  constexpr float kFullGrowth = 0.15f;  // of the symbol's area
  const int inset = margin_ * moduleSize_;
  const auto inner = pixels().plane().part(inset, inset, symbol_.columns * moduleSize_,
                                           symbol_.rows * moduleSize_);
  const auto isOn = [&](int32_t value) {
    return symbol_.polarity == OVRA_CODE_DARK_ON_LIGHT ? value <= threshold : value >= threshold;
  };
  // Starts at minus the area that the on modules should cover, so growth comes out positive and
  // shrinkage negative. With 50 on modules of 10 x 10 pixels in a 10 x 10 symbol, 5300 on pixels
  // are 0.03 of the area too much, or 0.2 of full growth.
  int64_t excess = -symbol_.onModuleCount * moduleSize_ * moduleSize_;
  for (int y = 0; y < inner.height; ++y) excess += std::ranges::count_if(inner.line(y), isOn);
  return Fraction(excess, inner.width * inner.height) / kFullGrowth;
}

uint32_t DataMatrixGrader::GradeCodewordModulation(const LevelGrid& cells,
                                                   const ModulationReference& reference,
                                                   const GradeLimits& capacityLimits) const {
  const std::span<const uint16_t> modules = CodewordModules(SizeOf(symbol_));
  std::vector<uint32_t> grades(modules.size() / 8, kBestGrade);
  for (size_t bit = 0; bit < modules.size(); ++bit) {
    // With 12 columns, module 40 is row 3, column 4, which a ring of 1 puts at (4, 5) of `cells`.
    const auto [row, column] = std::div(modules[bit], symbol_.columns);
    // Eight successive entries make up a codeword, which is as good as the worst of them.
    grades[bit / 8] =
        std::min(grades[bit / 8],
                 reference.ModuleModulationGrade(cells.at(row + margin_, column + margin_)));
  }
  return GradeFromModuleGrades(grades, CorrectionCapacity(symbol_), capacityLimits);
}

AIMGradeReport_struct DataMatrixGrader::GradeBasics(GradedValue contrast, int32_t threshold) const {
  const GradedValue axial =
      GradedAtMost(ComputeAxialNonUniformity(symbol_), {0.06f, 0.08f, 0.1f, 0.12f});
  const float unused = ComputeUnusedErrorCorrection(symbol_);
  const uint32_t unusedGrade = GradeAtLeast(unused, kUnusedCorrectionLimits);
  // Print growth is graded below but leaves the overall grade alone.
  return {.overallGrade = std::min({contrast.grade, axial.grade, unusedGrade}),
          .decodeGrade = kBestGrade,
          .contrast = contrast,
          .printGrowth = GradedAtMost(MeasurePrintGrowth(threshold), {0.5f, 0.7f, 0.85f, 1}),
          .axialNonUniformity = axial,
          .unusedErrorCorrection = {unusedGrade, unused}};
}

ISO15415GradeReport_struct DataMatrixGrader::GradeCells(GradedValue contrast,
                                                        const LevelGrid& cells,
                                                        const ModulationReference& reference,
                                                        const GradeLimits& capacityLimits) const {
  const bool lightFinder = symbol_.polarity != OVRA_CODE_DARK_ON_LIGHT;
  // Without the ring the quiet zone cannot be read, so the fixed pattern gets an empty value,
  // whose grade still counts in the overall one.
  ISO15415GradeReport_struct report{
      GradeBasics(contrast, reference.globalThreshold),
      GradedAtMost(MeasureGridNonUniformity(symbol_), {0.38f, 0.5f, 0.63f, 0.75f}),
      GradeCodewordModulation(cells, reference, capacityLimits),
      margin_ > 0 ? GradeFixedPatternDamage(cells, SizeOf(symbol_), reference, lightFinder)
                  : GradedValue{}};
  report.basic.overallGrade = std::min({report.basic.overallGrade, report.gridNonUniformity.grade,
                                        report.modulationGrade, report.fixedPatternDamage.grade});
  return report;
}

}  // namespace DataMatrixGrading
