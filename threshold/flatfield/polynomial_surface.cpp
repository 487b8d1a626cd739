// The fit is in products of Chebyshev polynomials, which keep the normal equations well
// conditioned. As 2 T(a) T(b) = T(a + b) + T(|a - b|), those equations follow from the sums of
// T(i, x) T(j, y) over the samples, and a sample costs some 3 products an order, not one for each
// pair of terms.
#include "threshold/flatfield/polynomial_surface.h"

#include <optional>

#include "frame/parallel.h"
#include "geometry/solvers/matrix.h"
#include "platform/services/regions/rectangles.h"

namespace {

constexpr int kLanes = 32;

struct Term {
  int xPower, yPower;
};

std::vector<Term> TermsUpTo(int order) {
  std::vector<Term> terms;
  for (int degree = 0; degree <= order; ++degree) {
    for (int yPower = 0; yPower <= degree; ++yPower) terms.push_back({degree - yPower, yPower});
  }
  return terms;
}

double HalfOf(int size) { return std::max(size / 2, 1); }
double Centred(int position, int size) { return (position - size / 2) / HalfOf(size); }

// Row i holds T(i) at the positions, and zeros up to a multiple of kLanes.
DenseMatrix ChebyshevValues(std::span<const int> positions, int size, int degree) {
  DenseMatrix values(degree + 1, DivideRoundingUp(int(positions.size()), kLanes) * kLanes);
  for (int k = 0; k < std::ssize(positions); ++k) {
    const double t = Centred(positions[k], size);
    values(0, k) = 1;
    values(1, k) = t;
    for (int i = 2; i <= degree; ++i) values(i, k) = 2 * t * values(i - 1, k) - values(i - 2, k);
  }
  return values;
}

// Row i holds the coefficients of T(i), from the constant on.
DenseMatrix ChebyshevCoefficients(int degree) {
  DenseMatrix coefficients = DenseMatrix::Identity(degree + 1);
  for (int i = 2; i <= degree; ++i) {
    for (int k = 0; k <= i; ++k)
      coefficients(i, k) = (k > 0 ? 2 * coefficients(i - 1, k - 1) : 0) - coefficients(i - 2, k);
  }
  return coefficients;
}

// Every step-th position and the last one.
struct GridLines {
  GridLines(int size, int lineCount)
      : step(lineCount >= 2 && lineCount <= size ? size / lineCount : 1) {
    for (int64_t position = 0; position < size - 1; position += step)
      positions.push_back(int(position));
    positions.push_back(size - 1);
  }
  bool EndsBetweenSteps() const { return positions.back() % step != 0; }

  int step;
  std::vector<int> positions;
};

// The mean of up to 200 x 200 of the samples, if there are enough.
template <class T>
std::optional<double> AnchorValue(Plane<const T> pixels, Plane<const uint8_t> samples) {
  constexpr int kLines = 100, kFewestSamples = 10;
  const int stepX = std::max(pixels.width / kLines, 1), stepY = std::max(pixels.height / kLines, 1);
  int64_t sum = 0, count = 0;
  for (int64_t y = 0; y < pixels.height; y += stepY) {
    for (int64_t x = 0; x < pixels.width; x += stepX) {
      if (!samples(x, y)) continue;
      sum += pixels(x, y);
      ++count;
    }
  }
  return count < kFewestSamples ? std::nullopt : std::optional(double(sum / count));
}

// The samples of an image on its grid.
class SampleGrid {
 public:
  SampleGrid(const GRImage_struct* source, const GRImage_struct* samples,
             const FlatFieldModelParameters_struct& parameters)
      // A number of columns that does not fit puts that of the rows aside as well.
      : columns(source->width, parameters.gridColumns),
        rows(source->height, parameters.gridColumns >= 2 && parameters.gridColumns <= source->width
                                 ? parameters.gridRows
                                 : 0),
        source_(source),
        ones_(source->width, 1),
        samples_(samples ? PixelsOf<PixelU8>(samples)
                         : Plane<const uint8_t>{ones_.data(), 0, source->width, source->height}) {
    ForIntegerType(source->type,
                   [&]<class P>(P) { anchor_ = AnchorValue(PixelsOf<P>(source), samples_); });
  }

