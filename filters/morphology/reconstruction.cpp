// Every form becomes one problem: unsigned levels that rise under a ceiling.
#include "filters/morphology/reconstruction.h"

#include "filters/cells.h"
#include "filters/morphology/rising_levels.h"
#include "filters/ordered_key.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "platform/services/regions/rectangles.h"

namespace {

// One form for binary and grey calls. It borrows what it points to, so the caller's images, points
// and element must outlive Run.
struct Request {
  const GRImage_struct* source;
  GRImage_struct* destination;
  const GRImage_struct* marker;
  std::span<const PointFloat> points;
  const ROI_struct* roi;
  Plane<const int32_t> element;
  uint32_t operation;
  bool binary;

  int reach() const { return std::max(element.width, element.height) / 2; }
  bool byErosion() const { return operation == OVRA_RECONSTRUCT_BY_EROSION; }
};

void Check(const Request& request) {
  const auto& [source, destination, marker, points, roi, element, operation, binary] = request;
  ThrowUnless(source && destination, kNotAnImage);
  ThrowUnless(binary ? source->type == OVRA_IMAGE_U8 : IsGrey(source->type), kTypeNotSupported);
  ThrowUnless(!marker || points.empty(), kReconstructionAmbiguousMarkers);
  ThrowUnless(marker || !points.empty(), kReconstructionNoMarkers);
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(!marker || marker->type == source->type, kTypesDiffer);
  ThrowUnless(!marker || SameSize(marker, source), kReconstructionSizesDiffer);
  for (const int side : {element.width, element.height})
    ThrowUnless(side >= 3 && side % 2 == 1, kBadKernelSize);
  ThrowUnless(element.width <= source->width && element.height <= source->height,
              binary ? kNoPixels : kBadBlockSize);
  // For other destinations, MakeDestinationTheMarker widens a border that is too narrow; a marker
  // that is also the destination must bring a wide enough one. A 5 x 3 element asks for max(5, 3)
  // / 2 = 2.
  ThrowUnless(destination != marker || marker->border >= request.reach(), kBorderTooSmall);
  ThrowUnless(operation <= OVRA_RECONSTRUCT_BY_EROSION, kReconstructionBadOperation);
}

// The rectangle that is worked on, and which of its pixels count.
class Region {
 public:
  Region(const ROI_struct* roi, const GRImage_struct* image)
      : bounds_(BoundsOf(image)), mask_(OVRA_IMAGE_U8, image->width, 1) {
    if (GetROIContourCount(roi) == 0) {
      std::ranges::fill(WritablePixelsOf<PixelU8>(mask_).line(0), 1);
      // A step of 0 between lines makes every y read the one row of ones, so a whole image needs a
      // mask of a single row.
      inside_ = {PixelsOf<PixelU8>(mask_).first, 0, image->width, image->height};
      return;
    }
    ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
    bounds_ = Intersection(bounds_, CalcROIExtents(roi));
    ThrowIfError(ROIToMaskCoreAt(mask_, bounds_.right, bounds_.bottom, roi, 1));
    // From here on, coordinates count from the corner of the bounds. The view points into mask_,
    // so it is valid no longer than the mask is.
    inside_ = PartOf(PixelsOf<PixelU8>(mask_), bounds_);
    for (int y = 0; y < inside_.height; ++y) {
      if (std::ranges::count(inside_.line(y), 1) > 0) return;
    }
    throw kBadRegion;
  }

  const RectBounds& bounds() const { return bounds_; }
  Plane<const uint8_t> inside() const { return inside_; }

 private:
  RectBounds bounds_;
  AutoGRImage mask_;
  Plane<const uint8_t> inside_;
};

// What stands in for a marker image: its value at the points, and around them.
template <class T>
struct PointLevels {
  // A binary dilation has a background of 0 and seeds of 1; by erosion the two change places, and
  // seeds of 0 lie in a background of 1.
  explicit PointLevels(const Request& request) : seed(request.binary ? 1 : kHighest<T>) {
    if (request.byErosion()) std::swap(background, seed);
  }

