/* An extension that knows only the public headers: images carry, copy, store and drop its data. */

#include <ovra.h>
#include <ovra_sdk.h>
#include <string.h>

#include "c_check.h"

/* Hangs a reference-counted number on an image and follows it through copying, a change of pixels,
   a file and disposal. The library reaches the number through a table of function pointers, and
   creates one while reading a file through a factory registered under the class id. Each holder
   owns one reference, and the last release frees the object. A global count of live objects must
   be back at 0 at the end, which shows that no reference was lost. */
static const ComponentId kLotClass = {0x6B1D40C2, 0x77A5, 0x4E0B, {9, 1, 8, 2, 7, 3, 6, 4}};
enum { kLotVersion = 3 };

/* The number of the lot that an image shows. */
typedef struct Lot {
  /* Must stay first: the methods cast between UserData*, void* and Lot*, which works only while
     both start at the same address. */
  UserData data;
  uint32_t references, number;
  GRImage_struct* image;
} Lot;

/* Goes up in NewLot and down when the last reference goes, so leaks show at the end of main. */
static int liveLots;
static Lot* NewLot(uint32_t number);

static uint32_t AddRef(void* self) { return ++((Lot*)self)->references; }

/* The count is kept in a local because the object may be gone by the time it is returned. */
static uint32_t Release(void* self) {
  const uint32_t left = --((Lot*)self)->references;
  if (left == 0) {
    free(self);
    --liveLots;
  }
  return left;
}

/* memcmp gives 0 for a match, so the refusal comes only when the id differs from both. Success
   hands the caller a reference of its own; a refusal leaves *out null. */
static int32_t QueryInterface(void* self, const ComponentId* id, void** out) {
  static const ComponentId any = OVRA_ID_ANY_INTERFACE, own = OVRA_ID_USER_DATA;
  *out = NULL;
  if (memcmp(id, &any, sizeof any) && memcmp(id, &own, sizeof own)) return OVRA_NO_SUCH_INTERFACE;
  AddRef(self);
  *out = self;
  return 0;
}

static int32_t GetTraits(UserData* self, uint16_t* word) {
  *word = OVRA_TRAIT_SET;
  return 0;
}

static int32_t GetTraits2(UserData* self, uint16_t* word) {
  *word = 0;
  return 0;
}

static int32_t GetVersion(UserData* self, uint32_t* version, int32_t mode) {
  *version = kLotVersion;
  return 0;
}

static int32_t GetSize(UserData* self, uint32_t* bytes, int32_t mode) {
  *bytes = sizeof(uint32_t);
  return 0;
}

static int32_t Load(UserData* self, GRImage_struct* image, const uint8_t* block, uint32_t version,
                    const uint8_t** end) {
  /* *end arrives already set to the end of the stored block, here four bytes on, and the image has
     been set before loading. */
  CHECK(image == ((Lot*)self)->image && version == kLotVersion && *end == block + sizeof(uint32_t));
  memcpy(&((Lot*)self)->number, block, sizeof(uint32_t));
  return 0;
}

/* Writes just the bytes that GetSize announces, and moves *end behind them. */
static int32_t Save(UserData* self, GRImage_struct* image, uint8_t* block, uint8_t** end) {
  memcpy(block, &((Lot*)self)->number, sizeof(uint32_t));
  *end = block + sizeof(uint32_t);
  return 0;
}

/* The copy starts with one reference, which passes to the caller, and with no image until SetImage
   is called. */
static int32_t Clone(UserData* self, UserData** copy) {
  *copy = &NewLot(((Lot*)self)->number)->data;
  return 0;
}

/* A plain pointer back, which holds no reference to the image. */
static int32_t SetImage(UserData* self, GRImage_struct* image) {
  ((Lot*)self)->image = image;
  return 0;
}

static Lot* NewLot(uint32_t number) {
  static const UserDataMethods methods = {.component = {QueryInterface, AddRef, Release},
                                          .getTraits = GetTraits,
                                          .getVersion = GetVersion,
                                          .load = Load,
                                          .save = Save,
                                          .getSize = GetSize,
                                          .getTraits2 = GetTraits2,
                                          .clone = Clone,
                                          .setImage = SetImage};
  Lot* lot = malloc(sizeof *lot);
  CHECK(lot != NULL);
  *lot = (Lot){{&methods}, .references = 1, .number = number};
  ++liveLots;
  return lot;
}

