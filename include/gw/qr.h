/* QR codes for the graphical environment; see ovra/qr.h. */
#pragma once

#include "gw/regions.h"
#include "ovra/qr.h"

OVRA_BEGIN

/* The two arrays are left as they were when nothing was found. */
typedef struct GW_QRMatrixCodeReport {
  uint32_t found;
  GWHandle text;    /* bytes */
  GWHandle corners; /* five PointFloat: the first comes again at the end */
  uint32_t errorCount;
  uint32_t symbolSize;
  uint32_t version;
  uint32_t model;
  uint32_t dataType;
  uint32_t polarity;
  uint32_t mirrored;
  uint32_t appendPosition;
  uint32_t appendTotal;
  uint32_t applicationIndicator;
  uint32_t eciDesignator;
  uint32_t appendParity;
  uint32_t contrast;
  uint32_t samplingMethod;
  uint32_t samplesPerModule;
  uint32_t cellFilter;
} GW_QRMatrixCodeReport;

typedef struct GW_QRCodeSegment {
  uint32_t type;
  uint32_t value;
  GWHandle text; /* bytes */
} GW_QRCodeSegment;

/* `reserved` is not looked at. `segments` receives GW_QRCodeSegment. */
OVRA_API void GW_ReadQRCode(const GW_GRImage_struct* image, const GW_ROI* roi,
                            const QRSymbolOptions_struct* symbolOptions,
                            const QRSizeLimits_struct* sizeLimits,
                            const QRSearchSettings_struct* searchSettings, uint32_t reserved,
                            GW_QRMatrixCodeReport* report, GWHandle segments,
                            GW_Error_struct* error);

OVRA_END
