/*
 * Finds curves along the edges of an 8-bit image. Seeds are pixels with a strong central
 * difference, taken from a grid or from a caller's walker. From a seed a trace follows an edge or
 * the boundary of a band, and chains that are long enough become curves. Traces mark their pixels
 * in a shared map and later traces heed the marks, so the result depends on the order of the
 * seeds, which the parallel paths must keep. Points are then moved onto the edge if subpixel
 * results are wanted, and edits are applied last.
 */
#include "geometricmatching/curves/curve_extraction.h"

#include <cstring>

#include "frame/objects/atomic_vector.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "geometricmatching/curves/edge_tracing.h"
#include "geometricmatching/curves/edit_masks.h"
#include "geometricmatching/curves/trace_islands.h"
#include "operators/access/eight_bits.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_pixels.h"
#include "platform/services/regions/roi_shapes.h"

namespace GeometricMatching {
namespace {

constexpr int kSmallestImage = 9;
// Filters and traces reach 4 pixels; the rest makes the smallest image hold a window.
constexpr int kPadding = 6;
// With its border the smallest image measures 9 + 2 * 6 = 21 pixels a side, and the gradient
// window has to fit into that.
static_assert(kSmallestImage + 2 * kPadding >= GradientField::kSmallestSide);

// Thresholds are limited to this: half of it is still above every magnitude.
constexpr int64_t kBeyondAnyMagnitude = 1 << 28;

// Band mode has its own filter in place of the normal one. Otherwise the number of the filter size
// is used as the GradientFilter value, so the two enumerations must agree.
GradientFilter FilterOf(const CurveOptions& options) {
  const bool band =
      options.mode == OVRA_CURVES_BAND && options.filterSize == OVRA_CURVE_FILTER_NORMAL;
  return band ? GradientFilter::kBand : GradientFilter(options.filterSize);
}

int32_t SquaredThreshold(int64_t threshold) {
  // The product is formed in 64 bits, so it is still right when it is cut: 100 gives 10,000, but
  // 20,000 gives 400,000,000 and is limited to 268,435,456.
  return int32_t(std::min(threshold * threshold, kBeyondAnyMagnitude));
}

// Half the edge threshold, as the filter answers to it.
int32_t TraceThreshold(const CurveOptions& options) {
  // Indexed by the GradientFilter value, so the order must match it. With a gain of 4, an edge
  // threshold of 15 is halved to 7, becomes 28 and is squared to 784.
  constexpr int kGains[] = {4, 4, 13, 15};
  return SquaredThreshold(options.edgeThreshold / 2 * kGains[int(FilterOf(options))]);
}

// Where traces may go: the box of the region, less the pixels whose neighbours are missing.
RectBounds TraceArea(GreyPlane pixels, const CurveOptions& options, bool pad,
                     const ROI_struct* roi) {
  // With padding, traces may run up to the sides of the image. Without it a frame is left out: 100
  // columns and a frame of 4 leave columns 4 to 95.
  const int frame = pad ? 0 : options.filterSize == OVRA_CURVE_FILTER_FINE ? 3 : 4;
  const RectBounds inner{frame, frame, pixels.width - frame, pixels.height - frame};
  if (!roi) return inner;
  RectBounds extents;
  ThrowIfError(CalcROIContourExtents(roi->first, &extents));
  return Intersection(inner, extents);
}

TraceMap MapOf(const RectBounds& area, const ROI_struct* roi) {
  if (!roi) return TraceMap(area, Mark::kFree);
  // The box can hold pixels that lie outside the shape, so all of it is blocked and only the spans
  // of the region are freed.
  TraceMap map(area, Mark::kBlocked);
  ForEachContourSpan(roi->first, area, [&](int y, int first, int end) {
    std::fill_n(&map[{first, y}], end - first, Mark::kFree);
  });
  return map;
}

// 1 where the central differences reach the threshold, for `count` pixels of a row.
KERNEL void FlagStrongPixels(GreyPlane pixels, Point_struct first, int count, int distance,
                             int32_t threshold, uint8_t* flags) {
  const GreyPlane row = pixels.part(first.x, first.y, count, 1);
  // The flags must be exactly 0 or 1, because VisitGridRows looks for the byte 1.
  LANES for (int x = 0; x < count; ++x) flags[x] =
      CentralDifferenceMagnitude(row, {x, 0}, distance) >= threshold;
}

// Gives curves of whole pixels, for one thread.
class SeedTracer {
 public:
  SeedTracer(GreyPlane pixels, int border, const CurveOptions& options, TraceMap& map)
      : pixels_(pixels),
        options_(options),
        field_(pixels, border, FilterOf(options)),
        tracer_{field_, TraceThreshold(options), options.maximumEndGap},
        map_(map),
        band_(pixels.width, pixels.height) {}

