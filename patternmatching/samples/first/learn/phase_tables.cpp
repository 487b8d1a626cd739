/*
 * Pixels are weighted over an ellipse and reduced to column and row sums, whose Fourier phase
 * tells how far the content has moved. Learning moves windows by known amounts, asks each
 * frequency to predict them and keeps the one with the least total error. The same is done for
 * every whole degree of a turned square, where workers share one constant learner and have their
 * own image buffers. A search must use the frequency, tables and reference that were learnt
 * together.
 */
#include "patternmatching/samples/first/learn/phase_tables.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "frame/parallel.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching::First {
namespace {

// Frequencies are tried on windows that lie up to this far from the middle one.
constexpr int kTrialReach = 2, kTrials = 2 * kTrialReach + 1;

// Calls body(y, first column, weights up to the centre column) for every row of the ellipse.
template <class Body>
void ForEachRow(const EllipseWindow& window, const Body& body) {
  // Weights are stored only for the upper left quarter, one row behind the other, so the pointer
  // advances by the length of each half row.
  const double* weights = window.weights.data();
  int y = window.firstRow;
  for (const int start : window.rowStarts) {
    const std::span half(weights, size_t(window.centreColumn() + 1 - start));
    body(y, start, half);
    // Rows come in pairs from the outside in, not from top to bottom. At height 9 row 4 is its own
    // mirror image, and the test keeps it from being visited twice.
    if (window.height - 1 - y > y) body(window.height - 1 - y, start, half);
    weights += half.size();
    ++y;
  }
}

// Has a margin of one pixel, which repeats the edge if it is made from pixels.
class WeightedImage {
 public:
  // The plane starts one row and one column into the cells: at width 10 a row takes 12 cells, and
  // pixel (0, 0) is cell 13. The cells start at zero, and so do pixels outside the ellipse.
  WeightedImage(int width, int height)
      : cells_(size_t(width + 2) * (height + 2)),
        pixels_{&cells_[width + 3], width + 2, width, height} {}
  WeightedImage(GreyPlane pixels, const EllipseWindow& window)
      : WeightedImage(pixels.width, pixels.height) {
    const int width = pixels.width, height = pixels.height;
    ForEachRow(window, [&](int y, int x, std::span<const double> weights) {
      for (const double weight : weights) {
        // With an odd width the centre column is its own mirror image and is simply written twice
        // with the same value.
        for (const int column : {x, width - 1 - x}) pixels_(column, y) = pixels(column, y) * weight;
        ++x;
      }
      pixels_(-1, y) = pixels_(0, y);
      pixels_(width, y) = pixels_(width - 1, y);
    });
    // The side margins must be filled first, since these copies take the corners from them.
    std::copy_n(&pixels_(-1, 0), width + 2, &pixels_(-1, -1));
    std::copy_n(&pixels_(-1, height - 1), width + 2, &pixels_(-1, height));
  }
  // A copied plane would still point into the cells of the other image.
  WeightedImage(const WeightedImage&) = delete;

  Plane<const double> pixels() const { return pixels_; }

  // Fills the ellipse with that of the source, turned counter-clockwise about the centre.
  void Turn(const WeightedImage& source, const EllipseWindow& window, int degrees) {
    const double radians = degrees * kDecimalRadiansPerDegree;
    const double sine = std::sin(radians), cosine = std::cos(radians);
    const double cx = (window.width - 1) / 2.0, cy = (window.height - 1) / 2.0;
    // Each target pixel fetches its value from the source. At 90 degrees the topmost pixel reads
    // the rightmost one, so the content turns counter-clockwise. The weights are already in the
    // source, which works because the window is a circle when the image is square.
    ForEachRow(window, [&](int y, int start, auto) {
      for (int x = start; x < window.width - start; ++x)
        pixels_(x, y) = source.Between(cx + cosine * (x - cx) - sine * (y - cy),
                                       cy + sine * (x - cx) + cosine * (y - cy));
    });
  }

