#include "codes/linear/locate/orientations.h"

#include <array>
#include <vector>

#include "frame/parallel.h"
#include "platform/services/images/colour.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace barcode {
namespace {

// The arc tangent in whole degrees, by table.
class OrientationCoder {
 public:
  OrientationCoder() {
    for (int i = 0; i <= kSlopes; ++i) {
      degrees_[i] = int(ToDegrees(std::atan(double(i) / kSlopes)) + 0.5);
      nextFrom_[i] = std::tan(ToRadians(degrees_[i] + 0.5));
    }
  }

  // Means nothing for a gradient of zero. Those that point up come out one degree lower than their
  // opposites, but not below 0.
  KERNEL_INLINE int operator()(int gx, int gy) const {
    const int x = std::abs(gx), y = std::abs(gy);
    const double slope = double(std::min(x, y)) / std::max(std::max(x, y), 1);
    const int i = int(slope * kSlopes), inOctant = degrees_[i] + (slope > nextFrom_[i]);
    const int inQuadrant = Mirrored(inOctant, 90, y > x),
              inHalf = Mirrored(inQuadrant, 180, gx < 0);
    return std::max(Mirrored(inHalf, 180, gy >= 0) - (gy < 0), 0);
  }

 private:
  // Without a branch, which no processor could foresee.
  KERNEL_INLINE static int Mirrored(int angle, int about, bool mirror) {
    return angle + mirror * (about - 2 * angle);
  }

  static constexpr int kSlopes = 64;  // less than a degree apart
  std::array<int, kSlopes + 1> degrees_;
  std::array<double, kSlopes + 1> nextFrom_;
};

template <class T>
int WholeLevelOf(T pixel) {
  if constexpr (std::is_integral_v<T>) {
    return pixel;
  } else if constexpr (std::is_same_v<T, float>) {
    return Saturate<int16_t>(pixel);
  } else if constexpr (std::is_same_v<T, RGB_struct>) {
    return LightnessOf(pixel.red, pixel.green, pixel.blue);
  } else {
    return int(LevelOf(pixel));
  }
}

struct Gradient {
  int x, y;
};

// A loop that wrote bytes would do 64 gradients at a time, in more code than a processor keeps
// decoded. So the codes pass through the place of the gradients.
KERNEL void CodeGradients(std::span<Gradient> gradients, int threshold,
                          const OrientationCoder& codeOf, uint8_t* codes) {
  LANES for (size_t i = 0; i < gradients.size(); ++i) {
    const int x = gradients[i].x, y = gradients[i].y;
    const int code = codeOf(x, y);
    gradients[i].x = std::abs(x) + std::abs(y) > threshold ? code : kNoGradient;
  }
  LANES for (size_t i = 0; i < gradients.size(); ++i) codes[i] = uint8_t(gradients[i].x);
}

// The sample moves a column to the right with each row, so that it cannot keep step with the bars.
// With `wideBars` it also moves a row down with each column, for bars that lie on their side.
// Its code is stored one cell up and to the left.
template <class T>
void CodeCellRow(Plane<const T> image, const uint8_t* mask, const CellGrid& grid, int threshold,
                 int row, bool wideBars, std::vector<Gradient>& gradients, uint8_t* codes) {
  static const OrientationCoder codeOf;
  const int size = grid.cellSize, firstCell = std::max(grid.search.left / size, 1);
  codes += firstCell - 1;
  const int left = firstCell * size + row % size, top = row * size, lowest = image.height - 2;
  gradients.resize(std::max(grid.search.right - left + size - 1, 0) / size);
  int x = left, down = 0;
  for (Gradient& gradient : gradients) {
    const int y = std::min(top + down, lowest), right = std::min(x + 1, image.width - 1);
    if (wideBars && ++down == size) down = 0;
    const T *const above = image.row(y - 1), *const middle = image.row(y),
                   *const below = image.row(y + 1);
    const int falling = WholeLevelOf(below[right]) - WholeLevelOf(above[x - 1]);
    const int rising = WholeLevelOf(above[right]) - WholeLevelOf(below[x - 1]);
    gradient = {falling + rising + WholeLevelOf(middle[right]) - WholeLevelOf(middle[x - 1]),
                falling - rising + WholeLevelOf(below[x]) - WholeLevelOf(above[x])};
    x += size;
  }
  CodeGradients(gradients, threshold, codeOf, codes);
  for (size_t i = 0; mask && i < gradients.size(); ++i) {
    if (!mask[left + int(i) * size]) codes[i] = kNoGradient;
  }
}

constexpr int kHalfWindow = kWindowCells / 2, kWindowArea = kWindowCells * kWindowCells;
constexpr int kNoGradientBin = kNoGradient / 4, kBins = 48;
using Histogram = std::array<uint16_t, kBins>;

// For each bin, all ones if it may be the centre of the best run.
constexpr Histogram CentresUpTo(int last) {
  Histogram allowed{};
  for (int bin = 1; bin <= last; ++bin) allowed[bin] = UINT16_MAX;
  return allowed;
}

// `counts` has a readable entry before its first and behind its last.
KERNEL_INLINE uint8_t LabelOf(const uint16_t* counts, bool wideBars) {
  static constexpr Histogram kSparseCentres = CentresUpTo(kLastBin - 1),
                             kDenseCentres = CentresUpTo(kLastBin - 2);
  constexpr int kLeastPeak = kWindowArea / 10 + 1;
  // Two sharp edges, each two pixels wide, in a window of cells of three pixels.
  constexpr int kLeastRun = kWindowArea / 20 + 1;
  const int oriented = kWindowArea - counts[kNoGradientBin];
  if (oriented < (wideBars ? kLeastRun : kLeastPeak)) return 0;
  const bool dense = 10 * oriented >= 3 * kWindowArea;

  // The sum of three bins, and below it in 6 bits 63 - bin: the largest is the first of the best.
  const Histogram& allowed = dense ? kDenseCentres : kSparseCentres;
  uint16_t best = 0;
  LANES_ROLLED
  for (uint16_t bin = 0; bin < kBins; ++bin) {
    const uint16_t run = counts[bin - 1] + counts[bin] + counts[bin + 1];
    best = std::max<uint16_t>(best, (run << 6 | (63 - bin)) & allowed[bin]);
  }
  if (best >> 6 == 0) return 0;
  const int centre = 63 - best % 64;
  // With a fourth bin, the one before the three.
  const int support = (best >> 6) + counts[centre >= 2 ? centre - 2 : kLastBin - 1];
  if (dense) return 5 * support > oriented ? centre : 0;
  if (2 * support < oriented) return 0;
  if (wideBars) return best >> 6 >= kLeastRun ? centre : 0;
  return std::ranges::max(std::span(counts, kLastBin + 1)) >= kLeastPeak ? centre : 0;
}

// `columns` begin half a window before the labels. `windows` has two entries more than those.
KERNEL void LabelRow(const Histogram* columns, Histogram* windows, bool wideBars,
                     std::span<uint8_t> labels) {
  Histogram sum{};
  for (int x = 0; x < kWindowCells - 1; ++x) {
    for (int bin = 0; bin < kBins; ++bin) sum[bin] += columns[x][bin];
  }
  for (size_t x = 0; x < labels.size(); ++x) {
    LANES
    for (int bin = 0; bin < kBins; ++bin) {
      windows[x + 1][bin] = sum[bin] + columns[x + kWindowCells - 1][bin];
      sum[bin] = windows[x + 1][bin] - columns[x][bin];
    }
  }
  for (size_t x = 0; x < labels.size(); ++x)
    labels[x] = LabelOf(reinterpret_cast<const uint16_t*>(windows + x + 1), wideBars);
}

// `codes` has half a window more than `labels` on every side.
void LabelCells(CellPlane codes, bool wideBars, Plane<uint8_t> labels) {
  std::vector<Histogram> columns(codes.width), windows(labels.width + 2);
  const auto binOf = [=](uint8_t code) { return wideBars && code == 180 ? 0 : code / 4; };
  const auto count = [&](int y, int change) {
    const uint8_t* const row = codes.row(y);
    for (size_t x = 0; x < columns.size(); ++x) columns[x][binOf(row[x])] += change;
  };
  for (int y = 0; y < kWindowCells - 1; ++y) count(y, 1);
  for (int y = 0; y < labels.height; ++y) {
    count(y + kWindowCells - 1, 1);
    LabelRow(columns.data(), windows.data(), wideBars, labels.line(y));
    count(y, -1);
  }
}

void Fill(Plane<uint8_t> plane, uint8_t value) {
  for (int y = 0; y < plane.height; ++y) std::ranges::fill(plane.line(y), value);
}

constexpr size_t kCostOfCell = 64;  // as bytes moved

}  // namespace

