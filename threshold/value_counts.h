#pragma once

#include "operators/statistics/histogram.h"
#include "platform/services/images/pixel_types.h"

// A histogram with a bin for each value of the image's integer type.
struct ValueCounts {
  explicit ValueCounts(const GRImage_struct* image, const GRImage_struct* mask = nullptr) {
    ForIntegerType(image->type, [&]<class P>(P) {
      using T = ValueOf<P>;
      lowest = kLowest<T>;
      ThrowIfError(ComputeHistogramImpl(image, mask, kHighest<T> - lowest + 1,
                                        {kLowest<T>, kHighest<T>}, report));
    });
  }

  std::span<int32_t> bins() { return report.histogram; }

  int lowest = 0;  // the value of bin 0
  HistogramReport report;
};
