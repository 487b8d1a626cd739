/*
 * Grades a Data Matrix symbol from what a read left on its image: a finished AIM report and the
 * symbol itself. The AIM grade is only handed back. The others are measured anew: a grader
 * resamples the symbol, the contrast of its pixels or cells gives a threshold, and both go into
 * the report. A symbol that does not fit gets a report of zeros, while missing data or a wrong ECC
 * level is thrown.
 */
#include "codes/matrix/grading/grading.h"

#include "codes/matrix/grading/grader.h"
#include "codes/matrix/grading/grading_data.h"

using namespace DataMatrixGrading;

namespace {

// Returns a copy, so the caller's symbol or report does not hang on the image's data. The pixel
// type is checked first and so decides which failure is thrown.
template <class ExtraInfo>
auto LoadGradingData(const GRImage_struct* image) {
  ThrowUnless(IsOneOf<PixelU8, PixelI16, PixelRGB32, PixelHSL32>(image->type), kTypeNotSupported);
  const auto data = ExtraInfo::PayloadOf(image);
  ThrowUnless(data != nullptr, kDataMatrixNoGradingData);
  return *data;
}

GradedSymbol LoadECC200Symbol(const GRImage_struct* image) {
  GradedSymbol symbol = LoadGradingData<DataMatrixGradingExtraInfo>(image);
  ThrowUnless(symbol.ecc == 200, kGradingEccNotSupported);
  return symbol;
}

// The limits stand for grades 4, 3, 2 and 1: a contrast of 47 percent reaches 40 but not 55 and
// gets 2.
GradedValue Graded(const SymbolContrast& contrast) {
  return {GradeAtLeast(contrast.percent, {70, 55, 40, 20}), contrast.percent};
}

ISO16022GradeReport_struct GradeISO16022(const GRImage_struct* image, const GradedSymbol& symbol) {
  const DataMatrixGrader grader(image, symbol, /*moduleSize=*/5);
  if (!grader.fits()) return {};
  const SymbolContrast contrast = ComputeSymbolContrastAndThreshold(grader.pixels());
  return grader.GradeBasics(Graded(contrast), contrast.reference.globalThreshold);
}

// With a response of 1, a system response of 20, a reflectance of 0.8 and equal light, the value
// is 0.04, under 0.05 and so grade 0. A zero among the three tested values counts as no
// calibration; the best grade then cannot lower the overall one.
GradedValue GradeMinimumReflectance(float meanLight, const AIMDPMCalibration_struct& calibration) {
  const auto [reflectance, response, light, systemResponse] = calibration;
  if (response == 0 || light == 0 || systemResponse == 0) return {kBestGrade, 0};
  const double value = response / systemResponse * reflectance * (meanLight / light);
  return {value >= 0.05 ? kBestGrade : 0, float(value)};
}

}  // namespace

void AttachAIMGrade(const GRImage_struct* image, const GradedSymbol* symbol) {
  AIMGradeReport_struct report = symbol ? GradeISO16022(image, *symbol) : AIMGradeReport_struct{};
  // GradeBasics leaves the print growth out of the overall grade, so it is brought in here, for
  // the AIM report alone.
  report.overallGrade = std::min(report.overallGrade, report.printGrowth.grade);
  AIMGradingExtraInfo::Attach(image, std::make_shared<AIMGradeReport_struct>(report));
}

void StoreDataMatrixGradingData(const GRImage_struct* image, const GradedSymbol& symbol) {
  DataMatrixGradingExtraInfo::Attach(image, std::make_shared<GradedSymbol>(symbol));
}

float MeasureCellMeanLight(const GRImage_struct* image, const GradedSymbol& symbol) {
  const DataMatrixGrader grader(image, symbol, ComputeGradingModuleSize(symbol));
  return grader.fits() ? ComputeCellContrastReference(grader.SampleGradingGrid()).meanLight : 0;
}

AIMGradeReport_struct GradeDataMatrixAIMImpl(const GRImage_struct* image) {
  return LoadGradingData<AIMGradingExtraInfo>(image);
}

ISO16022GradeReport_struct GradeDataMatrixISO16022Impl(const GRImage_struct* image) {
  return GradeISO16022(image, LoadGradingData<DataMatrixGradingExtraInfo>(image));
}

ISO15415GradeReport_struct GradeDataMatrixISO15415Impl(const GRImage_struct* image) {
  // This must outlive the grader, which keeps a reference to it.
  const GradedSymbol symbol = LoadECC200Symbol(image);
  const DataMatrixGrader grader(image, symbol, ComputeGradingModuleSize(symbol));
  if (!grader.fits()) return {};
  const SymbolContrast contrast = ComputeSymbolContrastAndThreshold(grader.pixels());
  return grader.GradeCells(Graded(contrast), grader.SampleGradingGrid(), contrast.reference,
                           kUnusedCorrectionLimits);
}

AIMDPMGradeReport_struct GradeDataMatrixAIMDPMImpl(const GRImage_struct* image,
                                                   const AIMDPMCalibration_struct& calibration) {
  const GradedSymbol symbol = LoadECC200Symbol(image);
  for (const double value : {calibration.calibrationReflectance, calibration.calibrationResponse,
                             calibration.calibrationMeanLight, calibration.systemResponse}) {
    // Zeros pass, as GradeMinimumReflectance handles them; NaN fails the comparison and is
    // refused.
    ThrowUnless(value >= 0, kGradingBadCalibration);
  }
  const DataMatrixGrader grader(image, symbol, ComputeGradingModuleSize(symbol));
  if (!grader.fits()) return {};

  const LevelGrid cells = grader.SampleGradingGrid();
  const auto [ratio, meanLight, reference] = ComputeCellContrastReference(cells);
  const GradedValue contrast{GradeAtLeast(ratio, {0.3f, 0.25f, 0.2f, 0.15f}), ratio};
  AIMDPMGradeReport_struct report{
      grader.GradeCells(contrast, cells, reference, {0.62f, 0.5f, 0.5f, 0.5f}),
      GradeMinimumReflectance(meanLight, calibration)};
  uint32_t& overall = report.cells.basic.overallGrade;
  // GradeCells knows nothing of the reflectance, so its grade can only count from here.
  overall = std::min(overall, report.minimumReflectance.grade);
  return report;
}
