// The registry of live images and sessions, and their reader-writer locks.
//
// A list is granted whole or not at all. It may name an object twice, and null entries and
// scratch images are skipped. A thread's own holds never block it; a request that could only
// deadlock fails with kGeneralFailure. Unlocking what is not held, or no longer exists, does
// nothing.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "platform/services/runtime/status.h"

// Its address identifies a kind of object; its result is the code for a handle of another kind.
using KindFn = Status (*)();

enum class Access : uint32_t { kRead = 0, kWrite = 1 };

struct LockObjectEntry {
  const void* object = nullptr;
  Access access = Access::kRead;
  KindFn kind = nullptr;  // not read by LockImages or by either unlock
  uint32_t reserved = 0;
};
static_assert(sizeof(LockObjectEntry) == 32);
using ImageLockEntry = LockObjectEntry;

KindFn GetImageThreadSafeObjectId();

// An object that is not registered under its entry's kind fails with that kind's code, unread.
Status LockObjects(const LockObjectEntry* entries, uint32_t count);
// `outcome` is that of the call that held the objects.
Status UnlockObjects(const LockObjectEntry* entries, uint32_t count, Status outcome = kSuccess);
Status LockImages(const ImageLockEntry* entries, uint32_t count);
Status UnlockImages(const ImageLockEntry* entries, uint32_t count);

// StatusOf(body) while the images are held. The first failure of lock, body and unlock is returned.
template <class Body>
Status WithImagesLocked(std::initializer_list<ImageLockEntry> images, Body&& body) {
  if (const Status locked = LockImages(images.begin(), uint32_t(images.size()))) return locked;
  const Status status = StatusOf(body);
  const Status unlocked = UnlockObjects(images.begin(), uint32_t(images.size()), status);
  return status != kSuccess ? status : unlocked;
}

struct LockableTraits {
  KindFn kind;
  bool scratch = false;  // locking it succeeds and keeps nothing
  // Runs when the outermost write hold ends, while the object is still held.
  void (*afterWrite)(void* object, Status outcome) = nullptr;
  // Runs when it begins, under a mutex of the registry: it must be brief and take no lock.
  void (*beforeWrite)(void* object) noexcept = nullptr;
};

Status RegisterLockable(void* object, const LockableTraits& traits);
// Waits for other threads' holds and drops the caller's; those who wait for the object then fail.
// False when it is not registered under this kind, so only one of two disposals goes on, or when
// the wait could only deadlock.
bool UnregisterLockable(const void* object, KindFn kind);
// Safe for any pointer value.
bool IsLockable(const void* object, KindFn kind);

// Holds belong to a thread. The workers of a parallel loop act for the thread that started it, or
// they would wait for its holds while it waits for them.
struct LockOwner;
LockOwner* CurrentLockOwner();
// Returns what to pass to undo it.
LockOwner* ExchangeLockOwner(LockOwner* owner);
