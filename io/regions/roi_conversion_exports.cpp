/*
 * Converts regions to and from masks, label images and the host's own region records, and moves
 * them between coordinate systems. The ovra functions work on ROI_struct directly and return
 * blocks that the caller owns. The GW functions turn the host's record into a temporary AutoROI,
 * run the same routines and write the result back with ConvertToGWROI as their last step. Failures
 * inside an engine lambda travel as thrown statuses up to CCall or GWCall.
 */
#include "frame/calls/export.h"
#include "frame/calls/roi_result.h"
#include "frame/objects/host_array.h"
#include "gauging/find/coordinate_systems.h"
#include "gw/region_conversion.h"
#include "operators/labels/contour_points.h"
#include "operators/labels/label_to_roi.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The records that LabelToROIImpl fills.
struct TracedRegions : std::vector<ROI_struct> {
  using vector::vector;
  // The vector owns the records themselves, so only their contours need freeing. This also covers
  // an exception halfway through tracing or conversion.
  ~TracedRegions() {
    for (ROI_struct& roi : *this) DestroyROIContours(&roi);
  }
};

// Gives the distinct pixel values in ascending order, by marking each value that occurs in a table
// with one slot per possible value.
std::vector<uint32_t> ValuesIn(const GRImage_struct* image) {
  std::vector<uint32_t> values;
  ForIntegerType(image->type, [&]<class P>(P) {
    // The table starts at the lowest value of the pixel type, so negative pixels get valid slots:
    // with a lowest value of -32768, -3 marks slot 32765.
    constexpr int kFirst = kLowest<ValueOf<P>>, kLast = kHighest<ValueOf<P>>;
    std::vector<uint8_t> occurs(kLast - kFirst + 1);
    const auto pixels = PixelsOf<P>(image);
    for (int y = 0; y < pixels.height; ++y) {
      for (const int value : pixels.line(y)) occurs[value - kFirst] = 1;
    }
    // A negative value wraps when stored as uint32_t, -3 as 4294967293. TraceLabels later hands
    // out the same bits as int32_t, which gives -3 again.
    for (int value = kFirst; value <= kLast; ++value) {
      if (occurs[value - kFirst]) values.push_back(value);
    }
  });
  return values;
}

// Frees from the inside out: the regions, then the three arrays, then the report that points to
// them. Only the status of the last step is returned.
Status DisposeLabelToROIReport(LabelToROIReport_struct* report) {
  for (ROI_struct* roi : std::span(report->rois, report->roiCount)) DestroyROI(roi);
  for (void* block :
       std::initializer_list<void*>{report->rois, report->labels, report->tooManyPoints})
    (void)DisposeMemory(block);
  return DisposeMemory(report);
}

CallerResult<LabelToROIReport_struct> TraceLabels(const GRImage_struct* image,
                                                  std::span<const uint32_t> labels,
                                                  const TracingOptions& options) {
  // Builds the report part by part. Each array is released into the report as soon as it exists,
  // so that a single disposer covers them all.
  const uint32_t count = uint32_t(labels.size());
  auto report =
      AdoptForCaller<DisposeLabelToROIReport>(NewResult<LabelToROIReport_struct>().release());
  report->rois = NewResult<ROI_struct*>(count).release();
  report->tooManyPoints = NewResult<uint32_t>(count).release();
  // Set after both arrays exist, because DisposeLabelToROIReport walks `rois` by this count.
  report->roiCount = report->flagCount = count;
  TracedRegions traced(count);
  TypedArray1D<uint32_t> labelsOut;
  ThrowIfError(
      LabelToROIImpl(image, labels, options, traced, labelsOut, {report->tooManyPoints, count}));
  // The bits are kept and only the type changes. labelCount comes from the array that the tracer
  // filled, not from `count`.
  report->labels =
      reinterpret_cast<int32_t*>(labelsOut.DetachToCaller(&report->labelCount).release());
  // Each traced record trades places with a fresh, empty region on the heap. The contours move
  // without being copied, and TracedRegions is left with empty records to clean up.
  for (uint32_t i = 0; i < count; ++i)
    std::swap(*(report->rois[i] = AutoROI().release()), traced[i]);
  return report;
}

// The coordinates become floats, which hold every whole number exactly only up to 16,777,216.
CoordinateSystem SystemAt(Point_struct origin, float angle) {
  return {{float(origin.x), float(origin.y)}, angle, 0};
}

