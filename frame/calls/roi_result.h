// Regions that are handed to C callers.
#pragma once

#include "frame/calls/results.h"
#include "platform/services/regions/roi.h"

// What ovraDispose runs for such a region, and what it is recognised by.
inline Status DisposeROIProc(void* roi, void* /*context*/) {
  if (!roi) return kNullPointer;
  DestroyROI(static_cast<ROI_struct*>(roi));
  return kSuccess;
}

inline CallerResult<ROI_struct> HandToCaller(AutoROI roi) {
  ThrowIfError(RegisterDisposeProc(roi, nullptr, DisposeROIProc));
  return CallerResult<ROI_struct>(roi.release());
}
