/*
 * Offers two operations, access to the options and detection, each once for callers with plain
 * pointers and once for callers with GW types. Each entry point lists its guards, which hold the
 * session and check arguments, and runs its body through CCall or GWCall. The options calls meet
 * in AccessOptions, which stores or reads; the detection calls take source and destination in a
 * different order but both end in DetectTextureDefect.
 */
#include "classification/sessions/handles.h"
#include "classification/texture/defect_detection.h"
#include "frame/objects/host_array.h"
#include "gw/texture.h"

using namespace Classification;

namespace {

// Stores the records and `bands`, or fills the records. Returns the session's bands.
BandList AccessOptions(ClassificationSessionHandle& handle, bool set, WindowOptions_struct& window,
                       WaveletOptions_struct& wavelet, CooccurrenceOptions_struct& cooccurrence,
                       BandList bands) {
  auto& session = As<TextureDefectSession>(*handle.session);
  if (set) {
    // The bands are copied, so the session does not depend on the caller's buffer afterwards; if
    // SetOptions refuses them, the session keeps its options.
    session.SetOptions({window, wavelet, cooccurrence, {bands.begin(), bands.end()}});
  } else {
    window = session.options().window;
    wavelet = session.options().wavelet;
    cooccurrence = session.options().cooccurrence;
  }
  return session.options().bands;
}

}  // namespace

extern "C" int ovraClassificationTextureDefectOptions(ClassificationSessionHandle* handle,
                                                      WindowOptions_struct* window,
                                                      WaveletOptions_struct* wavelet,
                                                      int32_t** bands, int32_t* bandCount,
                                                      CooccurrenceOptions_struct* cooccurrence,
                                                      uint8_t set) {
  // Held for writing in both directions, since `set` decides within the call whether the session
  // changes.
  return CCall(
      40476, {HoldSession(handle, Access::kWrite), NotNull(window, wavelet, cooccurrence)}, [&] {
        // Either pointer may be null. A caller without a buffer passes a count of 0 and learns
        // from `bandCount` how many bands there are.
        const std::span buffer =
            CallerElements(bands ? *bands : nullptr, bandCount ? *bandCount : 0);
        const BandList own = AccessOptions(*handle, set, *window, *wavelet, *cooccurrence, buffer);
        if (set) return;
        // Copies what fits but reports the full number: with room for 2 of 6 bands, two are
        // written and the count becomes 6.
        std::copy_n(own.begin(), std::min(own.size(), buffer.size()), buffer.begin());
        SetIfGiven(bandCount, own.size());
      });
}

extern "C" int ovraDetectTextureDefect(ClassificationSessionHandle* handle,
                                       GRImage_struct* destination, const GRImage_struct* source,
                                       const ROI_struct* roi, int32_t coarseStep, int32_t fineStep,
                                       uint8_t defectValue, double minimumScore) {
  // Reading access is enough, as detection takes the session as const.
  return CCall(40472, {HoldSession(handle, Access::kRead), Read(source), Write(destination)}, [&] {
    DetectTextureDefect(As<TextureDefectSession>(*handle->session), source, destination, roi,
                        {coarseStep, fineStep, defectValue, minimumScore});
  });
}

extern "C" void GW_ClassificationTextureDefectOptions(
    const uint32_t* number, WindowOptions_struct* window, WaveletOptions_struct* wavelet,
    GWHandle bands, CooccurrenceOptions_struct* cooccurrence, uint8_t set, GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40442, error,
         {HoldSession(handle, Access::kWrite), NotNull(window, wavelet, cooccurrence)}, [&] {
           const CZRGWArray<int32_t> list(bands);
           const BandList own =
               AccessOptions(*handle, set, *window, *wavelet, *cooccurrence, *list);
           // The whole list is handed back here, in contrast to the plain buffer above, which
           // receives no more than its own size.
           if (!set) list->Assign(own);
         });
}

extern "C" void GW_DetectTextureDefect(const uint32_t* number, const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination, const GW_ROI* roi,
                                       int32_t coarseStep, int32_t fineStep, uint8_t defectValue,
                                       double minimumScore, GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40443, error,
         {Read(source), WriteOrInPlace(destination), HoldSession(handle, Access::kRead)},
         [&](auto* from, auto* to) {
           // Without a region the empty one has no contours, and ScannedArea then takes the whole
           // image.
           DetectTextureDefect(As<TextureDefectSession>(*handle->session), from, to,
                               AutoROI::OrEmpty(roi),
                               {coarseStep, fineStep, defectValue, minimumScore});
         });
}
