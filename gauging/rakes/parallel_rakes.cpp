/*
 * Searches for edges along a family of paths laid over a region: parallel lines, spokes of a ring
 * or concentric arcs. Each tool runs inside RunRake, which checks the region and the settings
 * before the geometry is worked out and turns throws into a status. The tool then derives the
 * number of paths and a function from index to path, and SearchPaths spreads the indices over
 * parallel workers. These share the settings and write to separate slots of `reports`, which must
 * therefore have its final size before they start.
 */
#include "gauging/rakes/parallel_rakes.h"

#include <cfloat>

#include "frame/parallel.h"
#include "gauging/edgesearch/path_search.h"
#include "gauging/edgesearch/segments.h"
#include "gauging/rakes/rake_frame.h"
#include "gw/rakes.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

// The host's arrays are filled through these types, so a record of another size would shift the
// ones after it.
static_assert(sizeof(SearchLineReport) == sizeof(GW_SearchLineReport));
static_assert(sizeof(SearchArcReport) == sizeof(GW_SearchArcReport));

namespace {

// Checks what the three tools share, runs `search` and answers for a failure of either.
template <class Report>
Status RunRake(const GRImage_struct* image, const ROI_struct* roi, const RakeSettings& settings,
               uint32_t directionCount, TypedArray1D<Report>& reports, FunctionRef<void()> search) {
  const Status status = StatusOf([&] {
    ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
    ThrowUnless(settings.direction < directionCount, kBadSearchDirection);
    // Excludes zero, negative steps and NaN, since the path counts are found by dividing by the
    // step.
    ThrowUnless(settings.step >= DBL_EPSILON, kBadStepSize);
    ThrowUnless(settings.process <= OVRA_PROCESS_STRONGEST, kBadEdgeProcess);
    ThrowUnless(image->width > 0 || image->height > 0, kNoPixels);
    search();
  });
  // A search can fail when `reports` is already sized and partly filled. The second StatusOf keeps
  // a failure to empty it from replacing the first status.
  if (status != kSuccess) (void)StatusOf([&] { reports.Reset(); });
  return status;
}

EdgeSearchSettings SearchSettingsOf(const GRImage_struct* image, const RakeSettings& settings) {
  EdgeSearch search(image, settings.edgeOptions);
  search.noProfile = settings.noProfile;
  return search.settings();
}

// The C library hands the memory of many small blocks back to the system when they are freed, and
// fetching it again takes longer than the search. It keeps as much as it has once seen in one
// block.
void AnnounceSmallBlocks(double bytes) {
  constexpr double kMostKept = 30 << 20;  // from a block beyond 32 MB it learns nothing
  void* block;
  if (AllocateMemory(&block, uint64_t(Limited(bytes, 0.0, kMostKept))) == kSuccess)
    (void)DisposeMemory(block);
}

// searchPath(search, i) searches path i, at most about `length` pixels long, and returns it.
template <class Path, class SearchPath>
void SearchPaths(const EdgeSearchSettings& model, uint32_t process, uint32_t count, double length,
                 TypedArray1D<SearchPathReport<Path>>& reports, SearchPath searchPath) {
  constexpr double kBytesPerSample = 32;  // that could be moved in the same time
  if (!model.noProfile) AnnounceSmallBlocks(count * length * sizeof(double));
  reports.Resize(count);
  SearchPathReport<Path>* const slots = reports.data();
  const auto work = Saturate<uint32_t>(length * double(model.width) * kBytesPerSample);
  ParallelRows(int(count), work, [&](int begin, int end) {
    // One search object serves a whole range of paths. Fill reads what searchPath left in it, so
    // the two calls must stay paired and in this order.
    EdgeSearch search(model);
    for (int i = begin; i < end; ++i) {
      slots[i].path = searchPath(search, i);
      slots[i].found.Fill(search, process);
    }
  });
}

void SearchLines(const GRImage_struct* image, const EdgeSearchSettings& model, uint32_t process,
                 bool measureNoise, uint32_t count, FunctionRef<RasterLine(uint32_t)> lineAt,
                 TypedArray1D<SearchLineReport>& lines) {
  // Index 0 exists because CheckedPathCount refuses counts below 1. The length of this line stands
  // for the others when the work is estimated.
  const float length = SegmentLength(SearchLineOf(lineAt(0)));
  SearchPaths(model, process, count, length, lines, [&](EdgeSearch& search, int i) {
    const SearchLine line = SearchLineOf(lineAt(i));
    search.FindEdges(image, SearchSegment::Between(line.start, line.end),
                     {.measureNoise = measureNoise});
    return line;
  });
}

// Uses the first contour; later ones are not looked at.
Annulus AnnulusOf(const ROI_struct* roi) {
  Annulus annulus;
  ThrowIfError(ConvertContourToAnnulus(roi->first, &annulus));
  return annulus;
}

RasterLine SpokeAt(const Annulus& annulus, double radians, uint32_t direction) {
  const double c = std::cos(radians), s = std::sin(radians);
  // Angles run counterclockwise on the screen while rows grow downwards, hence the minus: from
  // centre (50, 50), radius 30 and a quarter turn lead to row 20.
  const auto at = [&](double radius) {
    return Point_struct{Saturate<int32_t>(annulus.centre.x + radius * c + 0.5),
                        Saturate<int32_t>(annulus.centre.y - radius * s + 0.5)};
  };
  const Point_struct inner = at(annulus.innerRadius), outer = at(annulus.outerRadius);
  return direction == OVRA_INWARDS ? RasterLine{outer, inner} : RasterLine{inner, outer};
}

}  // namespace

