// Balancing, reduction to Hessenberg and then to Schur form, and back substitution. Every
// similarity is applied to Z as it is made, so that nothing has to be undone at the end.
#include "geometry/solvers/eigen.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>
#include <vector>

#include "geometry/solvers/numeric_status.h"
#include "geometry/solvers/schur.h"
#include "geometry/solvers/statistics.h"

namespace {

using std::abs;
using Complex = std::complex<double>;

void Exchange(SimilarMatrix& m, int a, int b) {
  if (a == b) return;
  std::ranges::swap_ranges(m.h.row(a), m.h.row(b));
  for (int i = 0; i < m.h.rows(); ++i) {
    std::swap(m.h(i, a), m.h(i, b));
    std::swap(m.z(i, a), m.z(i, b));
  }
}

// The magnitudes beside the diagonal, within the rows and columns that are still to be solved.
struct OffDiagonalSums {
  OffDiagonalSums(const SimilarMatrix& m, int i) {
    for (int j = m.low; j <= m.high; ++j) {
      if (j == i) continue;
      row += abs(m.h(i, j));
      column += abs(m.h(j, i));
    }
  }
  double row = 0, column = 0;
};

// Moves rows that show an eigenvalue at once to the bottom, and such columns to the left.
void IsolateEigenvalues(SimilarMatrix& m) {
  for (int i = m.high; i >= 0 && m.high > 0; --i) {
    if (OffDiagonalSums(m, i).row != 0) continue;
    Exchange(m, i, m.high);
    i = m.high--;  // starts again
  }
  for (int i = m.low; i <= m.high && m.low < m.high; ++i) {
    if (OffDiagonalSums(m, i).column != 0) continue;
    Exchange(m, i, m.low);
    i = m.low++;
  }
}

// The power of two that evens out a row and its column, or 1 when little would be gained.
double BalancingFactor(OffDiagonalSums sums) {
  auto [row, column] = sums;
  const double before = row + column;
  if (row == 0 || column == 0 || !std::isfinite(4 * before)) return 1;
  double factor = 1;
  for (; column < row / 2; column *= 4) factor *= 2;
  for (; column >= row * 2; column /= 4) factor /= 2;
  return (column + row) / factor < 0.95 * before ? factor : 1;
}

void Balance(SimilarMatrix& m) {
  for (bool changed = true; std::exchange(changed, false);) {
    for (int i = m.low; i <= m.high; ++i) {
      const double factor = BalancingFactor({m, i});
      if (factor == 1) continue;
      changed = true;
      for (int j = 0; j < m.h.rows(); ++j) {
        m.z(j, i) *= factor;
        if (j == i) continue;
        m.h(i, j) /= factor;
        m.h(j, i) *= factor;
      }
    }
  }
}

// By elimination with pivoting.
void ReduceToHessenbergForm(SimilarMatrix& m) {
  for (int k = m.low + 1; k < m.high; ++k) {
    int pivot = k;
    for (int i = k + 1; i <= m.high; ++i)
      if (abs(m.h(i, k - 1)) > abs(m.h(pivot, k - 1))) pivot = i;
    Exchange(m, k, pivot);
    for (int i = k + 1; i <= m.high; ++i) {
      if (m.h(i, k - 1) == 0) continue;
      const double multiplier = std::exchange(m.h(i, k - 1), 0) / m.h(k, k - 1);
      AddScaled(m.h.row(i).subspan(k), -multiplier, m.h.row(k).subspan(k));
      for (int j = 0; j < m.h.rows(); ++j) {
        m.h(j, k) += multiplier * m.h(j, i);
        m.z(j, k) += multiplier * m.z(j, i);
      }
    }
  }
  for (double value : m.h.elements()) m.norm += abs(value);
}

// Smith's method: no square is formed that could overflow.
Complex Quotient(Complex a, Complex b) {
  if (abs(b.real()) < abs(b.imag())) return Quotient({a.imag(), -a.real()}, {b.imag(), -b.real()});
  const double ratio = b.imag() / b.real(), divisor = b.real() + b.imag() * ratio;
  return {(a.real() + a.imag() * ratio) / divisor, (a.imag() - a.real() * ratio) / divisor};
}

// The eigenvector of the Schur form for values[index], which is real or the first of its pair.
// A repeated eigenvalue makes a divisor zero; rounding noise then stands in for it.
void SolveSchurVector(const SimilarMatrix& m, std::span<const Complex> values, int index,
                      std::span<Complex> x) {
  const DenseMatrix& h = m.h;
  const Complex value = values[index];
  const int last = value.imag() == 0 ? index : index + 1;
  std::ranges::fill(x, 0.0);
  x[last] = 1;
  if (m.norm == 0) return;
  if (last != index) {
    x[index] = abs(h(last, index)) > abs(h(index, last))
                   ? (value - h(last, last)) / h(last, index)
                   : Quotient(h(index, last), value - h(index, index));
  }
  const auto known = [&](int row, int from) {
    Complex sum = 0;
    for (int j = from; j <= last; ++j) sum -= h(row, j) * x[j];
    return sum;
  };
  for (int i = index - 1; i >= 0; --i) {
    const Complex d = h(i, i) - value, lower = known(i, i + 1);
    if (values[i].imag() == 0) {
      x[i] = Quotient(lower, d != 0.0 ? d : DBL_EPSILON * m.norm);
      continue;
    }
    // The block of a complex pair: (a b; c d) (x[i - 1], x[i]) = (upper, lower).
    const Complex a = h(i - 1, i - 1) - value, upper = known(i - 1, i + 1);
    const double b = h(i - 1, i), c = h(i, i - 1);
    Complex determinant = (values[i] - value) * (values[i - 1] - value);
    if (determinant == 0.0) {
      determinant = DBL_EPSILON * m.norm *
                    (abs(a.real()) + abs(value.imag()) + abs(b) + abs(c) + abs(d.real()));
    }
    x[i - 1] = Quotient(d * upper - b * lower, determinant);
    x[i] = abs(b) > abs(d) ? (upper - a * x[i - 1]) / b : Quotient(lower - c * x[i - 1], d);
    --i;
  }
}

void NormaliseByLargest(std::span<Complex> vector) {
  const auto largest = std::ranges::max_element(vector, {}, [](Complex c) { return norm(c); });
  const Complex divisor = *largest;
  if (divisor == 0.0) return;
  for (Complex& element : vector) element = Quotient(element, divisor);
  if (std::isfinite(abs(divisor))) *largest = 1;
}

void FindEigenvectors(const SimilarMatrix& m, std::span<const Complex> values,
                      MatrixSpan<Complex> vectors) {
  const int n = m.h.rows();
  std::vector<Complex> schurVector(n), vector(n);
  for (int j = 0; j < n; ++j) {
    if (values[j].imag() < 0) {
      for (int i = 0; i < n; ++i) vectors(i, j) = conj(vectors(i, j - 1));
      continue;
    }
    SolveSchurVector(m, values, j, schurVector);
    for (int i = 0; i < n; ++i) {
      vector[i] = 0;
      for (int k = 0; k < n; ++k) vector[i] += m.z(i, k) * schurVector[k];
    }
    NormaliseByLargest(vector);
    for (int i = 0; i < n; ++i) vectors(i, j) = vector[i];
  }
}

void RequireFinite(std::span<const Complex> results) {
  for (Complex c : results)
    ThrowUnless(std::isfinite(c.real()) && std::isfinite(c.imag()), kNumericNoConvergence);
}

}  // namespace

Status SolveEigenHessenbergQR(ConstMatrixView matrix, std::span<Complex> values,
                              std::span<Complex> vectors) {
  return NumericStatusOf([&] {
    ThrowUnless(!matrix.empty(), kNumericEmptyInput);
    ThrowUnless(!HasNonFiniteValue(matrix.elements()), kNumericNoConvergence);
    const int n = matrix.rows();
    SimilarMatrix similar{DenseMatrix(matrix), DenseMatrix::Identity(n), 0, n - 1};
    IsolateEigenvalues(similar);
    Balance(similar);
    ReduceToHessenbergForm(similar);
    ReduceToSchurForm(similar, values);
    RequireFinite(values.first(n));
    if (vectors.empty()) return;
    FindEigenvectors(similar, values, {vectors.data(), n, n});
    RequireFinite(vectors.first(matrix.elements().size()));
  });
}

Status SolveEigenproblem(std::span<Complex> values, std::span<Complex> vectors,
                         ConstMatrixView matrix) {
  const Status status = SolveEigenHessenbergQR(matrix, values, vectors);
  if (status == kNumericOutOfMemory) return kOutOfMemory;
  return status == kSuccess ? kSuccess : kNoSolution;
}
