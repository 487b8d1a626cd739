// Histograms of grey images, in classes of equal width.
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"
#include "operators/statistics/pixel_range.h"
#include "ovra/statistics.h"

// All numbers are 0 when no pixel was counted.
struct HistogramReport {
  TypedArray1D<int32_t> histogram;
  float min = 0, max = 0;      // of the counted pixels
  float start = 0, width = 0;  // where the first class begins, and the width of each
  float mean = 0, stdDev = 0;
  int32_t numPixels = 0;

  auto Arrays() { return std::tie(histogram); }
};

// `result` takes over the counts.
inline void MoveToCaller(HistogramReport& report, HistogramReport_struct& result) {
  result = {nullptr,      0,           report.min,    report.max,      report.start,
            report.width, report.mean, report.stdDev, report.numPixels};
  result.histogram = report.histogram.DetachToCaller(&result.classCount).release();
}

// Counts the pixels within `range`, ends included, that lie under the U8 mask if there is one.
//
// On integer images the range loses its fractions and is limited to the type's. On U8 images a
// maximum of 0 means 255; on the others (0, 0) means the range of the pixels. There is at least one
// class, and a U8 image has at most 256.
Status ComputeHistogramImpl(const GRImage_struct* image, const GRImage_struct* mask,
                            int32_t classCount, PixelValueRange range, HistogramReport& report);
