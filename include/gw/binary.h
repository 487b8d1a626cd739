/* Operators on binary images for the graphical environment; ovra/binary.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraFillHoles. */
OVRA_API void GW_FillHole(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          int connectivity8, GW_Error_struct* error);

/* As ovraRejectBorder. */
OVRA_API void GW_RejectBorder(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              int connectivity8, GW_Error_struct* error);

/* As ovraSizeFilter with 3 x 3 ones. Any size but 0 keeps the small particles. */
OVRA_API void GW_RemoveParticle(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                int connectivity8, int hexagonal, int erosions, int sizeToKeep,
                                GW_Error_struct* error);

/* As ovraSkeleton. */
OVRA_API void GW_Skeleton(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          int method, GW_Error_struct* error);

/* As ovraDanielssonDistance. */
OVRA_API void GW_Danielsson(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GW_Error_struct* error);

/* As ovraSimpleDistance with 3 x 3 ones. */
OVRA_API void GW_Distance(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          int hexagonal, GW_Error_struct* error);

/* As ovraSegmentation. */
OVRA_API void GW_Segmentation(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              GW_Error_struct* error);

/* As ovraSeparation. The element is a two-dimensional array of int32_t, and has no default. */
OVRA_API void GW_Separation(GW_GRImage_struct* source, GW_GRImage_struct* destination, int erosions,
                            int hexagonal, GWHandle element, GW_Error_struct* error);

/* As ovraWatershedTransform. */
OVRA_API void GW_WatershedTransform(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    int connectivity8, int32_t* zoneCount, GW_Error_struct* error);

/* As ovraFindCircles; `circles` is an array of DetectedCircle_struct. */
OVRA_API void GW_FindCircles(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             float minimumRadius, float maximumRadius, int32_t* count,
                             GWHandle circles, GW_Error_struct* error);

OVRA_END
