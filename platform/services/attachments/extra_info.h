// Learnt objects that hang on an image, one for each class, and when the image drops them.
//
// The end of a write lock drops what is marked for it and, if the pixels were written, what was
// learnt from them and is not marked to stay. Callers hold a lock on the image.
#pragma once

#include <cstdint>

#include "ovra/types.h"
#include "platform/services/attachments/component.h"

// Kinds of information, as bits of a mask.
enum InfoKind : uint32_t {
  kInfoCalibration = 0x1,
  kInfoOverlays = 0x2,
  kInfoPatternTemplate = 0x4,
  kInfoColourTemplate = 0x8,
  kInfoGeometricModel = 0x10,
  kInfoCustomData = 0x20,  // stored match options too
  kInfoGoldenTemplate = 0x40,
  kInfoEdgePointTemplate = 0x80,
  kInfoContourTemplate = 0x100,
  kInfoCameraIntrinsics = 0x200,
  kInfoGreyValueTemplate = 0x400,
  kInfoGradientTemplate = 0x800,
  kInfoFlatField = 0x1000,
  // What describes one source and so cannot stay with the result of two.
  kInfoOfOneSource = kInfoCalibration | kInfoCameraIntrinsics | kInfoOverlays | kInfoCustomData,
  kInfoAll = 0x7FFFFFFF,
};

// The "yes" of GetTraits and GetTraits2, which ask two different questions.
inline constexpr uint16_t kTraitSet = 0xFFFF;

enum class VersionMode : int32_t { kNewestRead = 0, kWritten = 1 };

// Methods fail by a thrown code, a returned library code or a returned HRESULT. An extension's
// object (UserData) may be written in C, without type information.
struct IImageExtraInfo : IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("14E09E5D-8AE1-40D0-85BE-D443EC45D443");

  // kTraitSet: learnt from the pixels, so dropped when they are written.
  virtual HRESULT GetTraits(uint16_t* word) = 0;
  virtual HRESULT GetVersion(uint32_t* version, VersionMode mode) = 0;
  // For a fresh object that is attached already. `*end` is one past the last byte held on entry,
  // and the first byte not read or written on return.
  virtual HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
                       const uint8_t** end) = 0;
  virtual HRESULT Save(GRImage_struct* image, uint8_t* block, uint8_t** end) = 0;
  // Exactly what Save writes; 0 for a class that is never stored.
  virtual HRESULT GetSize(uint32_t* bytes, VersionMode mode) = 0;
  // kTraitSet: a calibration, which CopyAttributes removes when the source has none.
  virtual HRESULT GetTraits2(uint16_t* word) = 0;
  // The copy has one reference, the caller's. kGeneralFailure: copies of the image go without.
  virtual HRESULT Clone(IImageExtraInfo** copy) = 0;
  virtual HRESULT SetImage(GRImage_struct* image) = 0;
};

// Not every class answers it.
struct IImageExtraInfo2 : IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("4CD4CB36-7709-47DF-884D-3F714BBAE7A4");

  // ORs in the kinds that the object holds.
  virtual HRESULT GetInfoTypes(uint32_t* mask) = 0;
  // The object stays attached, perhaps empty.
  virtual HRESULT DisposeParts(uint32_t mask) = 0;
};

// `*out` gets a reference of its own, or null when the image has no such object.
Status GetExtraInfo(const GRImage_struct* image, const GUID& classId, IImageExtraInfo** out);
// Borrowed, or null.
IImageExtraInfo* FindExtraInfo(const GRImage_struct* image, const GUID& classId);
// Takes a reference and replaces the object of that class; null detaches it. A read lock will do.
Status SetExtraInfo(const GRImage_struct* image, const GUID& classId, IImageExtraInfo* object);

Status GetAllLumenoInfoTypes(const GRImage_struct* image, uint32_t* mask);
// Whether the image holds any of `kinds`.
Status IsLumenoInfoPresent(const GRImage_struct* image, uint32_t kinds, int32_t* present);
Status RemoveLumenoInfo2(GRImage_struct* image, uint32_t kinds);

// Marks for the end of the write lock; the last one for a class wins. They also hold for an
// object that is attached later, and on a scratch image they wait for SwapImages.
Status ForceDisposeOnImageWrite(GRImage_struct* image, const GUID& classId);
Status SuspendDisposeOnImageWrite(GRImage_struct* image, const GUID& classId);
Status ForceImOverlayDisposeOnImageWrite(GRImage_struct* image);

// False also when the object cannot tell its version.
bool IsModeVersionAtLeast(IImageExtraInfo* object, uint32_t version, VersionMode mode);
