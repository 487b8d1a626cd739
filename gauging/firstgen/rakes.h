// The first-generation search along the lines of a rectangle, or the spokes or arcs of an annulus.
// Everything throws.
#pragma once

#include "gauging/firstgen/profile_edges.h"
#include "ovra/rakes_v1.h"
#include "platform/services/regions/roi.h"

struct ProfileRakeSettings {
  ProfileEdgeOptions edge;
  int32_t selection, direction;  // beyond its range, each means the nearest value
  double spacing;                // pixels, or degrees between spokes; 0 or less is 1
};

// The paths that were searched, and the edges of each.
template <class Path>
struct SearchedPaths {
  std::vector<Path> paths;
  std::vector<std::vector<PointFloat>> edges;
};

SearchedPaths<SearchLine> RakeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                   const ProfileRakeSettings& settings);
SearchedPaths<SearchLine> SpokeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                    const ProfileRakeSettings& settings);
// The paths are radii.
SearchedPaths<int32_t> ConcentricRakeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                          const ProfileRakeSettings& settings);
