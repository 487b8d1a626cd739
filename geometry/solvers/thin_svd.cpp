// The Golub-Reinsch decomposition: reflections bring the matrix to bidiagonal form, and shifted QR
// sweeps then drive its superdiagonal to zero.
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "geometry/solvers/orthogonal.h"
#include "geometry/solvers/statistics.h"
#include "geometry/solvers/svd.h"

namespace {

constexpr int kMaxSweeps = 100;  // for each singular value

double Hypotenuse(double a, double b) {
  const double large = std::max(std::abs(a), std::abs(b));
  if (large == 0) return 0;
  const double ratio = std::min(std::abs(a), std::abs(b)) / large;
  return large * std::sqrt(1 + ratio * ratio);
}

// Turns the pair (a, b) into (its length, 0) and leaves that length in `a`.
GivensRotation Annihilate(double& a, double b) {
  const double length = Hypotenuse(a, b);
  if (length == 0) return {1, 0};
  return {std::exchange(a, length) / length, b / length};
}

// Reflection i acts on the elements from i + offset on, and row i holds its vector there. Replaces
// the rows by the leading columns of the product of the reflections.
void Accumulate(MatrixView rows, const DenseVector& divisors, int offset, DenseVector& scratch) {
  for (int first = rows.rows() - 1; first >= 0; --first) {
    const int i = first - offset;
    Householder reflection;
    if (i >= 0) {
      const auto v = rows.row(i).subspan(first);
      reflection = {{scratch.data(), std::ranges::copy(v, scratch.data()).out}, divisors[i]};
    }
    std::ranges::fill(rows.row(first), 0.0);
    rows(first, first) = 1;
    for (int j = first; j < rows.rows(); ++j) reflection.Apply(rows.row(j).subspan(first));
  }
}

// Works on a system whose `left` holds the n columns of an m x n matrix, m >= n.
class Decomposer {
 public:
  explicit Decomposer(SingularSystem& system)
      : u_(system.left), v_(system.right), d_(system.values), n_(u_.rows()), e_(n_) {}

  void Run() {
    Bidiagonalise();
    for (int i = 0; i < n_; ++i) norm_ = std::max(norm_, std::abs(d_[i]) + std::abs(e_[i]));
    for (int last = n_ - 1; last >= 0; --last) Converge(last);
    Sort();
  }

 private:
  void Bidiagonalise() {
    DenseVector leftDivisors(n_), rightDivisors(n_), scratch(u_.columns());
    for (int i = 0; i < n_; ++i) {
      const Householder column = MakeHouseholder(u_.row(i).subspan(i));
      for (int j = i + 1; j < n_; ++j) column.Apply(u_.row(j).subspan(i));
      d_[i] = column.leading;
      leftDivisors[i] = column.divisor;
      if (i + 1 == n_) break;

      for (int j = i + 1; j < n_; ++j) v_(i, j) = u_(j, i);
      const Householder row = MakeHouseholder(v_.row(i).subspan(i + 1));
      ReflectRows(row, i + 1, std::span<double>(scratch).subspan(i + 1));
      e_[i + 1] = row.leading;
      rightDivisors[i] = row.divisor;
    }
    Accumulate(u_, leftDivisors, /*offset=*/0, scratch);
    Accumulate(v_, rightDivisors, /*offset=*/1, scratch);
  }

  // Reflects the rows of the block from (first, first) on, all at once and column by column.
  void ReflectRows(const Householder& reflection, int first, std::span<double> products) {
    if (reflection.divisor == 0) return;
    std::ranges::fill(products, 0.0);
    for (int j = first; j < n_; ++j)
      AddScaled(products, reflection.v[j - first], u_.row(j).subspan(first));
    for (int j = first; j < n_; ++j)
      AddScaled(u_.row(j).subspan(first), reflection.v[j - first] / reflection.divisor, products);
  }

  bool Negligible(double value) const { return std::abs(value) + norm_ == norm_; }

  void Converge(int last) {
    for (int sweeps = 0, first; (first = SplitOff(last)) != last; ++sweeps) {
      ThrowUnless(sweeps < kMaxSweeps, kNumericNoConvergence);
      Sweep(first, last);
    }
    if (d_[last] < 0) {
      for (double& value : v_.row(last)) value = -value;
    }
    d_[last] = std::abs(d_[last]);
  }

