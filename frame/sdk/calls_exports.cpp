/*
 * C functions for the edges of an extension's call: choosing the thread's tag, leaving with a
 * status, and converting images, regions and errors of the host. Conversions switch to the host's
 * tag for one step and return under the C tag. CheckErrorStatus instead leaves the host's tag set
 * for what follows.
 */
#include <cstdarg>

#include "frame/calls/export.h"
#include "frame/calls/roi_result.h"
#include "frame/sdk/host_tag.h"
#include "platform/services/runtime/errors.h"
#include "sdk/calls.h"

extern "C" int ovraSDKSetThreadCore(uint32_t mode) {
  SetThreadCore(mode ? ThreadTag::kHost : ThreadTag::kC);
  return QBX_ProcessError(kSuccess, 371, __func__);
}

extern "C" int ovraSDKPrepareForExit(int status, const char* function, ...) {
  SetThreadCore(ThreadTag::kC);
  va_list objects;
  va_start(objects, function);
  // The list ends at OVRA_SDK_END and not at null, so null objects may stand anywhere in it.
  // Without the end mark the loop would read past the arguments.
  for (void* object; (object = va_arg(objects, void*)) != OVRA_SDK_END;)
    (void)DisposeObject(object);
  va_end(objects);
  // Recorded last, so that a failed disposal cannot replace the status the caller leaves with.
  return QBX_ProcessError(Status(status), 0, function);
}

extern "C" int ovraSDK_CheckErrorStatus(const GW_Error_struct* error) {
  GW_SetThreadCore();
  return error && error->status;
}

extern "C" int ovraSDK_GW_ProcessError(int status, GW_Error_struct* error, const char* name) {
  return CCall(341, {}, [&] {
    // The status goes into the host's error cluster; the result tells whether that worked, and is
    // true even for a failing status.
    return AsHost([&] { GW_ProcessErrorWithVIName(Status(status), error, name); });
  });
}

extern "C" int ovraSDKGW_ImageToImage(GRImage_struct** image, const GW_GRImage_struct* reference) {
  return CCall(349, {NotNull(image, reference)},
               [&] { return AsHost([&] { return GW_GWDTToGRImage(reference, image); }); });
}

extern "C" int ovraSDKGW_ImageToConstImage(const GRImage_struct** image,
                                           const GW_GRImage_struct* reference) {
  return CCall(349, {NotNull(image, reference)}, [&] {
    return AsHost([&] { return GW_GWDTToGRImage(reference, const_cast<GRImage_struct**>(image)); });
  });
}

extern "C" ROI_struct* ovraSDKCreateROIFromGWROI(const GW_ROI* region) {
  // A null region ends in kOutOfMemory, the status passed along here.
  return CCallReturning(1, {}, [&] { return HandToCaller(AutoROI(region, kOutOfMemory)); });
}