 private:
  // Less than a pixel outside at most.
  double Between(double x, double y) const {
    // Conversion to int cuts towards zero, so 1 is added first: -0.3 gives int(0.7) - 1 = -1, the
    // margin, with a fraction of 0.7.
    const int left = int(x + 1) - 1, top = int(y + 1) - 1;
    const double *upper = &pixels_(left, top), *lower = upper + pixels_.step;
    const double above = upper[0] + (upper[1] - upper[0]) * (x - left);
    const double below = lower[0] + (lower[1] - lower[0]) * (x - left);
    return above + (below - above) * (y - top);
  }

  std::vector<double> cells_;
  Plane<double> pixels_;
};

Profiles SumsOf(Plane<const double> pixels) {
  Profiles sums{std::vector<double>(pixels.width), std::vector<double>(pixels.height)};
  for (int y = 0; y < pixels.height; ++y) {
    const auto line = pixels.line(y);
    std::ranges::transform(sums.x, line, sums.x.begin(), std::plus{});
    sums.y[y] = std::reduce(line.begin(), line.end());
  }
  return sums;
}

// Trial windows are smaller than `pixels`, so that they can be moved by 0 to 4 rows and columns.
// Entry d has the column sums of those that lie d rows down, and the row sums of those that lie d
// columns to the right: `whole`, the sums of all pixels, less what such a window leaves out.
std::array<Profiles, kTrials> TrialSums(Plane<const double> pixels, const Profiles& whole) {
  // With 20 rows the window has 16. For d = 1 it covers rows 1 to 16, so row 0 and rows 17 to 19
  // are subtracted, which is cheaper than summing each window.
  const int width = pixels.width - 2 * kTrialReach, height = pixels.height - 2 * kTrialReach;
  std::array<Profiles, kTrials> trials;
  for (int d = 0; d < kTrials; ++d) {
    trials[d] = whole;
    for (int i = 0; i < 2 * kTrialReach; ++i) {
      const bool before = i < d;  // d rows lie above the window, and the others below it
      const int row = before ? i : i + height;
      const int column = before ? i : i + width;
      for (int x = 0; x < pixels.width; ++x) trials[d].x[x] -= pixels(x, row);
      for (int y = 0; y < pixels.height; ++y) trials[d].y[y] -= pixels(column, y);
    }
  }
  // These 5 entries serve all 25 windows: column sums depend on the row offset alone, and the
  // column offset is applied later by choosing a part of them.
  return trials;
}

double ShiftInPixels(Phasor found, Phasor reference, int frequency, int length) {
  // At length 100 and frequency 5, a quarter turn means 5 pixels, to the right or down if
  // positive. Angles wrap at half a turn, so shifts beyond 10 pixels are ambiguous.
  return found.AngleFrom(reference) * length / (kTwoPi * frequency);
}

// What learning needs of one size of template, at any angle.
class PhaseLearner {
 public:
  explicit PhaseLearner(GreyPlane pixels)
      : window(pixels.width, pixels.height),
        innerWindow(pixels.width - 2 * kTrialReach, pixels.height - 2 * kTrialReach),
        whole(pixels, window),
        inner(pixels.part(kTrialReach, kTrialReach, innerWindow.width, innerWindow.height),
              innerWindow) {
    // Tables are indexed by the frequency itself, so the entries below kLowestFrequency stay
    // empty.
    for (int k = kLowestFrequency; k <= kHighestFrequency; ++k) {
      tables_[k] = window.TablesAt(k);
      innerTables_[k] = innerWindow.TablesAt(k);
    }
  }

  const FourierPair& TablesAt(int frequency) const { return tables_[frequency]; }

  // Fills in the frequency, the profiles and the reference.
  void Learn(const WeightedImage& all, const WeightedImage& middle, PhaseTables& learnt) const {
    learnt.profiles = SumsOf(all.pixels());
    const auto trials = TrialSums(all.pixels(), learnt.profiles);
    const Profiles reference = SumsOf(middle.pixels());
    double least = kHighest<double>;
    for (int k = kLowestFrequency; k <= kHighestFrequency; ++k) {
      // Passing the least error so far lets a worse frequency stop early. Its partial sum is
      // already too large to be chosen.
      const double error = PredictionError(trials, reference, k, least);
      if (error < least) {
        least = error;
        learnt.frequency = k;
      }
    }
    // The frequency is judged on the smaller middle window, but the reference comes from the full
    // one, which is the size a search measures.
    learnt.reference = window.CoefficientsOf(learnt.profiles, tables_[learnt.frequency]);
  }