// Leaves `roi` untouched and gives a new region, so a failure throws before a caller has replaced
// anything.
AutoROI Transformed(const ROI_struct* roi, const CoordinateSystem& from,
                    const CoordinateSystem& to) {
  AutoROI moved;
  ThrowIfError(TransformROIImpl(roi, from, to, moved));
  return moved;
}

// `add` appends to a copy of the host's region, which then replaces it.
void ExtendCall(uint32_t id, GW_ROI* roi, GW_Error_struct* error, Step check,
                FunctionRef<Status(ROI_struct*)> add, const char* name = __builtin_FUNCTION()) {
  // The host's record is written by the last step alone, so when `add` fails it still holds its
  // former contours. `name` defaults to the function that called ExtendCall, so errors carry the
  // exported name.
  const auto engine = [&] {
    const AutoROI extended = AutoROI::OrEmpty(roi);
    ThrowIfError(add(extended));
    return ConvertToGWROI(extended, roi);
  };
  GWCall(id, error, {check}, engine, name);
}

// A failure empties the parts that were written.
void Ungroup(const ROI_struct* source, std::span<GW_ROI> parts) {
  // Part i receives contour i. With two contours and three parts the third part becomes an empty
  // region; with more contours than parts the surplus is not copied.
  const ROIContour_struct* next = source->first;
  for (size_t done = 0; done < parts.size(); ++done, next = next ? next->next : nullptr) {
    // StatusOf catches what is thrown inside, so that the parts already written can be emptied
    // before the status travels on.
    const Status status = StatusOf([&] {
      const AutoROI single;
      if (next) ThrowIfError(CopyContour(single, next));
      return ConvertToGWROI(single, &parts[done]);
    });
    if (status == kSuccess) continue;
    // With a failure at index 2, parts 0 and 1 are disposed of; the failing part itself is not
    // among them.
    for (GW_ROI& written : parts.first(done)) (void)DisposeGWROI(&written);
    throw status;
  }
}

Status DrawMask(GRImage_struct* mask, const ROI_struct* roi, int32_t value, int32_t outsideValue,
                const GRImage_struct* model, int32_t* fits) {
  // The core tells whether the region sticks out of the mask, while `fits` has the opposite sense:
  // 1 becomes 0. Without `fits` the core is given no place to report to.
  uint32_t sticksOut = 0;
  const Status status =
      ROIToMaskCoreEx(mask, model, roi, value, outsideValue, fits ? &sticksOut : nullptr);
  SetIfGiven(fits, !sticksOut);
  return status;
}

}  // namespace

extern "C" ROI_struct* ovraMaskToROI(const GRImage_struct* mask, int32_t* complete) {
  // Set by the tracer when contours had to be cut short. It lives outside the lambda because it is
  // needed after the call.
  uint32_t cut = 0;
  ROI_struct* result = CCallReturning(522, {Read(mask)}, [&] {
    AutoROI roi;
    ThrowIfError(MaskToROIImpl(mask, {.externalOnly = true}, roi, &cut));
    return HandToCaller(std::move(roi));
  });
  // A failed call also reports 0, since `result` is then null.
  SetIfGiven(complete, result && !cut);
  return result;
}

extern "C" int ovraROIToMask2(GRImage_struct* mask, const ROI_struct* roi, int32_t value,
                              int32_t outsideValue, const GRImage_struct* model, int32_t* fits) {
  // The mask is checked first, then the model if there is one, then the region; the first failing
  // check decides the error.
  return CCall(523, {Write(mask), ReadIfGiven(model), NotNull(roi)},
               [&] { return DrawMask(mask, roi, value, outsideValue, model, fits); });
}

extern "C" int ovraROIToMask(GRImage_struct* mask, const ROI_struct* roi, int32_t value,
                             const GRImage_struct* model, int32_t* fits) {
  // Shares its call number with ovraROIToMask2 and differs in that pixels outside the region
  // become 0.
  return CCall(523, {Write(mask), ReadIfGiven(model), NotNull(roi)},
               [&] { return DrawMask(mask, roi, value, /*outsideValue=*/0, model, fits); });
}

extern "C" LabelToROIReport_struct* ovraLabelToROI(const GRImage_struct* image,
                                                   const int32_t* labels, uint32_t labelCount,
                                                   int32_t pointLimit, int32_t externalOnly) {
  // An empty label list means every value that occurs in the image, so a null `labels` with a
  // count of 0 gives one region per distinct pixel value.
  return CCallReturning(40480, {Read(image)}, [&] {
    const TracingOptions options{pointLimit, externalOnly != 0};
    // Negative labels keep their bits here, matching the form that ValuesIn produces.
    const auto given = CallerElements(reinterpret_cast<const uint32_t*>(labels), labelCount);
    return given.empty() ? TraceLabels(image, ValuesIn(image), options)
                         : TraceLabels(image, given, options);
  });
}

