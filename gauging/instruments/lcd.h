// Seven-segment displays in grey images. Everything throws.
#pragma once

#include <string>
#include <vector>

#include "ovra/instruments.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

struct LCDReading {
  std::string text;
  double value = 0;
  std::vector<uint32_t> segments;  // as LCDReport::segmentInfo
};

// One digit for each contour.
LCDReading ReadLCDImpl(const GRImage_struct* image, const ROI_struct* roi,
                       const LCDOptions& options);
// The first contour alone, never with a sign.
LCDReading ReadSingleDigitImpl(const GRImage_struct* image, const ROI_struct* roi,
                               const LCDOptions& options);

// A rectangle for each digit within the region's rectangle; none where no display is found.
AutoROI CalibrateLCDImpl(const GRImage_struct* image, const ROI_struct* roi,
                         const LCDOptions& options);