  void TraceFromSeed(Point_struct seed) {
    // The seed's gradient is held to half the edge threshold, the same limit that the trace uses,
    // and not to the full one that chose the seed.
    if (!IsClear(seed) || field_.At(seed) < tracer_.threshold) return;
    options_.mode == OVRA_CURVES_BAND ? TraceBand(seed) : TraceEdge(seed);
  }

  // Those since the last call.
  std::vector<ModelCurve> TakeCurves() { return std::exchange(curves_, {}); }

 private:
  bool IsClear(Point_struct seed) const {
    const auto isFree = [&](int dx, int dy) {
      return map_[{seed.x + dx, seed.y + dy}] == Mark::kFree;
    };
    // The single & evaluates all five, so the four neighbours must lie in the map even when the
    // seed itself is not free.
    return isFree(0, 0) & isFree(-1, 0) & isFree(1, 0) & isFree(0, -1) & isFree(0, 1);
  }

  bool IsLongEnough() const { return std::ssize(chain_.pixels) >= options_.minimumLength; }

  // A short chain is given up, so that other traces can pass through it.
  void TraceEdge(Point_struct seed) {
    const Point_struct start = tracer_.MoveToRidge(map_, seed);
    // The start that failed last is skipped: its chain was set free again, so a new trace from it
    // would end up just as short.
    if (map_[start] != Mark::kFree || SamePixel(start, failedStart_)) return;
    tracer_.TraceRidge(map_, start, chain_);
    const bool kept = IsLongEnough();
    if (kept) EmitCurves();
    map_.MarkPixels(chain_.pixels, kept ? Mark::kTaken : Mark::kFree);
    failedStart_ = kept ? kNowhere : start;
  }

  void TraceBand(Point_struct seed) {
    // A band is traced twice, first freely along its boundary and then in a corridor round that
    // first chain. The second chain may be shorter, so the length is tested after each pass.
    const Point_struct start = tracer_.MoveOutOfBand(map_, seed, band_);
    if (map_[start] != Mark::kFree) return;
    tracer_.TraceBandBoundary(map_, start, chain_);
    // Freed before the second pass, which runs over much the same pixels.
    map_.MarkPixels(chain_.pixels, Mark::kFree);
    if (!IsLongEnough()) return;
    tracer_.RetraceInCorridor(map_, chain_);
    // Also frees what it shares with finished chains.
    if (!IsLongEnough()) return map_.MarkPixels(chain_.pixels, Mark::kFree);
    EmitCurves();
    map_.MarkBlocks(chain_.pixels, Mark::kTaken);
  }

  // Curves still lie on whole pixels here; LocateEdges refines them later. An open piece that is
  // dropped stays taken in the map, since the callers mark the whole chain.
  void EmitCurves() {
    SplitChainAtJunctions(
        chain_, options_.minimumLength, [&](std::span<const Point_struct> piece, bool closed) {
          if (closed || !options_.closedOnly)
            curves_.push_back(CurveOfPixels(pixels_, piece, closed, /*subpixel=*/false));
        });
  }

  // No pixel has these coordinates, so it never equals a start.
  static constexpr Point_struct kNowhere{-1, -1};

  GreyPlane pixels_;
  const CurveOptions& options_;
  // Must be declared before `tracer_`, which is built from it.
  GradientField field_;
  EdgeTracer tracer_;
  TraceMap& map_;
  KnownBand band_;
  EdgeChain chain_;
  Point_struct failedStart_ = kNowhere;  // the next seeds tend to climb to the same pixel
  std::vector<ModelCurve> curves_;
};

// Finds the seeds, and traces from them in turn, or where many traces lie apart, as if in turn.
class CurveExtractor {
 public:
  // `roi` is null or has one contour.
  CurveExtractor(GreyPlane pixels, int border, const CurveOptions& options, const RectBounds& area,
                 const ROI_struct* roi)
      : pixels_(pixels),
        border_(border),
        options_(options),
        area_(area),
        seeds_{area.left + 1, area.top + 1, area.right - 1, area.bottom - 1},
        seedDistance_(options.filterSize == OVRA_CURVE_FILTER_CONTOUR ? 1 : 2),
        seedThreshold_(SquaredThreshold(options.edgeThreshold)),
        map_(MapOf(area, roi)) {}

