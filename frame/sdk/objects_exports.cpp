/*
 * Lets C code register its own objects for locking and attach a procedure that runs on disposal.
 * The procedure and its context are packed into one record, which the library hands back to
 * DisposeUserObject when the object is disposed of.
 */
#include "frame/calls/export.h"
#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/thread_safe_objects.h"
#include "platform/services/runtime/threads.h"
#include "sdk/objects.h"

namespace {

// What the caller registered; the context is passed through untouched.
struct UserDisposal {
  DisposalProcedure procedure;
  void* context;
};

Status DisposeUserObject(void* object, void* record) {
  SetThreadCore(ThreadTag::kC);
  // Copied out first, so the record is not read again once the caller's procedure has run.
  const auto [procedure, context] = *static_cast<UserDisposal*>(record);
  if (procedure(object, context)) return kSuccess;
  // Zero from the procedure means failure. The error it recorded is reported, or kGeneralFailure
  // if it recorded none, so a failure never looks like success.
  const Status recorded = GetLastErrorImpl();
  return recorded != kSuccess ? recorded : kGeneralFailure;
}

}  // namespace

extern "C" int ovraSDKAddThreadSafeObject(void* object, ObjectOwner* owner, ObjectKind kind) {
  return CCall(311, {}, [&] {
    return AddThreadSafeObject(object, reinterpret_cast<IThreadSafeObject*>(owner), KindFn(kind));
  });
}

extern "C" int ovraSDKIsThreadSafeObject(const void* object, ObjectKind kind, int32_t* is) {
  // The answer goes through the pointer; the function's own result reports success even if the
  // object is unknown.
  SetIfGiven(is, IsThreadSafeObject(object, KindFn(kind)));
  return QBX_ProcessError(kSuccess, 40237, __func__);
}

extern "C" int ovraSDKCallbackThreadSafeObject(void* object, void* argument, int32_t* result) {
  return CCall(40238, {}, [&] { SetIfGiven(result, CallbackThreadSafeObject(object, argument)); });
}

extern "C" int ovraSDKDestroyThreadSafeObject(void* object) {
  // The outcome is dropped, so destroying an object a second time still succeeds.
  return CCall(68, {}, [&] { (void)DestroyThreadSafeObject(object); });
}

extern "C" int ovraSDKDestroyAllThreadSafeObjects(ObjectKind kind) {
  return CCall(70, {}, [&] { DestroyAllThreadSafeObjects(KindFn(kind)); });
}

extern "C" int ovraSDKRegisterDisposalProcedure(void* object, void* context,
                                                DisposalProcedure procedure) {
  return CCall(40229, {Require(object && procedure, kNullPointer)}, [&] {
    void* record;
    // The record must outlive this call, as it is read at disposal.
    ThrowIfError(AllocateMemory(&record, sizeof(UserDisposal)));
    *static_cast<UserDisposal*>(record) = {procedure, context};
    return RegisterDisposeProcWithRecord(object, record, DisposeUserObject);
  });
}
