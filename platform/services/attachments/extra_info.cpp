/*
 * Attaches, finds, queries and detaches the objects that hang on an image, and sets the marks that
 * decide what a write drops. Changes to the list, the marks and the annotations run inside Edit on
 * the image's attachments, reads inside Inspect or a walk over the objects. Questions about kinds
 * combine two sources: the annotations kept directly in the attached data, and the objects that
 * answer IImageExtraInfo2.
 */
#include "platform/services/attachments/extra_info.h"

#include "platform/services/attachments/attached_data.h"

namespace {

Status Mark(GRImage_struct* image, const DisposalMark& mark) {
  return StatusOf(
      [&] { CheckedAttachmentsOf(image).Edit([&](AttachedData& data) { data.Mark(mark); }); });
}

// Calls `body` for each object that knows of kinds.
template <class Body>
void ForObjectsWithKinds(const ImageAttachments& attachments, Body body) {
  // An object that does not answer the second interface is passed over, which is no failure.
  ForEachObject(attachments, [&](const ComPtr<IImageExtraInfo>& entry) {
    if (const auto object = entry.As<IImageExtraInfo2>()) ThrowIfFailed(body(object.get()));
  });
}

}  // namespace

Status GetExtraInfo(const GRImage_struct* image, const GUID& classId, IImageExtraInfo** out) {
  *out = nullptr;
  if (!image) return kNotAnImage;
  AttachmentsOf(image).Inspect([&](const AttachedData& data) {
    // The temporary pointer holds a reference of its own, and Detach hands that one to the caller.
    if (const AttachedObject* entry = FindClass(data.objects, classId)) {
      *out = ComPtr(entry->object).Detach();
    }
  });
  // An absent object is a success too, so callers have to test the pointer as well as the status.
  return kSuccess;
}

// The result stays valid only while the object remains attached. An error looks the same as an
// absent object: both give null.
IImageExtraInfo* FindExtraInfo(const GRImage_struct* image, const GUID& classId) {
  IImageExtraInfo* object = nullptr;
  (void)GetExtraInfo(image, classId, &object);
  return ComPtr<IImageExtraInfo>::Adopt(object).get();  // the image's reference remains
}

Status SetExtraInfo(const GRImage_struct* image, const GUID& classId, IImageExtraInfo* object) {
  return StatusOf([&] {
    ImageAttachments& attachments = CheckedAttachmentsOf(image);
    AttachedObject entry{classId, {}};  // ends up with the replaced object
    if (object) {
      // Done before the list is edited, so a failure here leaves the earlier object in place.
      entry = PrepareToAttach(const_cast<GRImage_struct*>(image), classId, ComPtr(object));
    }
    attachments.NoteInfoWritten();
    attachments.Edit([&](AttachedData& data) {
      if (object) attachments.NoteEarlier(data);
      if (AttachedObject* earlier = FindClass(data.objects, classId)) {
        // With a null object this puts an empty entry into the list, which the erase below
        // removes. The earlier object moves to `entry` and is let go only after Edit has returned.
        std::swap(*earlier, entry);
      } else if (object) {
        data.objects.push_back(entry);
      }
      std::erase_if(data.objects, [](const AttachedObject& e) { return !e.object; });
    });
  });
}

Status GetAllLumenoInfoTypes(const GRImage_struct* image, uint32_t* mask) {
  *mask = 0;
  return StatusOf([&] {
    ThrowIfError(InspectAnnotations(image, [&](const Annotations& annotations) {
      if (annotations.overlay.HasItems()) *mask |= kInfoOverlays;
      if (!annotations.customData.empty()) *mask |= kInfoCustomData;
    }));
    // The objects add their bits to those found above, so the mask must not be reset in between.
    ForObjectsWithKinds(AttachmentsOf(image),
                        [&](IImageExtraInfo2* object) { return object->GetInfoTypes(mask); });
  });
}

Status IsLumenoInfoPresent(const GRImage_struct* image, uint32_t kinds, int32_t* present) {
  uint32_t held = 0;
  // After a failure the answer rests on the kinds that were collected up to then.
  const Status status = GetAllLumenoInfoTypes(image, &held);
  *present = (held & kinds) != 0;
  return status;
}

Status RemoveLumenoInfo2(GRImage_struct* image, uint32_t kinds) {
  return StatusOf([&] {
    ImageAttachments& attachments = CheckedAttachmentsOf(image);
    attachments.NoteInfoWritten();
    // There is nothing to clear without data, and Edit is not entered just for that.
    if (!attachments.HasData()) return;
    attachments.Edit([&](AttachedData& data) {
      if (kinds & kInfoOverlays) data.annotations.overlay = {};
      if (kinds & kInfoCustomData) data.annotations.customData.clear();
    });
    // Runs after Edit has ended. The objects empty themselves and keep their place in the list.
    ForObjectsWithKinds(attachments,
                        [&](IImageExtraInfo2* object) { return object->DisposeParts(kinds); });
  });
}

Status ForceDisposeOnImageWrite(GRImage_struct* image, const GUID& classId) {
  return Mark(image, {classId, /*drop=*/true});
}

Status SuspendDisposeOnImageWrite(GRImage_struct* image, const GUID& classId) {
  return Mark(image, {classId, /*drop=*/false});
}

Status ForceImOverlayDisposeOnImageWrite(GRImage_struct* image) {
  return StatusOf([&] {
    CheckedAttachmentsOf(image).Edit([](AttachedData& data) { data.dropOverlay = true; });
  });
}

bool IsModeVersionAtLeast(IImageExtraInfo* object, uint32_t version, VersionMode mode) {
  uint32_t own = 0;
  // GetVersion may throw or return a failed HRESULT; StatusOf and ThrowIfFailed bring both to one
  // status.
  const Status status = StatusOf([&] { ThrowIfFailed(object->GetVersion(&own, mode)); });
  return status == kSuccess && own >= version;
}
