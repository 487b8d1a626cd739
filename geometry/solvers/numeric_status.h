// The solvers' own status codes. They reach the callers of the exported functions as they are.
#pragma once

#include "platform/services/status.h"

inline constexpr Status kNumericOutOfMemory{-20001};
inline constexpr Status kNumericEmptyInput{-20003};
inline constexpr Status kNumericCountBelowOne{-20021};
inline constexpr Status kNumericTooFewObservations{-20037};
inline constexpr Status kNumericSingularMatrix{-20041};
inline constexpr Status kNumericBadSelector{-20061};
inline constexpr Status kNumericNoConvergence{-20062};
inline constexpr Status kNumericNotFinite{-20068};
inline constexpr Status kNumericNotPositiveDefinite{-20071};
inline constexpr Status kNumericNegativeOrder{-20103};
inline constexpr Status kNumericMedianOfNaN{-20104};
inline constexpr Status kNumericOrderLimited{20031};  // a warning: the results are valid

// StatusOf for the routines that report exhausted memory with the code above.
template <class Body>
Status NumericStatusOf(Body&& body) noexcept {
  const Status status = StatusOf(body);
  return status == kOutOfMemory ? kNumericOutOfMemory : status;
}
