/*
 * Offers the PDF417 reader to C callers in two forms: one returns the reports, the other takes a
 * handle for them and an error struct. Both pass a new PDF417Reader to a shared call.
 */
#include "gw/pdf417.h"

#include "codes/matrix/entry/calls.h"
#include "codes/matrix/pdf417/reader.h"

namespace {

// Only the search mode is left to the caller; the rest is set here, alike for both functions.
Code2DReadOptions OptionsFor(uint32_t searchMode) {
  return {.searchMode = searchMode,
          .polarity = OVRA_CODE2D_DARK_ON_LIGHT,
          .wideLocate = 0,
          .rectangular = 0,
          .eccKind = OVRA_CODE2D_ANY_ECC};
}

}  // namespace

extern "C" Code2DReport_struct* ovraReadPDF417Barcode(const GRImage_struct* image,
                                                      const ROI_struct* roi, uint32_t searchMode,
                                                      uint32_t* count) {
  return Code2DCall(497, PDF417Reader(), image, roi, OptionsFor(searchMode), count);
}

extern "C" void GW_ReadPDF417Barcode(const GW_GRImage_struct* image, const GW_ROI* roi,
                                     uint32_t searchMode, uint32_t* count, GWHandle reports,
                                     GW_Error_struct* error) {
  const Code2DReadOptions options = OptionsFor(searchMode);
  GWCode2DCall(427, PDF417Reader(), image, roi, &options, count, reports, error);
}
