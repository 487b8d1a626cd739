/* Thresholds for the graphical environment; ovra/threshold.h has the rules. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/threshold.h"

OVRA_BEGIN

/* As ovraThreshold: pixels outside the range become 0, those inside newValue or stay. */
OVRA_API void GW_Threshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           const GW_FloatRange* range, float newValue, uint8_t useNewValue,
                           GW_Error_struct* error);

/* As ovraMultithreshold, with an array of ThresholdRange_struct. */
OVRA_API void GW_MultiThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                GWHandle ranges, GW_Error_struct* error);

/* As ovraAutoThreshold3 with two classes; `bounds` comes back as the range of the objects. */
OVRA_API void GW_AutoBThreshold3(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 uint32_t method, uint32_t objectType, float newValue,
                                 GW_FloatRange* bounds, const GW_ROI* roi, GW_Error_struct* error);

/* These find classes and change no image. `ranges` receives a ThresholdRange_struct for each class,
 * and `table` the class of each value; negative values of an I16 image take its upper half.
 *
 * Two classes, with bright objects from `threshold` up. The table has 256 int16_t for a U8 image,
 * and otherwise 2^depth, or 65536 if no depth is recorded or a pixel lies beyond it. */
OVRA_API void GW_AutoBThreshold2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                 uint32_t method, int32_t* threshold, GWHandle table,
                                 GWHandle ranges, GW_Error_struct* error);
OVRA_API void GW_AutoBThreshold(const GW_GRImage_struct* image, uint32_t method, int32_t* threshold,
                                GWHandle table, GWHandle ranges, GW_Error_struct* error);

/* From 2 classes to as many as the table has int32_t: 65536 for 16-bit images, else 256. */
OVRA_API void GW_AutoMThreshold3(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                 int32_t classCount, GWHandle table, GWHandle ranges,
                                 GW_Error_struct* error);
/* The table has 256 int16_t. For a 16-bit image, table and ranges count not in values but in 256
 * equal steps from its least to its greatest value. So do all three calls for a float image. */
OVRA_API void GW_AutoMThreshold2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                 int32_t classCount, GWHandle table, GWHandle ranges,
                                 GW_Error_struct* error);
OVRA_API void GW_AutoMThreshold(const GW_GRImage_struct* image, int32_t classCount, GWHandle table,
                                GWHandle ranges, GW_Error_struct* error);

typedef struct GW_ThresholdWindow {
  int32_t width, height;
} GW_ThresholdWindow;

/* As ovraLocalThreshold2 and ovraLocalThreshold. */
OVRA_API void GW_LocalThreshold2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 const GW_ThresholdWindow* window, double deviationFactor,
                                 double deviationRange, uint32_t method, uint32_t objectType,
                                 float newValue, GW_Error_struct* error);
OVRA_API void GW_LocalThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                const GW_ThresholdWindow* window, double deviationFactor,
                                uint32_t method, uint32_t objectType, float newValue,
                                GW_Error_struct* error);

/* As ovraMagicWand; `seed` is an array of two int32_t, x and y. */
OVRA_API void GW_MagicWand(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           GWHandle seed, float tolerance, int32_t newValue, int32_t connectivity8,
                           GW_Error_struct* error);

OVRA_END
