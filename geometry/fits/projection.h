// Projective mappings between two planes, estimated from pairs of points.
#pragma once

#include <array>
#include <span>

#include "geometry/solvers/matrix.h"
#include "ovra/types.h"
#include "platform/function_ref.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/status.h"

// 3 x 3, row after row; any multiple stands for the same mapping.
using ProjectiveMatrix = std::array<double, 9>;

KERNEL_INLINE PointDouble Project(const ProjectiveMatrix& m, PointDouble p) {
  const double w = m[6] * p.x + m[7] * p.y + m[8];
  return {(m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w};
}

struct PerspectiveMapping {
  ProjectiveMatrix G;  // first points to second points: pixels to the plane
  ProjectiveMatrix H;  // its inverse, with H[8] = 1
};

// The least-squares mapping of two lists of one length. Fewer than four pairs, or a result that
// cannot be inverted, give kCalibrationTooFewPoints or kNoSolution and leave `mapping` alone. How
// well the result fits is not checked: coinciding points can give an arbitrary one.
Status EstimateProjectionFromPointPairs(std::span<const PointDouble> first,
                                        std::span<const PointDouble> second,
                                        PerspectiveMapping& mapping);

// The same with another solver of A x = b, whose rows 2 i and 2 i + 1 are the two coordinates of
// first point i. Failures are thrown.
using LinearSolver = FunctionRef<void(ConstMatrixView, std::span<const double>, std::span<double>)>;
PerspectiveMapping EstimateProjectionWith(LinearSolver solve, std::span<const PointDouble> first,
                                          std::span<const PointDouble> second);
