// Edges as the places where the pixels of a path cross a threshold.
#pragma once

#include <span>
#include <vector>

#include "ovra/path_edges.h"
#include "platform/services/images/images.h"

// For one or more pixels inside a grey image. Throws.
std::vector<PointFloat> SimpleEdgeImpl(const GRImage_struct* image,
                                       std::span<const Point_struct> path,
                                       const SimpleEdgeOptions& options);
