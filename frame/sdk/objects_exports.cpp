#include <memory>

#include "frame/export.h"
#include "platform/services/errors.h"
#include "platform/services/extra_info.h"
#include "platform/services/thread_safe_objects.h"
#include "platform/services/threads.h"
#include "sdk/objects.h"

namespace {

struct UserDisposal {
  DisposalProcedure procedure;
  void* context;
};

Status DisposeUserObject(void* object, void* record) {
  SetThreadCore(ThreadTag::kC);
  const std::unique_ptr<UserDisposal> disposal(static_cast<UserDisposal*>(record));
  if (disposal->procedure(object, disposal->context)) return kSuccess;
  const Status recorded = QBX_GetLastError();
  return recorded != kSuccess ? recorded : kGeneralFailure;
}

}  // namespace

extern "C" int ovraSDKAddThreadSafeObject(void* object, ObjectOwner* owner, ObjectKind kind) {
  return CCall(311, {}, [&] {
    return AddThreadSafeObject(object, reinterpret_cast<IThreadSafeObject*>(owner), KindFn(kind));
  });
}

extern "C" int ovraSDKIsThreadSafeObject(const void* object, ObjectKind kind, int32_t* is) {
  SetIfGiven(is, IsThreadSafeObject(object, KindFn(kind)));
  return QBX_ProcessError(kSuccess, 40237, __func__);
}

extern "C" int ovraSDKCallbackThreadSafeObject(void* object, void* argument, int32_t* result) {
  return CCall(40238, {}, [&] { SetIfGiven(result, CallbackThreadSafeObject(object, argument)); });
}

extern "C" int ovraSDKDestroyThreadSafeObject(void* object) {
  return CCall(68, {}, [&] { (void)DestroyThreadSafeObject(object); });
}

extern "C" int ovraSDKDestroyAllThreadSafeObjects(ObjectKind kind) {
  return CCall(70, {}, [&] { DestroyAllThreadSafeObjects(KindFn(kind)); });
}

extern "C" int ovraSDKRegisterDisposalProcedure(void* object, void* context,
                                                DisposalProcedure procedure) {
  return CCall(40229, {Require(object && procedure, kNullPointer)}, [&] {
    auto record = std::make_unique<UserDisposal>(procedure, context);
    ThrowIfError(RegisterDisposeProc(object, record.get(), DisposeUserObject));
    (void)record.release();
  });
}

extern "C" int ovraSDKCreateInstance(const GUID* classId, const GUID* interfaceId, void** object) {
  return CCall(372, {NotNull(classId, interfaceId, object)}, [&] {
    return Status(ZRLumenoCreateInstance(*classId, /*outer=*/nullptr, *interfaceId, object));
  });
}

// These two take no lock: the extension holds one, perhaps on another of its threads.

extern "C" int ovraSDKSetImageUserData(GRImage_struct* image, IImageExtraInfo* data,
                                       const GUID* key) {
  return CCall(63, {Require(IsImage(image), kNotAnImage), NotNull(key)},
               [&] { return SetExtraInfo(image, *key, data); });
}

extern "C" int ovraSDKGetImageUserData(const GRImage_struct* image, IImageExtraInfo** data,
                                       const GUID* key) {
  return CCall(64, {Require(IsImage(image), kNotAnImage), NotNull(data, key)},
               [&] { return GetExtraInfo(image, *key, data); });
}
