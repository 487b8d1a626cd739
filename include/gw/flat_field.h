/* Flat fields for the graphical environment; ovra/flat_field.h has the rules. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/flat_field.h"

OVRA_BEGIN

/* As ovraFlatFieldCorrection. Without a flat field only the dark image is subtracted, everywhere
 * and from any type that GW_Subtract takes; by row, one of another width fails with the code -1. */
OVRA_API void GW_FlatFieldCorrection(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination,
                                     const GW_GRImage_struct* flatField,
                                     const GW_GRImage_struct* dark, const GW_ROI* roi, float scale,
                                     uint32_t byRow, uint32_t storeTable, GW_Error_struct* error);

typedef struct GW_FlatFieldModelParameters {
  int32_t reserved;
  FlatFieldModelParameters_struct model;
} GW_FlatFieldModelParameters;

/* As ovraEstimateFlatFieldModel. */
OVRA_API void GW_ComputeFlatFieldImageModel(const GW_GRImage_struct* source,
                                            GW_GRImage_struct* model, const GW_GRImage_struct* mask,
                                            const GW_FlatFieldModelParameters* parameters,
                                            const FlatFieldRejectionOptions_struct* rejection,
                                            const GW_ROI* roi, GW_Error_struct* error);

typedef struct FlatFieldModelCoefficients {
  /* double: of 1, u, v, u^2, u v, v^2, u^3, u^2 v, u v^2 and v^3, where u = (x - width / 2) / 1000
   * and v = (y - height / 2) / 1000, the halves rounded down */
  GWHandle coefficients;
  int32_t width, height; /* of the source */
} FlatFieldModelCoefficients;

/* The same fit as numbers, always of order 3. With medianFlag above 0, `median` receives the middle
 * one of the distinct values of the model's image; below 0 it receives 0. */
OVRA_API void GW_ComputeFlatFieldModelCoefficients(
    const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
    const GW_FlatFieldModelParameters* parameters,
    const FlatFieldRejectionOptions_struct* rejection, int32_t medianFlag,
    FlatFieldModelCoefficients* coefficients, int32_t* median, GW_Error_struct* error);

OVRA_END
