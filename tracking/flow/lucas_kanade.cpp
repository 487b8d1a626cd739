// The field is worked in tiles, narrow enough for the rows of a window to stay in the first cache.
#include <array>
#include <cfloat>

#include "frame/parallel.h"
#include "platform/services/regions/roi.h"
#include "tracking/flow/dense.h"

namespace Tracking {
namespace {

// Eight cells on each side hold the reach of 7 and bring a tile with its margins to 48 + 16 = 64
// columns. BinomialWeights also sizes its table by kMargin, so a wider window needs both constants
// raised.
constexpr int kLargestWindow = 15, kMargin = 8;  // the widest window reaches 7 pixels
constexpr int kTileWidth = 48, kTileHeight = 128, kWithMargins = kTileWidth + 2 * kMargin;
enum Product { kXX, kXY, kYY, kXT, kYT, kProducts };

// The weights are built from the edge inwards by the recurrence for binomial coefficients: size 5
// gives 1, then 1 * 4 / 1 = 4, then 4 * 3 / 2 = 6, stored by distance as 6, 4, 1. They are not
// divided by their sum, because a common factor cancels in the quotients of SolveRow. It does
// still count against the thresholds there.
struct BinomialWeights {
  explicit BinomialWeights(int size) : reach(size / 2) {
    double weight = 1;
    for (int i = 0; i <= reach; weight = weight * (size - 1 - i) / (i + 1), ++i)
      atDistance[reach - i] = weight;
  }

  int reach;
  std::array<double, kMargin> atDistance{};
};

// The derivatives of some rows, with zeros around the rectangle: that cuts the windows off.
class DerivativeRows {
 public:
  // The width is rounded up to whole tiles because SumAcross reads 64 columns even for a narrow
  // last tile: 50 columns take 2 * 48 + 16 = 112 floats for each derivative. The vector starts at
  // zero, which fills the margins.
  DerivativeRows(int width, int rows)
      : step_(size_t(DivideRoundingUp(width, kTileWidth)) * kTileWidth + 2 * kMargin),
        values_(3 * step_ * rows) {}

  // The three derivatives of a row lie step_ floats apart. Column 0 sits kMargin floats in, so
  // offsets down to -8 stay inside the row.
  DerivativeRow At(int x, int row) {
    float* const first = &values_[3 * step_ * row + kMargin + x];
    return {first, first + step_, first + 2 * step_};
  }
  void Clear(int row) { std::fill_n(&values_[3 * step_ * row], 3 * step_, 0.f); }

