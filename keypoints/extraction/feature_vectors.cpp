/*
 * Cuts an image, or a rectangle of it, into equal cells and joins one scaled histogram for each
 * into a vector. ExtractFeatureVector picks the method, whose function checks the arguments,
 * builds a Grid and hands Histograms an object that can read a row and find a pixel's bin.
 * Histograms calls Load for a row before Count for its pixels, and Divisor and Place once a row of
 * cells is complete. The checks have to come before the Grid, which divides by sizes they keep
 * from being 0.
 */
#include "keypoints/extraction/feature_vectors.h"

#include <numeric>

#include "keypoints/gradients.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi.h"

namespace Extraction {
namespace {

using Detection::Gradient;

RectBounds BoundsOfRegion(const GRImage_struct* image, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return BoundsOf(image);
  // The order decides the error: an open line is reported as not closed, and a closed oval as an
  // unsupported type.
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  ThrowUnless(roi->first->kind == OVRA_CONTOUR_RECT, kContourTypeNotSupported);
  return roi->bounds;
}

void CheckImage(const GRImage_struct* image) {
  ThrowUnless(image->width >= 3 && image->height >= 3, kNoPixels);
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
}
void CheckBins(const GridOptions& options, uint32_t most) {
  ThrowUnless(options.bins >= 2 && options.bins <= most, kBadHistogramBins);
}
void CheckThatCellsExist(const GridOptions& options) {
  ThrowUnless(options.cellsAcross > 0 && options.cellsDown > 0, kFeatureNoCells);
}
void CheckThatCellsFit(const GridOptions& options, const RectBounds& area) {
  const Rect_struct rect = RectOf(area);
  ThrowUnless(
      options.cellsAcross <= uint32_t(rect.width) && options.cellsDown <= uint32_t(rect.height),
      kFeatureTooManyCells);
}

// A cell's histogram while it is counted. The entry after the bins takes what counts for nothing.
using Counts = std::span<int64_t>;

struct Grid {
  int cellWidth, cellHeight, columns, rows, bins;

  // The cell size is rounded down and the number of cells follows from it, so there can be more
  // than were asked for: 10 pixels and 4 cells give a width of 2 and 5 columns. Pixels left over
  // at the right and bottom are not counted.
  Grid(const GridOptions& options, const Rect_struct& area)
      : cellWidth(area.width / int(options.cellsAcross)),
        cellHeight(area.height / int(options.cellsDown)),
        columns(area.width / cellWidth),
        rows(area.height / cellHeight),
        bins(int(options.bins)) {
    // Keeps the length of the vector within an int32_t, the type in which it is reported.
    ThrowUnless(int64_t{columns} * rows <= INT32_MAX / bins, kCountTooLarge);
  }

  // Reads the area row by row; the method has Load(y), Count(x, counts), Divisor(counts) and the
  // Place(column, row) of a cell in the vector.
  std::vector<float> Histograms(auto method) const {
    std::vector<float> features(size_t(columns) * rows * bins);
    // Holds the histograms of a whole row of cells, since a row of pixels runs through each of
    // them. The same memory is cleared and used for the next row of cells.
    std::vector<int64_t> all(size_t(columns) * (bins + 1));
    const auto countsOf = [&](size_t column) {
      return Counts(&all[column * (bins + 1)], bins + 1);
    };
    for (int row = 0; row < rows; ++row) {
      std::ranges::fill(all, 0);
      for (int y = row * cellHeight; y < (row + 1) * cellHeight; ++y) {
        method.Load(y);
        for (int column = 0, x = 0; column < columns; ++column) {
          const Counts counts = countsOf(column);
          for (const int end = x + cellWidth; x < end; ++x) method.Count(x, counts);
        }
      }
      for (int column = 0; column < columns; ++column) {
        // Without the extra entry, which thus stays out of the features and of a sum in Divisor.
        const Counts counts = countsOf(column).first(bins);
        const double divisor = double(method.Divisor(counts));
        std::ranges::transform(counts, &features[method.Place(column, row) * bins],
                               [&](int64_t count) { return float(double(count) / divisor); });
      }
    }
    return features;
  }
};

class BinaryPatterns {
 public:
  BinaryPatterns(const GRImage_struct* image, const RectBounds& area, const Grid& grid)
      : image_(image), area_(area), grid_(grid), codes_(area.right - area.left) {
    constexpr int kBinOfAllBrighter = 8;
    // With 256 bins, each code below 255 has its own bin; with 8 bins, code 32 goes to 8 * 32 /
    // 255 = 1. Code 255 goes to bin 8 or, with up to 8 bins, to the entry that is dropped, though
    // Divisor still includes the pixel.
    for (int code = 0; code < UINT8_MAX; ++code) binOf_[code] = grid.bins * code / UINT8_MAX;
    binOf_[UINT8_MAX] = std::min(kBinOfAllBrighter, grid.bins);
  }

