/* Dials and displays for the graphical environment; see ovra/instruments.h. */
#pragma once

#include "gw/regions.h"
#include "ovra/instruments.h"

OVRA_BEGIN

/* The lines are arrays of two Point_struct. `arc` and `circle`, of which it is a part, receive
 * PointFloat. */
OVRA_API void GW_GetMeter(GWHandle startLine, GWHandle endLine, PointFloat* base, GWHandle arc,
                          GWHandle circle, GW_Error_struct* error);
OVRA_API void GW_GetMeter2(const PointFloat* base, const PointFloat* start, const PointFloat* end,
                           PointFloat* baseOut, GWHandle arc, GW_Error_struct* error);
OVRA_API void GW_ReadMeter(const GW_GRImage_struct* image, const PointFloat* base, GWHandle arc,
                           uint32_t needleMode, PointFloat* needleEnd, double* percentage,
                           GW_Error_struct* error);

/* 1 for a lit segment, in the order of the bits of LCDReport. */
typedef struct GW_LCDSegments {
  uint8_t lit[7];
} GW_LCDSegments;

OVRA_API void GW_CalibrateLCD(const GW_GRImage_struct* image, const GW_ROI* roi, uint32_t mode,
                              float threshold, GW_ROI* digits, GW_Error_struct* error);
/* `segments` receives GW_LCDSegments. In `value`, a blank digit is 0 and the first point counts. */
OVRA_API void GW_ReadLCD(const GW_GRImage_struct* image, const GW_ROI* roi, uint32_t mode,
                         float threshold, uint32_t signOption, uint32_t decimalPointOption,
                         GWHandle text, double* value, GWHandle segments, GW_Error_struct* error);
/* Reads the first contour alone. */
OVRA_API void GW_ReadSingleDigitLCD(const GW_GRImage_struct* image, const GW_ROI* roi,
                                    uint32_t mode, float threshold, uint32_t decimalPointOption,
                                    GWHandle text, float* value, GW_LCDSegments* segments,
                                    GW_Error_struct* error);

OVRA_END
