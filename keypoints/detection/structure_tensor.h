// Maxima of a measure of the structure tensor in a U8, I16 or U16 image. Their positions are the
// centroids of the measure over 3 x 3 pixels, and their strengths the measure itself.
#pragma once

#include <optional>

#include "keypoints/detection/detection.h"

namespace Detection {

// The local maxima above `floor`, which is not negative, row by row and at least 2 pixels inside.
Corners FindTensorMaxima(const GRImage_struct* image, CornerResponse_enum measure, int windowSize,
                         float floor);

// The greatest measure within 2 pixels of `centre`, under a window of 3.
std::optional<Corner> FindTensorMaximumNear(const GRImage_struct* image,
                                            CornerResponse_enum measure, Point_struct centre);

}  // namespace Detection