void ComputeCellOrientations(const GRImage_struct* image, const GRImage_struct* mask,
                             const CellGrid& grid, int threshold, bool wideBars,
                             Plane<uint8_t> codes) {
  Fill(codes, kNoGradient);
  const int first = std::max(grid.cells().top, 1);
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    ParallelRows(std::max(grid.cells().bottom - first, 0), codes.width * kCostOfCell,
                 [&](int begin, int end) {
                   std::vector<Gradient> gradients;
                   for (int row = first + begin; row < first + end; ++row) {
                     const uint8_t* const allowed =
                         mask ? PixelsOf<PixelU8>(mask).row(row * grid.cellSize) : nullptr;
                     CodeCellRow(PixelsOf<P>(image), allowed, grid, threshold, row, wideBars,
                                 gradients, codes.row(row - 1));
                   }
                 });
  });
}

void ComputeDominantOrientations(CellPlane codes, const CellGrid& grid, bool wideBars,
                                 Plane<uint8_t> labels) {
  Fill(labels, 0);
  const RectBounds cells = Intersection(
      grid.cells(),
      {kHalfWindow, kHalfWindow, codes.width - kHalfWindow, codes.height - kHalfWindow});
  const int width = cells.right - cells.left;
  ParallelRows(cells.bottom - cells.top, width * kCostOfCell, [&](int begin, int end) {
    const int top = cells.top + begin, height = end - begin;
    LabelCells(codes.part(cells.left - kHalfWindow, top - kHalfWindow, width + 2 * kHalfWindow,
                          height + 2 * kHalfWindow),
               wideBars, labels.part(cells.left, top, width, height));
  });
}

double DominantAngleInRect(CellPlane codes, const RectBounds& cells, CellPlane mask) {
  // The cells of a group nearly agree, so that some 50 x 10 of them tell their direction.
  const bool isGroup = !mask.empty();
  const int rowStep = isGroup ? std::max((cells.bottom - cells.top + 5) / 10, 1) : 1;
  const int columnStep = isGroup ? std::max((cells.right - cells.left + 25) / 50, 1) : 1;
  std::array<int, kNoGradient + 1> counts{};
  for (int y = cells.top; y < cells.bottom; y += rowStep) {
    for (int x = cells.left; x < cells.right; x += columnStep)
      counts[codes(x, y)] += !isGroup || mask(x, y);
  }
  int most = 0;
  double angle = 0;
  for (int code = 1; code < 180; ++code) {
    const int run = counts[code - 1] + counts[code] + counts[code + 1];
    if (run <= most) continue;
    most = run;
    angle = double(code * run + counts[code + 1] - counts[code - 1]) / run;
  }
  return angle;
}

}  // namespace barcode
