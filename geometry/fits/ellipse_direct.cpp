// The conic is written as
//   p (x^2 + y^2) + q (x^2 - y^2) + r 2 x y + d x + e y + f,
// which turns the constraint into p^2 - q^2 - r^2 = 1/4. Once d, e and f are eliminated, the fit is
// a 3 x 3 eigenproblem. Unlike the inverse of the whole scatter matrix, that stays well-posed for
// points exactly on an ellipse.
#include "geometry/fits/ellipse_direct.h"

#include <array>

#include "geometry/fits/circle_model.h"

namespace {

enum Term { kF, kD, kE, kP, kQ, kR, kTerms };
using Terms = std::array<double, kTerms>;
using ScatterMatrix = std::array<Terms, kTerms>;  // symmetric: only the upper triangle is kept

ScatterMatrix ScatterOfTerms(const auto& points, const UnitFrame& frame) {
  ScatterMatrix sums{};
  for (const auto& point : points) {
    const auto [x, y] = frame.Into({point.x, point.y});
    const Terms terms{1, x, y, x * x + y * y, x * x - y * y, 2 * x * y};
#pragma GCC unroll 6
    for (int i = 0; i < kTerms; ++i) {
#pragma GCC unroll 6
      for (int j = i; j < kTerms; ++j) sums[i][j] += terms[i] * terms[j];
    }
  }
  return sums;
}

void EliminateLinearTerms(ScatterMatrix& s) {
  for (int pivot = kF; pivot < kP; ++pivot) {
    for (int i = pivot + 1; i < kTerms; ++i) {
      const double factor = s[pivot][i] / s[pivot][pivot];
      for (int j = i; j < kTerms; ++j) s[i][j] -= factor * s[pivot][j];
    }
  }
}

void SolveLinearTerms(const ScatterMatrix& s, Terms& terms) {
  for (int i = kE; i >= kF; --i) {
    double sum = 0;
    for (int j = i + 1; j < kTerms; ++j) sum += s[i][j] * terms[j];
    terms[i] = -sum / s[i][i];
  }
}

// False when a whole family of conics runs through the points: the reduced matrix has a rank below
// 2. `size` is its trace before the elimination.
bool DeterminesAConic(const ScatterMatrix& s, double size) {
  const auto minor = [&](int i, int j) { return s[i][i] * s[j][j] - s[i][j] * s[i][j]; };
  return minor(kP, kQ) + minor(kP, kR) + minor(kQ, kR) > 1e-13 * size * size;
}

// (q, r) for p = 1. The eigenvalue sought is the largest root of a concave function, so Newton's
// steps from that of the best circle, (q, r) = 0, fall towards it without overshooting.
PointDouble BestElongation(const ScatterMatrix& s) {
  constexpr int kMostSteps = 100;
  constexpr double kLeastRoundness = 1e-6;  // about (2 minor / major)^2
  const PointDouble mixed{s[kP][kQ], s[kP][kR]};
  PointDouble elongation{};
  double eigenvalue = s[kP][kP];
  for (int step = 0; step < kMostSteps; ++step) {
    const double qq = s[kQ][kQ] + eigenvalue, qr = s[kQ][kR], rr = s[kR][kR] + eigenvalue;
    elongation =
        PointDouble{qr * mixed.y - rr * mixed.x, qr * mixed.x - qq * mixed.y} / (qq * rr - qr * qr);
    const double roundness = 1 - SquaredLength(elongation);
    ThrowUnless(roundness > kLeastRoundness, kNoSolution);
    const double next = eigenvalue + (s[kP][kP] - eigenvalue + Dot(mixed, elongation)) / roundness;
    if (!(next < eigenvalue)) break;
    eigenvalue = next;
  }
  return elongation;
}

EllipseModel LeastSquaresEllipse(const auto& points) {
  ThrowUnless(points.size() >= 6, kTooFewPoints);
  const UnitFrame frame(points);
  ThrowUnless(std::isfinite(frame.origin.x + frame.origin.y), kNoSolution);
  ScatterMatrix s = ScatterOfTerms(points, frame);
  ThrowUnless(!Scatter{s[kD][kD], s[kD][kE], s[kE][kE]}.IsCollinear(), kPointsCollinear);

  const double size = s[kP][kP] + s[kQ][kQ] + s[kR][kR];
  EliminateLinearTerms(s);
  if (!DeterminesAConic(s, size)) {
    const auto [centre, radius] = LeastSquaresCircle(points);
    return {centre, {-1, 0}, radius, radius};
  }
  const auto [q, r] = BestElongation(s);
  Terms terms{0, 0, 0, 1, q, r};
  SolveLinearTerms(s, terms);
  const auto ellipse = ConicToEllipseModel({1 + q, 2 * r, 1 - q, terms[kD], terms[kE], terms[kF]});
  ThrowUnless(ellipse.has_value(), kNoSolution);
  return ellipse->Mapped(frame.origin, frame.scale);
}

}  // namespace

EllipseModel FitEllipseDirect(std::span<const PointFloat> points) {
  return LeastSquaresEllipse(points);
}

EllipseModel FitEllipseDirect(std::span<const PointDouble> points) {
  return LeastSquaresEllipse(points);
}
