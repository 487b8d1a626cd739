// Making and comparing dense matrices in tests and benchmarks.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/solvers/matrix.h"

// Elements from -1 to 1.
inline DenseMatrix RandomMatrix(int rows, int columns, unsigned seed = 1) {
  std::mt19937 random(seed);
  DenseMatrix matrix(rows, columns);
  for (double& value : matrix.elements()) value = double(random()) / 0x80000000 - 1;
  return matrix;
}

inline testing::AssertionResult NearValues(std::span<const double> actual,
                                           std::span<const double> expected, double tolerance) {
  if (actual.size() != expected.size()) return testing::AssertionFailure() << "sizes differ";
  for (size_t i = 0; i < actual.size(); ++i) {
    if (std::abs(actual[i] - expected[i]) <= tolerance) continue;
    return testing::AssertionFailure()
           << "element " << i << " is " << actual[i] << ", off by " << actual[i] - expected[i];
  }
  return testing::AssertionSuccess();
}

inline testing::AssertionResult NearMatrix(const DenseMatrix& actual, const DenseMatrix& expected,
                                           double tolerance) {
  if (actual.rows() != expected.rows()) return testing::AssertionFailure() << "shapes differ";
  return NearValues(actual.elements(), expected.elements(), tolerance);
}
