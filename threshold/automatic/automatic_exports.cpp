/*
 * Offers automatic thresholding to C callers and to the host. Both kinds of entry point hand their
 * arguments, with a list of checks, to a common call wrapper, and helpers shared by the variants
 * do the work. The C functions paint the classes or objects into a destination and return the
 * ranges; of the host functions only GW_AutoBThreshold3 paints, while the others fill a lookup
 * table and an array of ranges.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "frame/objects/image_holder.h"
#include "gw/threshold.h"
#include "operators/levels/lookup.h"
#include "operators/pixelwise/mask.h"
#include "operators/pixelwise/threshold.h"
#include "operators/statistics/pixel_range.h"
#include "platform/services/regions/roi.h"
#include "threshold/automatic/auto_threshold.h"
#include "threshold/automatic/classes.h"

namespace {

using CallerRanges = CallerResult<ThresholdRange_struct>;

Step ValidClassCount(int32_t count) {
  return Require(count >= 2 && count <= 256, kBadThresholdClassCount);
}

// The method counts for two classes only. With more, any value passes, because the search for many
// classes is not given it.
Step ValidMethod(int32_t classCount, uint32_t method) {
  return Require(classCount > 2 || method <= OVRA_THRESHOLD_MAX_BETWEEN_CLASS_VARIANCE,
                 kBadThresholdMethod);
}

// Each pixel becomes the number of its class, or 0 outside the mask.
void PaintClasses(const GRImage_struct* source, const GRImage_struct* mask,
                  GRImage_struct* destination, const ThresholdClasses& classes) {
  // The mask may be the destination itself. The lookup would then overwrite it before it is
  // applied, so it is first kept apart, with `spare` owning the image that this may take until the
  // function ends.
  std::optional<AutoGRImage> spare;
  mask = ApartFrom(destination, mask, spare);
  ThrowIfError(LookupImpl(source, nullptr, destination, classes.Table<int32_t>()));
  if (mask) ThrowIfError(MaskImpl(destination, mask, destination));
  // The last range has the highest class number, so a depth that holds this number holds all of
  // them.
  ThrowIfError(FitBitDepthToValue(destination, classes.ranges.back().newValue));
}

CallerRanges PaintManyClasses(const GRImage_struct* source, const GRImage_struct* mask,
                              GRImage_struct* destination, int classCount) {
  const ThresholdClasses classes =
      AutoMThresholdImpl(source, mask, classCount, ClassUnits::kValues);
  // The copy is made before painting: if it fails, the destination is still as it was.
  CallerRanges ranges = CopyToCaller<ThresholdRange_struct>(classes.ranges);
  PaintClasses(source, mask, destination, classes);
  return ranges;
}

CallerRanges PaintTwoClasses(const GRImage_struct* source, const GRImage_struct* mask,
                             GRImage_struct* destination, uint32_t method) {
  int32_t threshold;
  ThrowIfError(AutoThresholdImpl(source, mask, method, OVRA_BRIGHT_OBJECTS, &threshold));
  // For two classes U16 is refused, while PaintManyClasses has no such check. Errors of the
  // search, such as a bad method, come first.
  ThrowUnless(source->type != OVRA_IMAGE_U16, kTypeNotSupported);
  // The ranges cover the levels of the depth in use. For an I16 image of 12 bits and the threshold
  // -499 they are -2048 to -500 and -499 to 4095.
  const ThresholdClasses reported =
      TwoClassesAt(threshold, source->type, ThresholdLevelCount(source));
  CallerRanges ranges = CopyToCaller<ThresholdRange_struct>(reported.ranges);
  // Beyond the bit depth that the ranges tell of, pixels have a class too.
  PaintClasses(source, mask, destination,
               TwoClassesAt(threshold, source->type, int(LookupTableSize(source->type))));
  return ranges;
}

// `Entry` has to match the elements of the host's table, since the handle does not tell their
// type.
template <class Entry>
void ReportToHost(const ThresholdClasses& classes, GWHandle table, GWHandle ranges) {
  CZRGWArray<ThresholdRange_struct>(ranges)->Assign(classes.ranges);
  CZRGWArray<Entry>(table)->Assign(classes.Table<Entry>());
}

// A default argument is evaluated where the call stands, so `name` is that of the exported
// function and errors are reported under it. A further helper in between would have to pass the
// name on.
ThresholdRange_struct* AutoThreshold(GRImage_struct* destination, const GRImage_struct* source,
                                     int32_t classCount, uint32_t method,
                                     const GRImage_struct* mask,
                                     const char* name = __builtin_FUNCTION()) {
  // Everything but 2 takes the path for many classes, so this relies on ValidClassCount below.
  const auto paint = [&] {
    return classCount == 2 ? PaintTwoClasses(source, mask, destination, method)
                           : PaintManyClasses(source, mask, destination, classCount);
  };
  return CCallReturning(441,
                        {Read(source), Write(destination), ReadIfGiven(mask),
                         ValidClassCount(classCount), ValidMethod(classCount, method)},
                        paint, name);
}

void FindTwoClasses(const GW_GRImage_struct* image, const GW_GRImage_struct* mask, uint32_t method,
                    int32_t* threshold, GWHandle table, GWHandle ranges, GW_Error_struct* error,
                    const char* name = __builtin_FUNCTION()) {
  const auto find = [&](auto* source, auto* under) {
    int32_t found;
    ThrowIfError(AutoThresholdImpl(source, under, method, OVRA_BRIGHT_OBJECTS, &found));
    // Entries of negative values follow those of the others: with 4096 levels, -499 has entry 4096
    // - 499 = 3597. Such a table starts at -2048 and has no room for values from -2048 + 4096 =
    // 2048 up; if the image has any, `lowest` becomes 0 and each entry stands for its own index.
    ThresholdClasses classes = TwoClassesAt(found, source->type, ThresholdLevelCount(source));
    // A camera's I16 frame may fill all bits: high values then take the entries of negative ones.
    if (classes.lowest < 0 &&
        PixelValueRangeOf(source).maximum >= float(classes.lowest + classes.levelCount))
      classes.lowest = 0;
    // The ranges were filled by TwoClassesAt, so a changed `lowest` alters the table only.
    ReportToHost<int16_t>(classes, table, ranges);
    SetIfGiven(threshold, found);
  };
  GWCall(211, error, {Read(image), ReadIfGiven(mask)}, find, name);
}

// The units decide what the ranges count. For an I16 image with the values -1001 and 999, two
// classes are 0 to 127 and 128 to 255 in steps, but -32768 to -2 and -1 to 32767 in values.
template <class Entry>
void FindManyClasses(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                     int32_t classCount, ClassUnits units, GWHandle table, GWHandle ranges,
                     GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto find = [&](auto* source, auto* under) {
    ReportToHost<Entry>(AutoMThresholdImpl(source, under, classCount, units), table, ranges);
  };
  // The class count is not checked here but left to AutoMThresholdImpl.
  GWCall(210, error, {Read(image), ReadIfGiven(mask)}, find, name);
}

}  // namespace

extern "C" ThresholdRange_struct* ovraAutoThreshold(GRImage_struct* destination,
                                                    const GRImage_struct* source,
                                                    int32_t classCount, uint32_t method) {
  return AutoThreshold(destination, source, classCount, method, nullptr);
}

extern "C" ThresholdRange_struct* ovraAutoThreshold2(GRImage_struct* destination,
                                                     const GRImage_struct* source,
                                                     int32_t classCount, uint32_t method,
                                                     const GRImage_struct* mask) {
  return AutoThreshold(destination, source, classCount, method, mask);
}

extern "C" ThresholdRange_struct* ovraAutoThreshold3(
    GRImage_struct* destination, const GRImage_struct* source, int32_t classCount, uint32_t method,
    uint32_t objectType, float newValue, const ThresholdBounds_struct* bounds,
    const ROI_struct* roi, const GRImage_struct* mask) {
  // With more than two classes the object type, the new value, the bounds and the region play no
  // part.
  const auto paint = [&] {
    if (classCount > 2) return PaintManyClasses(source, mask, destination, classCount);
    PixelValueRange range =
        bounds ? PixelValueRange{bounds->minimum, bounds->maximum} : kWidestThresholdBounds;
    CallerRanges objects = NewResult<ThresholdRange_struct>();
    // `range` goes in as limits of the threshold and comes back as the range of the objects, so it
    // is read only afterwards. On a U8 image, bounds of 7 and 8 can come back as 7 and 255.
    ThrowIfError(AutoBThresholdImpl(source, destination, method, objectType, newValue, range, roi));
    *objects = {range.minimum, range.maximum, /*newValue=*/0, /*useNewValue=*/0};
    return objects;
  };
  return CCallReturning(40573,
                        {Read(source), Write(destination), ReadIfGiven(mask),
                         ValidClassCount(classCount), ValidMethod(classCount, method)},
                        paint);
}

