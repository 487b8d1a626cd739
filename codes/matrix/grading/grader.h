// Measures one symbol again in its image. Failures are thrown.
#pragma once

#include "codes/matrix/grading/graded_symbol.h"
#include "codes/matrix/grading/references.h"
#include "ovra/code_grading.h"

namespace DataMatrixGrading {

// From 7 to 11 pixels: about what the image has.
int ComputeGradingModuleSize(const GradedSymbol& symbol);

// Nothing may be measured unless the symbol fits.
class DataMatrixGrader {
 public:
  // Resamples the symbol upright, with a module of its quiet zone if there is room.
  DataMatrixGrader(const GRImage_struct* image, const GradedSymbol& symbol, int moduleSize);
  // Whether at most one corner lies outside the image.
  bool fits() const { return fits_; }

  const LevelGrid& pixels() const { return greyed_.values.empty() ? images_.levels : greyed_; }
  // A value for each module and the quiet zone, as of a symbol that is not mirrored.
  LevelGrid SampleGradingGrid() const;

  // The overall grades are the lowest of all but the print growth.
  AIMGradeReport_struct GradeBasics(GradedValue contrast, int32_t threshold) const;
  // For ECC 200. `capacityLimits` grade the error correction that weak modules would leave.
  ISO15415GradeReport_struct GradeCells(GradedValue contrast, const LevelGrid& cells,
                                        const ModulationReference& reference,
                                        const GradeLimits& capacityLimits) const;

 private:
  bool PlaceGradingRegion(const GRImage_struct* image, int margin);
  std::vector<int> Boundaries(const std::vector<double>& spacings) const;
  float MeasurePrintGrowth(int32_t threshold) const;
  uint32_t GradeCodewordModulation(const LevelGrid& cells, const ModulationReference& reference,
                                   const GradeLimits& capacityLimits) const;

  const GradedSymbol& symbol_;
  int moduleSize_;
  int margin_ = 0;  // modules
  SymbolSamplingImages images_;
  LevelGrid greyed_;  // an RGB symbol by its lightness
  bool fits_;
};

inline constexpr GradeLimits kUnusedCorrectionLimits{0.62f, 0.5f, 0.37f, 0.25f};

}  // namespace DataMatrixGrading
