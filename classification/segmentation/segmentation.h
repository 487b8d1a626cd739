// Labels the pixels of a colour image with the classes of a colour session;
// ovra/colour_classifier.h has the rules. Failures are thrown.
#pragma once

#include <string>

#include "classification/segmentation/window_classes.h"

namespace Classification {

struct ClassLabel {
  std::string className;  // empty for unknown pixels
  uint32_t label = 0;
};

// Returns the labels that were found. `labelImage` may be the source, and a refused call leaves it
// as it was.
std::vector<ClassLabel> SegmentByColour(const Session& session, const GRImage_struct* source,
                                        GRImage_struct* labelImage, const ROI_struct* roi,
                                        std::span<const ClassLabel> labels,
                                        const SegmentationSettings& settings);

// `mode` is a SegmentationDistanceMode_enum.
int32_t ProposeMaxDistance(const Session& session, const ColorSegmentationOptions_struct& options,
                           uint32_t mode);

}  // namespace Classification
