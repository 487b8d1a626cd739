/* Linear barcodes for the graphical environment; see ovra/barcodes.h. A type index is 1 to 11, in
 * the order of BarcodeType_enum. Texts are arrays of bytes without a closing zero. */
#pragma once

#include "gw/regions.h"
#include "ovra/barcodes.h"

OVRA_BEGIN

/* As ovraReadBarcode. After a failure the outputs hold what the last decoding left, if any. */
OVRA_API void GW_ReadBarcode(const GW_GRImage_struct* image, uint32_t typeIndex, const GW_ROI* roi,
                             int32_t validate, GWHandle text, char* firstCharacter,
                             char* secondCharacter, double* confidence, uint32_t* typeIndexOut,
                             GW_Error_struct* error);
/* The same with the check characters that were verified: none, one, or the two of Code 93. */
OVRA_API void GW_ReadBarcode2(const GW_GRImage_struct* image, uint32_t typeIndex, const GW_ROI* roi,
                              int32_t validate, GWHandle text, char* firstCharacter,
                              char* secondCharacter, double* confidence, uint32_t* typeIndexOut,
                              GWHandle checkText, GW_Error_struct* error);

typedef struct GW_BarcodeResult {
  GWHandle text, firstCharacter, secondCharacter, checkText; /* empty for none */
  uint32_t typeIndex;
  float confidence;
  GWHandle bounds; /* five PointFloat */
} GW_BarcodeResult;

/* As ovraReadBarcode2. `typeIndexes` is an array of uint32_t (BarcodeBadType if empty), `results`
 * one of GW_BarcodeResult. */
OVRA_API void GW_ReadBarcode3(const GW_GRImage_struct* image, const BarcodeReadOptions* options,
                              GWHandle typeIndexes, int32_t maxCount, const GW_ROI* roi,
                              int32_t validate, GWHandle results, uint32_t* count,
                              GW_Error_struct* error);

typedef struct GW_BarcodeGrades {
  GWHandle letters[OVRA_BARCODE_GRADE_COUNT]; /* a text of one letter each */
} GW_BarcodeGrades;

/* As ovraReadBarcode3. `grades`, an array of GW_BarcodeGrades, stays as it is if none are asked for
 * or nothing is read. */
OVRA_API void GW_ReadBarcode4(const GW_GRImage_struct* image, const BarcodeReadOptions* options,
                              GWHandle typeIndexes, int32_t maxCount, const GW_ROI* roi,
                              int32_t validate, const BarcodeGradingRequest* grading,
                              GWHandle results, uint32_t* count, GWHandle grades,
                              GW_Error_struct* error);

OVRA_END
