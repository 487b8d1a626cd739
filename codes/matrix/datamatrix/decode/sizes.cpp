#include "codes/matrix/datamatrix/decode/sizes.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace {

using Modules = std::vector<uint16_t>;

// Lays the codewords of ECC 200 in diagonals over the data regions, taken as one matrix.
class CodewordPlacer {
 public:
  explicit CodewordPlacer(const DataMatrixSymbolGeometry& size)
      : size_(size),
        rows_(size.RegionsDown() * size.regionRows),
        cols_(size.RegionsAcross() * size.regionCols),
        taken_(size_t(rows_ * cols_)) {}

  Modules PlaceAll() && {
    int row = 4, col = 0;
    while (row < rows_ || col < cols_) {
      PlaceCornerIfDue(row, col);
      for (; row >= 0 && col < cols_; row -= 2, col += 2) PlaceIfFree(row, col);
      row += 1, col += 3;
      for (; row < rows_ && col >= 0; row += 2, col -= 2) PlaceIfFree(row, col);
      row += 3, col += 1;
    }
    return std::move(modules_);
  }

 private:
  struct Cell {
    int row, col;
  };
  using Shape = std::array<Cell, 8>;

  void PlaceBit(int row, int col) {
    // What sticks out at the top or on the left goes on at the other side, a little shifted.
    if (row < 0) row += rows_, col += 4 - (rows_ + 4) % 8;
    if (col < 0) col += cols_, row += 4 - (cols_ + 4) % 8;
    taken_[row * cols_ + col] = true;
    // A frame one module wide lies around each region.
    const int symbolRow = row + 1 + 2 * (row / size_.regionRows);
    const int symbolCol = col + 1 + 2 * (col / size_.regionCols);
    modules_.push_back(uint16_t(symbolRow * size_.cols + symbolCol));
  }

  void PlaceIfFree(int row, int col) {
    constexpr Shape kShape{
        {{-2, -2}, {-2, -1}, {-1, -2}, {-1, -1}, {-1, 0}, {0, -2}, {0, -1}, {0, 0}}};
    if (row < 0 || row >= rows_ || col < 0 || col >= cols_ || taken_[row * cols_ + col]) return;
    for (const Cell& cell : kShape) PlaceBit(row + cell.row, col + cell.col);
  }

  // Negative rows and columns count from the far side.
  void PlaceCorner(const Shape& shape) {
    for (const Cell& cell : shape) PlaceBit((cell.row + rows_) % rows_, (cell.col + cols_) % cols_);
  }

  void PlaceCornerIfDue(int row, int col) {
    if (row == rows_ && col == 0) {
      PlaceCorner({{{-1, 0}, {-1, 1}, {-1, 2}, {0, -2}, {0, -1}, {1, -1}, {2, -1}, {3, -1}}});
    } else if (row == rows_ - 2 && col == 0 && cols_ % 4 != 0) {
      PlaceCorner({{{-3, 0}, {-2, 0}, {-1, 0}, {0, -4}, {0, -3}, {0, -2}, {0, -1}, {1, -1}}});
    } else if (row == rows_ - 2 && col == 0 && cols_ % 8 == 4) {
      PlaceCorner({{{-3, 0}, {-2, 0}, {-1, 0}, {0, -2}, {0, -1}, {1, -1}, {2, -1}, {3, -1}}});
    } else if (row == rows_ + 4 && col == 2 && cols_ % 8 == 0) {
      PlaceCorner({{{-1, 0}, {-1, -1}, {0, -3}, {0, -2}, {0, -1}, {1, -3}, {1, -2}, {1, -1}}});
    }
  }

  const DataMatrixSymbolGeometry& size_;
  int rows_, cols_;
  std::vector<bool> taken_;
  Modules modules_;
};

// The numbers below `count`, at most 64, in the order of their mirrored bits.
std::vector<int> MirroredOrder(int count) {
  std::vector<int> order{0};
  for (int bit = 32; bit > 0; bit /= 2) {
    for (size_t i = 0, known = order.size(); i < known; ++i) order.push_back(order[i] + bit);
  }
  std::erase_if(order, [&](int number) { return number >= count; });
  return order;
}

// Neighbours in the stream lie far apart. Each round places a bit in every row, the rows in
// mirrored order; each has its bit two columns to the right of that in the row below.
Modules PlaceStream(int side) {
  const int n = side - 2;
  const auto module = [&](int row, int col) { return uint16_t((row + 1) * side + col + 1); };
  const std::vector<int> order = MirroredOrder(n);
  Modules modules;
  for (int round = 0; round < n; ++round) {
    const int start = int(std::ranges::find(order, round) - order.begin());
    for (const int y : order) modules.push_back(module(n - 1 - y, (start + 2 * y) % n));
  }
  // The first four bits change places with those in the corners.
  const uint16_t corners[] = {module(n - 1, 0), module(0, n - 1), module(0, 0),
                              module(n - 1, n - 1)};
  for (int bit = 0; bit < 4; ++bit)
    std::swap(modules[bit], *std::ranges::find(modules, corners[bit]));
  return modules;
}

class LazyModules {
 public:
  std::span<const uint16_t> Get(auto build) {
    std::call_once(once_, [&] { modules_ = build(); });
    return modules_;
  }

 private:
  std::once_flag once_;
  Modules modules_;
};

}  // namespace

std::span<const uint16_t> CodewordModules(const DataMatrixSymbolGeometry& size) {
  static LazyModules tables[std::size(kDataMatrixSizes)];
  return tables[FindDataMatrixSize(size.rows, size.cols) - kDataMatrixSizes].Get(
      [&] { return CodewordPlacer(size).PlaceAll(); });
}

std::span<const uint16_t> ECC000140StreamModules(int side) {
  constexpr int kLargestSide = 49;
  static LazyModules tables[kLargestSide / 2 + 1];  // all sides are odd
  return tables[side / 2].Get([&] { return PlaceStream(side); });
}
