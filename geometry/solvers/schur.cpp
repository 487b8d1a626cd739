// The QR iteration with Francis double shifts.
#include "geometry/solvers/schur.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <utility>

#include "geometry/solvers/orthogonal.h"
#include "platform/services/runtime/status.h"

namespace {

using std::abs;

constexpr int kMaxIterations = 40;  // for each eigenvalue

// A pair of shifts: the eigenvalues of a 2 x 2 matrix with the diagonal (y, x) and the product w
// of its other two elements.
struct Shifts {
  double x, y, w;
};

class QRIteration {
 public:
  QRIteration(SimilarMatrix& matrix, std::span<std::complex<double>> values)
      : h_(matrix.h), z_(matrix.z), values_(values), low_(matrix.low), norm_(matrix.norm) {}

  // Splits one or two eigenvalues off the rows that end at `last`, and returns how many.
  int Deflate(int last) {
    for (int iteration = 0;; ++iteration) {
      const int first = StartOfBlock(last);
      if (first == last) {
        values_[last] = h_(last, last) += totalShift_;
        return 1;
      }
      if (first == last - 1) {
        SolveLastPair(last);
        return 2;
      }
      ThrowUnless(iteration < kMaxIterations, kNumericNoConvergence);
      const bool stalled = iteration > 0 && iteration % 10 == 0;
      Sweep(first, last, stalled ? ExceptionalShifts(last) : CornerShifts(last));
    }
  }

 private:
  int StartOfBlock(int last) const {
    for (int i = last; i > low_; --i) {
      const double diagonal = abs(h_(i - 1, i - 1)) + abs(h_(i, i));
      if (abs(h_(i, i - 1)) <= DBL_EPSILON * (diagonal == 0 ? norm_ : diagonal)) return i;
    }
    return low_;
  }

  Shifts CornerShifts(int last) const {
    return {h_(last, last), h_(last - 1, last - 1), h_(last, last - 1) * h_(last - 1, last)};
  }

  // Breaks the cycles in which the usual shifts can be caught.
  Shifts ExceptionalShifts(int last) {
    const double corner = h_(last, last);
    totalShift_ += corner;
    for (int i = low_; i <= last; ++i) h_(i, i) -= corner;
    const double s = abs(h_(last, last - 1)) + abs(h_(last - 1, last - 2));
    return {0.75 * s, 0.75 * s, -0.4375 * s * s};
  }

  void SolveLastPair(int last) {
    const int first = last - 1;
    const auto [x, y, w] = CornerShifts(last);
    const double p = (y - x) / 2, discriminant = p * p + w, root = std::sqrt(abs(discriminant));
    const double corner = h_(last, last) += totalShift_;
    h_(first, first) += totalShift_;
    if (discriminant < 0) {
      values_[first] = {corner + p, root};
      values_[last] = {corner + p, -root};
      return;
    }
    const double offset = p >= 0 ? p + root : p - root;
    values_[first] = corner + offset;
    values_[last] = offset != 0 ? corner - w / offset : corner + offset;

    const double length = std::hypot(offset, h_(last, first));
    const GivensRotation rotation{offset / length, h_(last, first) / length};
    rotation.Apply(h_.row(first).subspan(first), h_.row(last).subspan(first));
    for (int i = 0; i <= last; ++i) rotation.Apply(h_(i, first), h_(i, last));
    for (int i = 0; i < z_.rows(); ++i) rotation.Apply(z_(i, first), z_(i, last));
  }

  // The direction of the first column of the doubly shifted block that starts at row m.
  std::array<double, 3> ShiftedColumn(int m, const Shifts& shifts) const {
    const double r = shifts.x - h_(m, m), s = shifts.y - h_(m, m);
    return {(r * s - shifts.w) / h_(m + 1, m) + h_(m, m + 1), h_(m + 1, m + 1) - h_(m, m) - r - s,
            h_(m + 2, m + 1)};
  }

  // Two small subdiagonal elements in a row let the sweep start below the top of the block.
  int StartOfSweep(int first, int last, const Shifts& shifts) const {
    for (int m = last - 2; m > first; --m) {
      const auto [p, q, r] = ShiftedColumn(m, shifts);
      const double scale = abs(p) + abs(q) + abs(r);
      const double diagonal = abs(h_(m - 1, m - 1)) + abs(h_(m, m)) + abs(h_(m + 1, m + 1));
      if (abs(h_(m, m - 1)) * ((abs(q) + abs(r)) / scale) <=
          DBL_EPSILON * abs(p / scale) * diagonal)
        return m;
    }
    return first;
  }

  // The shifts raise a bulge below the subdiagonal; reflections chase it out at the bottom.
  void Sweep(int first, int last, const Shifts& shifts) {
    const int start = StartOfSweep(first, last, shifts);
    std::array<double, 3> column = ShiftedColumn(start, shifts);
    for (int k = start; k < last; ++k) {
      const int size = std::min(3, last - k + 1);
      for (int i = 0; k > start && i < size; ++i) column[i] = std::exchange(h_(k + i, k - 1), 0);
      const Householder reflection = MakeHouseholder(std::span(column).first(size));
      if (k > start) {
        h_(k, k - 1) = reflection.leading;
      } else if (k > first) {
        h_(k, k - 1) = -h_(k, k - 1);
      }
      for (int j = k; j < h_.columns(); ++j) ReflectColumn(reflection, k, j);
      for (int i = 0; i <= std::min(last, k + 3); ++i) reflection.Apply(h_.row(i).subspan(k, size));
      for (int i = 0; i < z_.rows(); ++i) reflection.Apply(z_.row(i).subspan(k, size));
    }
  }

  void ReflectColumn(const Householder& reflection, int top, int column) {
    const int size = int(reflection.v.size());
    double part[3];
    for (int i = 0; i < size; ++i) part[i] = h_(top + i, column);
    reflection.Apply(std::span(part, size));
    for (int i = 0; i < size; ++i) h_(top + i, column) = part[i];
  }

  const MatrixView h_, z_;
  const std::span<std::complex<double>> values_;
  const int low_;
  const double norm_;
  double totalShift_ = 0;  // taken off the diagonal of the rows that are not yet solved
};

}  // namespace

void ReduceToSchurForm(SimilarMatrix& matrix, std::span<std::complex<double>> values) {
  for (int i = 0; i < matrix.h.rows(); ++i)
    if (i < matrix.low || i > matrix.high) values[i] = matrix.h(i, i);
  QRIteration iteration(matrix, values);
  for (int last = matrix.high; last >= matrix.low;) last -= iteration.Deflate(last);
}
