/* An extension's own objects (sdk/calls.h), which are locked like images. */
#pragma once

#include "sdk/locks.h"

/* Destroys a thread-safe object. In C++ it is a class with these seven virtual functions. */
typedef struct ObjectOwner ObjectOwner;
typedef struct ObjectOwnerMethods {
  void (*reserved[4])(ObjectOwner* self);
  uint32_t (*getNameLength)(const ObjectOwner* self);
  const char* (*getName)(const ObjectOwner* self);
  void (*destroy)(ObjectOwner* self); /* the object and its owner */
} ObjectOwnerMethods;
struct ObjectOwner {
  const ObjectOwnerMethods* methods;
};

/* Returns 1, or 0 after recording why it failed. */
typedef int (*DisposalProcedure)(void* object, void* context);

OVRA_BEGIN

/* Makes `object` lockable under `kind` until it is destroyed. Fails when it is so already. */
OVRA_API int ovraSDKAddThreadSafeObject(void* object, ObjectOwner* owner, ObjectKind kind);
/* `*is` becomes 1 or 0. Safe for any pointer value; leaves the thread's tag alone. */
OVRA_API int ovraSDKIsThreadSafeObject(const void* object, ObjectKind kind, int32_t* is);
/* No kind of object answers it: `*result` becomes 0. */
OVRA_API int ovraSDKCallbackThreadSafeObject(void* object, void* argument, int32_t* result);
/* Waits for other threads' locks, then calls the owner. Any other pointer is left alone. */
OVRA_API int ovraSDKDestroyThreadSafeObject(void* object);
/* The same for all of a kind. NULL is every kind, the library's own sessions included. */
OVRA_API int ovraSDKDestroyAllThreadSafeObjects(ObjectKind kind);

/* ovraDispose(object) will call the procedure, once; without one it passes the object to free().
 * The procedure replaces an earlier one, and is forgotten when the object is destroyed by one of
 * the two functions above. */
OVRA_API int ovraSDKRegisterDisposalProcedure(void* object, void* context,
                                              DisposalProcedure procedure);

OVRA_END
