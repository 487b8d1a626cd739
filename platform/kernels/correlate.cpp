/*
 * Scores how well a pattern matches around each pixel, by normalised cross-correlation. Correlate
 * cuts the result into tiles and gives each to one Correlator, which holds the pattern's taps and
 * buffers for all of them. For each row of a tile it needs sums of products, folded here or
 * supplied by the caller, and sums of squares, which it slides along instead of adding them anew.
 */
#include "platform/kernels/correlate.h"

#include <cmath>

#include "platform/kernels/window.h"

namespace {

constexpr int kTileWidth = 512, kTileHeight = 64;  // only speed depends on them
// So many products of two bytes add exactly in single precision.
constexpr size_t kExactProducts = 256;

template <class T>
Plane<T> RowOf(T* first, int width) {
  return {first, 0, width, 1};
}

// Works on tiles of the result, so that the pixels, turned into floats, stay in cache.
class Correlator {
 public:
  explicit Correlator(Plane<const uint8_t> pattern)
      : width_(pattern.width),
        height_(pattern.height),
        step_(kTileWidth + width_ - 1),
        taps_(TapsOf<float>(pattern, step_, ZeroWeights::kSkip)),
        floats_(size_t(step_) * (kTileHeight + height_ - 1)),
        columnSquares_(step_) {
    // A pattern entry of 0 has no tap and would add nothing.
    for (const WindowTap<float>& tap : taps_) patternSquares_ += tap.weight * tap.weight;
  }

  // `covered` holds all windows of the tile, and `known` is empty or has its sums of products.
  void Run(Plane<const uint8_t> covered, Plane<const double> known, Plane<uint8_t> tile) {
    // The step stays step_ for narrower tiles too, because the taps were made for it.
    const Plane<float> floats{floats_.data(), step_, covered.width, covered.height};
    if (known.empty()) {
      MapPixels(
          floats, [](uint8_t pixel) { return float(pixel); }, covered);
    }
    std::ranges::fill(columnSquares_, 0);
    // All rows of the first window but its last, which the loop below adds. Nothing of the tile
    // before may remain in the sums.
    for (int y = 0; y < height_ - 1; ++y) AddSquares(covered.rows(y, y + 1), 1);

    const auto score = [patternSquares = patternSquares_](double products, double squares) {
      // Where either sum of squares is 0, so are the products.
      return uint8_t(int(255 * products / std::sqrt(std::max(squares * patternSquares, 1.0))));
    };
    for (int y = 0; y < tile.height; ++y) {
      const auto squares = RowOf(squares_, tile.width);
      const Plane<const double> products =
          known.empty()
              ? SumProducts(floats.part((width_ - 1) / 2, y + (height_ - 1) / 2, tile.width, 1))
              : known.rows(y, y + 1);
      AddSquares(covered.rows(y + height_ - 1, y + height_), 1);
      SumSquares(squares.line(0));
      // The top row leaves after its use, so the next round again starts with one row fewer than
      // the pattern has.
      AddSquares(covered.rows(y, y + 1), -1);
      MapPixels(tile.rows(y, y + 1), score, products, Plane<const double>(squares));
    }
  }

 private:
  Plane<const double> SumProducts(Plane<const float> centres) {
    const auto sums = RowOf(products_, centres.width);
    const auto part = RowOf(part_, centres.width);
    std::ranges::fill(sums.line(0), 0);
    // 256 products of at most 65025 make 16646400, below 2^24, up to which float holds every whole
    // number. Larger patterns go in several rounds, added up in double.
    for (size_t first = 0; first < taps_.size(); first += kExactProducts) {
      FoldWindows(
          centres, part, {&taps_[first], std::min(kExactProducts, taps_.size() - first)}, 0.f,
          [](float sum, float pixel, float weight) { return sum + pixel * weight; },
          [](float sum) { return sum; });
      MapPixels(
          sums, [](double sum, float more) { return sum + more; }, sums, part);
    }
    return sums;
  }

  void AddSquares(Plane<const uint8_t> row, int sign) {
    const auto sums = RowOf(columnSquares_.data(), row.width);
    MapPixels(
        sums, [=](int64_t sum, uint8_t pixel) { return sum + sign * pixel * pixel; }, sums, row);
  }

  void SumSquares(std::span<double> sums) const {
    // Slides a window over the column sums: for a pattern 3 wide, columns 0 to 2, then 1 to 3. In
    // whole numbers no error builds up.
    int64_t sum = 0;
    for (int x = 0; x < width_ - 1; ++x) sum += columnSquares_[x];
    for (size_t x = 0; x < sums.size(); ++x) {
      sum += columnSquares_[x + width_ - 1];
      sums[x] = double(sum);
      sum -= columnSquares_[x];
    }
  }

  int width_, height_, step_;  // of the pattern; of floats_
  std::vector<WindowTap<float>> taps_;
  double patternSquares_ = 0;
  std::vector<float> floats_;
  std::vector<int64_t> columnSquares_;  // over the rows of the present windows
  // Room for one row of a tile; the next row overwrites it.
  float part_[kTileWidth];
  double products_[kTileWidth], squares_[kTileWidth];
};

}  // namespace

void Correlate(Plane<const uint8_t> in, Plane<const uint8_t> pattern, Plane<uint8_t> out,
               Plane<const double> products) {
  Correlator correlator(pattern);
  // The last tile may be smaller: a width of 1300 is cut into 512, 512 and 276.
  for (int top = 0, height; top < out.height; top += height) {
    height = std::min(kTileHeight, out.height - top);
    for (int left = 0, width; left < out.width; left += width) {
      width = std::min(kTileWidth, out.width - left);
      // Starts half a pattern up and to the left, so this reads the border of `in` at the edges.
      // For a pattern 4 wide, the window of column 0 runs from -2 to 1.
      correlator.Run(in.part(left - pattern.width / 2, top - pattern.height / 2,
                             width + pattern.width - 1, height + pattern.height - 1),
                     products.empty() ? products : products.part(left, top, width, height),
                     out.part(left, top, width, height));
    }
  }
}
