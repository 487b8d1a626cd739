/*
 * Lets C code lock and unlock several objects in one call, given as variable arguments or as
 * parallel arrays. Both forms are turned into the same list of entries, so a lock taken in one
 * form can be released in the other. Locks pass through LockForExtension, which also notes the
 * images that may be written. Unlocks go straight to the library.
 */
#include <cstdarg>
#include <vector>

#include "frame/calls/export.h"
#include "platform/services/attachments/attachments.h"
#include "sdk/locks.h"

namespace {

using Entries = std::vector<LockObjectEntry>;

// Arguments come as object, access and, if asked for, kind, in that order; the count and the types
// must match what the caller passed. Afterwards the caller may do nothing with its own list but
// end it.
Entries FromArguments(uint32_t count, va_list arguments, bool withKinds = false) {
  Entries entries(count);
  for (LockObjectEntry& entry : entries) {
    entry.object = va_arg(arguments, const void*);
    entry.access = Access(va_arg(arguments, uint32_t));
    if (withKinds) entry.kind = va_arg(arguments, KindFn);
  }
  return entries;
}

template <class Object>
Entries FromLists(uint32_t count, const Object* const* objects, const uint32_t* accesses,
                  const ObjectKind* kinds = nullptr) {
  // Null lists are accepted for a count of 0, where nothing is read.
  ThrowUnless(count == 0 || (objects && accesses), kNullPointer);
  Entries entries(count);
  for (uint32_t i = 0; i < count; ++i) {
    // Without kinds the entry gets a null kind, as in the variable form.
    entries[i] = {objects[i], Access(accesses[i]), kinds ? KindFn(kinds[i]) : nullptr};
  }
  return entries;
}

// An extension writes pixels through the image's header, unseen by the library.
Status LockForExtension(Status (*lock)(const LockObjectEntry*, uint32_t), const Entries& entries) {
  // If the lock fails, no image is noted as held.
  if (const Status locked = lock(entries.data(), uint32_t(entries.size()))) return locked;
  for (const auto& [object, access, kind, reserved] : entries) {
    // The list may mix images with other objects, and the cast below is valid for images alone.
    if (access != Access::kRead && IsImage(object))
      AttachmentsOf(static_cast<const GRImage_struct*>(object)).NoteHeldByExtension();
  }
  return kSuccess;
}

}  // namespace

extern "C" ObjectKind ovraSDKGetImageThreadSafeObjectId() {
  // The empty body just reports a successful call; the identifier is returned in any case.
  CCall(40239, {}, [] {});
  return ObjectKind(GetImageThreadSafeObjectId());
}

extern "C" int ovraSDKLockImage(uint32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  // The result is kept so that the argument list is ended before returning, in the function that
  // began it, as C requires. The entries are built inside the body, so a failure there is reported
  // like any other.
  const int succeeded =
      CCall(312, {}, [&] { return LockForExtension(LockImages, FromArguments(count, arguments)); });
  va_end(arguments);
  return succeeded;
}

extern "C" int ovraSDKUnlockImage(uint32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int succeeded =
      CCall(316, {}, [&] { return UnlockImages(FromArguments(count, arguments).data(), count); });
  va_end(arguments);
  return succeeded;
}

extern "C" int ovraSDKLockObjects(uint32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int succeeded = CCall(312, {}, [&] {
    return LockForExtension(LockObjects, FromArguments(count, arguments, /*withKinds=*/true));
  });
  va_end(arguments);
  return succeeded;
}

extern "C" int ovraSDKUnlockObjects(uint32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int succeeded =
      CCall(316, {}, [&] { return UnlockObjects(FromArguments(count, arguments).data(), count); });
  va_end(arguments);
  return succeeded;
}

extern "C" int ovraSDKLockImageArray(uint32_t count, const GRImage_struct* const* images,
                                     const uint32_t* accesses) {
  return CCall(40227, {},
               [&] { return LockForExtension(LockImages, FromLists(count, images, accesses)); });
}

extern "C" int ovraSDKUnlockImageArray(uint32_t count, const GRImage_struct* const* images,
                                       const uint32_t* accesses) {
  return CCall(40228, {},
               [&] { return UnlockImages(FromLists(count, images, accesses).data(), count); });
}

extern "C" int ovraSDKLockObjectArray(uint32_t count, const void* const* objects,
                                      const uint32_t* accesses, const ObjectKind* kinds) {
  // Checked here because FromLists takes null kinds to mean that there are none.
  return CCall(40227, {Require(kinds || count == 0, kNullPointer)}, [&] {
    return LockForExtension(LockObjects, FromLists(count, objects, accesses, kinds));
  });
}

extern "C" int ovraSDKUnlockObjectArray(uint32_t count, const void* const* objects,
                                        const uint32_t* accesses) {
  return CCall(552, {},
               [&] { return UnlockObjects(FromLists(count, objects, accesses).data(), count); });
}
