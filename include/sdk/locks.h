/* Locks for extensions (sdk/calls.h). Readers share an object and a writer has it alone. A list is
 * granted whole or not at all; it may hold NULL, and an object twice. The thread that locked
 * unlocks, with the same accesses.
 *
 * The end of a write lock drops what was learnt from an image's pixels, unless all that the library
 * saw under it was information being set: user data, an overlay, the mask offset. So set none of
 * these under a lock that also serves to write through the pixels' address. */
#pragma once

#include "ovra/types.h"

enum { OVRA_LOCK_READ = 0, OVRA_LOCK_WRITE = 1 };

/* Its address identifies a kind of object. It returns the error code for a pointer that is not of
 * the kind, and must not call the library. */
typedef int32_t (*ObjectKind)(void);

OVRA_BEGIN

/* The kind of images. */
OVRA_API ObjectKind ovraSDKGetImageThreadSafeObjectId(void);

/* `count` pairs follow: image, uint32_t access. */
OVRA_API int ovraSDKLockImage(uint32_t count, ...);
OVRA_API int ovraSDKUnlockImage(uint32_t count, ...);
/* The same with lists of `count` elements. */
OVRA_API int ovraSDKLockImageArray(uint32_t count, const GRImage_struct* const* images,
                                   const uint32_t* accesses);
OVRA_API int ovraSDKUnlockImageArray(uint32_t count, const GRImage_struct* const* images,
                                     const uint32_t* accesses);

/* `count` triples follow: object, uint32_t access, ObjectKind. */
OVRA_API int ovraSDKLockObjects(uint32_t count, ...);
/* `count` pairs follow: object, uint32_t access. */
OVRA_API int ovraSDKUnlockObjects(uint32_t count, ...);
/* The same with lists of `count` elements. */
OVRA_API int ovraSDKLockObjectArray(uint32_t count, const void* const* objects,
                                    const uint32_t* accesses, const ObjectKind* kinds);
OVRA_API int ovraSDKUnlockObjectArray(uint32_t count, const void* const* objects,
                                      const uint32_t* accesses);

OVRA_END