Status ParallelRake(const GRImage_struct* image, const ROI_struct* roi,
                    const RakeSettings& settings, TypedArray1D<SearchLineReport>& lines) {
  return RunRake(image, roi, settings, /*directionCount=*/4, lines, [&] {
    const RakeFrame frame = ComputeRakeFrame(roi, settings.direction, settings.step);
    // A copy, since the search mode may change below: when just the first edge is wanted, the rest
    // of the line need not be searched.
    EdgeSearchSettings model = SearchSettingsOf(image, settings);
    // Faster, but it takes a ripple on a blurred edge's slope for an edge of the other polarity.
    if (settings.process == OVRA_PROCESS_FIRST && model.polarity == OVRA_POLARITY_ALL)
      model.searchMode = kStopAtFirstEdge;
    const auto lineAt = [&](uint32_t i) { return frame.Line(i); };
    SearchLines(image, model, settings.process, settings.measureNoise, frame.LineCount(), lineAt,
                lines);
  });
}

Status ParallelSpoke(const GRImage_struct* image, const ROI_struct* roi,
                     const RakeSettings& settings, TypedArray1D<SearchLineReport>& lines) {
  return RunRake(image, roi, settings, /*directionCount=*/2, lines, [&] {
    const Annulus annulus = AnnulusOf(roi);
    const EdgeSearchSettings model = SearchSettingsOf(image, settings);
    // A sweep of 90 degrees with a step of 20 gives 5.5, so five spokes, at 0, 20, 40, 60 and 80
    // degrees from the start.
    const uint32_t count =
        CheckedPathCount(AnnulusSweepDegrees(roi->first->words) / settings.step + 1);
    const double start = annulus.startAngle / kDecimalDegreesPerRadian;
    // Without the limit an infinite step would make 0 * step NaN for the one spoke that is left.
    const double step = std::min(settings.step, 360.0) / kDecimalDegreesPerRadian;
    const auto lineAt = [&](uint32_t i) {
      return SpokeAt(annulus, i * step + start, settings.direction);
    };
    SearchLines(image, model, settings.process, /*measureNoise=*/true, count, lineAt, lines);
  });
}

Status ParallelConcentricRake(const GRImage_struct* image, const ROI_struct* roi,
                              const RakeSettings& settings, TypedArray1D<SearchArcReport>& arcs) {
  return RunRake(image, roi, settings, /*directionCount=*/2, arcs, [&] {
    const Annulus ring = AnnulusOf(roi);
    const EdgeSearchSettings model = SearchSettingsOf(image, settings);
    const double depth = double(ring.outerRadius) - ring.innerRadius;
    // Radii 10 to 30 with a step of 8 give trunc(2.5) + 1 = 3 arcs, at 10, 18 and 26.
    const uint32_t count = CheckedPathCount(std::trunc(depth / settings.step) + 1);
    // An arc costs its whole circle, however little of it lies in the image.
    const double allowed = (1 << 23) + SquaredLength(PixelCentre({image->width, image->height}));
    // A 1000 x 1000 image allows 8388608 + 2000000, so 100 arcs with an outer radius of 100000
    // pass and 104 do not.
    ThrowUnless(count * double(ring.outerRadius) <= allowed, kCountTooLarge);
    const auto searchArc = [&](EdgeSearch& search, int i) {
      // The fraction is dropped, so a step below 1 repeats radii: 10, 10, 11 for a step of 0.5.
      const auto radius = int32_t(ring.innerRadius + i * settings.step);
      EdgeSearchAlongArc(search, image, ring.centre, radius, ring.startAngle, ring.endAngle,
                         /*reverse=*/settings.direction == OVRA_CLOCKWISE);
      return SearchArc{ToFloat(PixelCentre(ring.centre)), double(radius), ring.startAngle,
                       ring.endAngle};
    };
    // The full outermost circle is an upper bound for the length of an arc.
    SearchPaths(model, settings.process, count, kTwoPi * ring.outerRadius, arcs, searchArc);
  });
}
