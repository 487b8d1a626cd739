// Grades run from 0 to 4, the best.
#pragma once

#include "codes/matrix/sampling/sampling_images.h"

namespace DataMatrixGrading {

inline constexpr uint32_t kBestGrade = 4;

// For the grades 4, 3, 2 and 1.
using GradeLimits = std::array<float, kBestGrade>;

inline uint32_t GradeAtLeast(float value, const GradeLimits& limits) {
  return uint32_t(std::ranges::count_if(limits, [&](float limit) { return value >= limit; }));
}
inline uint32_t GradeAtMost(float value, const GradeLimits& limits) {
  return uint32_t(std::ranges::count_if(limits, [&](float limit) { return value <= limit; }));
}

inline float Fraction(int64_t part, int64_t whole) { return float(double(part) / double(whole)); }

inline int CountBelow(std::span<const uint32_t> grades, uint32_t level) {
  return int(std::ranges::count_if(grades, [&](uint32_t grade) { return grade < level; }));
}

// gradeAt(level) grades the damage if all that is graded below the level were lost. No level gives
// more than itself, and the best level counts.
uint32_t BestOverLevels(auto gradeAt) {
  uint32_t best = 0;
  for (uint32_t level = 1; level <= kBestGrade; ++level)
    best = std::max(best, std::min(gradeAt(level), level));
  return best;
}

// By the share of `capacity` that the losses leave.
inline uint32_t GradeFromModuleGrades(std::span<const uint32_t> grades, int capacity,
                                      const GradeLimits& limits) {
  return BestOverLevels([&](uint32_t level) {
    return GradeAtLeast(Fraction(capacity - CountBelow(grades, level), capacity), limits);
  });
}

// What the modulation of a module is measured against, in the values of a LevelGrid.
struct ModulationReference {
  int32_t globalThreshold;       // the darkest light value
  double lightReach, darkReach;  // how far from it a modulation of 1 lies

  bool IsLight(int32_t value) const { return value >= globalThreshold; }
  uint32_t ModuleModulationGrade(int32_t value) const {
    const double reach = IsLight(value) ? lightReach : darkReach;
    return GradeAtLeast(float(std::abs(value - globalThreshold) / reach), {0.5f, 0.4f, 0.3f, 0.2f});
  }
};

}  // namespace DataMatrixGrading
