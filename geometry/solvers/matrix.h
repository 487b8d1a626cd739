// Dense row-major matrices of doubles: a view, an owner, and the products and transposes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <span>
#include <type_traits>

#include "platform/services/runtime/large_lists.h"

// Element (i, j) lies at i * columns + j. A vector is a matrix of one column.
template <class T>
class MatrixSpan {
 public:
  MatrixSpan() = default;
  MatrixSpan(T* data, int rows, int columns) : data_(data), rows_(rows), columns_(columns) {}
  template <class U>
  requires std::is_same_v<const U, T> MatrixSpan(MatrixSpan<U> other)
      : MatrixSpan(other.data(), other.rows(), other.columns()) {}

  int rows() const { return rows_; }
  int columns() const { return columns_; }
  bool empty() const { return rows_ < 1 || columns_ < 1; }
  T* data() const { return data_; }
  T& operator()(int i, int j) const { return data_[ptrdiff_t(i) * columns_ + j]; }
  std::span<T> row(int i) const { return {data_ + ptrdiff_t(i) * columns_, size_t(columns_)}; }
  std::span<T> elements() const { return {data_, size_t(rows_) * size_t(columns_)}; }

 private:
  T* data_ = nullptr;
  int rows_ = 0, columns_ = 0;
};

using MatrixView = MatrixSpan<double>;
using ConstMatrixView = MatrixSpan<const double>;

inline MatrixView AsColumn(std::span<double> v) { return {v.data(), int(v.size()), 1}; }

// Doubles of a fixed count, zero at first. Up to 36 (a 6 x 6 matrix) need no allocation.
class DenseVector {
 public:
  explicit DenseVector(size_t size = 0) : size_(size), large_(size > kSmall ? size : 0) {}
  explicit DenseVector(std::span<const double> values) : DenseVector(values.size()) {
    std::ranges::copy(values, data());
  }

  size_t size() const { return size_; }
  double* data() { return size_ > kSmall ? large_.data() : small_; }
  const double* data() const { return size_ > kSmall ? large_.data() : small_; }
  double& operator[](size_t i) { return data()[i]; }
  double operator[](size_t i) const { return data()[i]; }
  double* begin() { return data(); }
  double* end() { return data() + size_; }
  const double* begin() const { return data(); }
  const double* end() const { return data() + size_; }

 private:
  static constexpr size_t kSmall = 36;
  size_t size_;
  LargeVector<double> large_;
  double small_[kSmall] = {};
};

// Owns its elements, zero at first, and passes for a view.
class DenseMatrix {
 public:
  DenseMatrix() = default;
  DenseMatrix(int rows, int columns)
      : rows_(rows), columns_(columns), elements_(size_t(rows) * size_t(columns)) {}
  explicit DenseMatrix(ConstMatrixView other)
      : rows_(other.rows()), columns_(other.columns()), elements_(other.elements()) {}
  // Row by row, all of one length: DenseMatrix{{1, 2}, {3, 4}}.
  DenseMatrix(std::initializer_list<std::initializer_list<double>> rows);
  static DenseMatrix Identity(int size);

  MatrixView view() { return {data(), rows_, columns_}; }
  ConstMatrixView view() const { return {data(), rows_, columns_}; }
  operator MatrixView() & { return view(); }
  operator ConstMatrixView() const { return view(); }

  int rows() const { return rows_; }
  int columns() const { return columns_; }
  double* data() { return elements_.data(); }
  const double* data() const { return elements_.data(); }
  double& operator()(int i, int j) { return view()(i, j); }
  double operator()(int i, int j) const { return view()(i, j); }
  std::span<double> row(int i) { return view().row(i); }
  std::span<const double> row(int i) const { return view().row(i); }
  std::span<double> elements() { return elements_; }
  std::span<const double> elements() const { return elements_; }

 private:
  int rows_ = 0, columns_ = 0;
  DenseVector elements_;
};

// Every sum of products below starts at 0 and adds its terms in increasing order. Shapes must
// agree, and a result must not overlap an operand.

inline double DotProduct(std::span<const double> a, std::span<const double> b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}

inline double SquaredDistance(std::span<const double> a, std::span<const double> b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

// to += factor * from
inline void AddScaled(std::span<double> to, double factor, std::span<const double> from) {
  for (size_t i = 0; i < to.size(); ++i) to[i] += factor * from[i];
}

void MultiplyMatrices(MatrixView product, ConstMatrixView a, ConstMatrixView b);
// All NaN when `a` has no columns.
DenseMatrix MatrixProduct(ConstMatrixView a, ConstMatrixView b);
// Writes nothing when `a` is empty.
void MatrixVectorProduct(ConstMatrixView a, std::span<const double> x, std::span<double> product);

void TransposeMatrix(ConstMatrixView source, MatrixView destination);
DenseMatrix Transposed(ConstMatrixView source);

// Inverts in place by cofactors and returns the determinant; when that is 0 nothing changes.
double InvertMatrix3x3(MatrixView matrix);
