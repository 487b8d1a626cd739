/*
 * Collects images from host references and runs an engine while any number of images is locked.
 */
#include "frame/calls/image_lists.h"

#include <algorithm>

#include "platform/host/handles.h"

GRImage_struct* ReferencedImageOrNull(const GW_GRImage_struct* reference) {
  GRImage_struct* image = nullptr;
  (void)GW_GWDTToGRImage(reference, &image);
  return image;
}

std::vector<GRImage_struct*> ReferencedImages(GWHandle references) {
  std::vector<GRImage_struct*> images;
  for (const GW_GRImage_struct& reference : HostElements<GW_GRImage_struct>(references))
    images.push_back(ReferencedImageOrNull(&reference));
  // Absent images stay in the list as null, so indices match the host array; RunWithImagesLocked
  // refuses a list that holds one.
  return images;
}

Status RunWithImagesLocked(ImageList read, ImageList written, FunctionRef<Status()> engine) {
  std::vector<LockObjectEntry> entries;
  const KindFn kind = GetImageThreadSafeObjectId();
  for (const GRImage_struct* image : read) entries.push_back({image, Access::kRead, kind});
  for (const GRImage_struct* image : written) entries.push_back({image, Access::kWrite, kind});
  // Refused before anything is locked, so there is nothing to undo.
  if (std::ranges::count(entries, nullptr, &LockObjectEntry::object) > 0) return kNotAnImage;

  if (const Status locked = LockObjects(entries.data(), uint32_t(entries.size()))) return locked;
  const Status status = StatusOf(engine);
  // The engine's failure outranks one from unlocking.
  const Status unlocked = UnlockObjects(entries.data(), uint32_t(entries.size()), status);
  return status != kSuccess ? status : unlocked;
}
