/*
 * Offers aligned contour distances, and their classes by range, to two kinds of caller. C callers
 * receive a newly allocated result, while the host hands in arrays that are filled. Each entry
 * point names the images it reads to the call wrapper and does its work in a lambda, where
 * failures are thrown. The C functions require a template image; the host functions also run
 * without one and then get plain distances.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/analysis/stretches.h"
#include "geometricmatching/contours/list_results.h"
#include "geometricmatching/contourtemplates/contour_templates.h"
#include "gw/contours.h"

using namespace GeometricMatching;

// Host arrays are filled with the internal record itself, so it must be as large as the one the
// host declares.
static_assert(sizeof(DistanceClassSegment) == sizeof(GW_DistanceClassSegment));
// Callers are compiled apart from this code and step through the arrays by these sizes.
static_assert(sizeof(LineSegment) == 40 && sizeof(DistanceClassSegment_struct) == 72);

namespace {

// A null record counts as an empty setup. Both branches are spans of mutable bytes, which gives
// the conditional a single type; they become const on return.
std::span<const uint8_t> BytesOf(const SetupData_struct* setup) {
  return setup ? CallerElements(setup->data, setup->size) : std::span<uint8_t>();
}

// Copies everything, so the result does not depend on `segments` afterwards. The result owns the
// array, and each segment in it owns its two point lists.
CallerResult<DistanceClasses_struct> NewClasses(std::span<const DistanceClassSegment> segments) {
  using Segment = DistanceClassSegment_struct;
  // No segments give null, not a record with a count of 0.
  if (segments.empty()) return nullptr;
  auto classes = NewResult<DistanceClasses_struct, &DistanceClasses_struct::segments>();
  classes->segments =
      NewResult<Segment, &Segment::templatePoints, &Segment::targetPoints>(segments.size())
          .release();
  for (const DistanceClassSegment& from : segments) {
    // The count starts at 0 and rises before the lists of a segment are copied. If a copy throws,
    // the count thus covers each segment begun, including the unfinished one.
    Segment& to = classes->segments[classes->segmentCount++];
    to.pixelLength = from.pixelLength;
    to.realWorldLength = from.realWorldLength;
    to.maxPixelDistance = from.maxPixelDistance;
    to.maxRealWorldDistance = from.maxRealWorldDistance;
    to.label = from.label;
    FillResultList(from.templatePoints, to.templatePoints, to.templatePointCount);
    FillResultList(from.targetPoints, to.targetPoints, to.targetPointCount);
  }
  return classes;
}

}  // namespace

extern "C" ContourDistances_struct* ovraContourComputeDistances(const GRImage_struct* target,
                                                                const GRImage_struct* templateImage,
                                                                const SetupData_struct* matchSetup,
                                                                uint32_t smoothingKernel) {
  using Distances = ContourDistances_struct;
  return CCallReturning(40487, {Read(target), Read(templateImage)}, [&] {
    const auto [pixel, realWorld] =
        ComputeAlignedContourDistances(target, templateImage, BytesOf(matchSetup), smoothingKernel);
    auto result = NewResult<Distances, &Distances::pixel, &Distances::realWorld>();
    FillResultList(pixel, result->pixel, result->pixelCount);
    // When a master was laid over a target without real-world data this list is empty, and its
    // count is 0.
    FillResultList(realWorld, result->realWorld, result->realWorldCount);
    return result;
  });
}

extern "C" void GW_ComputeDistances(GW_GRImage_struct* target, GW_GRImage_struct* templateImage,
                                    GWHandle matchSetup, uint32_t smoothingKernel,
                                    GWHandle pixelDistances, GWHandle realWorldDistances,
                                    GW_Error_struct* error) {
  GWCall(40454, error, {Read(target), ReadIfGiven(templateImage)}, [&](auto* part, auto* master) {
    const auto [pixel, realWorld] = ComputeAlignedContourDistances(
        part, master, HostElements<uint8_t>(matchSetup), smoothingKernel);
    // Both arrays are written after the computation, so a failure in it leaves them as they were.
    FillHostList(pixel, pixelDistances);
    FillHostList(realWorld, realWorldDistances);
  });
}

extern "C" DistanceClasses_struct* ovraContourClassifyDistances(const GRImage_struct* target,
                                                                const GRImage_struct* templateImage,
                                                                const SetupData_struct* matchSetup,
                                                                uint32_t smoothingKernel,
                                                                const DistanceRange* ranges,
                                                                uint32_t rangeCount) {
  return CCallReturning(40488, {Read(target), Read(templateImage), NotNull(ranges)}, [&] {
    // Checked before any matching is done, so that bad ranges fail at once.
    CheckRanges({ranges, rangeCount});
    // The classifier writes into a typed array; the C caller gets a copy of it in memory that the
    // result owns.
    TypedArray1D<DistanceClassSegment> segments;
    ClassifyContourDistances(
        ComputeAlignedContourDistances(target, templateImage, BytesOf(matchSetup), smoothingKernel),
        {ranges, rangeCount}, segments);
    return NewClasses(segments);
  });
}

extern "C" void GW_ClassifyDistances(GW_GRImage_struct* target, GW_GRImage_struct* templateImage,
                                     GWHandle matchSetup, uint32_t smoothingKernel, GWHandle ranges,
                                     GWHandle segments, GW_Error_struct* error) {
  GWCall(40455, error, {Read(target), ReadIfGiven(templateImage)}, [&](auto* part, auto* master) {
    const auto list = HostElements<const DistanceRange>(ranges);
    CheckRanges(list);
    // Here the segments go straight into the host's array, without the copy that the C function
    // makes.
    ClassifyContourDistances(ComputeAlignedContourDistances(
                                 part, master, HostElements<uint8_t>(matchSetup), smoothingKernel),
                             list, *CZRGWArray<DistanceClassSegment>(segments));
  });
}