 private:
  size_t step_;
  std::vector<float> values_;
};

struct alignas(64) ProductSums {
  double of[kProducts][kTileWidth];
};

// Gives store(x, sum) the weighted sums of the rows at(-reach) to at(reach).
template <class At, class Store>
KERNEL_INLINE void Weigh(const BinomialWeights& weights, At at, Store store) {
  double sums[kTileWidth];
  const double* const middle = at(0);
  for (int x = 0; x < kTileWidth; ++x) sums[x] = weights.atDistance[0] * middle[x];
  _Pragma("GCC unroll 1") for (int k = 1; k <= weights.reach; ++k) {
    // The weights are symmetric, so two rows at equal distance share one multiplication.
    const double *const before = at(-k), *const after = at(k), weight = weights.atDistance[k];
    for (int x = 0; x < kTileWidth; ++x) sums[x] += weight * (before[x] + after[x]);
  }
  for (int x = 0; x < kTileWidth; ++x) store(x, sums[x]);
}

// The sums are rounded to single precision.
KERNEL void SumAcross(DerivativeRow row, const BinomialWeights& weights, ProductSums& out) {
  alignas(64) double products[kProducts][kWithMargins];
  LANES for (int i = 0; i < kWithMargins; ++i) {
    const float x = row.x[i - kMargin], y = row.y[i - kMargin], time = row.time[i - kMargin];
    products[kXX][i] = x * x, products[kXY][i] = x * y, products[kYY][i] = y * y;
    products[kXT][i] = x * time, products[kYT][i] = y * time;
  }
  float rounded[kProducts][kTileWidth];
  for (int p = 0; p < kProducts; ++p) {
    Weigh(
        weights, [&](int k) { return &products[p][kMargin + k]; },
        [&](int x, double sum) { rounded[p][x] = float(sum); });
  }
  for (int p = 0; p < kProducts; ++p) std::copy_n(rounded[p], kTileWidth, out.of[p]);
}

// `middle` points into a list of rows, at the one whose velocities are wanted.
KERNEL void SolveRow(const ProductSums* const* middle, const BinomialWeights& weights, int count,
                     float* u, float* v) {
  constexpr double kSobelFactor = 8;  // of the derivatives to the slopes
  ProductSums sums;
  for (int p = 0; p < kProducts; ++p) {
    Weigh(
        weights, [&](int k) { return middle[k]->of[p]; },
        [&](int x, double sum) { sums.of[p][x] = sum; });
  }
  LANES for (int x = 0; x < count; ++x) {
    const double xx = sums.of[kXX][x], xy = sums.of[kXY][x], yy = sums.of[kYY][x];
    const double xt = sums.of[kXT][x], yt = sums.of[kYT][x];
    // The velocities solve xx * u + xy * v = -xt and xy * u + yy * v = -yt by Cramer's rule. The
    // determinant nears zero when all gradients in the window share one direction.
    const double determinant = xx * yy - xy * xy;
    // Without two directions: the motion along the only one, which is that across the edge.
    const double trace = xx + yy;
    const bool regular = determinant > DBL_EPSILON, flat = trace * trace <= DBL_EPSILON;
    // With xx = 4, xt = 2 and the other sums 0, the determinant is 0 and the trace 4, so u = -8 *
    // 2 / 4 = -4 and v = 0.
    const double divisor = regular ? determinant : trace;
    const double right = regular ? yy * xt - xy * yt : xt, down = regular ? xx * yt - xy * xt : yt;
    // In a window without gradients the divisor may be 0; flat then picks 0 over a quotient that
    // could be infinite or NaN.
    u[x] = float(flat ? 0 : -kSobelFactor * right / divisor);
    v[x] = float(flat ? 0 : -kSobelFactor * down / divisor);
  }
}

// The derivatives begin `down.reach` rows above `field`.
void SolveTiles(DerivativeRows& derivatives, const BinomialWeights& across,
                const BinomialWeights& down, VelocityField field) {
  ProductSums ring[kLargestWindow];                       // of the rows in one window
  // The field may be at most kTileHeight rows high: with the largest window that fills 128 + 14 =
  // 142 entries.
  const ProductSums* rows[kTileHeight + kLargestWindow];  // where each row was put
  const int windowRows = 2 * down.reach + 1;
  for (int left = 0; left < field.x.width; left += kTileWidth) {
    const int count = std::min(kTileWidth, field.x.width - left);
    // A velocity row can be solved once the row down.reach below it has been summed. With a reach
    // of 2, y starts at -4 and becomes 0 at row 4, where SolveRow reads rows[0] to rows[4] around
    // rows[2].
    for (int row = 0, y = 1 - windowRows; y < field.x.height; ++row, ++y) {
      // The newest sums overwrite the row that has just left the window, so older pointers in
      // `rows` must no longer be followed.
      ProductSums& newest = ring[row % windowRows];
      SumAcross(derivatives.At(left, row), across, newest);
      rows[row] = &newest;
      if (y >= 0)
        SolveRow(&rows[y + down.reach], down, count, &field.x(left, y), &field.y(left, y));
    }
  }
}

void SolveBand(const DenseFlowImages& images, const RectBounds& rectangle,
               OpticalFlowWindow_struct window, VelocityField field, int begin, int end) {
  const BinomialWeights across(window.columns), down(window.rows);
  DerivativeRows derivatives(field.x.width, std::min(kTileHeight, end - begin) + 2 * down.reach);
  for (int top = begin; top < end; top += kTileHeight) {
    const int bottom = std::min(top + kTileHeight, end);
    // Each block computes the extra rows above and below it anew, so bands running in parallel
    // share no derivatives.
    for (int row = 0, y = top - down.reach; y < bottom + down.reach; ++row, ++y) {
      // Rows beyond the rectangle have to be cleared each time, since the buffer is reused and may
      // still hold derivatives of the block before.
      if (y < 0 || y >= field.x.height)
        derivatives.Clear(row);
      else
        ComputeDerivatives(images, rectangle, y, derivatives.At(0, row));
    }
    SolveTiles(derivatives, across, down, {field.x.rows(top, bottom), field.y.rows(top, bottom)});
  }
}

// An odd size gives the window a middle pixel. The upper limit keeps the reach within kMargin and
// the window within the ring.
bool IsWindowSize(int size) { return size >= 3 && size <= kLargestWindow && size % 2 == 1; }

}  // namespace

void OpticalFlowLucasKanadeImpl(const DenseFlowImages& images, OpticalFlowWindow_struct window) {
  RunDenseMethod(images, [&] {
    const GRImage_struct* frame = images.previous;
    RequireFrameTypes(images);
    ThrowUnless(frame->width > window.columns && frame->height > window.rows &&
                    SameSize(frame, images.current),
                kSizesDiffer);
    RequireVelocityTypes(images.velocityX, images.velocityY);
    ThrowUnless(IsWindowSize(window.columns) && IsWindowSize(window.rows), kFlowBadWindowSize);
    // A region of several contours is ignored.
    const RectBounds rectangle =
        ProcessingRectangle(frame, GetROIContourCount(images.roi) == 1 ? images.roi : nullptr);
    SizeVelocities(images);

    constexpr size_t kBytesWorthAPixel = 128;
    const VelocityField field = VelocitiesIn(images, rectangle);
    ParallelRowsApart(field.x.height, field.x.width * kBytesWorthAPixel, [&](int begin, int end) {
      SolveBand(images, rectangle, window, field, begin, end);
    });
    ClearVelocitiesAround(rectangle, images);
    // This has to follow the parallel part, because it converts the finished x and y components in
    // place.
    if (images.polar) VelocityToPolar(field);
  });
}

}  // namespace Tracking
