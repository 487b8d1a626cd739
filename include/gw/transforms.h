/* Geometric operators; ovra/transforms.h tells what they do. A fill comes twice: as a number for
 * grey images, and as the four bytes of a pixel for colour images, which must be given for grey
 * ones too. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/transforms.h"

OVRA_BEGIN

/* The last five fields of View3DSetup_struct. */
typedef struct View3DAppearance {
  float alpha, beta;
  int32_t border, background;
  uint32_t plane;
} View3DAppearance;

typedef struct GW_Annulus {
  Point_struct centre;
  int32_t innerRadius, outerRadius;
  float startAngle, endAngle; /* degrees, counter-clockwise */
} GW_Annulus;

/* As ovraRotate and ovraRotate2; any method but 0 is bilinear. */
OVRA_API void GW_Rotate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        float angle, float greyFill, const void* colourFill, uint32_t method,
                        GW_Error_struct* error);
OVRA_API void GW_Rotate_v2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           float angle, float greyFill, const void* colourFill, uint32_t method,
                           int32_t keepSize, GW_Error_struct* error);

/* As ovraShift. */
OVRA_API void GW_Shift(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                       int32_t xShift, int32_t yShift, float greyFill, const void* colourFill,
                       GW_Error_struct* error);

/* As ovraFlip. */
OVRA_API void GW_Symmetry(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          uint32_t axis, GW_Error_struct* error);

/* As ovraUnwrapImage. */
OVRA_API void GW_UnwrapImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             const GW_Annulus* annulus, uint32_t orientation, uint32_t method,
                             GW_Error_struct* error);

/* As ovraExtractTetragon, with an array of at least four PointFloat or with a region. The options
 * must be given. */
OVRA_API void GW_ExtractTetragonPointArray(const GW_GRImage_struct* source,
                                           GW_GRImage_struct* destination, GWHandle corners,
                                           const ExtractTetragonOptions* options,
                                           GW_Error_struct* error);
OVRA_API void GW_ExtractTetragonRoi(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    const GW_ROI* roi, const ExtractTetragonOptions* options,
                                    GW_Error_struct* error);

/* As ovraView3D, but a direction above 3 draws only the background, and a plane above 3 flat bars.
 * `appearance` may be NULL. */
OVRA_API void GW_3DView(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        int32_t sizeReduction, int32_t maxHeight, uint32_t direction,
                        const View3DAppearance* appearance, GW_Error_struct* error);

OVRA_END
