// Grey-level statistics of the labelled regions of an image.
#pragma once

#include "calibration/view/view.h"
#include "frame/objects/typed_array.h"
#include "ovra/quantify.h"
#include "platform/services/images/images.h"

using QuantifyReport = RegionStatistics_struct;

struct QuantifyReport2 : QuantifyReport {
  int32_t calibrationValid;  // 1 when the area can be relied on
};

// `labels` is a U8, I16 or U16 image at its offset, read as unsigned; 0 is the background. Region
// k is that of label k + 1, up to the largest label; one without pixels has numbers of 0. `global`
// is about all regions together, or about the whole image when `labels` is null; without pixels its
// mean and deviation are NaN.
//
// Areas are in the image's unit if it has one, else in pixels.
Status QuantifyRegionsImpl(const GRImage_struct* image, const GRImage_struct* labels,
                           QuantifyReport& global, TypedArray1D<QuantifyReport>& regions);
// Areas are those of the image's calibration if it has one, else in pixels. When `labels` shows no
// region, the global extremes are NaN too; an empty image without labels gives 0, not NaN.
Status Quantify2Impl(const GRImage_struct* image, const GRImage_struct* labels,
                     QuantifyReport2& global, TypedArray1D<QuantifyReport2>& regions);
// The same with a calibration that need not be the image's.
Status Quantify2Impl(const GRImage_struct* image, const GRImage_struct* labels,
                     const ImageCalibrationView& view, QuantifyReport2& global,
                     TypedArray1D<QuantifyReport2>& regions);
