/*
 * Reads, copies and removes what images carry besides their pixels: overlays, custom data and
 * calibration. C callers name the kinds by a mask of bits, the environment by numbers in arrays,
 * which are turned into masks here before both sides meet in the same functions. Lists and data
 * handed to C callers are held by a CallerResult until the call has succeeded.
 */
#include "calibration/view/subimage.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/extra_info.h"
#include "io/string_list.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/images/pixel_types.h"

namespace {

uint32_t KindsOf(const GRImage_struct* image) {
  uint32_t kinds = 0;
  ThrowIfError(GetAllLumenoInfoTypes(image, &kinds));
  return kinds;
}

// The environment counts the kinds from 1; 0 is all of them.
uint32_t MaskOfHostKind(uint32_t kind) {
  // Kind 3 gives 1 << 2 = 4. The remainder keeps the shift below 32, so 33 gives the same bit as
  // 1.
  return kind == 0 ? uint32_t{kInfoAll} : 1u << (kind - 1) % 32;
}

CallerResult<char*> KeysOf(const GRImage_struct* image, uint32_t& count) {
  char** keys;
  ThrowIfError(EnumerateCustomKeys(image, &keys, &count));
  // The list gets an owner at once, so it is freed if a later step of a copy throws.
  return AdoptStringList(keys, count);
}

CallerResult<void> DataOf(const GRImage_struct* image, const char* key, uint32_t& size) {
  void* data;
  ThrowIfError(ReadCustomData(image, key, &data, &size));
  return CallerResult<void>(data);
}

// Returns the kinds that changed.
uint32_t CopyCalibration(const GRImage_struct* source, GRImage_struct* destination) {
  constexpr uint32_t kBoth = kInfoCalibration | kInfoCameraIntrinsics;
  const uint32_t offered = KindsOf(source) & kBoth, held = KindsOf(destination) & kBoth;
  const bool fits = SameSize(source, destination);
  // A calibration is copied only between images of the same size. It replaces both kinds in the
  // destination, so those that were held count as changed along with those offered.
  if (fits && (offered & kInfoCalibration)) {
    ThrowIfError(CopyCalibrationInfoImpl(source, destination, kNoCalibrationOffset));
    return offered | held;
  }
  // In an image of the same size, a camera model without a calibration stays.
  const uint32_t lost = fits && !(held & kInfoCalibration) ? 0 : held;
  ThrowIfError(RemoveLumenoInfo2(destination, lost));
  return lost;
}

void CopyLumenoInfo(const GRImage_struct* source, GRImage_struct* destination, uint32_t& changed) {
  changed = 0;
  // An image copied onto itself has nothing to change, and `changed` is already 0 by then.
  if (source == destination) return;
  KeepOriginal(destination);
  // The error is caught here so that `changed` can be put right before it is thrown again. After a
  // failure other than lack of memory, it still tells which kinds were copied before.
  const Status status = StatusOf([&] {
    if (KindsOf(source) & kInfoOverlays) {
      ThrowIfError(CopyAllImageOverlays(source, destination));
      changed |= kInfoOverlays;
    }
    uint32_t count, size;
    const CallerResult<char*> keys = KeysOf(source, count);
    // Keys are written one by one, so those that only the destination has are kept.
    for (const char* key : std::span(keys.get(), count)) {
      const CallerResult<void> data = DataOf(source, key, size);
      ThrowIfError(WriteCustomData(destination, key, data.get(), size));
      changed |= kInfoCustomData;
    }
    // Last, as a calibration that is removed does not come back.
    changed |= CopyCalibration(source, destination);
  });
  if (status == kOutOfMemory) changed = 0;  // the destination gets all back
  ThrowIfError(status);
}

}  // namespace

extern "C" int ovraGetLumenoInfoTypes(const GRImage_struct* image, uint32_t* kinds) {
  return CCall(435, {Read(image), NotNull(kinds)}, [&] { *kinds = KindsOf(image); });
}

