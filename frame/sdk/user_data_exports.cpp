// The tables of sdk/user_data.h are the virtual functions of IImageExtraInfo, IClassFactory and
// IExtraInfoClassRegistrar, as C sees them.
#include <bit>

#include "frame/calls/export.h"
#include "platform/services/attachments/extra_info.h"
#include "sdk/user_data.h"

namespace {

// std::bit_cast accepts only types of equal size, and it works in constant expressions, which lets
// the checks below compare the ids while compiling.
constexpr GUID AsGuid(const ComponentId& id) { return std::bit_cast<GUID>(id); }

// C callers pass the OVRA_ constants while the functions below hand them on as interface ids, so a
// value that drifted apart must stop the build.
static_assert(AsGuid(OVRA_ID_ANY_INTERFACE) == IUnknown::kInterfaceId);
static_assert(AsGuid(OVRA_ID_USER_DATA) == IImageExtraInfo::kInterfaceId);
static_assert(AsGuid(OVRA_ID_FACTORY) == IClassFactory::kInterfaceId);
static_assert(AsGuid(OVRA_ID_REGISTRAR) == IExtraInfoClassRegistrar::kInterfaceId);
static_assert(AsGuid(OVRA_ID_REGISTRAR_CLASS) == CLSID_ExtraInfoClassRegistrar);
static_assert(OVRA_NO_SUCH_INTERFACE == E_NOINTERFACE && OVRA_TRAIT_SET == kTraitSet);

}  // namespace

extern "C" int ovraSDKCreateInstance(const ComponentId* classId, const ComponentId* interfaceId,
                                     void** object) {
  return CCall(372, {NotNull(classId, interfaceId, object)}, [&] {
    // A null outer object asks for an ordinary object, not one aggregated into another.
    return Status(
        ZRLumenoCreateInstance(AsGuid(*classId), /*outer=*/nullptr, AsGuid(*interfaceId), object));
  });
}

// These two take no lock: the extension holds one, perhaps on another of its threads.

extern "C" int ovraSDKSetImageUserData(GRImage_struct* image, UserData* data,
                                       const ComponentId* key) {
  return CCall(63, {Require(IsImage(image), kNotAnImage), NotNull(key)}, [&] {
    // The cast changes the pointer's type only, so `data` must already begin as an IImageExtraInfo
    // does. It is not among the pointers tested above: null goes through to SetExtraInfo.
    return SetExtraInfo(image, AsGuid(*key), reinterpret_cast<IImageExtraInfo*>(data));
  });
}

extern "C" int ovraSDKGetImageUserData(const GRImage_struct* image, UserData** data,
                                       const ComponentId* key) {
  return CCall(64, {Require(IsImage(image), kNotAnImage), NotNull(data, key)}, [&] {
    return GetExtraInfo(image, AsGuid(*key), reinterpret_cast<IImageExtraInfo**>(data));
  });
}
