// The print quality of Data Matrix symbols; ovra/code_grading.h describes the grades. Failures are
// thrown.
#pragma once

#include "codes/matrix/grading/graded_symbol.h"
#include "ovra/code_grading.h"

// For the reader. Without a symbol, the grade is all zeros.
void AttachAIMGrade(const GRImage_struct* image, const GradedSymbol* symbol);
void StoreDataMatrixGradingData(const GRImage_struct* image, const GradedSymbol& symbol);
// A fraction of the pixel range; 0 for a symbol too far outside the image.
float MeasureCellMeanLight(const GRImage_struct* image, const GradedSymbol& symbol);

// These grade what the reader left on the image.
AIMGradeReport_struct GradeDataMatrixAIMImpl(const GRImage_struct* image);
ISO16022GradeReport_struct GradeDataMatrixISO16022Impl(const GRImage_struct* image);
ISO15415GradeReport_struct GradeDataMatrixISO15415Impl(const GRImage_struct* image);
AIMDPMGradeReport_struct GradeDataMatrixAIMDPMImpl(const GRImage_struct* image,
                                                   const AIMDPMCalibration_struct& calibration);