  // For each column of the grid: 1 and the value of a sample, or 0 and 0.
  void ReadRow(int y, std::span<double> weights, std::span<double> values) const {
    const int last = int(columns.positions.size()) - 1;
    ForIntegerType(source_->type, [&]<class P>(P) {
      const ValueOf<P>* const pixels = PixelsOf<P>(source_).row(y);
      const uint8_t* const chosen = samples_.row(y);
      for (int k = 0; k <= last; ++k) {
        const int x = columns.positions[k], weight = chosen[x] != 0;
        weights[k] = weight;
        values[k] = weight * pixels[x];
      }
    });
    // Along the edge of the image the anchor stands in for missing samples.
    const bool isLastRow = y == source_->height - 1;
    const int nextOnEdge = y == 0 || isLastRow ? 1 : std::max(last, 1);
    for (int k = 0; anchor_ && k <= last; k += nextOnEdge) {
      if (weights[k] != 0) continue;
      weights[k] = 1;
      values[k] = *anchor_;
    }
    // The last corner counts only where a step reaches its row or its column.
    if (isLastRow && rows.EndsBetweenSteps() && columns.EndsBetweenSteps())
      weights[last] = values[last] = 0;
  }

  const GridLines columns, rows;

 private:
  const GRImage_struct* source_;
  std::vector<uint8_t> ones_;
  Plane<const uint8_t> samples_;
  std::optional<double> anchor_;
};

// The products of `factors` with the first rows of `basis`, summed in a fixed order.
KERNEL void Project(const double* factors, ConstMatrixView basis, std::span<double> products) {
  for (size_t i = 0; i < products.size(); ++i) {
    const double* const row = basis.data() + i * basis.columns();
    double sums[kLanes] = {};
    for (std::ptrdiff_t k = 0; k < basis.columns(); k += kLanes) {
      LANES for (int lane = 0; lane < kLanes; ++lane) sums[lane] +=
          factors[k + lane] * row[k + lane];
    }
    products[i] = 0;
    for (const double sum : sums) products[i] += sum;
  }
}

// (j, i): the sum over the samples of T(j, y) T(i, x), plain and times the sample's value.
struct SampleMoments {
  DenseMatrix plain, weighted;
};

SampleMoments MomentsOf(const SampleGrid& grid, int width, int height, int order) {
  const DenseMatrix alongX = ChebyshevValues(grid.columns.positions, width, 2 * order);
  const DenseMatrix alongY = ChebyshevValues(grid.rows.positions, height, 2 * order);
  DenseMatrix plainRows(alongY.columns(), 2 * order + 1), weightedRows(alongY.columns(), order + 1);
  const auto sumRows = [&](int begin, int end) {
    std::vector<double> weights(alongX.columns()), values(alongX.columns());
    for (int k = begin; k < end; ++k) {
      grid.ReadRow(grid.rows.positions[k], weights, values);
      Project(weights.data(), alongX, plainRows.row(k));
      Project(values.data(), alongX, weightedRows.row(k));
    }
  };
  ParallelRows(int(grid.rows.positions.size()), alongX.elements().size(), sumRows);
  return {MatrixProduct(alongY, plainRows), MatrixProduct(alongY, weightedRows)};
}

DenseMatrix NormalMatrix(const DenseMatrix& moments, std::span<const Term> terms) {
  const int count = int(terms.size());
  DenseMatrix normal(count, count);
  for (int a = 0; a < count; ++a) {
    for (int b = 0; b < count; ++b) {
      const Term p = terms[a], q = terms[b];
      for (const int j : {p.yPower + q.yPower, std::abs(p.yPower - q.yPower)}) {
        for (const int i : {p.xPower + q.xPower, std::abs(p.xPower - q.xPower)})
          normal(a, b) += moments(j, i) / 4;
      }
    }
  }
  return normal;
}

// Solves in place of `right`. A term that adds nothing to those before it becomes 0, which gives
// the fit of the lowest order where the shortest solution would wave between the samples.
void SolveInOrder(DenseMatrix normal, std::span<double> right) {
  const int count = normal.rows();
  const double noise = 1e-10 * normal(0, 0);
  for (int a = 0; a < count; ++a) {
    for (int b = a + 1; b < count && normal(a, a) > noise; ++b) {
      const double factor = normal(a, b) / normal(a, a);
      AddScaled(normal.row(b).subspan(b), -factor, normal.row(a).subspan(b));
      right[b] -= factor * right[a];
    }
  }
  for (int a = count - 1; a >= 0; --a) {
    const double known = DotProduct(normal.row(a).subspan(a + 1), right.subspan(a + 1));
    right[a] = normal(a, a) > noise ? (right[a] - known) / normal(a, a) : 0;
  }
}

using Powers = std::array<double, PolynomialFit::kMaxOrder + 1>;

KERNEL_INLINE double ValueAt(const Powers& coefficients, double t) {
  double value = coefficients.back();
#pragma GCC unroll 16
  for (int i = PolynomialFit::kMaxOrder - 1; i >= 0; --i) value = value * t + coefficients[i];
  return value;
}

}  // namespace