/* The factory lives on the stack of main, so its count frees nothing and only shows whether the
   registrar lets go. */
static uint32_t factoryReferences;
static uint32_t AddFactoryRef(void* self) { return ++factoryReferences; }
static uint32_t ReleaseFactory(void* self) { return --factoryReferences; }

static int32_t CreateLot(ClassFactory* self, void* outer, const ComponentId* id, void** out) {
  /* NewLot gives one reference and QueryInterface a second, so the release leaves 1 with the
     caller. If the id is refused, the same release takes the count from 1 to 0 and frees the lot. */
  Lot* lot = NewLot(0);
  const int32_t result = QueryInterface(lot, id, out);
  Release(lot);
  return result;
}

/* 0 when the image has none. */
static uint32_t LotNumberOf(const GRImage_struct* image) {
  UserData* data;
  CHECK(ovraSDKLockImage(1, image, OVRA_LOCK_READ));
  CHECK(ovraSDKGetImageUserData(image, &data, &kLotClass));
  CHECK(ovraSDKUnlockImage(1, image, OVRA_LOCK_READ));
  if (!data) return 0;
  /* Copied before the release, so that the number is not read through a reference already given
     up. The 1 left over is the image's own. */
  const Lot lot = *(Lot*)data;
  CHECK(lot.image == image && data->methods->component.release(data) == 1);
  return lot.number;
}

int main(void) {
  const char* const path = "extension.png";
  GRImage_struct* image = ovraCreateImage(OVRA_IMAGE_U8, 0);
  GRImage_struct* copy = ovraCreateImage(OVRA_IMAGE_U8, 0);
  CHECK(ovraSetImageSize(image, 4, 3) && LotNumberOf(image) == 0);

  Lot* lot = NewLot(4711);
  CHECK(ovraSDKLockImage(1, image, OVRA_LOCK_WRITE));
  /* The image adds its reference to the one from NewLot, so giving up ours goes from 2 to 1. */
  CHECK(ovraSDKSetImageUserData(image, &lot->data, &kLotClass) && Release(lot) == 1);
  CHECK(ovraSDKUnlockImage(1, image, OVRA_LOCK_WRITE) && LotNumberOf(image) == 4711);

  CHECK(ovraDuplicate(copy, image) && LotNumberOf(copy) == 4711);
  /* Thresholding in place rewrites the pixels, and the lot is expected to go with them. */
  CHECK(ovraThreshold(copy, copy, 0, 1, 1, 255) && LotNumberOf(copy) == 0);

  const ComponentId registrarClass = OVRA_ID_REGISTRAR_CLASS, registrarId = OVRA_ID_REGISTRAR;
  const ClassFactoryMethods factoryMethods = {
      .component = {.addRef = AddFactoryRef, .release = ReleaseFactory},
      .createInstance = CreateLot};
  ClassFactory factory = {&factoryMethods};
  void* made;
  CHECK(ovraSDKCreateInstance(&registrarClass, &registrarId, &made));
  ClassRegistrar* registrar = made;
  CHECK(registrar->methods->registerFactory(registrar, &kLotClass, &factory) == 0);
  CHECK(ovraWriteLumenoFile(image, path, NULL));
  CHECK(ovraReadLumenoFile(copy, path, NULL, NULL) && LotNumberOf(copy) == 4711);
  /* Once the factory is revoked, the same file must still load, but without the lot. */
  CHECK(registrar->methods->revokeFactory(registrar, &kLotClass) == 0 && factoryReferences == 0);
  CHECK(ovraReadLumenoFile(copy, path, NULL, NULL) && LotNumberOf(copy) == 0);
  registrar->methods->component.release(registrar);

  CHECK(ovraDispose(image) && ovraDispose(copy) && liveLots == 0 && !remove(path));
  return 0;
}