  // The start of the largest block ending at `last` that does not fall apart.
  int SplitOff(int last) {
    for (int first = last; first > 0; --first) {
      if (Negligible(e_[first])) return first;
      if (Negligible(d_[first - 1])) {
        CancelSuperdiagonal(first, last);
        return first;
      }
    }
    return 0;
  }

  // With d[first - 1] zero, e[first] can be rotated away along its row.
  void CancelSuperdiagonal(int first, int last) {
    GivensRotation rotation{0, 1};
    for (int i = first; i <= last; ++i) {
      const double bulge = rotation.s * e_[i];
      e_[i] *= rotation.c;
      if (Negligible(bulge)) return;
      rotation = Annihilate(d_[i], -bulge);
      rotation.Apply(u_.row(first - 1), u_.row(i));
    }
  }

  // (d[first]^2 - shift) / d[first], with the shift taken from the last 2 x 2 block.
  double ShiftedLead(int first, int last) const {
    const double x = d_[first], y = d_[last - 1], z = d_[last], g = e_[last - 1], h = e_[last];
    const double f = ((y - z) * (y + z) + (g - h) * (g + h)) / (2 * h * y);
    const double root = f >= 0 ? Hypotenuse(f, 1) : -Hypotenuse(f, 1);
    return ((x - z) * (x + z) + h * (y / (f + root) - h)) / x;
  }

  // Chases a bulge down the block, with rotations from the right and from the left in turn.
  void Sweep(int first, int last) {
    e_[first] = ShiftedLead(first, last);
    double bulge = e_[first + 1];
    for (int i = first; i < last; ++i) {
      const GivensRotation right = Annihilate(e_[i], bulge);
      right.Apply(d_[i], e_[i + 1]);
      bulge = right.s * d_[i + 1];
      d_[i + 1] *= right.c;
      right.Apply(v_.row(i), v_.row(i + 1));

      const GivensRotation left = Annihilate(d_[i], bulge);
      left.Apply(e_[i + 1], d_[i + 1]);
      left.Apply(u_.row(i), u_.row(i + 1));
      if (i + 1 == last) break;
      bulge = left.s * e_[i + 2];
      e_[i + 2] *= left.c;
    }
    e_[first] = 0;
  }

  void Sort() {
    for (int i = 0; i < n_; ++i) {
      for (int j = i + 1; j < n_; ++j) {
        if (d_[i] >= d_[j]) continue;
        std::swap(d_[i], d_[j]);
        std::ranges::swap_ranges(u_.row(i), u_.row(j));
        std::ranges::swap_ranges(v_.row(i), v_.row(j));
      }
    }
  }

  const MatrixView u_, v_;     // a row for each singular vector
  const std::span<double> d_;  // the diagonal
  const int n_;
  DenseVector e_;  // the superdiagonal: e[i] stands above d[i], and e[0] is 0
  double norm_ = 0;
};

// A power of two near the largest magnitude. Dividing by it is exact, and keeps the squares in the
// shift within range.
double ScaleOf(std::span<const double> values) {
  double largest = std::numeric_limits<double>::min();  // so that the reciprocal is finite
  for (double value : values) largest = std::max(largest, std::abs(value));
  return std::ldexp(1.0, std::ilogb(largest));
}

}  // namespace

SingularSystem ThinSVD(ConstMatrixView a) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  ThrowUnless(!HasNonFiniteValue(a.elements()), kNumericNotFinite);
  const bool wide = a.rows() < a.columns();
  const int count = std::min(a.rows(), a.columns());
  SingularSystem system{wide ? DenseMatrix(a) : Transposed(a), DenseVector(count),
                        DenseMatrix(count, count)};
  const double scale = ScaleOf(a.elements()), reciprocal = 1 / scale;
  for (double& value : system.left.elements()) value *= reciprocal;
  Decomposer(system).Run();
  for (double& value : system.values) value *= scale;
  ThrowUnless(std::isfinite(system.values[0]), kNumericNotFinite);
  if (wide) std::swap(system.left, system.right);
  return system;
}