PolynomialFit::PolynomialFit(const GRImage_struct* source, const GRImage_struct* samples,
                             const FlatFieldModelParameters_struct& parameters)
    : width_(source->width),
      height_(source->height),
      order_(std::clamp(parameters.polynomialOrder, 1, kMaxOrder)) {
  const SampleMoments moments =
      MomentsOf(SampleGrid(source, samples, parameters), width_, height_, order_);
  ThrowUnless(moments.plain(0, 0) > 0, kBadKernelSize);

  const std::vector<Term> terms = TermsUpTo(order_);
  std::vector<double> solution;
  for (const auto [i, j] : terms) solution.push_back(moments.weighted(j, i));
  SolveInOrder(NormalMatrix(moments.plain, terms), solution);

  const DenseMatrix chebyshev = ChebyshevCoefficients(order_);
  for (size_t t = 0; t < terms.size(); ++t) {
    const auto [i, j] = terms[t];
    for (int k = 0; k <= j; ++k)
      AddScaled(std::span(powers_[k]).first(i + 1), solution[t] * chebyshev(j, k),
                chebyshev.row(i));
  }
}

void PolynomialFit::Draw(GRImage_struct* image, const RectBounds& bounds) const {
  std::vector<double> positions;
  for (int x = bounds.left; x < bounds.right; ++x) positions.push_back(Centred(x, width_));
  const Plane<const double> alongRow{positions.data(), 0, int(positions.size()), 1};

  constexpr size_t kCostOfPixel = 16;
  ForIntegerType(image->type, [&]<class P>(P) {
    using T = ValueOf<P>;
    const Plane<T> out = PartOf(WritablePixelsOf<P>(image), bounds);
    const auto drawRows = [&](int begin, int end) {
      for (int y = begin; y < end; ++y) {
        Powers row{};
        double power = 1;
        for (int j = 0; j <= order_; ++j, power *= Centred(bounds.top + y, height_))
          AddScaled(row, power, powers_[j]);
        const auto pixelAt = [row](double x) {
          return T(RoundHalfAway(LimitedTo<T>(ValueAt(row, x))));
        };
        MapPixels(out.rows(y, y + 1), pixelAt, alongRow);
      }
    };
    ParallelRows(out.height, kCostOfPixel * out.width, drawRows);
  });
}

std::vector<double> PolynomialFit::Coefficients() const {
  constexpr double kUnit = 1000;
  std::vector<double> coefficients;
  for (const auto [i, j] : TermsUpTo(order_)) {
    double coefficient = powers_[j][i];
    for (int k = 0; k < i + j; ++k) coefficient *= kUnit / HalfOf(k < i ? width_ : height_);
    coefficients.push_back(coefficient);
  }
  return coefficients;
}
