/* Colour processing for the graphical environment. */
#pragma once

#include "gw/regions.h"
#include "gw/statistics.h"
#include "gw/types.h"
#include "ovra/colour_histograms.h"
#include "ovra/colour_planes.h"
#include "ovra/colour_selection.h"

OVRA_BEGIN

typedef struct GW_ColorTriple {
  uint8_t plane1, plane2, plane3;
} GW_ColorTriple;

/* Between 0x00RRGGBB and the triples of modes 0 to 3: one value, a list and a table at once. */
OVRA_API void GW_IntegerToColor(uint32_t integer, GWHandle list, GWHandle table, int32_t mode,
                                GW_ColorTriple* colour, GWHandle colourList, GWHandle colourTable,
                                GW_Error_struct* error);
OVRA_API void GW_ColorToInteger(GW_ColorTriple colour, GWHandle list, GWHandle table, int32_t mode,
                                uint32_t* integer, GWHandle integerList, GWHandle integerTable,
                                GW_Error_struct* error);

/* From modes 0 to 3. */
OVRA_API void GW_ColorToRGB(int32_t mode, uint8_t plane1, uint8_t plane2, uint8_t plane3,
                            uint8_t* red, uint8_t* green, uint8_t* blue, GW_Error_struct* error);

/* To any mode. `offset` has no effect. */
OVRA_API void GW_RGBToColor_v2(int32_t mode, uint8_t red, uint8_t green, uint8_t blue,
                               double offset, double whiteX, double whiteY, double whiteZ,
                               double* plane1, double* plane2, double* plane3,
                               GW_Error_struct* error);
OVRA_API void GW_RGBToColor(int32_t mode, uint8_t red, uint8_t green, uint8_t blue, double offset,
                            double* plane1, double* plane2, double* plane3, GW_Error_struct* error);

/* As the C functions of like name. */
OVRA_API void GW_ExtractColorPlanes(const GW_GRImage_struct* image, GW_GRImage_struct* plane1,
                                    GW_GRImage_struct* plane2, GW_GRImage_struct* plane3,
                                    int32_t mode, GW_Error_struct* error);
OVRA_API void GW_ReplaceColorPlane(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   const GW_GRImage_struct* plane1, const GW_GRImage_struct* plane2,
                                   const GW_GRImage_struct* plane3, int32_t mode,
                                   GW_Error_struct* error);
OVRA_API void GW_ColorEqualize(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               int32_t allPlanes, GW_Error_struct* error);
OVRA_API void GW_ColorLookup(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             const GW_GRImage_struct* mask, GWHandle table1, GWHandle table2,
                             GWHandle table3, int32_t mode, GW_Error_struct* error);
OVRA_API void GW_BCGLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                           GW_GRImage_struct* destination, const BCGParameters_struct* options,
                           GW_Error_struct* error);
OVRA_API void GW_ColorBCGLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                                GW_GRImage_struct* destination, const BCGParameters_struct* red,
                                const BCGParameters_struct* green, const BCGParameters_struct* blue,
                                GW_Error_struct* error);

/* One plane as a U8 image. 0 to 2: red, green, blue; 3 to 5: hue, saturation, lightness; 6 and 7:
 * the third plane of modes 2 and 3. */
OVRA_API void GW_ExtractSingleColorPlane(const GW_GRImage_struct* source,
                                         GW_GRImage_struct* destination, int32_t selector,
                                         GW_Error_struct* error);

/* As ovraColorHistogram and its later versions; the white reference is given X first. */
OVRA_API void GW_ColorHistogram(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                int32_t classCount, int32_t mode, GW_HistogramReport* report1,
                                GW_HistogramReport* report2, GW_HistogramReport* report3,
                                GW_Error_struct* error);
OVRA_API void GW_ColorHistogram_v2_Common(const GW_GRImage_struct* image,
                                          const GW_GRImage_struct* mask, int32_t classCount,
                                          int32_t mode, double whiteX, double whiteY, double whiteZ,
                                          const ValueRange* range1, const ValueRange* range2,
                                          const ValueRange* range3, GW_HistogramReport* report1,
                                          GW_HistogramReport* report2, GW_HistogramReport* report3,
                                          GW_Error_struct* error);
OVRA_API void GW_ColorHistogram_v2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                   int32_t classCount, int32_t mode, double whiteX, double whiteY,
                                   double whiteZ, GW_HistogramReport* report1,
                                   GW_HistogramReport* report2, GW_HistogramReport* report3,
                                   GW_Error_struct* error);
OVRA_API void GW_ColorHistogram_v3(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                   int32_t classCount, int32_t mode, double whiteX, double whiteY,
                                   double whiteZ, const ValueRange* range1,
                                   const ValueRange* range2, const ValueRange* range3,
                                   GW_HistogramReport* report1, GW_HistogramReport* report2,
                                   GW_HistogramReport* report3, GW_Error_struct* error);

/* As ovraColorThreshold. */
OVRA_API void GW_ColorThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                const ColorPlaneRange* range1, const ColorPlaneRange* range2,
                                const ColorPlaneRange* range3, uint32_t newValue, int32_t mode,
                                GW_Error_struct* error);

/* Copies the source and paints the selected pixels with 0xAARRGGBB: within the region, or
 * everywhere without one. The destination must name an image. */
OVRA_API void GW_ColorThresholdPreview_v2(const GW_GRImage_struct* source,
                                          GW_GRImage_struct* destination, const GW_ROI* roi,
                                          const ColorPlaneRange* range1,
                                          const ColorPlaneRange* range2,
                                          const ColorPlaneRange* range3, uint32_t colour,
                                          int32_t mode, GW_Error_struct* error);
OVRA_API void GW_ColorThresholdPreview(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination,
                                       const ColorPlaneRange* range1, const ColorPlaneRange* range2,
                                       const ColorPlaneRange* range3, uint32_t colour, int32_t mode,
                                       GW_Error_struct* error);

/* As ovraLearnColor, into an array of double. Of other sensitivities 3 fails and the rest count as
 * 0. */
OVRA_API void GW_ColorLearn(const GW_GRImage_struct* image, int32_t sensitivity, const GW_ROI* roi,
                            int32_t saturation, GWHandle spectrum, GW_Error_struct* error);

/* As ovraMatchColor, into arrays of int32_t that are empty when the matching fails. A flag is 1
 * when its score reaches the minimum. */
OVRA_API void GW_ColorMatch(const GW_GRImage_struct* image, GWHandle spectrum, const GW_ROI* roi,
                            const double* minimumScore, int32_t saturation, GWHandle flags,
                            GWHandle scores, GW_Error_struct* error);

OVRA_END
