#include "frame/export.h"

#include "platform/services/errors.h"
#include "platform/services/threads.h"

namespace {

GRImage_struct* CheckedImage(const Step& step) {
  if (!step.argument && step.ifAbsent == Step::kSkip) return nullptr;
  ThrowUnless(IsImage(step.argument), kNotAnImage);
  return static_cast<GRImage_struct*>(const_cast<void*>(step.argument));
}

GRImage_struct* ReferencedImage(const Step& step, GRImage_struct* firstImage) {
  auto* reference = static_cast<GW_GRImage_struct*>(const_cast<void*>(step.argument));
  GRImage_struct* image = nullptr;
  ThrowIfError(GW_GWDTToGRImage(reference, &image));
  if (!image && step.ifAbsent == Step::kInPlace) {
    image = firstImage;
    if (reference) reference->image = image;
  }
  ThrowUnless(image || step.ifAbsent == Step::kSkip, kNotAnImage);
  return image;
}

// What the steps of one call name.
class CheckedArguments {
 public:
  explicit CheckedArguments(Steps steps) {
    for (const Step& step : steps) {
      ThrowIfError(step.failure);
      if (step.role == Step::kImage) AddImage(CheckedImage(step), step.access);
      if (step.role == Step::kReference) AddImage(ReferencedImage(step, images_[0]), step.access);
      if (step.role == Step::kObject) {
        if (!IsLockable(step.argument, step.kind)) throw step.kind();
        AddObject({step.argument, step.access, step.kind});
      }
    }
  }

  Status RunLocked(EngineCall engine) const {
    ThrowIfError(LockObjects(entries_, entryCount_));
    const Status status = StatusOf([&] { return engine(images_); });
    const Status unlocked = UnlockObjects(entries_, entryCount_);
    return status != kSuccess ? status : unlocked;
  }

 private:
  void AddObject(const LockObjectEntry& entry) {
    ThrowUnless(entryCount_ < EngineCall::kMaxObjects, kInternalError);
    entries_[entryCount_++] = entry;
  }
  void AddImage(GRImage_struct* image, Access access) {
    AddObject({image, access, GetImageThreadSafeObjectId()});
    images_[imageCount_++] = image;
  }

  LockObjectEntry entries_[EngineCall::kMaxObjects];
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
  SetThreadCore(ThreadTag::kHost);
  const bool evenAfterError = steps.size() > 0 && steps.begin()->role == Step::kEvenAfterError;
  if (error && error->status && !evenAfterError) return;
  GW_ProcessError_v2(RunLocked(steps, engine), error, id, name);
}
