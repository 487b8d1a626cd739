/*
 * Joins two parallel lists into a temporary list of entries, which lives until the lock or unlock
 * call over it has returned.
 */
#include "platform/services/runtime/lock_lists.h"

#include <vector>

namespace {

std::vector<ImageLockEntry> Entries(const GRImage_struct* const* images, const Access* accesses,
                                    uint32_t count) {
  // Both callers run this inside StatusOf, which turns the throw into a returned status.
  ThrowUnless(count == 0 || (images && accesses), kNullPointer);
  std::vector<ImageLockEntry> entries(count);
  // The kind stays null, as neither call reads it.
  for (uint32_t i = 0; i < count; ++i) entries[i] = {images[i], accesses[i]};
  return entries;
}

}  // namespace

Status LockImage(const GRImage_struct* const* images, const Access* accesses, uint32_t count) {
  return StatusOf([&] { return LockImages(Entries(images, accesses, count).data(), count); });
}

Status UnlockImage(const GRImage_struct* const* images, const Access* accesses, uint32_t count) {
  return StatusOf([&] { return UnlockImages(Entries(images, accesses, count).data(), count); });
}
