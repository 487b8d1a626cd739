/*
 * Exports the reader to callers in C and to the graphical host, both through shared call helpers.
 * Each call makes its own DataMatrixReader1.
 */
#include "codes/matrix/datamatrix/first/reader.h"
#include "codes/matrix/entry/calls.h"

namespace {

// Stands in when a C caller passes null for the options. The host entry does without it and hands
// its pointer on unchanged.
constexpr Code2DReadOptions kDefaults{OVRA_CODE2D_SEARCH_FIRST, OVRA_CODE2D_EITHER_POLARITY,
                                      /*wideLocate=*/0, /*rectangular=*/0, OVRA_CODE2D_ANY_ECC};

}  // namespace

extern "C" Code2DReport_struct* ovraReadDataMatrixBarcode(
    const GRImage_struct* image, const ROI_struct* roi, const DataMatrixReadOptions_struct* options,
    uint32_t* count) {
  return Code2DCall(476, DataMatrixReader1(), image, roi, options ? *options : kDefaults, count);
}

extern "C" void GW_ReadDataMatrixBarcode(const GW_GRImage_struct* image, const GW_ROI* roi,
                                         const DataMatrixReadOptions_struct* options,
                                         uint32_t* count, GWHandle reports,
                                         GW_Error_struct* error) {
  GWCode2DCall(414, DataMatrixReader1(), image, roi, options, count, reports, error);
}