  T background = kLowest<T>, seed;
};

// Calls visit(x, y) for the marker points within the bounds, counted from their corner.
template <class Visit>
void ForMarkerPoints(const Request& request, const RectBounds& bounds, const Visit& visit) {
  for (const PointFloat point : request.points) {
    // The casts cut off the fraction. A point at (12.7, 5.2) in bounds whose corner is (10, 4)
    // gives visit(2, 1). Run has already checked that the points lie in the image, so the numbers
    // fit an int.
    const Point_struct pixel{int(point.x), int(point.y)};
    if (Contains(bounds, pixel)) visit(pixel.x - bounds.left, pixel.y - bounds.top);
  }
}

// Beyond the region, the result is the marker, without the points outside the region's bounds.
template <class P>
void MakeDestinationTheMarker(const Request& request, const RectBounds& bounds) {
  PrepareDestination(request.source, request.destination);
  if (request.destination->border < request.reach())
    ThrowIfError(ResizeBorder(request.destination, request.reach()));
  if (request.marker) return ThrowIfError(CopyImagePixels(request.marker, request.destination));
  const PointLevels<ValueOf<P>> levels(request);
  ThrowIfError(FillImage(request.destination, &levels.background));
  const auto pixels = PartOf(WritablePixelsOf<P>(request.destination), bounds);
  ForMarkerPoints(request, bounds, [&](int x, int y) { pixels(x, y) = levels.seed; });
}

// Turns pixels into keys that sort as the pixels do, solves the rising problem within the region,
// and turns the levels back into pixels. Dilation and erosion share the solver.
template <class P>
void Reconstruct(const Request& request, const Region& region) {
  using T = ValueOf<P>;
  using Key = OrderedKey<T>;
  const Plane<const uint8_t> inside = region.inside();
  // XOR with all ones reverses the order, so what falls by erosion rises here: of 8-bit keys, 10
  // becomes 245 and 200 becomes 55. The same XOR undoes it at the end.
  const Key flip = request.byErosion() ? kHighest<Key> : 0;
  const T largest = request.binary ? 1 : kTop<T>;
  const auto keyOf = [=](T pixel, Key ofNaN) {
    // Only NaN differs from itself. It gets the key that the caller names, the highest in the
    // ceiling and 0 in the levels. The limit makes binary pixels 0 or 1.
    return pixel == pixel ? Key(KeyOfPixel(std::min(pixel, largest)) ^ flip) : ofNaN;
  };

  RisingLevels<Key> problem(inside.width, inside.height, request.element);
  // A ceiling of 0 outside the region keeps the levels there at 0, so nothing spreads through
  // those pixels.
  ParallelMapPixels(
      problem.ceiling(),
      [=](T pixel, uint8_t counts) { return counts ? keyOf(pixel, kHighest<Key>) : Key{0}; },
      PartOf(PixelsOf<P>(request.source), region.bounds()), inside);
  // The minimum makes each level start no higher than its ceiling, for marker pixels, background
  // and seeds alike.
  const auto levelOf = [=](T pixel, Key ceiling) { return std::min(keyOf(pixel, 0), ceiling); };
  if (request.marker) {
    ParallelMapPixels(problem.levels(), levelOf,
                      PartOf(PixelsOf<P>(request.marker), region.bounds()), problem.ceiling());
  } else {
    const PointLevels<T> given(request);
    ParallelMapPixels(
        problem.levels(), [=](Key ceiling) { return levelOf(given.background, ceiling); },
        problem.ceiling());
    ForMarkerPoints(request, region.bounds(), [&](int x, int y) {
      problem.levels()(x, y) = levelOf(given.seed, problem.ceiling()(x, y));
    });
  }
  problem.Solve();
  // The destination is written after solving, as it may be the marker whose pixels became the
  // levels above. A failure before this point leaves it as it was.
  MakeDestinationTheMarker<P>(request, region.bounds());
  const Plane<T> pixels = PartOf(WritablePixelsOf<P>(request.destination), region.bounds());
  ParallelMapPixels(
      pixels,
      [=](Key level, T pixel, uint8_t counts) {
        return counts ? PixelOfKey<T>(level ^ flip) : pixel;
      },
      problem.levels(), pixels, inside);
}

Status Run(const Request& request) {
  return StatusOf([&] {
    Check(request);
    const GRImage_struct* const source = request.source;
    // An element without positions makes the result a copy of the source, before the region and
    // the points are looked at.
    if (std::ranges::all_of(CellsOf(request.element), std::logical_not())) {
      ThrowIfError(CopyImagePixels(source, request.destination));
      return ThrowIfError(CopyAttributes(source, request.destination));
    }
    const Region region(request.roi, source);
    // Points outside the image are refused even where the region would drop them. In a width of
    // 100, x may be 99.9 but not 100, and a NaN fails the comparisons too.
    for (const auto [x, y] : request.points)
      ThrowUnless(x >= 0 && y >= 0 && x < double(source->width) && y < double(source->height),
                  kOutsideImage);
    const auto reconstructInto = [&](GRImage_struct* target) {
      Request work = request;
      work.destination = target;
      ForGreyType(source->type, [&]<class P>(P) { Reconstruct<P>(work, region); });
    };
    if (request.destination != source) return reconstructInto(request.destination);
    const AutoGRImage result(source->type);  // a failure must not leave the marker
    reconstructInto(result);
    ThrowIfError(CopyImagePixels(result, request.destination));
  });
}

}  // namespace

Status MorphologyReconstructImpl(const GRImage_struct* source, GRImage_struct* destination,
                                 const GRImage_struct* marker, std::span<const PointFloat> points,
                                 const ROI_struct* roi, uint32_t connectivity, uint32_t operation) {
  // A connectivity of 1 sets the corners, so a pixel has eight neighbours; any other number leaves
  // a cross with four.
  const int32_t corner = connectivity == 1;
  const int32_t element[] = {corner, 1, corner, 1, 1, 1, corner, 1, corner};
  return Run({source, destination, marker, points, roi, TableOf(element, 3, 3), operation,
              /*binary=*/true});
}

Status GrayMorphologyReconstructImpl(const GRImage_struct* source, GRImage_struct* destination,
                                     const GRImage_struct* marker,
                                     std::span<const PointFloat> points, const ROI_struct* roi,
                                     Plane<const int32_t> element, uint32_t operation) {
  return Run({source, destination, marker, points, roi, element, operation, /*binary=*/false});
}
