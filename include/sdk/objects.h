/* An extension's own objects (sdk/calls.h): locked like images, released by ovraDispose, or
 * carried by an image. */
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

/* 16 bytes that identify a class or an interface: uint32_t, two uint16_t and eight bytes. */
struct GUID;
/* A reference-counted object that an image carries, copies, stores and drops. */
struct IImageExtraInfo;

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

/* ovraDispose(object) will call the procedure, once. */
OVRA_API int ovraSDKRegisterDisposalProcedure(void* object, void* context,
                                              DisposalProcedure procedure);

/* An object of a registered class, with one reference. A failure is recorded as its HRESULT. */
OVRA_API int ovraSDKCreateInstance(const struct GUID* classId, const struct GUID* interfaceId,
                                   void** object);

/* The image takes a reference and lets go of what it had under the key; NULL only does the latter.
 * The caller holds a lock on the image, for this function and the next. */
OVRA_API int ovraSDKSetImageUserData(GRImage_struct* image, struct IImageExtraInfo* data,
                                     const struct GUID* key);
/* `*data` gets a reference for the caller to release; NULL, and no failure, for an unused key. */
OVRA_API int ovraSDKGetImageUserData(const GRImage_struct* image, struct IImageExtraInfo** data,
                                     const struct GUID* key);

OVRA_END