extern "C" int ovraTransformROI(ROI_struct* roi, Point_struct originStart, float angleStart,
                                Point_struct originFinal, float angleFinal) {
  const CoordinateSystem from = SystemAt(originStart, angleStart),
                         to = SystemAt(originFinal, angleFinal);
  // The swap puts the moved contents into the caller's record, so the caller's pointer stays
  // valid. The old contents go into the temporary and are freed with it at the end of the
  // statement.
  return CCall(429, {NotNull(roi)}, [&] { std::swap(*roi, *Transformed(roi, from, to).get()); });
}

extern "C" int ovraTransformROI2(ROI_struct* roi, const CoordinateSystem* baseSystem,
                                 const CoordinateSystem* newSystem) {
  return CCall(40218, {NotNull(roi, baseSystem, newSystem)},
               [&] { std::swap(*roi, *Transformed(roi, *baseSystem, *newSystem).get()); });
}

extern "C" ContourPointsSegment_struct* ovraGetPointsOnContour(const GRImage_struct* image,
                                                               int32_t* segmentCount) {
  // The point arrays are handed over below by a cast and not element by element, which needs both
  // point types to have the same size.
  static_assert(sizeof(ContourPoint) == sizeof(ContourPoint_struct));
  // Cleared before the checks, so a refused image leaves a count of 0.
  SetIfGiven(segmentCount, 0);
  return CCallReturning(358, {Read(image)}, [&] {
    TypedArray1D<ContourSegment> segments;
    ThrowIfError(GetPointsOnContourImpl(image, segments));
    auto result = NewResult<ContourPointsSegment_struct, &ContourPointsSegment_struct::points>(
        segments.size());
    // `next` advances through the result in step with the segments. Each point array is detached
    // from its segment, so it outlives `segments` and belongs to the result.
    for (auto* next = result.get(); ContourSegment & segment : segments) {
      *next++ = {segment.pointCount, segment.isOpen, segment.valueSum,
                 reinterpret_cast<ContourPoint_struct*>(segment.points.DetachToCaller().release())};
    }
    SetIfGiven(segmentCount, segments.size());
    return result;
  });
}

extern "C" void GW_MaskToROI(const GW_GRImage_struct* mask, int32_t pointLimit,
                             int32_t externalOnly, GW_ROI* roi, uint32_t* tooManyPoints,
                             GW_Error_struct* error) {
  // GWCall passes the image behind each checked wrapper to the lambda as a plain pointer, here
  // `source`. The host's `roi` is written only once tracing has succeeded.
  GWCall(268, error, {Read(mask)}, [&](auto* source) {
    const AutoROI traced;
    ThrowIfError(MaskToROIImpl(source, {pointLimit, externalOnly != 0}, traced, tooManyPoints));
    return ConvertToGWROI(traced, roi);
  });
}

extern "C" void GW_ROIToMask2(GW_GRImage_struct* mask, const GW_GRImage_struct* model,
                              const GW_ROI* roi, int32_t value, int32_t outsideValue,
                              uint32_t* sticksOut, GW_Error_struct* error) {
  // Reports sticksOut in the core's own sense, the reverse of `fits` in ovraROIToMask2. The region
  // has no null check of its own; OrEmpty takes that place.
  GWCall(269, error, {Write(mask), ReadIfGiven(model)}, [&](auto* to, auto* like) {
    return ROIToMaskCoreEx(to, like, AutoROI::OrEmpty(roi), value, outsideValue, sticksOut);
  });
}

extern "C" void GW_ROIToMask(GW_GRImage_struct* mask, const GW_GRImage_struct* model,
                             const GW_ROI* roi, int32_t value, uint32_t* sticksOut,
                             GW_Error_struct* error) {
  GWCall(269, error, {Write(mask), ReadIfGiven(model)}, [&](auto* to, auto* like) {
    return ROIToMaskCoreEx(to, like, AutoROI::OrEmpty(roi), value, /*outsideValue=*/0, sticksOut);
  });
}

