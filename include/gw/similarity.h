/* Similarity and shape matching for the graphical environment; ovra/similarity.h has the rules. */
#pragma once

#include "gw/types.h"
#include "ovra/similarity.h"

OVRA_BEGIN

/* As ovraNormalSSIM and ovraFastSSIM. No map is made when `map` names no image. */
OVRA_API void GW_NormalSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components, GW_Error_struct* error);
OVRA_API void GW_FastSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* map, int32_t windowSize, double* score,
                          SSIMComponents* components, GW_Error_struct* error);

/* ShapeReport2_struct with the environment's rectangle. */
typedef struct ShapeMatchReport2 {
  RectBounds bounds;
  PointFloat centroid;
  int32_t size;
  double score;
} ShapeMatchReport2;

/* As ovraMatchShape2. `reports` is an array of ShapeMatchReport2. */
OVRA_API void GW_ShapeMatch2(GW_GRImage_struct* source, const GW_GRImage_struct* templateImage,
                             GW_GRImage_struct* destination, int32_t connectivity8,
                             double tolerance, int32_t scaleInvariant, int32_t* matchCount,
                             GWHandle reports, GW_Error_struct* error);

OVRA_END
