/* Morphology for the graphical environment; ovra/morphology.h and ovra/reconstruction.h have the
 * rules. An element is a two-dimensional array of int32_t, and has no default. */
#pragma once

#include "gw/regions.h"

OVRA_BEGIN

/* As ovraMorphology and ovraGrayMorphology2. An operation below 0 is 0, and one above 12 is 12.
 * `count` repeats a dilation or an erosion; below 1 these copy the source. */
OVRA_API void GW_Morphology(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GWHandle element, int hexagonal, int operation, GW_Error_struct* error);
OVRA_API void GW_Morphology_v2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               GWHandle element, int hexagonal, int operation, int count,
                               GW_Error_struct* error);
OVRA_API void GW_GrayMorphology(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                GWHandle element, int hexagonal, int operation,
                                GW_Error_struct* error);
OVRA_API void GW_GrayMorphology_v2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   GWHandle element, int hexagonal, int operation, int count,
                                   GW_Error_struct* error);

/* As ovraMorphologyReconstruct and ovraGrayMorphologyReconstruct. `points` is an array of
 * PointFloat. The marker and the region are optional. */
OVRA_API void GW_MorphologyReconstruct(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination,
                                       const GW_GRImage_struct* marker, GWHandle points,
                                       const GW_ROI* roi, uint32_t connectivity, uint32_t operation,
                                       GW_Error_struct* error);
OVRA_API void GW_GrayMorphologyReconstruct(const GW_GRImage_struct* source,
                                           GW_GRImage_struct* destination,
                                           const GW_GRImage_struct* marker, GWHandle points,
                                           const GW_ROI* roi, GWHandle element, uint32_t operation,
                                           GW_Error_struct* error);

OVRA_END
