/*
 * Carries an exported call through its checks, locks, engine and report. CheckedArguments turns
 * the steps into lock entries and a list of images, then locks the entries, hands the images to
 * the engine and unlocks. Failures of the steps travel as thrown status codes up to StatusOf in
 * RunLocked; CCall and GWCall report what comes back.
 */
#include "frame/calls/export.h"

#include <memory>
#include <span>

#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/threads.h"

namespace {

// What the steps of one call name. Locking refuses what is not alive, in the order of the list, so
// objects are looked up beforehand only when a later step needs to know.
class CheckedArguments {
 public:
  explicit CheckedArguments(Steps steps) {
    for (const Step& step : steps) {
      if (step.failure != kSuccess) Fail(step.failure);
      if (step.role == Step::kImage) AddImage(ArgumentOf<GRImage_struct>(step), step);
      if (step.role == Step::kReference) AddImage(ReferencedImage(step), step);
      if (step.role == Step::kObject) AddObject(step.argument, step.kind, step);
    }
  }

  Status RunLocked(EngineCall engine) const {
    ThrowIfError(LockObjects(entries_, entryCount_));
    const Status status = StatusOf([&] { return engine(images_); });
    // Unlocking follows a failure too and is told the status; its own failure counts when the
    // engine had none.
    const Status unlocked = UnlockObjects(entries_, entryCount_, status);
    return status != kSuccess ? status : unlocked;
  }

 private:
  template <class T>
  static T* ArgumentOf(const Step& step) {
    return static_cast<T*>(const_cast<void*>(step.argument));
  }

  // The failure of an earlier step wins.
  [[noreturn]] void Fail(Status code) const {
    // Liveness is otherwise left to LockObjects, so a dead object that was entered earlier must be
    // found here: after Read(freed), a failing Require gives kNotAnImage and not its own code.
    for (const LockObjectEntry& entry : std::span(entries_, entryCount_)) {
      if (entry.object && !IsLockable(entry.object, entry.kind)) throw entry.kind();
    }
    throw code;
  }

  GRImage_struct* ReferencedImage(const Step& step) const {
    auto* reference = ArgumentOf<GW_GRImage_struct>(step);
    GRImage_struct* image = nullptr;
    const Status status = GW_GWDTToGRImage(reference, &image);
    if (status != kSuccess && step.ifAbsent != Step::kSkip) Fail(status);
    // A null image under kFail is refused later by AddObject. An empty kInPlace reference takes
    // images_[0], so an image step has to precede it.
    if (image || step.ifAbsent != Step::kInPlace) return image;
    if (reference) reference->image = images_[0];
    return images_[0];
  }

  void AddObject(const void* object, KindFn kind, const Step& step) {
    if (!object && step.ifAbsent != Step::kSkip) Fail(kind());
    // Each image has an entry too, so this bound also covers images_.
    ThrowUnless(entryCount_ < EngineCall::kMaxObjects, kInternalError);
    std::construct_at(&entries_[entryCount_++], LockObjectEntry{object, step.access, kind});
  }
  void AddImage(GRImage_struct* image, const Step& step) {
    AddObject(image, GetImageThreadSafeObjectId(), step);
    // A skipped image keeps its place as null, so the engine's parameters still match the order of
    // the steps.
    images_[imageCount_++] = image;
  }

  union {  // left unset: clearing it would be a fifth of the frame's time
    LockObjectEntry entries_[EngineCall::kMaxObjects];
  };
  GRImage_struct* images_[EngineCall::kMaxObjects] = {};
  uint32_t entryCount_ = 0, imageCount_ = 0;
};

}  // namespace

Status RunLocked(Steps steps, EngineCall engine) noexcept {
  return StatusOf([&] { return CheckedArguments(steps).RunLocked(engine); });
}

int CCall(uint32_t id, Steps steps, EngineCall engine, const char* name) noexcept {
  SetThreadCore(ThreadTag::kC);
  return QBX_ProcessError(RunLocked(steps, engine), id, name);
}

void GWCall(uint32_t id, GW_Error_struct* error, Steps steps, EngineCall engine,
            const char* name) noexcept {
  GW_SetThreadCore();
  const bool evenAfterError = steps.size() > 0 && steps.begin()->role == Step::kEvenAfterError;
  // The steps are not even checked, and the error that came in stays as it was.
  if (error && error->status && !evenAfterError) return;
  GW_ProcessError_v2(RunLocked(steps, engine), error, id, name);
}
