// The classes that windows give the pixels of a colour image. Failures are thrown.
#pragma once

#include <vector>

#include "classification/sessions/colour_session.h"
#include "platform/services/images/scratch_image.h"

namespace Classification {

inline constexpr ColorSegmentationOptions_struct kDefaultSegmentationOptions{
    .windowWidth = 32,
    .windowHeight = 32,
    .windowStep = 4,
    .minRegionArea = 0,
    .maxRegionArea = UINT32_MAX,
    .refineEdges = 0};

struct SegmentationSettings {
  ColorSegmentationOptions_struct options;
  uint32_t maxDistance, minimumScore;
};

// Classes count from 1, in the order of the session's table.
inline constexpr uint16_t kUnknownNumber = 0;

// How the windows of a trained session are compared with each other: kLInfinity, kL1 or kL2.
DistanceMetric WindowMetric(const Session& session);

class WindowClasses {
 public:
  // The image is RGB32 or HSL32, and the settings fit it. The session has at most 65535 classes.
  WindowClasses(const Session& session, const GRImage_struct* image, const ROI_struct* roi,
                const SegmentationSettings& settings);

  // U16, of the image's size; kUnknownNumber outside the region.
  GRImage_struct* numbers() const { return numbers_; }
  // The region's bounds within the image.
  const RectBounds& area() const { return area_; }
  // Whether a window had this number; under a shaped region, whether a pixel of the area had.
  bool Found(size_t number) const { return found_[number]; }

 private:
  class Window;

  void ClassifyGrid();
  void RefineBoundaries(const GRImage_struct* mask);
  void FindNumbersOfPixels();

  const Session& session_;
  SegmentationSettings settings_;
  AutoGRImage colours_, numbers_;
  RectBounds area_;
  std::vector<uint8_t> found_;
};

}  // namespace Classification