  void Load(int y) {
    // Equal neighbours leave their bit at 0, so a flat place has code 0. The first neighbour, at
    // the upper left, ends up worth 128 and the last, at the left, worth 1.
    constexpr auto kCode = [](auto centre, auto... neighbours) {
      uint8_t code = 0;
      ((code = uint8_t(2 * code + (neighbours > centre))), ...);
      return code;
    };
    const int width = int(codes_.size());
    ForIntegerType(image_->type, [&]<class P>(P) {
      // The neighbours exist because the area was cut to leave out the outermost pixels of the
      // image.
      const auto at = [&](int dx, int dy) {
        return PixelsOf<P>(image_).part(area_.left + dx, area_.top + y + dy, width, 1);
      };
      // From the highest bit to the lowest, clockwise.
      MapPixels(Plane<uint8_t>{codes_.data(), 0, width, 1}, kCode, at(0, 0), at(-1, -1), at(0, -1),
                at(1, -1), at(1, 0), at(1, 1), at(0, 1), at(-1, 1), at(-1, 0));
    });
  }
  void Count(int x, Counts counts) const { ++counts[binOf_[codes_[x]]]; }
  int64_t Divisor(Counts) const { return int64_t{grid_.cellWidth} * grid_.cellHeight; }
  size_t Place(int column, int row) const { return column * grid_.rows + row; }

 private:
  const GRImage_struct* image_;
  RectBounds area_;
  Grid grid_;
  std::vector<uint8_t> codes_;
  std::array<int, UINT8_MAX + 1> binOf_;
};

// Directions from 0 to 180 degrees fall into slots, in order, at the cost of one division. Only a
// slot near the edge of a bin leaves the bin in doubt.
constexpr int kSlots = 4096;

// For y >= 0, and a length |x| + y that is not 0.
KERNEL_INLINE int SlotOf(float x, float length) { return int((1 - x / length) * (kSlots / 2)); }

template <class T>
KERNEL __attribute__((flatten)) void FindGradients(Plane<const T> pixels, int y, int16_t* xs,
                                                   int16_t* ys, uint16_t* slots) {
  Detection::GradientRow<Detection::kPrewitt, T>(pixels, y).ForEach([=](int x, Gradient exact) {
    // Three differences of U16 pixels can reach 3 * 65535, more than an int16_t holds.
    const int gx = xs[x] = Saturate<int16_t>(exact.x), gy = ys[x] = Saturate<int16_t>(exact.y);
    const int length = std::abs(gx) + std::abs(gy);
    // Opposite directions share a bin, so a negative gy turns the gradient by 180 degrees. For gx
    // = -3 and gy = -1 the slot is (1 - 3 / 4) * 2048 = 512. The 1 avoids a division by 0, and gy
    // == 0 gives slot 0 for left and right alike.
    const int slot = SlotOf(float(gy < 0 ? -gx : gx), float(std::max(length, 1)));
    slots[x] = uint16_t(gy == 0 ? 0 : slot);
  });
}

class OrientedGradients {
 public:
  OrientedGradients(const GRImage_struct* image, const RectBounds& area, const Grid& grid)
      : image_(image),
        area_(area),
        grid_(grid),
        xs_(area.right - area.left),
        ys_(xs_.size()),
        slots_(xs_.size()) {
    binOf_.fill(kInDoubt);
    // The slot of an edge and the one on each side stay in doubt, which absorbs rounding. With 2
    // bins, the edge at 90 degrees is slot 2048: slots 0 to 2046 get bin 0, and bin 1 starts at
    // 2050.
    for (int bin = 0, first = 0; bin < grid.bins; ++bin) {
      const double end = std::numbers::pi * (bin + 1) / grid.bins, x = std::cos(end);
      const int edge = SlotOf(float(x), float(std::abs(x) + std::sin(end)));
      std::fill(&binOf_[first], &binOf_[edge - 1], bin);
      first = edge + 2;
    }
  }

