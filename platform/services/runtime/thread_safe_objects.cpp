/*
 * Maps each handle to its owner and kind, in step with the registrations for locking. Adding does
 * both under one mutex. Destroying looks up the kind, ends the lock registration, and only then
 * takes the entry and calls the owner, with the mutex released in between.
 */
#include "platform/services/runtime/thread_safe_objects.h"

#include <mutex>
#include <vector>

#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/memory.h"

namespace {

struct Ownership {
  // Made from an IThreadSafeObject pointer, so TakeOwner may cast the address back to that type.
  AddressKey owner;
  KindFn kind;
};

struct Owners {
  std::mutex mutex;
  AddressMap<Ownership> ofObject;
};

KindFn KindOf(const void* object) {
  auto& [mutex, ofObject] = Immortal<Owners>();
  const std::lock_guard lock(mutex);
  const auto found = ofObject.find(object);
  return found == ofObject.end() ? nullptr : found->second.kind;
}

// The entry must exist, as an empty node has no mapped(). The caller makes sure by unregistering
// the lockable first.
IThreadSafeObject* TakeOwner(const void* object) {
  auto& [mutex, ofObject] = Immortal<Owners>();
  const std::lock_guard lock(mutex);
  return static_cast<IThreadSafeObject*>(ofObject.extract(object).mapped().owner.address());
}

// A copy of the handles, because destroying them takes the same mutex and changes the map.
std::vector<void*> ObjectsOf(KindFn kind) {
  auto& [mutex, ofObject] = Immortal<Owners>();
  const std::lock_guard lock(mutex);
  std::vector<void*> objects;
  for (const auto& [object, ownership] : ofObject) {
    if (!kind || ownership.kind == kind) objects.push_back(object.address());
  }
  return objects;
}

}  // namespace

Status AddThreadSafeObject(void* object, IThreadSafeObject* owner, KindFn kind) {
  return StatusOf([&] {
    ThrowUnless(owner, kNullPointer);
    Owners& owners = Immortal<Owners>();
    const std::lock_guard lock(owners.mutex);
    const auto [entry, isNew] = owners.ofObject.try_emplace(object, Ownership{owner, kind});
    // A handle that is already present keeps its first owner and kind.
    ThrowUnless(isNew, kInternalError);
    const Status status = RegisterLockable(object, {kind});
    if (status != kSuccess) owners.ofObject.erase(entry);
    return status;
  });
}

Status DestroyThreadSafeObject(void* object) {
  if (!object) return kNullPointer;
  const KindFn kind = KindOf(object);
  if (!kind || !UnregisterLockable(object, kind)) return kInternalError;
  ForgetDisposeProc(object);
  return StatusOf([&] { TakeOwner(object)->Destroy(); });
}

void DestroyAllThreadSafeObjects(KindFn kind) {
  (void)StatusOf([&] {
    for (void* object : ObjectsOf(kind)) (void)DestroyThreadSafeObject(object);
  });
}