  // Seeds are traced as they are found, or collected on several cores and then traced in turn or
  // by island. An area without inner pixels has no seeds and gives no curves.
  std::vector<ModelCurve> FromGrid(bool onOneCore) {
    if (seeds_.right <= seeds_.left || seeds_.bottom <= seeds_.top) return {};
    SeedTracer tracer = NewTracer();
    const auto trace = [&](Point_struct seed) { tracer.TraceFromSeed(seed); };
    if (onOneCore || !MaySpread()) {
      VisitSeeds(0, ScanLineCount(), trace);
    } else {
      const std::vector<Point_struct> seeds = GridSeeds();
      if (IsWorthSpreading(int(seeds.size()), kWorkOfASeed)) return TraceIslands(seeds);
      std::ranges::for_each(seeds, trace);
    }
    return tracer.TakeCurves();
  }

  std::vector<ModelCurve> FromSeeds(const SeedWalker& walker) {
    SeedTracer tracer = NewTracer();
    walker([&](PointDouble point) {
      // Adding 0.5 leads to the nearest pixel, so 12.6 becomes 13. Saturating keeps points far
      // outside from overflowing; the test below then drops them.
      const Point_struct seed{Saturate<int32_t>(point.x + 0.5), Saturate<int32_t>(point.y + 0.5)};
      // The position is tested first, because the central difference reads pixels on both sides of
      // the seed.
      if (Contains(seeds_, seed) &&
          CentralDifferenceMagnitude(pixels_, seed, seedDistance_) >= seedThreshold_)
        tracer.TraceFromSeed(seed);
    });
    return tracer.TakeCurves();
  }

 private:
  static constexpr size_t kWorkOfASeed = 100;

  SeedTracer NewTracer() { return {pixels_, border_, options_, map_}; }

  // The grid is scanned along its rows, and then through all rows at its columns.
  int GridRowCount() const {
    // Counts the multiples of the step from top up to but not including bottom. For 5, 95 and a
    // step of 10 this is 10 - 1 = 9, the rows 10 to 90.
    return DivideRoundingUp(seeds_.bottom, options_.rowStep) -
           DivideRoundingUp(seeds_.top, options_.rowStep);
  }
  // In that example the 9 grid rows are followed by the 90 rows from 5 to 94, which makes 99
  // lines.
  int ScanLineCount() const { return GridRowCount() + seeds_.bottom - seeds_.top; }

  void VisitSeeds(int firstLine, int endLine, auto visit) const {
    const int gridRows = GridRowCount();
    VisitGridRows(firstLine, std::min(endLine, gridRows), visit);
    VisitGridColumns(seeds_.top + std::max(firstLine - gridRows, 0),
                     seeds_.top + std::max(endLine - gridRows, 0), visit);
  }

  void VisitGridRows(int firstLine, int endLine, auto visit) const {
    const int width = seeds_.right - seeds_.left;
    std::vector<uint8_t> strong(width + 1, 1);  // the last one ends the search
    const auto next = [&](int from) {
      // The extra flag at the end stays 1, as only `width` flags are rewritten for each row, so
      // the search always finds something and the pointer is never null.
      return int(static_cast<uint8_t*>(std::memchr(&strong[from], 1, width + 1 - from)) -
                 strong.data());
    };
    const int firstRow = DivideRoundingUp(seeds_.top, options_.rowStep);
    for (int line = firstLine; line < endLine; ++line) {
      // Grid rows are multiples of the step in the image, not in the area, so a region that moves
      // does not shift the grid.
      const int y = (firstRow + line) * options_.rowStep;
      FlagStrongPixels(pixels_, {seeds_.left, y}, width, seedDistance_, seedThreshold_,
                       strong.data());
      for (int i = next(0); i < width; i = next(i + 1)) visit({seeds_.left + i, y});
    }
  }

