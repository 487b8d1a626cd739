// Pairs of edges along a path, at a given distance.
#pragma once

#include "gauging/firstgen/profile_edges.h"

struct CaliperPair {
  size_t firstIndex, secondIndex;  // among all edges of the path
  CaliperReport report;
};

// In the order of their first and then of their second edges. An unknown pattern is
// kBadEdgePolarity. Throws.
std::vector<CaliperPair> CaliperToolImpl(const GRImage_struct* image,
                                         std::span<const Point_struct> path,
                                         const ProfileEdgeOptions& edgeOptions,
                                         const CaliperOptions& options);