  const EllipseWindow window, innerWindow;
  const WeightedImage whole, inner;

 private:
  // Gives up once it exceeds `enough`.
  double PredictionError(const std::array<Profiles, kTrials>& trials, const Profiles& middle, int k,
                         double enough) const {
    const FourierPair& tables = innerTables_[k];
    const PerAxis<Phasor> reference{Coefficient<double>(middle.x, tables.x.data()),
                                    Coefficient<double>(middle.y, tables.y.data())};
    const auto residual = [&](std::span<const double> sums, int d, const Phasors& table, Phasor c) {
      const Phasor found = Coefficient(sums.subspan(d, table.size()), table.data());
      // A window moved by d - 2 pixels sees its content move the opposite way. For d = 4 a good
      // frequency finds about -2, and 2 - 2 leaves no error.
      return d - kTrialReach + ShiftInPixels(found, c, k, int(table.size()));
    };
    double error = 0;
    for (int dy = 0; dy < kTrials; ++dy) {
      // The outer loop runs on after giving up, but adds nothing, because the error never shrinks.
      for (int dx = 0; dx < kTrials && error <= enough; ++dx)
        error += PointLength({residual(trials[dy].x, dx, tables.x, reference.x),
                              residual(trials[dx].y, dy, tables.y, reference.y)});
    }
    return error;
  }

  std::array<FourierPair, kHighestFrequency + 1> tables_, innerTables_;
};

double FourierMagnitude2D(Plane<const double> pixels, const FourierPair& tables) {
  std::vector<double> real, imaginary;
  for (int y = 0; y < pixels.height; ++y) {
    const Phasor row = Coefficient(pixels.line(y), tables.x.data());
    real.push_back(row.re);
    imaginary.push_back(row.im);
  }
  // The columns of row coefficients are complex, so both parts are transformed and joined as a +
  // ib. That gives the real part a.re - b.im and the imaginary part a.im + b.re.
  const Phasor a = Coefficient<double>(real, tables.y.data());
  const Phasor b = Coefficient<double>(imaginary, tables.y.data());
  return Phasor{a.re - b.im, a.im + b.re}.Magnitude();
}

}  // namespace

double Phasor::Magnitude() const { return PointLength({re, im}); }

double Phasor::AngleFrom(Phasor reference) const {
  // Multiplying by the conjugate of the reference wraps the difference correctly: 170 degrees
  // against -170 gives -20, not 340.
  return std::atan2(reference.re * im - reference.im * re, re * reference.re + im * reference.im);
}

Phasors FourierTable(int frequency, int count) {
  Phasors table(count);
  for (int j = 0; j < count; ++j) {
    const double radians = kTwoPi * frequency * j / count;
    table[j] = {std::cos(radians), std::sin(radians)};
  }
  return table;
}

EllipseWindow::EllipseWindow(int columns, int rows)
    : mirrorShift(1 + columns % 2), width(columns), height(rows) {
  const double a = (width - 1) / 2.0, b = (height - 1) / 2.0;
  for (int y = 0; y <= b; ++y) {
    const size_t before = weights.size();
    for (int x = 0; x <= a; ++x) {
      // A width or height of 1 leads to 0 / 0, which fails the test below, so such a window ends
      // in the exception.
      const double squared = (x - a) * (x - a) / (a * a) + (y - b) * (y - b) / (b * b);
      if (squared <= 1) weights.push_back(std::cos(std::numbers::pi / 2 * std::sqrt(squared)));
    }
    const int count = int(weights.size() - before);
    // The pixels of a row reach the centre column without gaps, so their count gives the start. In
    // a 10 x 10 window row 0 is empty, and row 1 has 3 pixels from column 2 to 4.
    if (count > 0) rowStarts.push_back(centreColumn() + 1 - count);
    firstRow += count == 0;
  }
  // A 2 x 2 window gets here empty: its pixels have a squared radius of 1 + 1 = 2.
  ThrowUnless(!rowStarts.empty(), kTemplateTooSmall);
  // The last row kept is the nearest to the middle and so the widest; its start bounds all the
  // others.
  firstColumn = rowStarts.back();
  spanWidth = width - 2 * firstColumn;
  spanHeight = height - 2 * firstRow;
}