  // Inlined, its loop would run out of registers and take up to 1.5 times as long.
  __attribute__((noinline)) void VisitGridColumns(int top, int bottom, auto visit) const {
    const GreyPlane pixels = pixels_;
    const int distance = seedDistance_, threshold = seedThreshold_, right = seeds_.right;
    // Rounded up to a multiple of the step: from 5 with a step of 4, the first column is 8.
    const int step = options_.columnStep, left = DivideRoundingUp(seeds_.left, step) * step;
    for (int y = top; y < bottom; ++y) {
      for (int x = left; x < right; x += step) {
        if (CentralDifferenceMagnitude(pixels, {x, y}, distance) >= threshold) [[unlikely]]
          visit(Point_struct{x, y});
      }
    }
  }

  // The seeds of a denser grid could take many times the memory of the image.
  bool MaySpread() const {
    // With both steps at 4 each scan looks at a quarter of the pixels, so the list holds at most
    // about half as many seeds as there are pixels.
    constexpr int kLeastStep = 4;
    return options_.mode == OVRA_CURVES_EDGE && GetNumCores() > 1 &&
           std::min(options_.rowStep, options_.columnStep) >= kLeastStep &&
           IsWorthSpreading(seeds_.bottom - seeds_.top, seeds_.right - seeds_.left);
  }

  std::vector<Point_struct> GridSeeds() const {
    OVRAAtomicVector<Point_struct> found;
    const auto scan = [&](int begin, int end) {
      std::vector<Point_struct> seeds;
      VisitSeeds(begin, end, [&](Point_struct seed) { seeds.push_back(seed); });
      // Threads finish in no fixed order, so each batch is filed under its first line, which gives
      // its place in the scan.
      found.Append(begin, std::move(seeds));
    };
    ParallelRows(ScanLineCount(), seeds_.right - seeds_.left, scan, WorkClass::kMatching);
    return found.Take();
  }

  // Each island on one core, its seeds in their order.
  std::vector<ModelCurve> TraceIslands(const std::vector<Point_struct>& seeds) {
    // The islands are found with the filter and threshold of the tracers. With others, a trace
    // could leave its island and meet the marks of another thread in the shared map.
    const SeedsByIsland islands = SortByIsland(seeds, {pixels_, border_, FilterOf(options_)}, area_,
                                               TraceThreshold(options_));
    // Each seed has its own slot, so threads never write to the same one. Joining the slots by
    // seed number below gives the order that a single core would.
    LargeVector<std::vector<ModelCurve>> curvesOfSeed(seeds.size());
    const auto trace = [&](SeedTracer& tracer, int begin, int end) {
      for (const uint32_t seed : islands.StartingWithin(begin, end)) {
        tracer.TraceFromSeed(seeds[seed]);
        curvesOfSeed[seed] = tracer.TakeCurves();
      }
    };
    // Each worker needs its own tracer, since the chain, the last failed start and the collected
    // curves change with every trace. Only the map is shared.
    ParallelRowsIn([&] { return NewTracer(); }, int(islands.places.size()), kWorkOfASeed, trace,
                   WorkClass::kMatching);
    std::vector<ModelCurve> curves;
    for (auto& ofSeed : curvesOfSeed) std::ranges::move(ofSeed, std::back_inserter(curves));
    return curves;
  }

