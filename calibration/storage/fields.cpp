/*
 * Moves the parts of a calibration between memory and their stored form, with one function per
 * part that measures, saves or loads depending on the exchange it is given. The order of the calls
 * is therefore the file layout, and each field must be exchanged in every pass. Pointers and
 * optional parts are stored as flags, and counts precede their lists. Where a load sizes memory
 * from stored numbers, it calls Require first and checks the contents afterwards. Regions must be
 * in place before the table, whose sources are tested against them.
 */
#include "calibration/storage/fields.h"

#include "platform/services/regions/rectangles.h"

namespace Calibration {
namespace {

// The stored order is blue, green, red, alpha, whatever the order in the struct.
void ExchangeColour(PropertyExchange& exchange, RGB_struct& colour) {
  exchange(colour.blue, colour.green, colour.red, colour.alpha);
}

// Returns whether another contour follows.
bool ExchangeContour(PropertyExchange& exchange, ROIContour_struct& contour) {
  exchange(contour.excluded, contour.kind, contour.wordCount, contour.reserved);
  const bool hasWords = ExchangeFlag(exchange, contour.words);
  const bool hasNext = ExchangeFlag(exchange, contour.next);
  ExchangeColour(exchange, contour.colour);
  exchange(contour.id);
  // A contour without words has no bytes to exchange, even if its stored wordCount says otherwise.
  const size_t bytes = hasWords ? contour.wordCount * sizeof(int32_t) : 0;
  // Comes before the allocation, so a count that the exchange refuses costs no memory.
  exchange.Require(bytes);
  if (exchange.IsLoading()) {
    // Makes the count agree with the list: a stored count of 6 without words gives 0 bytes and so
    // a count of 0.
    contour.wordCount = uint32_t(bytes / sizeof(int32_t));
    if (hasWords) ThrowIfError(AllocateMemory(reinterpret_cast<void**>(&contour.words), bytes));
  }
  exchange.ExchangeBlock(contour.words, bytes);
  return hasNext;
}

void ExchangeROI(PropertyExchange& exchange, ROI_struct& roi) {
  exchange(roi.bounds.left, roi.bounds.top, roi.bounds.right, roi.bounds.bottom);
  // The result goes unused: a load counts the contours as it makes them, and the flags tell where
  // the list ends.
  ExchangeCount(exchange, roi.contourCount);
  bool more = ExchangeFlag(exchange, roi.first);
  Reserved(exchange);
  ExchangeColour(exchange, roi.colour);
  exchange(roi.lastId);
  // Walks the links themselves, not the contours, so that a load can hang each new contour where
  // the others find the next one. It is linked before its fields are read, so roi already owns it
  // if reading throws.
  for (ROIContour_struct** link = &roi.first; more; link = &(*link)->next) {
    if (exchange.IsLoading()) {
      *link = CreateEmptyROIContour();
      ThrowUnless(*link, kOutOfMemory);
      (void)DisposeMemory(std::exchange((*link)->words, nullptr));
      roi.last = *link;
      ++roi.contourCount;
    }
    more = ExchangeContour(exchange, **link);
  }
}

// The counts from a set's header, kept because the other set's header comes before the lists they
// measure.
struct PlaneSetHeader {
  uint32_t planeCount, pointCount;
};

PlaneSetHeader ExchangePlaneSetHeader(PropertyExchange& exchange, LocalPlaneSet& set) {
  const uint32_t planeCount = ExchangeCount(exchange, set.planes.size());
  Reserved(exchange);
  exchange(set.grid.offset, set.grid.inverseCellSize, set.grid.columns, set.grid.rows);
  // Each flag gets its own variable before the test below, since a short-circuited && would skip
  // words of the stored form.
  const bool hasCells = ExchangeFlag(exchange, true), hasPoints = ExchangeFlag(exchange, true);
  const uint32_t pointCount = ExchangeCount(exchange, set.points.size());
  Reserved(exchange);
  const bool hasPlanes = ExchangeFlag(exchange, true);
  Reserved(exchange);
  ThrowUnless(set.grid.columns >= 1 && set.grid.rows >= 1 && hasPoints && hasPlanes &&
                  pointCount >= 1 && planeCount >= pointCount,
              kCalibrationBadMicroplane);
  ThrowUnless(hasCells, kNullPointer);
  return {planeCount, pointCount};
}

// Expects cells that are not empty, as the maximum of an empty one is undefined; ExchangePlaneSet
// has refused those. Every index must name a point, and each half of a plane needs a nonzero
// coefficient: {1, 0, 0, 0, 0, 0} fails on its second half.
bool IsSound(const LocalPlaneSet& set) {
  const auto namesPoints = [&](const std::vector<uint32_t>& cell) {
    return std::ranges::max(cell) < set.points.size();
  };
  const auto maps = [](const LocalPlane& p) {
    return (p[0] || p[1] || p[2]) && (p[3] || p[4] || p[5]);
  };
  return std::ranges::all_of(set.grid.cells, namesPoints) &&
         std::ranges::all_of(set.planes, maps) && std::ranges::all_of(set.points, IsFinitePoint);
}

void ExchangePlaneSet(PropertyExchange& exchange, LocalPlaneSet& set, PlaneSetHeader header) {
  const size_t cellCount = size_t(set.grid.columns) * size_t(set.grid.rows);
  // Each cell takes at least a reserved word and a count, so 10 columns by 8 rows need 640 bytes
  // before the cells are allocated.
  exchange.Require(cellCount, 2 * sizeof(uint32_t));
  if (exchange.IsLoading()) set.grid.cells.resize(cellCount);
  std::vector<uint32_t> counts;
  for (const std::vector<uint32_t>& cell : set.grid.cells) {
    Reserved(exchange);
    counts.push_back(ExchangeCount(exchange, cell.size()));
    ThrowUnless(counts.back() >= 1 && counts.back() <= header.pointCount,
                kCalibrationBadMicroplane);
  }
  // The counts of all cells come before the first list, hence the second loop.
  for (size_t i = 0; i < cellCount; ++i) ExchangeElements(exchange, set.grid.cells[i], counts[i]);
  ExchangeElements(exchange, set.points, header.pointCount);
  ExchangeElements(exchange, set.planes, header.planeCount);
  if (!exchange.IsLoading()) return;
  // Checked before the index is built, so that it gets finite points. The index itself is not
  // stored.
  ThrowUnless(IsSound(set), kCalibrationBadMicroplane);
  set.index = PointIndex(set.points);
}

// Stored as a classifier stores the images of its samples, with the version and the code of those.
void ExchangeThumbnail(PropertyExchange& exchange, Thumbnail& thumbnail) {
  const PropertyExchangeVersionScope scope(exchange, 0x71000, kClassifierDataTooNew);
  exchange(thumbnail.type, thumbnail.rows, thumbnail.columns);
  // Widened before multiplying, so that a large stored size does not wrap around in 32 bits.
  const size_t pixels = size_t{thumbnail.rows} * thumbnail.columns;
  const size_t pixelSize = BytesPerPixel(thumbnail.type);
  ThrowUnless(pixelSize > 0, kTypeNotSupported);
  ThrowUnless(pixels > 0, kNoPixels);
  exchange.Require(pixels, pixelSize);
  ExchangeElements(exchange, thumbnail.bytes, pixels * pixelSize);
}

// Which regions a source lies in follows from the regions, so only a file holds that.
void ExchangeSources(PropertyExchange& exchange, const CalibrationData& data, Points& sources) {
  // 24 bytes: two doubles and a 32-bit flag for each of the two regions. A table of 4 by 4 takes
  // 384.
  constexpr size_t kEntrySize = sizeof(PointDouble) + 2 * sizeof(uint32_t);
  const size_t count = size_t(data.table.columns) * size_t(data.table.rows);
  exchange.Require(count, kEntrySize);
  // Must equal what the loop would write; it spares the region tests while measuring.
  if (exchange.IsSizing()) return exchange.Advance(count * kEntrySize);
  if (exchange.IsLoading()) sources.resize(count);
  for (PointDouble& source : sources) {
    exchange(source);
    // A negative coordinate marks a source outside the image, which lies in no region; a stored
    // flag that says otherwise is refused.
    const bool outside = source.x < 0 || source.y < 0;
    const auto exchangeIsIn = [&](const Region& region) {
      return ExchangeFlag(exchange, !outside && IsIn(region, source));
    };
    const bool inCalibration = exchangeIsIn(data.calibrationRegion);
    const bool inUser = exchangeIsIn(data.userRegion);
    ThrowUnless(!outside || !(inCalibration || inUser), kCalibrationBadErrorMap);
  }
}

}  // namespace

void ExchangeAxis(PropertyExchange& exchange, AxisInfo& axis) {
  exchange(axis.origin, axis.angle, axis.direction);
  Reserved(exchange);
}

void ExchangeTransform(PropertyExchange& exchange, AxisTransform& transform) {
  exchange(transform.origin, transform.forward, transform.inverse, transform.scale);
  ExchangeAxis(exchange, transform.axis);
}

void ExchangeGrid(PropertyExchange& exchange, CalibrationGridRecord& grid) {
  exchange(grid.step, grid.unit);
  Reserved(exchange);
  exchange(grid.rangeMin, grid.rangeMax, grid.width, grid.height);
}

// Saving and measuring need a mapping that is present; a load makes one to fill.
void ExchangeCorrected(PropertyExchange& exchange, std::optional<CorrectedImageMapping>& mapping) {
  if (exchange.IsLoading()) mapping = CorrectedImageMapping{};
  exchange(mapping->origin, mapping->scale, mapping->unit);
  Reserved(exchange);
}

void ExchangePerspective(PropertyExchange& exchange, std::optional<PerspectiveMapping>& mapping) {
  if (exchange.IsLoading()) mapping = PerspectiveMapping{};
  exchange(mapping->G, mapping->H);
  Reserved(exchange, 2);
}

// Both headers come before both bodies, so the order of these calls is part of the format.
void ExchangeMicroplanes(PropertyExchange& exchange, MicroplaneMapping& mapping) {
  const PlaneSetHeader forward = ExchangePlaneSetHeader(exchange, mapping.forward);
  const PlaneSetHeader inverse = ExchangePlaneSetHeader(exchange, mapping.inverse);
  Reserved(exchange, 2);
  ExchangePlaneSet(exchange, mapping.forward, forward);
  ExchangePlaneSet(exchange, mapping.inverse, inverse);
}

// The version scope covers the whole view, thumbnail included. The pixel and the real points have
// separate counts, which must agree and be at least 4.
void ExchangeView(PropertyExchange& exchange, ImageSampleRecord& view, int32_t version) {
  const PropertyExchangeVersionScope scope(exchange, version, kDataTooNew);
  ExchangeShared(exchange, view.pairs, [&](PointPairList& pairs) {
    for (Points* list : {&pairs.pixels, &pairs.real}) {
      ExchangeElements(exchange, *list, ExchangeCount(exchange, list->size()));
      ThrowUnless(std::ranges::all_of(*list, IsFinitePoint), kCalibrationCoordinateNotFinite);
    }
    ThrowUnless(pairs.pixels.size() == pairs.real.size(), kCalibrationPointCountsDiffer);
    ThrowUnless(pairs.size() >= 4, kCalibrationTooFewPoints);
  });
  exchange(view.unit, view.mapping.G, view.mapping.H);
  // Views stored before 0x120000 have no pose, and a load leaves the record's own untouched.
  if (exchange.IsVersionAtLeast(0x120000)) exchange(view.pose.rotation, view.pose.translation);
  bool hasThumbnail = view.thumbnail != nullptr;
  exchange(hasThumbnail);
  if (!hasThumbnail) return;
  ExchangeShared(exchange, view.thumbnail, [&](Thumbnail& t) { ExchangeThumbnail(exchange, t); });
}

// Only a load fills the result; the other passes return it without contours and just read the
// region's outline, which the const_cast relies on.
AutoROI ExchangeRegion(PropertyExchange& exchange, const Region& region) {
  AutoROI loaded;
  const bool hasContours = ExchangeFlag(exchange, true);
  Reserved(exchange, 2);  // the second is the mask's value outside the region
  if (hasContours)
    ExchangeROI(exchange, exchange.IsLoading() ? *loaded : const_cast<ROI_struct&>(*region->roi()));
  return loaded;
}

// Needs the grid's size and mostBytes to be set in data. An image 80 wide accepts an outline up to
// 96 wide and refuses 97.
Region LoadedRegion(const ROI_struct* roi, const CalibrationData& data) {
  constexpr int kSlack = 16;  // for outlines that were rounded outwards
  const Rect_struct extents = RectOf(CalcROIExtents(roi));
  ThrowUnless(
      extents.width - kSlack <= data.grid.width && extents.height - kSlack <= data.grid.height,
      kCalibrationBadRegion);
  // Computed as double, since 50'000 by 50'000 already exceeds a 32-bit int.
  ThrowUnless(double(extents.width) * extents.height <= data.mostBytes, kOutOfMemory);
  return MakeRegion(roi);
}

// The kind must be known by now: a corrected image stores the user region and scaling 0 in place
// of its options.
void ExchangeTable(PropertyExchange& exchange, CalibrationData& data) {
  CorrectionTable& table = data.table;
  const bool filled = ExchangeFlag(exchange, table.sources != nullptr);
  exchange(table.columns, table.rows);
  Reserved(exchange);
  exchange(table.mapping.origin, table.mapping.scale);
  const bool corrected = data.kind == Kind::kCorrected;
  const uint32_t region = ExchangeCount(
      exchange, corrected ? uint32_t{OVRA_REGION_USER} : data.options.correctionRegion);
  const uint32_t scaling = ExchangeCount(exchange, corrected ? 0 : data.options.scalingMethod);
  ThrowUnless(table.columns >= 1 && table.rows >= 1 && region <= OVRA_REGION_EITHER &&
                  scaling <= OVRA_SCALE_TO_FIT,
              kCalibrationBadErrorMap);
  // Replaces all the options. Mode and learnErrorMap are not stored here and become 0, and
  // learnTable tells whether sources follow.
  if (exchange.IsLoading()) {
    data.options = {.mode = 0,
                    .scalingMethod = scaling,
                    .correctionRegion = region,
                    .learnErrorMap = 0,
                    .learnTable = filled};
  }
  if (!filled) return;
  ExchangeShared(exchange, table.sources, [&](Points& p) { ExchangeSources(exchange, data, p); });
}

}  // namespace Calibration
