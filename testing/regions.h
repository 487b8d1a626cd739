// Regions for tests.
#pragma once

#include <vector>

#include "platform/services/regions/roi_pixels.h"
#include "testing/images.h"

// Builds regions from short lists of contours and turns them into what a test can compare or pass
// on: a mask image, plain vectors of words, or a GW_ROI. RegionOf adds the contours in list order,
// and its result can go to MaskOf or HostRegion. Each status on the way is handed to ThrowIfError,
// so a test need not look at it.
struct TestContour {
  uint32_t kind;
  std::vector<int32_t> words;
  bool excluded = false;
};

// RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 9, 9}}, {OVRA_CONTOUR_OVAL, {2, 2, 7, 7}, true}})
inline AutoROI RegionOf(const std::vector<TestContour>& contours) {
  AutoROI roi;
  for (const auto& [kind, words, excluded] : contours) {
    ThrowIfError(AddROIContour(roi, kind, words));
    // The contour just added is the region's last, so its flag has to be set before the next one
    // is added.
    roi->last->excluded = excluded;
  }
  return roi;
}

// 1 on the region, 0 elsewhere.
inline TestImage MaskOf(const ROI_struct* roi, int width = kSizeOfRegion,
                        int height = kSizeOfRegion) {
  TestImage mask;
  ThrowIfError(ROIToMaskImpl2(mask, width, height, roi, 1, 0));
  return mask;
}

inline std::vector<int32_t> WordsOf(const ROIContour_struct* contour) {
  const auto words = ContourWords(contour);
  return {words.begin(), words.end()};
}
inline std::vector<int32_t> WordsOf(const RectBounds& bounds) {
  return {bounds.left, bounds.top, bounds.right, bounds.bottom};
}
// x, y, x, y, ...
inline std::vector<int32_t> WordsOf(std::span<const Point_struct> points) {
  std::vector<int32_t> words;
  for (const auto [x, y] : points) words.insert(words.end(), {x, y});
  return words;
}

// Owns a region in the host's form and converts to what a GW_ function takes.
class HostRegion {
 public:
  explicit HostRegion(const ROI_struct* roi) { ThrowIfError(ConvertToGWROI(roi, &region_)); }
  ~HostRegion() { (void)DisposeGWROI(&region_); }
  // A copy would dispose of the same region a second time.
  HostRegion(const HostRegion&) = delete;

  operator GW_ROI*() { return &region_; }

 private:
  GW_ROI region_{};
};