  GreyPlane pixels_;
  int border_;
  CurveOptions options_;
  RectBounds area_, seeds_;  // a seed needs four free neighbours
  int seedDistance_;
  int32_t seedThreshold_;
  TraceMap map_;
};

// Traces depend on those before them; this, the larger half of the work, does not.
void LocateEdges(GreyPlane pixels, std::span<ModelCurve> curves) {
  // The average below divides by the number of curves.
  if (curves.empty()) return;
  constexpr size_t kWorkOfAPoint = 256;
  size_t points = 0;
  for (const ModelCurve& curve : curves) points += curve.points.size();
  // Work is given as the average for a curve: 10 curves with 1,000 points together count as 256 *
  // 1,000 / 10 = 25,600 each.
  ParallelRows(int(curves.size()), kWorkOfAPoint * points / curves.size(), [&](int begin, int end) {
    for (ModelCurve& curve : curves.subspan(begin, end - begin))
      MoveOntoEdge(pixels, curve.points, /*checkBorder=*/false);
  });
}

std::vector<ModelCurve> TraceCurves(GreyPlane pixels, int border, const CurveOptions& options,
                                    const CurveSearch& search, const ROI_struct* roi) {
  CurveExtractor extractor(pixels, border, options, TraceArea(pixels, options, search.pad, roi),
                           roi);
  auto curves =
      search.seeds ? extractor.FromSeeds(*search.seeds) : extractor.FromGrid(search.onOneCore);
  if (options.subpixel) LocateEdges(pixels, curves);
  return curves;
}

std::vector<ModelCurve> TraceEditedCurves(GreyPlane pixels, GreyPlane edit,
                                          const CurveOptions& options, const CurveSearch& search) {
  const bool adds = HasAdditions(edit);
  CurveOptions tracing = options;
  if (adds) tracing.closedOnly = false;  // the additions may close open curves
  std::vector<ModelCurve> curves = TraceCurves(pixels, kPadding, tracing, search, nullptr);
  ApplyRemovalMask(curves, pixels, edit, options);
  // The caller's own wish for closed curves is passed here, because tracing had to keep the open
  // ones.
  if (adds) RetraceWithAdditionMask(curves, pixels, edit, options.closedOnly);
  return curves;
}

}  // namespace

std::vector<ModelCurve> ExtractEdgeCurves(const GRImage_struct* image, const CurveOptions& options,
                                          const CurveSearch& search) {
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  // Options are checked before the size, so bad ones are reported even for an image too small to
  // have curves.
  ThrowIfError(ValidateCurveOptions(options));
  const int shorterSide = std::min(image->width, image->height);
  if (shorterSide < kSmallestImage) return {};
  // An edit image without pixels counts as none.
  const bool edited = search.editImage && HasPixels(search.editImage);
  if (edited) {
    ThrowUnless(search.editImage->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(SameSize(search.editImage, image), kSizesDiffer);
  }
  // With an edit image the region is left out altogether, and its contours are not counted either.
  const uint32_t contours = edited ? 0 : GetROIContourCount(search.roi);
  ThrowUnless(contours <= 1, kTooManyContours);
  const ROI_struct* roi = contours ? search.roi : nullptr;
  // An image that cannot hold a gradient window gets a border even if the caller wants no padding.
  // TraceArea still goes by `search.pad`, so traces keep off the frame of such an image all the
  // same.
  if (!search.pad && shorterSide >= GradientField::kSmallestSide)
    return TraceCurves(PixelsOf<PixelU8>(image), /*border=*/0, options, search, roi);

  const AutoImage padded(OVRA_IMAGE_U8, 0, 0, kPadding);
  ThrowIfError(CopyImagePixels(image, padded));
  ThrowIfError(CopyBorder(padded));
  const GreyPlane pixels = PixelsOf<PixelU8>(padded);
  return search.pad && edited
             ? TraceEditedCurves(pixels, PixelsOf<PixelU8>(search.editImage), options, search)
             : TraceCurves(pixels, kPadding, options, search, roi);
}

std::vector<ModelCurve> ExtractEdgeCurvesOfAnyDepth(const GRImage_struct* image,
                                                    CurveOptions options,
                                                    const CurveSearch& search) {
  // Must outlive `narrow`, which may point to it.
  const AutoImage spare(OVRA_IMAGE_U8);
  // Changes the threshold in this function's own copy of the options; the caller's stay as they
  // are.
  const GRImage_struct* narrow = NarrowForCurves(image, spare, options);
  return ExtractEdgeCurves(narrow, options, search);
}

const GRImage_struct* NarrowForCurves(const GRImage_struct* image, GRImage_struct* narrow,
                                      CurveOptions& options) {
  // Other types are passed on untouched, and ExtractEdgeCurves refuses those that are not 8 bits
  // deep.
  if (!IsOneOf<PixelI16, PixelU16>(image->type)) return image;
  int32_t range;
  ThrowIfError(ConvertTo8BitByPercentiles(image, narrow, &range));
  // A range of 1,020 grey levels squeezed into 255 gives a scale of 4, so a threshold of 200
  // becomes 50. A range of 0 would mean dividing by zero and leaves the scale at 1.
  const float scale = range == 0 ? 1 : float(range) / 255;
  // A small threshold must not vanish: 2 at a scale of 4 would be 0.5, and is raised to 1.
  options.edgeThreshold = int32_t(Limited(float(options.edgeThreshold) / scale, 1.f, 255.f));
  return narrow;
}

}  // namespace GeometricMatching
