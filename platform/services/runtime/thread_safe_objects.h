// Objects other than images that callers hold by handle, lock, and have destroyed.
// Library code uses frame/objects/thread_safe_object.h.
#pragma once

#include <cstdint>

#include "platform/services/runtime/locks.h"

// Extensions implement it too: the order of the methods is fixed.
struct IThreadSafeObject {
  virtual void Reserved0() {}
  virtual void Reserved1() {}
  virtual void Reserved2() {}
  virtual void Reserved3() {}
  virtual uint32_t GetNameLength() const = 0;
  virtual const char* GetName() const = 0;
  // Destroys the object and its owner.
  virtual void Destroy() = 0;

 protected:
  ~IThreadSafeObject() = default;
};

// `object` is the handle that callers and lock entries name.
Status AddThreadSafeObject(void* object, IThreadSafeObject* owner, KindFn kind);
inline bool IsThreadSafeObject(const void* object, KindFn kind) { return IsLockable(object, kind); }
// No kind of object answers it.
inline int32_t CallbackThreadSafeObject(void* /*object*/, void* /*argument*/) { return 0; }

// Waits for other threads' holds; the caller may have one. Also drops a dispose procedure. What is
// not such an object is kInternalError, and is not touched.
Status DestroyThreadSafeObject(void* object);
// Null is every kind.
void DestroyAllThreadSafeObjects(KindFn kind);
