// For exports that take any number of images, which are more than the steps of a call can name.
#pragma once

#include <span>
#include <vector>

#include "platform/function_ref.h"
#include "platform/services/images/images.h"
#include "platform/services/runtime/locks.h"

using ImageList = std::span<GRImage_struct* const>;

// Null for a reference that is empty or stale.
GRImage_struct* ReferencedImageOrNull(const GW_GRImage_struct* reference);
// The same for each element of a host array.
std::vector<GRImage_struct*> ReferencedImages(GWHandle references);

// Checks all images, locks them in one request, runs the engine and unlocks.
Status RunWithImagesLocked(ImageList read, ImageList written, FunctionRef<Status()> engine);