extern "C" void GW_AutoBThreshold(const GW_GRImage_struct* image, uint32_t method,
                                  int32_t* threshold, GWHandle table, GWHandle ranges,
                                  GW_Error_struct* error) {
  FindTwoClasses(image, nullptr, method, threshold, table, ranges, error);
}

extern "C" void GW_AutoBThreshold2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                   uint32_t method, int32_t* threshold, GWHandle table,
                                   GWHandle ranges, GW_Error_struct* error) {
  FindTwoClasses(image, mask, method, threshold, table, ranges, error);
}

extern "C" void GW_AutoBThreshold3(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   uint32_t method, uint32_t objectType, float newValue,
                                   GW_FloatRange* bounds, const GW_ROI* roi,
                                   GW_Error_struct* error) {
  GWCall(204, error, {Read(source), WriteOrInPlace(destination), NotNull(bounds)},
         [&](auto* from, auto* to) {
           PixelValueRange range{bounds->minimum, bounds->maximum};
           // The status is held until `range` is copied back, so `bounds` is written on failure
           // too; if the limits are refused, it gets its own values again. A null region becomes
           // an empty one, which stands for the whole image.
           const Status status = AutoBThresholdImpl(from, to, method, objectType, newValue, range,
                                                    roi ? AutoROI(roi) : AutoROI());
           *bounds = {range.minimum, range.maximum};
           return status;
         });
}

extern "C" void GW_AutoMThreshold(const GW_GRImage_struct* image, int32_t classCount,
                                  GWHandle table, GWHandle ranges, GW_Error_struct* error) {
  FindManyClasses<int16_t>(image, nullptr, classCount, ClassUnits::kSteps, table, ranges, error);
}

extern "C" void GW_AutoMThreshold2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                   int32_t classCount, GWHandle table, GWHandle ranges,
                                   GW_Error_struct* error) {
  FindManyClasses<int16_t>(image, mask, classCount, ClassUnits::kSteps, table, ranges, error);
}

extern "C" void GW_AutoMThreshold3(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                   int32_t classCount, GWHandle table, GWHandle ranges,
                                   GW_Error_struct* error) {
  FindManyClasses<int32_t>(image, mask, classCount, ClassUnits::kValues, table, ranges, error);
}
