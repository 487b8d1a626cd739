// Sub-pixel shifts by Fourier phase. Pixels are weighted by a taper over the inscribed ellipse and
// summed along rows and columns; a coefficient of such a profile turns as the content moves.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "patternmatching/samples/samples.h"

namespace PatternMatching::First {

inline constexpr int kDegrees = 360;
inline constexpr int kLowestFrequency = 4, kHighestFrequency = 28;

struct Phasor {
  double re = 0, im = 0;

  double Magnitude() const;
  // In radians, from -pi to pi.
  double AngleFrom(Phasor reference) const;
};
using Phasors = std::vector<Phasor>;

// `count` steps that make `frequency` turns.
Phasors FourierTable(int frequency, int count);

// The table is at least as long as the values.
template <class T>
Phasor Coefficient(std::span<const T> values, const Phasor* table) {
  Phasor sum;
  for (const T value : values) sum.re += value * table->re, sum.im += value * table++->im;
  return sum;
}

template <class T>
struct PerAxis {
  T x, y;
};
using Profiles = PerAxis<std::vector<double>>;  // the sums of the columns and of the rows
using FourierPair = PerAxis<Phasors>;

// The weight is the cosine of a quarter turn times the elliptical radius. Only the top left quarter
// is kept.
struct EllipseWindow {
  int32_t firstRow = 0, spanHeight = 0, firstColumn = 0, spanWidth = 0;  // of the pixels in it
  int32_t mirrorShift = 0;                                               // only stored
  int32_t width = 0, height = 0;
  std::vector<int32_t> rowStarts;
  std::vector<double> weights;  // row after row, from its start to the centre column

  EllipseWindow() = default;
  // Throws kTemplateTooSmall if it holds no pixel.
  EllipseWindow(int width, int height);

  int centreColumn() const { return (width - 1) / 2; }
  FourierPair TablesAt(int frequency) const;
  // Here `pixels` has the window's size.
  Profiles ProfilesOf(GreyPlane pixels) const;
  PerAxis<Phasor> CoefficientsOf(const Profiles& profiles, const FourierPair& tables) const;
  // About how far the content has moved since it gave the reference, up to half a period.
  PointDouble ShiftOf(GreyPlane pixels, int frequency, const FourierPair& tables,
                      const PerAxis<Phasor>& reference) const;
};

struct PhaseTables {
  EllipseWindow window;
  int32_t frequency = 0;  // the one that tells shifts of up to 2 pixels best
  FourierPair tables;
  PerAxis<Phasor> reference;

  // Stored, but no search reads them.
  std::array<double, 4> reserved{};
  Profiles profiles;
  FourierPair magnitudeTables;
  double largestMagnitude = 0;
};

// For a template of at least 8 x 8.
PhaseTables BuildSampledPatternTables(GreyPlane pixels);

// For each whole degree by which a square turns about its centre.
struct RotatedPhaseTables {
  PhaseTables last;  // the window, and what was found at the last angle
  std::array<int32_t, kDegrees> frequencies;
  std::array<Phasor, kDegrees> referenceX, referenceY;
};
void BuildRotatedPhaseTables(GreyPlane square, RotatedPhaseTables& tables);

}  // namespace PatternMatching::First
