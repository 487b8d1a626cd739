/* First-generation Data Matrix for the graphical environment, and the reports that gw/pdf417.h
 * shares; see ovra/codes_2d.h. `reports` receives GW_Code2DReport. If reading fails, it and `count`
 * stay as they were. */
#pragma once

#include "gw/regions.h"
#include "ovra/codes_2d.h"

OVRA_BEGIN

typedef struct GW_Code2DReport {
  uint32_t codeType, binaryData;
  GWHandle data;    /* bytes, without a closing zero */
  GWHandle corners; /* five PointFloat, the last equal to the first */
  uint32_t correctedErrors, erasures, rows, columns;
} GW_Code2DReport;

/* The options must be given. */
OVRA_API void GW_ReadDataMatrixBarcode(const GW_GRImage_struct* image, const GW_ROI* roi,
                                       const DataMatrixReadOptions_struct* options, uint32_t* count,
                                       GWHandle reports, GW_Error_struct* error);

OVRA_END