FourierPair EllipseWindow::TablesAt(int frequency) const {
  const Phasors across = FourierTable(frequency, width);
  return {across, width == height ? across : FourierTable(frequency, height)};
}

Profiles EllipseWindow::ProfilesOf(GreyPlane pixels) const {
  // The temporary image lives until the sums have been returned in vectors of their own.
  return SumsOf(WeightedImage(pixels, *this).pixels());
}

PerAxis<Phasor> EllipseWindow::CoefficientsOf(const Profiles& profiles,
                                              const FourierPair& tables) const {
  // Columns and rows outside the ellipse sum to zero and can be skipped. The table starts at the
  // same offset, so that the phase is still counted from the edge of the window.
  return {
      Coefficient(std::span(profiles.x).subspan(firstColumn, spanWidth), &tables.x[firstColumn]),
      Coefficient(std::span(profiles.y).subspan(firstRow, spanHeight), &tables.y[firstRow])};
}

PointDouble EllipseWindow::ShiftOf(GreyPlane pixels, int frequency, const FourierPair& tables,
                                   const PerAxis<Phasor>& reference) const {
  const PerAxis<Phasor> found = CoefficientsOf(ProfilesOf(pixels), tables);
  return {ShiftInPixels(found.x, reference.x, frequency, spanWidth),
          ShiftInPixels(found.y, reference.y, frequency, spanHeight)};
}

PhaseTables BuildSampledPatternTables(GreyPlane pixels) {
  const PhaseLearner learner(pixels);
  PhaseTables learnt;
  learnt.window = learner.window;
  learner.Learn(learner.whole, learner.inner, learnt);
  // The frequency is known only once Learn has run.
  learnt.tables = learner.TablesAt(learnt.frequency);
  // Below zero, so that even a black template, whose magnitudes are all 0, gets tables.
  learnt.largestMagnitude = -1;
  for (int k = kLowestFrequency; k <= kHighestFrequency; ++k) {
    const double magnitude = FourierMagnitude2D(learner.whole.pixels(), learner.TablesAt(k));
    if (magnitude <= learnt.largestMagnitude) continue;
    learnt.largestMagnitude = magnitude;
    learnt.magnitudeTables = learner.TablesAt(k);
  }
  return learnt;
}

void BuildRotatedPhaseTables(GreyPlane square, RotatedPhaseTables& tables) {
  const PhaseLearner learner(square);
  const auto learnAngles = [&](int begin, int end) {
    WeightedImage whole(square.width, square.height);
    WeightedImage inner(learner.innerWindow.width, learner.innerWindow.height);
    PhaseTables learnt;
    for (int degrees = begin; degrees < end; ++degrees) {
      // Each angle starts from the unturned image, so the blur of interpolation does not build up.
      // Every ellipse pixel is overwritten, which makes the buffers reusable.
      whole.Turn(learner.whole, learner.window, degrees);
      inner.Turn(learner.inner, learner.innerWindow, degrees);
      learner.Learn(whole, inner, learnt);
      tables.frequencies[degrees] = learnt.frequency;
      tables.referenceX[degrees] = learnt.reference.x;
      tables.referenceY[degrees] = learnt.reference.y;
    }
    // Only the range that holds 359 degrees writes this, so no two workers touch it. The other
    // results go to entries of their own degree.
    if (end == kDegrees) tables.last = std::move(learnt);
  };
  ParallelRows(kDegrees, 128 * size_t(square.width) * square.height, learnAngles,
               WorkClass::kMatching);
  // These follow the parallel part because the move would overwrite them and the frequency comes
  // from it.
  tables.last.window = learner.window;
  tables.last.tables = learner.TablesAt(tables.last.frequency);
}

}  // namespace PatternMatching::First
