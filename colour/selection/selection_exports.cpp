/*
 * Gives C callers the colour threshold, its preview, colour learning and colour matching through
 * two interfaces, the ovra functions and the GW_ functions. Each export names its argument checks
 * first and then runs a lambda that fills in optional arguments and calls an Impl function. The
 * ovra functions return learnt spectra and scores as new results, while the GW_ functions write
 * them into arrays that the caller passes as handles.
 */
#include "colour/mode_arguments.h"
#include "colour/selection/spectrum.h"
#include "colour/selection/threshold.h"
#include "frame/objects/host_array.h"
#include "gw/colour.h"

namespace {

// A null range becomes 0 to 255, the full span of a plane, so a caller who gives only the first
// range, say 10 to 20, gets {10, 20}, {0, 255}, {0, 255}.
ColourPlaneRanges RangesOf(const auto*... ranges) {
  return {(ranges ? *ranges : ColorPlaneRange{0, 255})...};
}

}  // namespace

extern "C" int ovraColorThreshold(GRImage_struct* destination, const GRImage_struct* source,
                                  int32_t newValue, int32_t mode, const ColorPlaneRange* range1,
                                  const ColorPlaneRange* range2, const ColorPlaneRange* range3) {
  return CCall(450, {Read(source), Write(destination), RequirePlaneMode(mode)}, [&] {
    // The cast keeps the low eight bits of newValue: 255 stays 255, but 300 becomes 44.
    return ColorThresholdImpl(source, destination, RangesOf(range1, range2, range3),
                              uint8_t(newValue), mode);
  });
}

extern "C" void GW_ColorThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  const ColorPlaneRange* range1, const ColorPlaneRange* range2,
                                  const ColorPlaneRange* range3, uint32_t newValue, int32_t mode,
                                  GW_Error_struct* error) {
  GWCall(147, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ColorThresholdImpl(from, to, RangesOf(range1, range2, range3), uint8_t(newValue), mode);
  });
}

extern "C" void GW_ColorThresholdPreview_v2(const GW_GRImage_struct* source,
                                            GW_GRImage_struct* destination, const GW_ROI* roi,
                                            const ColorPlaneRange* range1,
                                            const ColorPlaneRange* range2,
                                            const ColorPlaneRange* range3, uint32_t colour,
                                            int32_t mode, GW_Error_struct* error) {
  GWCall(307, error, {Read(source), Write(destination)}, [&](auto* from, auto* to) {
    return ColorThresholdPreviewImpl(from, to, AutoROI::OrEmpty(roi),
                                     RangesOf(range1, range2, range3), colour, mode);
  });
}

extern "C" void GW_ColorThresholdPreview(const GW_GRImage_struct* source,
                                         GW_GRImage_struct* destination,
                                         const ColorPlaneRange* range1,
                                         const ColorPlaneRange* range2,
                                         const ColorPlaneRange* range3, uint32_t colour,
                                         int32_t mode, GW_Error_struct* error) {
  GWCall(307, error, {Read(source), Write(destination)}, [&](auto* from, auto* to) {
    // Does the work of GW_ColorThresholdPreview_v2 with a default-built region, which stands for
    // the whole image.
    return ColorThresholdPreviewImpl(from, to, AutoROI(), RangesOf(range1, range2, range3), colour,
                                     mode);
  });
}

extern "C" ColorSpectrumInfo* ovraLearnColor(const GRImage_struct* image, const ROI_struct* roi,
                                             int32_t sensitivity, int32_t saturation) {
  // The cast lets one comparison refuse negative values too, since -1 turns into 4294967295. This
  // is stricter than LearnColorImpl, which refuses 3 and takes other unknown values as the
  // coarsest division.
  return CCallReturning(
      418, {Read(image), Require(uint32_t(sensitivity) < 3, kBadColorSensitivity)}, [&] {
        const std::vector<double> values = LearnColorImpl(image, roi, sensitivity, saturation);
        auto result = NewResult<ColorSpectrumInfo, &ColorSpectrumInfo::values>();
        *result = {int32_t(values.size()), saturation, CopyToCaller<double>(values).release()};
        return result;
      });
}

extern "C" int32_t* ovraMatchColor(const GRImage_struct* image, const ColorSpectrumInfo* learnt,
                                   const ROI_struct* roi, int32_t* count) {
  // Set before the checks, so that a call that fails leaves a count of 0 and not the caller's old
  // number.
  SetIfGiven(count, 0);
  return CCallReturning(424, {Read(image), NotNull(learnt)}, [&] {
    const auto scores = MatchColorImpl(image, CallerElements(learnt->values, learnt->count), roi,
                                       learnt->saturation);
    auto result = CopyToCaller<int32_t>(scores);
    SetIfGiven(count, scores.size());
    return result;
  });
}

extern "C" void GW_ColorLearn(const GW_GRImage_struct* image, int32_t sensitivity,
                              const GW_ROI* roi, int32_t saturation, GWHandle spectrum,
                              GW_Error_struct* error) {
  GWCall(40038, error, {Read(image)}, [&](auto* from) {
    // The array receives the shares alone. The caller has to keep the saturation threshold and
    // pass the same one to GW_ColorMatch, or the pixels are split differently from the learnt
    // ones.
    CZRGWArray<double>(spectrum)->Assign(
        LearnColorImpl(from, AutoROI::OrEmpty(roi), sensitivity, saturation));
  });
}

extern "C" void GW_ColorMatch(const GW_GRImage_struct* image, GWHandle spectrum, const GW_ROI* roi,
                              const double* minimumScore, int32_t saturation, GWHandle flags,
                              GWHandle scores, GW_Error_struct* error) {
  GWCall(40039, error, {Read(image), NotNull(minimumScore)}, [&](auto* from) {
    const CZRGWArray<int32_t> flagList(flags), scoreList(scores);
    // Both arrays are reset before the match, which can throw, so that scores and flags of an
    // earlier call do not pass for new ones.
    flagList->Reset();
    scoreList->Reset();
    scoreList->Assign(
        MatchColorImpl(from, HostElements<double>(spectrum), AutoROI::OrEmpty(roi), saturation));
    // One flag for each score, in the order of the contours: with a minimum of 800, the scores 950
    // and 640 give 1 and 0.
    for (const int32_t score : *scoreList) flagList->Append(score >= *minimumScore);
  });
}
