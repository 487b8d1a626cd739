/*
 * Decides how large the corrected image is, where it starts and how much one of its pixels spans,
 * and can store the source of each pixel. BuildCorrectionTable first runs
 * ComputeCorrectionGeometry, which bounds the correction region in the correction frame, picks a
 * step and replaces data.table. FillCorrectionTable then reads the size and mapping of that table,
 * so it has to come second. Its rows go through MapCorrectedRow, which leads from corrected pixels
 * over the correction frame back to pixels of the image.
 */
#include "calibration/data/correction_table.h"

#include "calibration/data/map_points.h"
#include "frame/parallel.h"
#include "platform/services/regions/rectangles.h"

namespace Calibration {
namespace {

Box PixelBox(const CalibrationData& data, const Region& region) {
  return region ? region->box()
                : Box{{0, 0}, PixelCentre({data.grid.width - 1, data.grid.height - 1})};
}

// `boxOf` is PixelBox or MapRegionBounds, so one choice of regions serves both pixels and the
// correction frame. In the last case the boxes are intersected, and boxes that do not meet give a
// negative size: 0 to 10 with 20 to 30 leaves low at 20 and high at 10.
Box CorrectionRegionBounds(const CalibrationData& data,
                           Box (*boxOf)(const CalibrationData&, const Region&)) {
  const uint32_t mode = data.options.correctionRegion;
  if (mode == OVRA_REGION_IMAGE) return boxOf(data, nullptr);
  if (mode == OVRA_REGION_USER) return boxOf(data, data.userRegion);
  const Box a = boxOf(data, data.calibrationRegion);
  if (mode == OVRA_REGION_CALIBRATION) return a;
  const Box b = boxOf(data, data.userRegion);
  if (mode == OVRA_REGION_EITHER) return Box::Around({{a.low, a.high, b.low, b.high}});
  return {{std::max(a.low.x, b.low.x), std::max(a.low.y, b.low.y)},
          {std::min(a.high.x, b.high.x), std::min(a.high.y, b.high.y)}};
}

// The mean size of a pixel over the cells of a lattice that lie in the calibration region.
double StepPreservingAreaFromLattice(const CalibrationData& data) {
  constexpr int kSide = 32;
  const uint32_t mode = data.options.correctionRegion;
  const bool ofUser = data.userRegion && (mode == OVRA_REGION_USER || mode == OVRA_REGION_BOTH);
  const Rect_struct area = ofUser ? RectOf(data.userRegion->roi()->bounds)
                                  : Rect_struct{0, 0, data.grid.height, data.grid.width};
  Points pixels;
  for (int64_t j = 0; j < kSide; ++j) {
    for (int64_t i = 0; i < kSide; ++i) {
      pixels.push_back(
          {double(area.left + i * area.width / kSide), double(area.top + j * area.height / kSide)});
    }
  }
  Points mapped = pixels;
  data.mapping.FromPixels(mapped, data.correctionFrame);

  const auto holds = [&](int i) {
    return data.IsInImage(pixels[i]) && IsIn(data.calibrationRegion, pixels[i]);
  };
  const auto cellArea = [](const Points& p, int i) {
    // Half the cross product of the diagonals is the area of a cell: a unit square has the
    // diagonals (1, 1) and (-1, 1), and 2 / 2 = 1.
    return std::abs(Cross(p[i + kSide + 1] - p[i], p[i + kSide] - p[i + 1])) / 2;
  };
  double sum = 0;
  int count = 0;
  for (int i = 0; i < kSide * (kSide - 1); ++i) {
    // The last point of a row has no right neighbour, since i + 1 is already the start of the next
    // row.
    if (i % kSide == kSide - 1) continue;
    if (!holds(i) || !holds(i + 1) || !holds(i + kSide) || !holds(i + kSide + 1)) continue;
    const double mappedArea = cellArea(mapped, i), pixelArea = cellArea(pixels, i);
    // In an area less than 32 pixels wide or high some points coincide and leave cells without
    // area. The test is negated so that NaN is skipped too.
    if (!(mappedArea > 0 && pixelArea > 0)) continue;
    sum += std::sqrt(mappedArea / pixelArea);
    ++count;
  }
  // With no usable cell this is 0 / 0, a NaN that ComputeCorrectionGeometry turns into
  // kCalibrationNoSolution.
  return sum / count;
}

double StepPreservingArea(const CalibrationData& data) {
  const Mapping& mapping = data.mapping;
  if (mapping.HasLens() || mapping.HasLearntPlane()) return StepPreservingAreaFromLattice(data);
  // A scale that is the same everywhere needs no lattice: 2 across and 8 down give a square pixel
  // of side 4 with the same area.
  return std::sqrt(mapping.transform.scale.x * mapping.transform.scale.y);
}

// Those of a square whose side is twice the width and the height together, within limits.
double MostCorrectedPixels(const CalibrationGridRecord& grid) {
  const double sides = double(grid.width) + grid.height;
  // An image of 640 by 480 allows 4 * 1120 * 1120 = 5017600 pixels.
  return Limited<double>(4 * sides * sides, 16, INT32_MAX);
}

// Near a horizon the plane has no end. Rounding each side up adds less than one pixel to it.
double StepOfBoundedTable(const CalibrationData& data, PointDouble extent, double step) {
  const double mostPixels = MostCorrectedPixels(data.grid);
  while ((extent.x / step + 1) * (extent.y / step + 1) > mostPixels) step *= 1.25;
  return step;
}

}  // namespace

Box MapRegionBounds(const CalibrationData& data, const Region& region) {
  const auto [low, high] = PixelBox(data, region);
  // Behind a lens the sides are curved, and may reach further out than the corners.
  const int steps = data.mapping.HasLens() && !data.endsAtCorners ? 32 : 1;
  Points outline;
  for (int i = 0; i <= steps; ++i) {
    const double share = double(i) / steps;
    const double x = std::lerp(low.x, high.x, share), y = std::lerp(low.y, high.y, share);
    outline.insert(outline.end(), {{x, low.y}, {x, high.y}, {low.x, y}, {high.x, y}});
  }
  data.mapping.FromPixels(outline, data.correctionFrame);
  // Box::Around would silently pass over a NaN, so the points are checked before it sees them.
  ThrowUnless(std::ranges::all_of(outline, IsFinitePoint), kCalibrationNoSolution);
  return Box::Around(outline);
}

PointDouble MiddleOfCorrection(const CalibrationData& data) {
  const auto [low, high] = CorrectionRegionBounds(data, PixelBox);
  return (low + high) / 2;
}

bool IsRectInsideCorrectionRegion(const CalibrationData& data, const RectBounds& bounds) {
  const auto [low, high] = CorrectionRegionBounds(data, PixelBox);
  // Right and bottom lie one past the last pixel, so a rectangle that ends at 640 is tested with
  // 639.
  return bounds.left >= low.x && bounds.top >= low.y && bounds.right - 1.0 <= high.x &&
         bounds.bottom - 1.0 <= high.y;
}

void ComputeCorrectionGeometry(CalibrationData& data, double step) {
  const Box bounds = CorrectionRegionBounds(data, MapRegionBounds);
  const PointDouble extent = bounds.size();
  ThrowUnless(extent.x >= 0 && extent.y >= 0, kCalibrationBadRegion);
  const int width = data.grid.width, height = data.grid.height;
  const bool fits = !(step > 0) && data.options.scalingMethod == OVRA_SCALE_TO_FIT && width > 0 &&
                    height > 0 && extent.x + extent.y > 0;
  // The larger ratio makes both sides fit: an extent of 1000 by 300 over 640 by 480 takes 1.5625,
  // not 0.625.
  if (fits) step = std::max(extent.x / width, extent.y / height);
  if (!(step > 0)) step = StepPreservingArea(data);
  ThrowUnless(std::isnormal(step) && IsFinitePoint(extent), kCalibrationNoSolution);
  // A fitted table has the size of the image and needs no bound. For the others this must precede
  // the rounding below, so that the counts fit an int.
  if (!fits) step = StepOfBoundedTable(data, extent, step);
  const auto pixelsOver = [&](double length) { return std::max(1, int(std::ceil(length / step))); };
  // Replacing the whole table also drops its old sources, which would not match the new geometry.
  data.table = {fits ? width : pixelsOver(extent.x),
                fits ? height : pixelsOver(extent.y),
                {bounds.low, {step, step}},
                nullptr};
}

void BoundLoadedTable(CalibrationData& data) {
  const CorrectionTable& table = data.table;
  if (!table.sources && double(table.columns) * table.rows > MostCorrectedPixels(data.grid))
    ComputeCorrectionGeometry(data, kAutomaticStep);
}

void MapCorrectedRow(const CalibrationData& data, Point_struct first,
                     std::span<PointDouble> sources) {
  MakePoints(sources, [first, mapping = data.table.mapping](int i) {
    return ScalePointByMapping(mapping, PixelCentre({first.x + i, first.y}));
  });
  data.mapping.ToPixels(sources, data.correctionFrame);
}

void FillCorrectionTable(CalibrationData& data) {
  const size_t columns = data.table.columns;
  const auto sources = std::make_shared<Points>(columns * data.table.rows);
  const PointDouble last = PixelBox(data, nullptr).high;
  ParallelRows(data.table.rows, columns * 4 * sizeof(PointDouble), [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      const auto row = std::span(*sources).subspan(y * columns, columns);
      MapCorrectedRow(data, {0, y}, row);
      for (PointDouble& p : row) {
        // Negated so that NaN, which fails each comparison, is marked as outside too.
        if (!(p.x >= 0 && p.y >= 0 && p.x < last.x && p.y < last.y)) p = CorrectionTable::kOutside;
      }
    }
  });
  data.table.sources = sources;
}

void BuildCorrectionTable(CalibrationData& data, double step) {
  ComputeCorrectionGeometry(data, step);
  const double bytes = double(data.table.columns) * data.table.rows * sizeof(PointDouble);
  // Beyond the limit the sources stay null, as ComputeCorrectionGeometry left them.
  if (data.options.learnTable && bytes <= data.mostBytes) FillCorrectionTable(data);
}

}  // namespace Calibration
