// Where between its samples an edge lies that the box filter has found.
#pragma once

#include "gauging/firstgen/profile_edges.h"

// `sample` is the last one of the first box; options.steepness + 1 more follow it in the profile.
// The result counts samples from the start of the profile. Throws.
float LocateProfileEdge(std::span<const float> profile, int sample, bool rising,
                        const ProfileEdgeOptions& options);
