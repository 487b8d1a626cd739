// The shape that morphology lays over each pixel.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "frame/calls/export.h"
#include "ovra/morphology.h"
#include "platform/kernels/extreme.h"

// Values that are not 0 make the shape. It lies unmirrored, with (columns / 2, rows / 2) on the
// pixel; ovra/morphology.h tells about the hexagonal grid. The default is 3 x 3 ones.
struct StructuringElement {
  int32_t columns = 3, rows = 3;
  bool hexagonal = false;
  std::vector<int32_t> values = std::vector<int32_t>(9, 1);  // row after row

  // All ones.
  static StructuringElement Box(int columns, int rows, bool hexagonal = false);
  // A copy of a table; an even count of columns or rows loses its last one.
  static StructuringElement OfTable(Plane<const int32_t> table, bool hexagonal);

  // The border that an image needs.
  int reach() const { return std::max(columns, rows) / 2; }
  // Whether there are at least `count` positions, and values for all.
  bool HasPositions(int count) const;
  bool IsBlank() const { return size_t(std::ranges::count(values, 0)) == values.size(); }
};

// The check of a C caller's element, which comes before the two functions that read it.
Step Usable(const StructuringElement_struct* element);
// Null gives 3 x 3 ones.
Plane<const int32_t> TableOf(const StructuringElement_struct* element);
StructuringElement BindCallerStructuringElement(const StructuringElement_struct* element);

StructuringElement BindHostStructuringElement(GWHandle table, bool hexagonal);

// The pixels that an element covers on its grid, in tables of odd size around the pixel.
class Footprint {
 public:
  enum Positions { kShape, kAroundShape };

  explicit Footprint(const StructuringElement& element, Positions positions = kShape);

  Plane<const int32_t> OnRow(int y) const {
    return {cells_[y & 1].data(), width_, width_, height_};
  }
  // For a band of the image that starts with row y.
  ElementByRow FromRow(int y) const { return {OnRow(y), OnRow(y + 1)}; }

 private:
  int width_, height_;
  std::vector<int32_t> cells_[2];
};
