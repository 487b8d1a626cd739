// The edge search of the first generation: the difference of two boxes that move along a path.
#pragma once

#include <span>
#include <vector>

#include "gw/path_edges.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/images.h"

// As in EdgeOptions_v1, but the last two are counted as the graphical environment counts them.
struct ProfileEdgeOptions {
  static constexpr int32_t kQuadratic = 1, kCubicSpline = 2, kDerivativePeak = 3;

  int32_t contrast, width, steepness, interpolation, subpixelFactor;

  static ProfileEdgeOptions Of(const GW_EdgeParameters& edge, const GW_SubpixelSettings& subpixel) {
    return {edge.contrast, edge.width, edge.steepness, subpixel.interpolation, subpixel.factor};
  }
  static ProfileEdgeOptions Of(const EdgeOptions_v1& options) {
    const auto oneLess = [](int64_t code) { return Saturate<int32_t>(code - 1); };
    return {options.contrast, options.width, options.steepness, oneLess(options.interpolation),
            oneLess(options.subpixelFactor)};
  }

  void CheckInterpolation() const {
    ThrowUnless(interpolation >= kQuadratic && interpolation <= kDerivativePeak,
                kBadEdgeInterpolation);
  }
};

// The edge tool, the caliper and the concentric rake search no shorter one.
inline constexpr size_t kShortestEdgePath = 5;

// The edges of a grey image along pixels inside it, for a checked interpolation. `selection` is an
// EdgeSelection_enum, or means the nearest one. Throws.
std::vector<EdgeReport_v1> FindProfileEdges(const GRImage_struct* image,
                                            std::span<const Point_struct> path,
                                            const ProfileEdgeOptions& options, int32_t selection);

// The same with all checks; a path whose ends are neighbours is searched across the joint.
std::vector<EdgeReport_v1> EdgeTool2Impl(const GRImage_struct* image,
                                         std::span<const Point_struct> path,
                                         const ProfileEdgeOptions& options, int32_t selection);