extern "C" void GW_LabelToROI(const GW_GRImage_struct* image, GWHandle labels, int32_t pointLimit,
                              const uint8_t* externalOnly, GWHandle rois, GWHandle labelsOut,
                              GWHandle tooManyPoints, GW_Error_struct* error) {
  GWCall(40430, error, {Read(image), NotNull(externalOnly)}, [&](auto* source) {
    // The host must size `rois` beforehand, one element per label: two labels with one region give
    // kBadLabel. Unlike ovraLabelToROI, an empty label list does not fall back to the values in
    // the image.
    const auto results = HostElements<GW_ROI>(rois);
    ThrowUnless(results.size() == HostCount(labels), kBadLabel);
    TracedRegions traced(results.size());
    ThrowIfError(LabelToROIImpl(
        source, HostElements<const uint32_t>(labels), {pointLimit, *externalOnly != 0}, traced,
        *CZRGWArray<uint32_t>(labelsOut), HostElements<uint32_t>(tooManyPoints)));
    // Runs after all labels are traced, so a tracing error leaves the host's regions as they were.
    for (size_t i = 0; i < results.size(); ++i)
      ThrowIfError(ConvertToGWROI(&traced[i], &results[i]));
  });
}

extern "C" void GW_TransformROI(const GW_ROI* roi, const Point_struct* originStart,
                                float angleStart, const Point_struct* originFinal, float angleFinal,
                                GW_ROI* result, GW_Error_struct* error) {
  GWCall(255, error, {NotNull(originStart, originFinal)}, [&] {
    // The source is copied before the result is written, and the temporary regions live until the
    // conversion has returned.
    return ConvertToGWROI(Transformed(AutoROI::OrEmpty(roi), SystemAt(*originStart, angleStart),
                                      SystemAt(*originFinal, angleFinal)),
                          result);
  });
}

extern "C" void GW_TransformROI_v2(const GW_ROI* roi, const CoordinateSystem* baseSystem,
                                   const CoordinateSystem* newSystem, GW_ROI* result,
                                   GW_Error_struct* error) {
  GWCall(40179, error, {NotNull(baseSystem, newSystem)}, [&] {
    return ConvertToGWROI(Transformed(AutoROI::OrEmpty(roi), *baseSystem, *newSystem), result);
  });
}

extern "C" void GW_GroupROIs(GWHandle rois, GW_ROI* roi, GW_Error_struct* error) {
  // The parts are added in array order behind whatever the group already holds. If one part fails,
  // the earlier ones are lost with the working copy and the host's group stays unchanged.
  ExtendCall(1051, roi, error, NotNull(roi), [&](ROI_struct* group) {
    for (const GW_ROI& part : HostElements<const GW_ROI>(rois))
      ThrowIfError(CopyROI(AutoROI(&part), group, /*append=*/true));
    return kSuccess;
  });
}

extern "C" void GW_UngroupROIs(GWHandle rois, const GW_ROI* roi, GW_Error_struct* error) {
  // The temporary region lives until Ungroup returns, which keeps the contours it walks valid.
  GWCall(1052, error, {}, [&] { Ungroup(AutoROI::OrEmpty(roi), HostElements<GW_ROI>(rois)); });
}

extern "C" void GW_ConvertPointToROI(GW_ROI* roi, const Point_struct* point,
                                     GW_Error_struct* error) {
  // `point` is checked before the lambda follows it. The contour is added behind those already in
  // `roi`.
  ExtendCall(1053, roi, error, NotNull(point),
             [&](auto* to) { return AddPointContour(to, *point); });
}

extern "C" void GW_ConvertLineToROI(GW_ROI* roi, const Point_struct* start, const Point_struct* end,
                                    GW_Error_struct* error) {
  ExtendCall(1055, roi, error, NotNull(start, end),
             [&](auto* to) { return AddLineContour(to, *start, *end); });
}

extern "C" void GW_ConvertRectToROI(GW_ROI* roi, const GW_RotatedRect* rect,
                                    GW_Error_struct* error) {
  // The host's rectangle is a type of its own, GW_RotatedRect, and therefore has its own adder.
  ExtendCall(1054, roi, error, NotNull(rect),
             [&](auto* to) { return AddGWRotatedRectContour(to, *rect); });
}

extern "C" void GW_ConvertAnnulusToROI(GW_ROI* roi, const Annulus* annulus,
                                       GW_Error_struct* error) {
  ExtendCall(1050, roi, error, NotNull(annulus),
             [&](auto* to) { return AddAnnulusContour(to, *annulus); });
}

extern "C" void GW_GetPointsOnContour2(const GW_GRImage_struct* image, GWHandle segments,
                                       uint32_t* count, GW_Error_struct* error) {
  // Each element's points arrive in a handle of their own, which the host has to dispose of
  // besides the array. `count` may be null.
  GWCall(40034, error, {Read(image)}, [&](auto* source) {
    return GetPointsOnContourImpl(source, *CZRGWArray<ContourSegment>(segments), count);
  });
}
