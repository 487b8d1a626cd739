/*
 * Offers golden learning and comparison to C callers, who pass images, and to hosts, who pass
 * references and get failures in an error struct. Each entry point lists its arguments with the
 * access they need, and CCall or GWCall then runs the body. Learning and comparing end in the same
 * Impl functions for both families. Learning has to come first, since a comparison needs the
 * template that it attached to the golden image.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/golden_template.h"
#include "patternmatching/golden/golden.h"
#include "private/templates.h"

using namespace Inspection;

namespace {

constexpr GoldenCompareOptions kDefaultOptions{.alignmentMode = 0,
                                               .intensityCorrection = 0,
                                               .edgeThickness = 1,
                                               .brightThreshold = 30,
                                               .darkThreshold = 30,
                                               .thresholdDefects = 1};

// A reference that cannot be converted counts as present, so only a valid reference to no image
// can ask for work in place.
bool IsAbsent(const GW_GRImage_struct* reference) {
  GRImage_struct* image = nullptr;
  return GW_GWDTToGRImage(reference, &image) == kSuccess && !image;
}

// The default argument takes the name of the calling function, so GWCall gets the name of the
// export and not of this helper, although both exports share one id.
void HostCompare(const GW_GRImage_struct* image, const GW_GRImage_struct* golden,
                 GW_GRImage_struct* bright, GW_GRImage_struct* dark,
                 const GoldenCompareOptions* options, const PatternMatchRecord* location,
                 GWHandle corners, GW_Error_struct* error,
                 const char* name = __builtin_FUNCTION()) {
  // A single absent output is just not wanted; in place needs both absent. Bright and dark marks
  // then end up together in the inspected image.
  const bool inPlace = IsAbsent(bright) && IsAbsent(dark);
  const auto output = [&](auto* to) { return inPlace ? WriteOrInPlace(to) : WriteIfGiven(to); };
  const auto compare = [&](auto* inspected, auto* good, auto* brightOut, auto* darkOut) {
    // Filling the list can still fail once the images have been written, so their originals are
    // kept for that case.
    for (GRImage_struct* written : {brightOut, darkOut}) {
      if (written && corners) KeepOriginal(written);  // the list of corners is filled last
    }
    CZRGWArray<PointFloat>(corners)->Assign(CompareGoldenTemplateImpl(
        inspected, good, brightOut, darkOut, options ? *options : kDefaultOptions, *location));
  };
  GWCall(40363, error, {Read(image), Read(golden), output(bright), output(dark), NotNull(location)},
         compare, name);
}

}  // namespace

// The golden image is listed as written because the template is attached to it.
extern "C" int ovraLearnGoldenTemplate(GRImage_struct* golden, PointFloat originOffset,
                                       const GRImage_struct* mask) {
  return CCall(40369, {Write(golden), ReadIfGiven(mask)},
               [&] { LearnGoldenTemplateImpl(golden, mask, originOffset); });
}

// The outline that the comparison returns is dropped here; only GW_CompareGoldenTemplate2 hands
// out corners.
extern "C" int ovraCompareGoldenTemplate(const GRImage_struct* image, const GRImage_struct* golden,
                                         GRImage_struct* bright, GRImage_struct* dark,
                                         const PatternMatchRecord* location,
                                         const GoldenCompareOptions* options) {
  return CCall(
      40368,
      {Read(image), Read(golden), WriteIfGiven(bright), WriteIfGiven(dark), NotNull(location)},
      [&] {
        CompareGoldenTemplateImpl(image, golden, bright, dark, options ? *options : kDefaultOptions,
                                  *location);
      });
}

// The offset comes by pointer here and is required, unlike the mask; a null one is refused before
// the body reads it.
extern "C" void GW_LearnGoldenTemplate(GW_GRImage_struct* golden, const GW_GRImage_struct* mask,
                                       const PointFloat* originOffset, GW_Error_struct* error) {
  GWCall(40364, error, {Write(golden), ReadIfGiven(mask), NotNull(originOffset)},
         [&](auto* good, auto* ignored) { LearnGoldenTemplateImpl(good, ignored, *originOffset); });
}

extern "C" void GW_CompareGoldenTemplate(const GW_GRImage_struct* image,
                                         const GW_GRImage_struct* golden, GW_GRImage_struct* bright,
                                         GW_GRImage_struct* dark,
                                         const GoldenCompareOptions* options,
                                         const PatternMatchRecord* location,
                                         GW_Error_struct* error) {
  HostCompare(image, golden, bright, dark, options, location, nullptr, error);
}

extern "C" void GW_CompareGoldenTemplate2(const GW_GRImage_struct* image,
                                          const GW_GRImage_struct* golden,
                                          GW_GRImage_struct* bright, GW_GRImage_struct* dark,
                                          const GoldenCompareOptions* options,
                                          const PatternMatchRecord* location, GWHandle corners,
                                          GW_Error_struct* error) {
  HostCompare(image, golden, bright, dark, options, location, corners, error);
}

// Throws kNoGoldenTemplate before the mask is written if golden carries no usable template. The
// caller gets a copy of the mask, as the attached template must not change.
extern "C" void Priv_GetInspectionInfo(GW_GRImage_struct* golden, GW_GRImage_struct* mask,
                                       PointFloat* originOffset, GW_Error_struct* error) {
  GWCall(40181, error, {Write(golden), Write(mask)}, [&](auto* good, auto* maskCopy) {
    const auto learnt = GetGoldenTemplate(good);
    ThrowIfError(DuplicateImage(learnt->mask, maskCopy));
    SetIfGiven(originOffset, learnt->originOffset);
  });
}
