/*
 * Fills the holes of a disparity image from a smooth surface fitted to its valid pixels. The
 * options are checked and the source is copied, then Fit samples the copy and solves for a
 * constant, a polynomial in x and one in y, and FillHoles evaluates their sum at each hole. Both
 * must scale positions and disparities alike, since the coefficients have meaning only in that
 * scale.
 */
#include "stereo/matching/interpolation.h"

#include <cfloat>

#include "geometry/solvers/least_squares.h"
#include "platform/services/runtime/large_lists.h"
#include "stereo/disparity.h"

namespace Stereo {
namespace {

// From -1 to 1 over the image.
double Normalised(int position, int size) {
  // A size of 5 gives -1, -0.5, 0, 0.5 and 1, while one of 4 ends at 0.5. A size of 1 would divide
  // by zero without the max.
  return double(position - size / 2) / std::max(size / 2, 1);
}

void AppendPowers(LargeVector<double>& row, double base, int degree) {
  double power = 1;
  for (int i = 0; i < degree; ++i) row.push_back(power *= base);
}

// For each position along one side, the terms of that side's polynomial.
DenseMatrix TermsAlong(int size, std::span<const double> coefficients) {
  DenseMatrix terms(size, int(coefficients.size()));
  for (int i = 0; i < size; ++i) {
    for (int j = 0; j < terms.columns(); ++j)
      terms(i, j) = std::pow(Normalised(i, size), j + 1) * coefficients[j];
  }
  return terms;
}

template <class T>
class Surface {
 public:
  Surface(Plane<T> pixels, const HoleFilling& filling)
      : pixels_(pixels), holes_(filling.invalid, 0.1f), degree_(int(filling.degree)) {
    const int64_t end = int64_t{filling.minDisparity} + filling.numberOfDisparities;
    // Without the left band, its columns are neither sampled nor filled.
    firstColumn_ = filling.leftBand ? 0 : int(std::clamp<int64_t>(end, 0, pixels.width));
    // Fit divides by this, so 0 becomes 1. An end of 64 gives 32, and a disparity of 48 is then
    // fitted as 0.5.
    halfEnd_ = end / 2 != 0 ? double(end / 2) : 1;
  }

  // The constant, then the coefficients of x and those of y.
  std::vector<double> Fit(int step) const {
    LargeVector<double> design, observations;
    std::vector<double> coefficients(2 * degree_ + 1);
    int toSkip = 0;
    for (int y = 0; y < pixels_.height; ++y) {
      for (int x = firstColumn_; x < pixels_.width; ++x) {
        const T pixel = pixels_(x, y);
        // Only usable pixels reach the countdown, so a step of 3 takes the valid pixels 0, 3, 6
        // and so on, however many holes lie between.
        if (holes_(pixel) || !std::isfinite(pixel) || toSkip-- > 0) continue;
        toSkip = step - 1;
        design.push_back(1);
        AppendPowers(design, Normalised(x, pixels_.width), degree_);
        AppendPowers(design, Normalised(y, pixels_.height), degree_);
        observations.push_back((double(pixel) / kUnitsPerPixel - halfEnd_) / halfEnd_);
      }
    }
    // A degree of 3 has 7 unknowns and needs at least as many samples.
    ThrowUnless(observations.size() >= coefficients.size(), kStereoBadSampling);
    ThrowUnless(observations.size() <= INT32_MAX, kOutOfMemory);
    const ConstMatrixView matrix(design.data(), int(observations.size()), int(coefficients.size()));
    ThrowIfError(LeastAbsoluteResidualFit(
        {matrix, observations}, LeastSquaresAlgorithm::kTruncatedSVD,
        {.maxIterations = 1, .tolerance = 0.001, .threshold = 0.0001}, {coefficients}));
    return coefficients;
  }

  void FillHoles(std::span<const double> coefficients) const {
    const DenseMatrix ofX = TermsAlong(pixels_.width, coefficients.subspan(1, degree_));
    const DenseMatrix ofY = TermsAlong(pixels_.height, coefficients.last(degree_));
    for (int y = 0; y < pixels_.height; ++y) {
      for (int x = firstColumn_; x < pixels_.width; ++x) {
        if (!holes_(pixels_(x, y))) continue;
        double value = coefficients[0];
        for (int j = 0; j < degree_; ++j) value += ofX(x, j) + ofY(y, j);
        pixels_(x, y) = Truncated<T>((halfEnd_ * value + halfEnd_) * kUnitsPerPixel);
      }
    }
  }

 private:
  Plane<T> pixels_;
  Holes<T> holes_;
  int degree_, firstColumn_;
  double halfEnd_;  // of the range of disparities, which are fitted relative to it
};

void Check(const HoleFilling& filling) {
  ThrowUnless(filling.step >= 1, kStereoBadSampling);
  ThrowUnless(filling.degree <= 15, kStereoBadPolynomialDegree);
  const int64_t count = filling.numberOfDisparities;
  ThrowUnless(count > 0 && count % 16 == 0, kStereoBadDisparityRange);
  // A least disparity of 0 and a count of 64 give 1025: below that, a positive invalid value could
  // be a real disparity. NaN fails both comparisons and so is accepted.
  const float firstFree = float(kUnitsPerPixel * (filling.minDisparity + count) + 1);
  ThrowUnless(!(filling.invalid > DBL_EPSILON && filling.invalid < firstFree),
              kStereoBadInvalidDisparity);
}

}  // namespace

void InterpolateDisparityImage(const GRImage_struct* source, GRImage_struct* destination,
                               const HoleFilling& filling) {
  Check(filling);
  ThrowUnless(destination->type == source->type, kTypeNotSupported);
  ForDisparityType(source->type, [&]<class P>(P) {
    KeepOriginal(destination);  // the fit needs memory, and far more time than a copy
    ThrowIfError(CopyImagePixels(source, destination));
    const Surface surface(WritablePixelsOf<P>(destination), filling);
    // The fit is complete before the first hole is written, so filled pixels never feed it.
    surface.FillHoles(surface.Fit(filling.step));
  });
}

}  // namespace Stereo
