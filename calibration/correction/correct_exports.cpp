/*
 * Offers the correction through two calling conventions that differ in argument order and in how
 * the fill arrives, both ending in CorrectCalibratedImageImpl.
 */
#include <bit>

#include "calibration/correction/correct.h"
#include "frame/calls/export.h"
#include "gw/calibration.h"

// The fill is passed on in both its readings, grey and colour; the resampler uses the one that
// fits the image type.
extern "C" int ovraCorrectCalibratedImage(GRImage_struct* destination, const GRImage_struct* source,
                                          PixelValue fill, uint32_t interpolation,
                                          const ROI_struct* roi) {
  return CCall(40189, {Read(source), Write(destination)}, [&] {
    return CorrectCalibratedImageImpl(source, destination, roi, fill.grey,
                                      std::bit_cast<uint32_t>(fill.rgb), interpolation);
  });
}

// An empty destination struct corrects the source in place. An empty region, which also stands in
// for a missing one, sets no limit.
extern "C" void GW_CorrectCalibratedImage(const GW_GRImage_struct* source,
                                          GW_GRImage_struct* destination, const GW_ROI* roi,
                                          float greyFill, uint32_t colourFill,
                                          uint32_t interpolation, GW_Error_struct* error) {
  GWCall(40176, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return CorrectCalibratedImageImpl(from, to, AutoROI::OrEmpty(roi), greyFill, colourFill,
                                      interpolation);
  });
}
