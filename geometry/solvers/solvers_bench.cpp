/*
 * Times the matrix product, the inverse, the eigenvalue solver and the weighted least-squares fit.
 * Inputs are built before the timed loop, so their cost is not counted. Sizes or the algorithm
 * come from the benchmark arguments.
 */
#include <benchmark/benchmark.h>

#include "geometry/solvers/eigen.h"
#include "geometry/solvers/least_squares.h"
#include "geometry/solvers/svd.h"
#include "testing/matrices.h"

namespace {

void BM_MultiplyMatrices(benchmark::State& state) {
  const int n = int(state.range(0));
  DenseMatrix a = RandomMatrix(n, n), product(n, n);
  for (auto _ : state) MultiplyMatrices(product, a, a);
  // Counts n^3 multiply-adds per product, which makes the rates for 3, 6 and 200 comparable.
  state.SetItemsProcessed(state.iterations() * n * n * n);
}
BENCHMARK(BM_MultiplyMatrices)->Arg(3)->Arg(6)->Arg(200);

void BM_InvertMatrix(benchmark::State& state) {
  DenseMatrix a = RandomMatrix(int(state.range(0)), int(state.range(0)));
  // Inverts in place, so each round works on the result of the last one, and the input alternates
  // between the matrix and its inverse, up to rounding.
  for (auto _ : state) benchmark::DoNotOptimize(InvertMatrix(a));
}
BENCHMARK(BM_InvertMatrix)->Arg(3)->Arg(6);

void BM_SolveEigenproblem(benchmark::State& state) {
  const DenseMatrix a = RandomMatrix(6, 6);
  std::complex<double> values[6], vectors[36];
  for (auto _ : state) benchmark::DoNotOptimize(SolveEigenproblem(values, vectors, a));
}
BENCHMARK(BM_SolveEigenproblem);

void BM_WeightedLeastSquaresFit(benchmark::State& state) {
  const DenseMatrix design = RandomMatrix(2000, 10), y = RandomMatrix(2000, 1, 2);
  // The argument is the numeric value of the enumerator, so renumbering the enumeration changes
  // what is measured.
  const auto algorithm = LeastSquaresAlgorithm(state.range(0));
  double x[10];
  for (auto _ : state)
    benchmark::DoNotOptimize(WeightedLeastSquaresFit({design, y.elements()}, algorithm, {x}));
}
BENCHMARK(BM_WeightedLeastSquaresFit)->Arg(0)->Arg(2)->Arg(5);

}  // namespace
