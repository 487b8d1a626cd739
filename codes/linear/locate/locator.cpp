/*
 * Finds where labels may lie by sorting the cells of the image by the direction of their gradient.
 * LocateBarcodeRegions lays a grid, codes each cell, labels it with the direction that prevails
 * around it, and takes the leading directions in turn. For each, a mask of the cells near it goes
 * to one CandidateFinder, which gathers candidates over all directions. BestDistinct ranks them
 * only after that, since one place may turn up under two directions. An area too small for the
 * labelling window is returned whole once its cells are coded.
 */
#include "codes/linear/locate/locator.h"

#include <optional>

#include "codes/linear/locate/candidates.h"
#include "gauging/profiles/extremes.h"
#include "geometry/points.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_pixels.h"

namespace barcode {
namespace {

// A bin holds 4 degrees, so a group reaches 32 degrees to either side.
constexpr int kGroupReach = 8;  // bins

CellGrid GridFor(const GRImage_struct* image, const ROI_struct* roi, int32_t cellSizeLimit,
                 SearchFor bars) {
  const int cellsAcross = bars == SearchFor::kWidestBars ? 128 : 256;
  const uint32_t largest = std::max(image->width, image->height) / cellsAcross;
  // The lower bound wins over the limit: a limit of 0 still gives cells of 2 pixels. An image 1280
  // pixels wide gets cells of 5, or of 10 for the widest bars; a limit of 3 makes both 4, and then
  // the widest search is skipped.
  const int size = std::clamp<int>(std::min(uint32_t(cellSizeLimit) + 1, largest), 2, 10);
  if (!roi) return {size, BoundsOf(image)};
  const auto x = [&](int32_t value) { return std::clamp(value, 0, image->width - 1); };
  const auto y = [&](int32_t value) { return std::clamp(value, 0, image->height - 1); };
  const auto [left, top, right, bottom] = roi->bounds;
  // Left and top go down to a cell's border, as 23 to 20 for cells of 5. Clamping comes first, so
  // a region that reaches past the image still starts inside it.
  return {size, {x(left) / size * size, y(top) / size * size, x(right), y(bottom)}};
}

bool IsSmall(const CellGrid& grid, const ROI_struct* roi) {
  const int window = kWindowCells * grid.cellSize;
  if (roi) return ShortSide(BoxOfRegion(roi)) < window;
  // One cell less, because the coding starts at the second row and column of cells, where the
  // gradient has neighbours.
  return std::min(grid.search.right, grid.search.bottom) - grid.cellSize < window;
}

// The whole area with its longer side along the label.
BarcodeRegion SmallAreaRegion(const GRImage_struct* image, const ROI_struct* roi, double angle) {
  const TurnedBox area = roi ? BoxOfRegion(roi) : TurnedBox{0, 0, image->width, image->height, 0};
  // A region drawn roughly along the label is taken to be more exact than the angle from the
  // cells.
  if (roi && std::abs(std::trunc(area.angle) - angle) < 25) angle = std::trunc(area.angle);
  const PointDouble centre = WholeCentre(area);
  const PointDouble half{std::trunc(LongSide(area) / 2), std::trunc(ShortSide(area) / 2)};
  // An upright image of 100 x 400 read at 90 degrees gives a box from -150 to 250 across, as the
  // box is described before it is turned. Clamping that would cut the length of 400 to 99, hence
  // the test below.
  TurnedBox box = TruncatedBox(centre.x - half.x, centre.y - half.y, centre.x + half.x,
                               centre.y + half.y, angle);
  const bool runsAcross = std::abs(std::remainder(angle, 180)) <= 20;
  if (runsAcross) {  // any other may be longer than the image is wide
    box.left = std::clamp(box.left, 0, image->width - 1);
    box.right = std::clamp(box.right, 0, image->width - 1);
    box.top = std::clamp(box.top, 0, image->height - 1);
    box.bottom = std::clamp(box.bottom, 0, image->height - 1);
  }
  return {box, LongSide(box)};
}

// The peaks of the labels' histogram, the highest first, without those near a higher one.
std::vector<int> LeadingLabels(CellPlane labels) {
  std::array<int, kLastBin + 1> counts{};
  for (int y = 0; y < labels.height; ++y) {
    for (const uint8_t label : labels.line(y)) {
      // 0 marks a cell without a prevailing direction, and would otherwise outnumber the real ones
      // in many images.
      if (label != 0) ++counts[label];
    }
  }
  TypedArray1D<ExtremeReport> peaks;
  ThrowIfError(DetectExtremesImpl(std::vector<double>(counts.begin(), counts.end()),
                                  /*threshold=*/0, /*width=*/3, /*valleys=*/false, peaks));
  // Amplitudes are compared as whole counts, and peaks that tie keep the order in which they were
  // detected.
  std::ranges::stable_sort(peaks, std::greater{},
                           [](const ExtremeReport& peak) { return int(peak.amplitude + 0.5); });
  std::vector<int> leaders;
  for (const ExtremeReport& peak : peaks) {
    const int label = int(peak.location + 0.5);
    const auto isNear = [&](int leader) {  // also across 180 degrees
      return std::abs(label - leader) < kGroupReach || std::abs(label - leader) > kLastBin - 4;
    };
    // After a leader at 10, a peak at 17 is dropped and one at 18 stays. Their groups then
    // overlap, so a cell may belong to both.
    if (std::ranges::none_of(leaders, isNear)) leaders.push_back(label);
  }
  return leaders;
}

void MaskOrientationGroup(CellPlane labels, uint8_t leader, Plane<uint8_t> mask) {
  const auto isInGroup = [=](uint8_t label) -> uint8_t {
    // Directions wrap round at 180 degrees, so bins at opposite ends are close. Label 0 has to be
    // ruled out by itself, or it would join the groups of low leaders.
    const uint8_t apart = AbsoluteDifference(label, leader);
    return (label != 0) & ((apart <= kGroupReach) | (apart >= kLastBin - kGroupReach));
  };
  MapPixels(mask, isInGroup, labels);
}

// Along each axis one lies within the other, or they begin within a cell of each other.
bool Repeats(const RectBounds& a, const RectBounds& b, int cellSize) {
  // Along one axis, with the middles as whole pixels.
  const auto isNested = [](int64_t startA, int64_t endA, int64_t startB, int64_t endB) {
    // In 64 bits, since bounds may be saturated to the limits of 32 and their sum would overflow.
    const int64_t apart = (startA + endA) / 2 - (startB + endB) / 2;
    // 0 to 100 and 20 to 60 differ by 60 in length, and their middles by 10: 60 >= 20, so one
    // holds the other. 0 to 100 and 10 to 110 differ by 0 in length, so they are not nested.
    return std::abs((endA - startA) - (endB - startB)) >= 2 * std::abs(apart);
  };
  return (isNested(a.left, a.right, b.left, b.right) &&
          isNested(a.top, a.bottom, b.top, b.bottom)) ||
         (std::abs(a.left - b.left) <= cellSize && std::abs(a.top - b.top) <= cellSize);
}

std::vector<BarcodeRegion> BestDistinct(std::vector<RegionCandidate>& candidates, int cellSize) {
  // NaN has no place in an order, and the sort below needs a consistent one.
  std::erase_if(candidates, [](const RegionCandidate& one) { return std::isnan(one.score); });
  std::ranges::stable_sort(candidates, std::greater{}, &RegionCandidate::score);
  std::vector<BarcodeRegion> regions;
  for (const RegionCandidate& candidate : candidates) {
    const auto repeats = [&](const BarcodeRegion& region) {
      return Repeats(AreaOf(region.box).bounds, AreaOf(candidate.box).bounds, cellSize);
    };
    // Compared with the regions already kept, which score at least as high, so the best of several
    // repeats survives. The score is cut off here.
    if (std::ranges::none_of(regions, repeats)) regions.push_back(candidate);
  }
  return regions;
}

}  // namespace

LocatedRegions LocateBarcodeRegions(const GRImage_struct* image, const ROI_struct* roi,
                                    const ReadRequest& request, SearchFor bars) {
  const bool wideBars = bars != SearchFor::kAnyBars;
  // A region without contours means the whole image.
  if (GetROIContourCount(roi) == 0) roi = nullptr;
  const CellGrid grid = GridFor(image, roi, request.options.cellSizeLimit, bars);
  // If the search before this one had the same cells, its places have been tried.
  if (bars == SearchFor::kWidestBars &&
      grid.cellSize ==
          GridFor(image, roi, request.options.cellSizeLimit, SearchFor::kWideBars).cellSize)
    return {};
  const int columns = image->width / grid.cellSize, rows = image->height / grid.cellSize;
  // Without this an image smaller than a cell would have CandidateFinder divide by zero.
  if (columns == 0 || rows == 0) return {};
  std::optional<AutoGRImage> inside;
  if (roi)
    ThrowIfError(
        ROIToMaskImpl2(inside.emplace(OVRA_IMAGE_U8), image->width, image->height, roi, 255, 0));

  const AutoGRImage codeImage(OVRA_IMAGE_U8, columns, rows);
  const auto codes = WritablePixelsOf<PixelU8>(codeImage);
  // Must come before the test for a small area, which takes its angle from these codes.
  ComputeCellOrientations(image, inside ? inside->get() : nullptr, grid,
                          request.options.edgeThreshold, wideBars, codes);
  if (IsSmall(grid, roi))
    return {{SmallAreaRegion(image, roi, DominantAngleInRect(codes, grid.cells()))}, true};

  const AutoGRImage labelImage(OVRA_IMAGE_U8, columns, rows), group(OVRA_IMAGE_U8, columns, rows);
  const auto labels = WritablePixelsOf<PixelU8>(labelImage);
  ComputeDominantOrientations(codes, grid, wideBars, labels);
  CandidateFinder finder(image, codes, grid.cellSize, request);
  // `group` is written anew for each leader, while the finder keeps what it found for the earlier
  // ones.
  for (const int leader : LeadingLabels(labels)) {
    MaskOrientationGroup(labels, uint8_t(leader), WritablePixelsOf<PixelU8>(group));
    finder.FindRegionCandidates(group);
  }
  std::vector<BarcodeRegion> regions = BestDistinct(finder.candidates, grid.cellSize);
  // Up to half a window goes unlabelled at either end of a label that is low or near the border.
  for (BarcodeRegion& region : regions) region.slack = 2 * (kWindowCells / 2) * grid.cellSize;
  return {regions};
}

}  // namespace barcode
