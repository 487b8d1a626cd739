/*
 * Checks eigenvalues and eigenvectors mostly by their defining equation, so that no reference
 * solution is needed, and by exact results for a few small matrices. Both entry points are used,
 * with and without vectors.
 */
#include "geometry/solvers/eigen.h"

#include "testing/matrices.h"

namespace {

using Complex = std::complex<double>;
using Complexes = std::vector<Complex>;

// Each column v must satisfy a v = value * v element by element, and the values must add up to the
// trace of `a`. Asking for vectors must not change a single bit of the values.
void ExpectEigensystem(const DenseMatrix& a, double tolerance) {
  const int n = a.rows();
  Complexes values(n), valuesAlone(n), elements(n * n);
  ASSERT_EQ(SolveEigenproblem(values, elements, a), kSuccess);
  ASSERT_EQ(SolveEigenHessenbergQR(a, valuesAlone), kSuccess);
  EXPECT_EQ(values, valuesAlone);
  const MatrixSpan vectors(elements.data(), n, n);
  Complex trace = 0;
  for (int j = 0; j < n; ++j) {
    trace += values[j] - a(j, j);
    // Only a positive imaginary part looks at the next value, which is then its conjugate.
    EXPECT_TRUE(values[j].imag() <= 0 || values[j + 1] == conj(values[j]));
    bool hasOne = false;
    for (int i = 0; i < n; ++i) {
      Complex difference = -values[j] * vectors(i, j);
      for (int k = 0; k < n; ++k) difference += a(i, k) * vectors(k, j);
      EXPECT_LE(abs(difference), tolerance) << "row " << i << " of vector " << j;
      EXPECT_LE(abs(vectors(i, j)), 1 + 1e-15);
      hasOne |= vectors(i, j) == 1.0;
    }
    EXPECT_TRUE(hasOne);
  }
  EXPECT_LE(abs(trace), tolerance);
}

}  // namespace

TEST(Eigenproblem, SolvesDenseAndSparseMatrices) {
  for (unsigned seed = 0; seed < 2000 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    DenseMatrix a = RandomMatrix(1 + seed % 9, 1 + seed % 9, seed);
    if (seed % 2)  // rows that can be isolated
      for (double& value : a.elements()) value = std::abs(value) < 0.7 ? 0 : value;
    ExpectEigensystem(a, 1e-11);
  }
}

TEST(Eigenproblem, SolvesAwkwardMatrices) {
  // With a zero matrix nothing is rounded, hence the tolerance 0.
  ExpectEigensystem(DenseMatrix(3, 3), 0);
  // The only eigenvector is (1, 0). The second solution divides by about 1e-15 instead of 0 and,
  // once scaled, is (1, -1e-15), which still passes.
  ExpectEigensystem({{2, 1}, {0, 2}}, 1e-14);  // defective
  ExpectEigensystem({{0, -1, 1, 0}, {1, 0, 0, 1}, {0, 0, 0, -1}, {0, 0, 1, 0}}, 1e-14);  // likewise
  ExpectEigensystem({{0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 1e-14);    // stalls
}

TEST(Eigenproblem, BalancingKeepsTheDigitsOfABadlyScaledMatrix) {
  const DenseMatrix a = RandomMatrix(5, 5);
  DenseMatrix scaled = a;
  // This is D a D^-1 with D = diag(1e7^i), so the eigenvalues stay the same while the factors
  // range from 1e-28 to 1e28. Their order may change.
  for (int i = 0; i < 5; ++i)
    for (int j = 0; j < 5; ++j) scaled(i, j) *= std::pow(1e7, i - j);
  Complexes expected(5), values(5);
  ASSERT_EQ(SolveEigenHessenbergQR(a, expected), kSuccess);
  ASSERT_EQ(SolveEigenHessenbergQR(scaled, values), kSuccess);
  for (Complex value : values)
    EXPECT_TRUE(std::ranges::any_of(expected, [&](Complex e) { return abs(e - value) < 1e-13; }));
}

TEST(Eigenproblem, OrderOfValuesAndVectors) {
  struct Case {
    DenseMatrix a;
    Complexes values, vectors;
  };
  const Complex i(0, 1);
  // Vectors are listed by rows. For the rotation, column 0 is (1, -i), which the matrix turns into
  // (i, 1), that is i times itself.
  for (const Case& c :
       {Case{{{2, 0, 0}, {0, 5, 0}, {0, 0, 1}}, {2, 5, 1}, {1, 0, 0, 0, 1, 0, 0, 0, 1}},
        Case{{{0, -1}, {1, 0}}, {i, -i}, {1, 1, -i, i}},
        Case{{{1, 2}, {2, 1}}, {3, -1}, {1, 1, 1, -1}}}) {
    Complexes values(c.values.size()), vectors(c.vectors.size());
    ASSERT_EQ(SolveEigenproblem(values, vectors, c.a), kSuccess);
    EXPECT_EQ(values, c.values);
    EXPECT_EQ(vectors, c.vectors);
  }
}

TEST(Eigenproblem, RefusesWhatItCannotSolve) {
  Complexes values(2), vectors(4);
  EXPECT_EQ(SolveEigenHessenbergQR({}, values), kNumericEmptyInput);
  // 1e308 is finite and passes the check of the input, but the magnitudes then add up to 2e308,
  // more than a double holds.
  for (double bad : {double(NAN), HUGE_VAL, 1e308}) {
    const DenseMatrix a{{1, bad}, {bad, 1}};
    EXPECT_EQ(SolveEigenHessenbergQR(a, values), kNumericNoConvergence);
    EXPECT_EQ(SolveEigenproblem(values, vectors, a), kNoSolution);
  }
}
