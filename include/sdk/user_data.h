/* Objects of an extension (sdk/calls.h) that an image carries, copies, stores and drops.
 *
 * They count their references and are used through tables of functions, which any thread may call.
 * In C++ each is a class with these virtual functions, in this order; no exception may leave one.
 */
#pragma once

#include "ovra/types.h"

/* Identifies a class or an interface. Give each class a random one. */
typedef struct ComponentId {
  uint32_t d1;
  uint16_t d2, d3;
  uint8_t d4[8];
} ComponentId;

/* clang-format off */
#define OVRA_ID_ANY_INTERFACE   {0x00000000, 0x0000, 0x0000, {0xC0, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x46}}
#define OVRA_ID_USER_DATA       {0x14E09E5D, 0x8AE1, 0x40D0, {0x85, 0xBE, 0xD4, 0x43, 0xEC, 0x45, 0xD4, 0x43}}
#define OVRA_ID_FACTORY         {0x00000001, 0x0000, 0x0000, {0xC0, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x46}}
#define OVRA_ID_REGISTRAR       {0xF6277CB1, 0x656B, 0x4526, {0x54, 0x81, 0x83, 0x1B, 0x75, 0x9B, 0x83, 0x1B}}
#define OVRA_ID_REGISTRAR_CLASS {0x89783C56, 0x7707, 0x4134, {0x25, 0xBE, 0x07, 0x84, 0x00, 0xB4, 0x07, 0x84}}
/* clang-format on */

/* A function of a table that returns int32_t gives 0, an error code (ovra/errors.h) or this. */
#define OVRA_NO_SUCH_INTERFACE ((int32_t)0x80004002)

/* How every table begins. */
typedef struct ComponentMethods {
  /* For the object's own interface and OVRA_ID_ANY_INTERFACE, `*out` gets it with a new reference;
   * for any other, NULL and OVRA_NO_SUCH_INTERFACE. */
  int32_t (*queryInterface)(void* self, const ComponentId* interfaceId, void** out);
  /* Both return the new count. The object destroys itself at 0. */
  uint32_t (*addRef)(void* self);
  uint32_t (*release)(void* self);
} ComponentMethods;

enum { OVRA_TRAIT_SET = 0xFFFF };

typedef struct UserData UserData;
typedef struct UserDataMethods {
  ComponentMethods component;
  /* OVRA_TRAIT_SET: learnt from the pixels, so dropped when they are written. Else 0. This word
   * and that of getTraits2 are the same for all objects of a class, as they are asked for before
   * `load`. */
  int32_t (*getTraits)(UserData* self, uint16_t* word);
  /* Mode 1: the version that `save` writes, which `load` gets back; 0: the newest that it reads. */
  int32_t (*getVersion)(UserData* self, uint32_t* version, int32_t mode);
  /* `*end` comes as one past the last byte of the block, and becomes the first byte not read or
   * written. `load` is for a new object, attached already; its block may be damaged in any way. */
  int32_t (*load)(UserData* self, GRImage_struct* image, const uint8_t* block, uint32_t version,
                  const uint8_t** end);
  int32_t (*save)(UserData* self, GRImage_struct* image, uint8_t* block, uint8_t** end);
  /* Exactly what `save` writes. With 0 bytes, files go without the object, and the three functions
   * above are never called. */
  int32_t (*getSize)(UserData* self, uint32_t* bytes, int32_t mode);
  /* OVRA_TRAIT_SET: dropped from a result whose source has none, as a calibration is. Else 0. */
  int32_t (*getTraits2)(UserData* self, uint16_t* word);
  /* An object with one reference, for a copy of the image or a result made from it. With
   * OVRA_ERR_GeneralFailure that image goes without. */
  int32_t (*clone)(UserData* self, UserData** copy);
  /* The image that carries the object from now on. */
  int32_t (*setImage)(UserData* self, GRImage_struct* image);
} UserDataMethods;
struct UserData {
  const UserDataMethods* methods;
};

/* Makes the objects of a class for the files that are read. Without one they are skipped. */
typedef struct ClassFactory ClassFactory;
typedef struct ClassFactoryMethods {
  ComponentMethods component;
  /* Makes an object and answers as its queryInterface does. `outer` is NULL. */
  int32_t (*createInstance)(ClassFactory* self, void* outer, const ComponentId* interfaceId,
                            void** out);
  int32_t (*reserved)(ClassFactory* self, int32_t);
} ClassFactoryMethods;
struct ClassFactory {
  const ClassFactoryMethods* methods;
};

/* The library's list of factories: ovraSDKCreateInstance gives it for OVRA_ID_REGISTRAR_CLASS. */
typedef struct ClassRegistrar ClassRegistrar;
typedef struct ClassRegistrarMethods {
  ComponentMethods component;
  /* Takes a reference, and replaces an earlier factory of the class. */
  int32_t (*registerFactory)(ClassRegistrar* self, const ComponentId* classId,
                             ClassFactory* factory);
  int32_t (*reserved)(ClassRegistrar* self);
  /* Call it before the extension is unloaded. An unknown class is no failure. */
  int32_t (*revokeFactory)(ClassRegistrar* self, const ComponentId* classId);
} ClassRegistrarMethods;
struct ClassRegistrar {
  const ClassRegistrarMethods* methods;
};

OVRA_BEGIN

/* An object of a registered class, with one reference. A failure is recorded as the factory gave
 * it; an unknown class is 0x80040154. */
OVRA_API int ovraSDKCreateInstance(const ComponentId* classId, const ComponentId* interfaceId,
                                   void** object);

/* The image takes a reference and lets go of what it had under the key, which is the object's
 * class; NULL only does the latter. The caller holds a lock on the image, for this function and the
 * next; a read lock will do. */
OVRA_API int ovraSDKSetImageUserData(GRImage_struct* image, UserData* data, const ComponentId* key);
/* `*data` gets a reference for the caller to release; NULL, and no failure, for an unused key. */
OVRA_API int ovraSDKGetImageUserData(const GRImage_struct* image, UserData** data,
                                     const ComponentId* key);

OVRA_END