extern "C" int ovraIsLumenoInfoPresent(const GRImage_struct* image, uint32_t kinds,
                                       int32_t* present) {
  return CCall(39, {Read(image), NotNull(present)},
               [&] { return IsLumenoInfoPresent(image, kinds, present); });
}

extern "C" int ovraRemoveLumenoInfo2(GRImage_struct* image, uint32_t kinds) {
  return CCall(442, {Write(image)}, [&] { return RemoveLumenoInfo2(image, kinds); });
}

extern "C" int ovraCopyLumenoInfo(const GRImage_struct* source, GRImage_struct* destination,
                                  uint32_t* changed) {
  return CCall(40661, {Read(source), Write(destination), NotNull(changed)},
               [&] { CopyLumenoInfo(source, destination, *changed); });
}

extern "C" int ovraWriteCustomData(GRImage_struct* image, const char* key, const void* data,
                                   uint32_t size) {
  return CCall(443, {Write(image), NotNull(key, data)},
               [&] { return WriteCustomData(image, key, data, size); });
}

extern "C" void* ovraReadCustomData(const GRImage_struct* image, const char* key, uint32_t* size) {
  uint32_t length = 0;
  void* data =
      CCallReturning(453, {Read(image), NotNull(key)}, [&] { return DataOf(image, key, length); });
  // The size is written after a failure as well, and is 0 then, so a caller that reads it first
  // does not take an old value for the length.
  SetIfGiven(size, data ? length : 0);
  return data;
}

extern "C" int ovraRemoveCustomData(GRImage_struct* image, const char* key) {
  return CCall(454, {Write(image), NotNull(key)}, [&] { return RemoveCustomData(image, key); });
}

extern "C" char** ovraEnumerateCustomKeys(const GRImage_struct* image, uint32_t* count) {
  uint32_t found = 0;
  char** keys = CCallReturning(459, {Read(image)}, [&] { return KeysOf(image, found); });
  SetIfGiven(count, keys ? found : 0);
  return keys;
}

extern "C" void GW_IsLumenoInfoPresent2(const GW_GRImage_struct* image, GWHandle kinds,
                                        GWHandle present, GW_Error_struct* error) {
  GWCall(603, error, {Read(image)}, [&](auto* source) {
    const CZRGWArray<uint32_t> answers(present);
    // One answer is given for each kind asked, in the same order.
    answers->Resize(HostCount(kinds));
    const uint32_t held = KindsOf(source);
    std::ranges::transform(HostElements<const uint32_t>(kinds), answers->begin(),
                           [&](uint32_t kind) { return (held & MaskOfHostKind(kind)) != 0; });
  });
}

extern "C" void GW_RemoveLumenoInfo2(GW_GRImage_struct* image, GWHandle kinds,
                                     GW_Error_struct* error) {
  GWCall(604, error, {Write(image)}, [&](auto* target) {
    uint32_t mask = 0;
    // The kinds are joined into one mask and removed by a single call; a 0 among them asks for
    // all.
    for (const uint32_t kind : HostElements<const uint32_t>(kinds)) mask |= MaskOfHostKind(kind);
    return RemoveLumenoInfo2(target, mask);
  });
}

extern "C" void GW_CopyLumenoInfo(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  GWHandle changedKinds, GW_Error_struct* error) {
  GWCall(40660, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    uint32_t changed;
    CopyLumenoInfo(from, to, changed);
    const CZRGWArray<uint32_t> list(changedKinds);
    // Emptied only after the copy has succeeded, so after a failure the array is left as the
    // caller passed it.
    list->Reset();
    // Starts at 1 because 0 would match any change. Bits 0 and 2 in `changed` give the list 1, 3.
    for (uint32_t kind = 1; kind <= 32; ++kind) {
      if (changed & MaskOfHostKind(kind)) list->Append(kind);
    }
  });
}