  void Load(int y) {
    ForIntegerType(image_->type, [&]<class P>(P) {
      // The area is passed as a plane of its own, so its edge pixels are repeated and pixels
      // outside it have no influence.
      FindGradients(PartOf(PixelsOf<P>(image_), area_), y, xs_.data(), ys_.data(), slots_.data());
    });
  }
  void Count(int x, Counts counts) const {
    const int bin = binOf_[slots_[x]];
    counts[bin == kInDoubt ? ExactBin(xs_[x], ys_[x]) : bin] += std::abs(xs_[x]) + std::abs(ys_[x]);
  }
  int64_t Divisor(Counts counts) const {
    // At least 1, so that a cell without gradients gives zeros instead of 0 / 0.
    return std::max<int64_t>(std::reduce(counts.begin(), counts.end()), 1);
  }
  size_t Place(int column, int row) const { return row * grid_.columns + column; }

 private:
  static constexpr uint8_t kInDoubt = UINT8_MAX;

  int ExactBin(int gx, int gy) const {
    const double degrees = ToDegrees(std::atan2(gy, gx));
    return int(float(grid_.bins * (degrees < 0 ? degrees + 180 : degrees) / 180));
  }

  const GRImage_struct* image_;
  RectBounds area_;
  Grid grid_;
  std::vector<int16_t> xs_, ys_;
  std::vector<uint16_t> slots_;
  std::array<uint8_t, kSlots + 1> binOf_;
};

std::vector<float> ExtractBinaryPatterns(const GRImage_struct* image, const ROI_struct* roi,
                                         const GridOptions& options) {
  const RectBounds area =
      Intersection(BoundsOfRegion(image, roi), {1, 1, image->width - 1, image->height - 1});
  CheckImage(image);
  CheckBins(options, 256);
  CheckThatCellsFit(options, area);
  CheckThatCellsExist(options);
  const Grid grid(options, RectOf(area));
  return grid.Histograms(BinaryPatterns(image, area, grid));
}

std::vector<float> ExtractOrientedGradients(const GRImage_struct* image, const ROI_struct* roi,
                                            const GridOptions& options) {
  // These checks come before the region is looked at, so 0 cells with an open region fail with
  // kFeatureNoCells. ExtractBinaryPatterns looks at the region first.
  CheckImage(image);
  CheckThatCellsExist(options);
  CheckThatCellsFit(options, BoundsOf(image));
  CheckBins(options, 180);
  const RectBounds area = Intersection(BoundsOfRegion(image, roi), BoundsOf(image));
  CheckThatCellsFit(options, area);
  const Grid grid(options, RectOf(area));
  return grid.Histograms(OrientedGradients(image, area, grid));
}

}  // namespace

std::vector<float> ExtractFeatureVector(const GRImage_struct* image, const ROI_struct* roi,
                                        const GridOptions& options, int32_t method) {
  if (method == OVRA_FEATURES_HOG) return ExtractOrientedGradients(image, roi, options);
  if (method == OVRA_FEATURES_LBP) return ExtractBinaryPatterns(image, roi, options);
  return {};
}

}  // namespace Extraction
