/* Reading and grading Data Matrix symbols in the graphical environment; ovra/data_matrix.h and
 * ovra/code_grading.h describe them. */
#pragma once

#include "gw/regions.h"
#include "ovra/code_grading.h"
#include "ovra/data_matrix.h"

/* Without a symbol the two arrays stay as they were. */
typedef struct GW_DataMatrixReport {
  /* Test this first. Because a call that finds no symbol leaves `data` and `corners` alone, a
     reused report can still hold the arrays of an earlier image. */
  uint32_t found, binaryData;
  /* A symbol can encode the byte 0, so take the length from the array and not from a terminator. */
  GWHandle data;    /* bytes */
  /* With the repeat, the four sides are the consecutive pairs 0-1, 1-2, 2-3 and 3-4. An average
     over all five points would count the first corner twice. */
  GWHandle corners; /* five PointFloat: the first is repeated */
  /* In Reed-Solomon correction an error at an unknown place uses up two check codewords and an
     erasure one, so the two counts do not weigh the same. */
  uint32_t correctedErrors, erasures;
  float aspectRatio;
  uint32_t rows, columns;
  int32_t ecc, polarity, cellFill;
  float borderIntegrity;
  uint32_t mirrored, minEdgeStrength;
  int32_t demodulationMode, cellSampleSize, cellFilterMode;
  uint32_t iterations;
} GW_DataMatrixReport;

OVRA_BEGIN

/* Unless grading is prepared, the image is locked only for reading. */
OVRA_API void GW_ReadDataMatrixBarcode2(GW_GRImage_struct* image, const GW_ROI* roi,
                                        const DataMatrixSymbolOptions_struct* symbolOptions,
                                        const DataMatrixSizeLimits_struct* sizeLimits,
                                        const DataMatrixSearchSettings_struct* searchSettings,
                                        uint32_t gradingMode, GW_DataMatrixReport* report,
                                        GW_Error_struct* error);
/* `options` is an array of DataMatrixAdvancedOption_struct. An empty one switches nothing on. */
OVRA_API void GW_ReadDataMatrixBarcode3(GW_GRImage_struct* image, const GW_ROI* roi,
                                        const DataMatrixSymbolOptions_struct* symbolOptions,
                                        const DataMatrixSizeLimits_struct* sizeLimits,
                                        const DataMatrixSearchSettings_struct* searchSettings,
                                        uint32_t gradingMode, GWHandle options,
                                        GW_DataMatrixReport* report, GW_Error_struct* error);
/* `meanLight` is handed over beside the report and not in it, so the three readers share one
   layout of GW_DataMatrixReport. */
OVRA_API void GW_ReadDataMatrixBarcode4(GW_GRImage_struct* image, const GW_ROI* roi,
                                        const DataMatrixSymbolOptions_struct* symbolOptions,
                                        const DataMatrixSizeLimits_struct* sizeLimits,
                                        const DataMatrixSearchSettings_struct* searchSettings,
                                        uint32_t gradingMode, GWHandle options,
                                        GW_DataMatrixReport* report, float* meanLight,
                                        GW_Error_struct* error);

/* Takes neither a region nor a read report, so what it grades has to come with the image. A reader
   prepares that when its `gradingMode` asks for it, which is why the read comes first and on the
   same image. */
OVRA_API void GW_GradeDataMatrixBarcodeAIM(GW_GRImage_struct* image, AIMGradeReport_struct* report,
                                           GW_Error_struct* error);
OVRA_API void GW_GradeDataMatrixBarcodeISO16022(GW_GRImage_struct* image,
                                                ISO16022GradeReport_struct* report,
                                                GW_Error_struct* error);
OVRA_API void GW_GradeDataMatrixBarcodeISO15415(GW_GRImage_struct* image,
                                                ISO15415GradeReport_struct* report,
                                                GW_Error_struct* error);
/* The only one of the four graders with an input beside the image. The calibration is const, so
   one record can serve several calls. */
OVRA_API void GW_GradeDataMatrixBarcodeAIMDPM(GW_GRImage_struct* image,
                                              const AIMDPMCalibration_struct* calibration,
                                              AIMDPMGradeReport_struct* report,
                                              GW_Error_struct* error);

OVRA_END
