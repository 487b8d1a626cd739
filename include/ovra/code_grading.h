/* The print quality of the Data Matrix symbol that was last read from an image with
 * OVRA_DATA_MATRIX_PREPARE_GRADING. What the reader leaves goes with copies of the image, but not
 * into files, and is dropped when the pixels are written.
 *
 * U8, I16, RGB32 and HSL32 images are graded. Grades run from 4 (A) to 0 (F); the comments give the
 * limits for 4, 3, 2 and 1. A symbol with two corners outside the image gets a report of zeros, and
 * one without room for a quiet zone of a module the fixed pattern grade 0. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef struct GradedValue {
  uint32_t grade;
  float value;
} GradedValue;

typedef struct AIMGradeReport_struct {
  uint32_t overallGrade;
  uint32_t decodeGrade;
  /* Percent of the pixel range, which is that of the recorded bit depth: 70, 55, 40, 20. */
  GradedValue contrast;
  GradedValue printGrowth; /* 1 is 15 % of the symbol's area too much ink: +-0.5, 0.7, 0.85, 1 */
  GradedValue axialNonUniformity;    /* of the modules' width and height: 0.06, 0.08, 0.1, 0.12 */
  GradedValue unusedErrorCorrection; /* 0.62, 0.5, 0.37, 0.25; always 1 below ECC 200 */
} AIMGradeReport_struct;

typedef AIMGradeReport_struct ISO16022GradeReport_struct;

typedef struct ISO15415GradeReport_struct {
  AIMGradeReport_struct basic;
  GradedValue gridNonUniformity; /* in modules: 0.38, 0.5, 0.63, 0.75 */
  uint32_t modulationGrade;
  GradedValue fixedPatternDamage; /* the value is the mean grade of five parts of the pattern */
} ISO15415GradeReport_struct;

typedef struct AIMDPMGradeReport_struct {
  /* The contrast is that of the cells, as a fraction of their light level: 0.3, 0.25, 0.2, 0.15. */
  ISO15415GradeReport_struct cells;
  GradedValue minimumReflectance; /* 4 from 0.05 on, else 0; without a calibration {4, 0} */
} AIMDPMGradeReport_struct;

/* Nothing is negative. If one of the last three is 0, there is no calibration. */
typedef struct AIMDPMCalibration_struct {
  double calibrationReflectance;
  double calibrationResponse;  /* exposure times gain, in any unit */
  double calibrationMeanLight; /* from ovraReadDataMatrixBarcode4 */
  double systemResponse;       /* of the image that is graded */
} AIMDPMCalibration_struct;

/* After ovraReadDataMatrixBarcode2 or 3. Only in this overall grade does print growth count. */
OVRA_API int ovraGradeDataMatrixBarcodeAIM(const GRImage_struct* image,
                                           AIMGradeReport_struct* report);

/* These three after ovraReadDataMatrixBarcode4; the last two for ECC 200 only. */
OVRA_API int ovraGradeDataMatrixBarcodeISO16022(const GRImage_struct* image,
                                                ISO16022GradeReport_struct* report);
OVRA_API int ovraGradeDataMatrixBarcodeISO15415(const GRImage_struct* image,
                                                ISO15415GradeReport_struct* report);
/* `calibration` may be NULL. */
OVRA_API int ovraGradeDataMatrixBarcodeAIMDPM(const GRImage_struct* image,
                                              const AIMDPMCalibration_struct* calibration,
                                              AIMDPMGradeReport_struct* report);

OVRA_END
