// Images that are handed to C callers.
#pragma once

#include "frame/calls/results.h"
#include "platform/services/images/images.h"
#include "platform/services/runtime/locks.h"

// Empty and not locked.
inline CallerResult<GRImage_struct> NewImageForCaller(uint32_t type, int border) {
  GRImage_struct* image;
  ThrowIfError(NewPublicImage(&image, type, /*width=*/0, /*height=*/0, border));
  CallerResult<GRImage_struct> result(image);
  const ImageLockEntry entry{image, Access::kWrite};
  ThrowIfError(UnlockImages(&entry, 1));
  return result;
}
