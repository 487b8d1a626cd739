// The contents of ImageAttachments, for the files of this layer that work on them.
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "platform/services/attachments/attachments.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/attachments/overlay_items.h"
#include "platform/services/images/images.h"

struct AttachedObject {
  GUID classId;
  ComPtr<IImageExtraInfo> object;
  // The object's traits, asked once, so that nothing of it runs under the image's mutex.
  bool learntFromPixels = false, isCalibration = false;
};
using AttachedObjects = std::vector<AttachedObject>;

struct DisposalMark {
  GUID classId;
  bool drop;  // or else keep
};

// What is copied by value.
struct Annotations {
  Overlay overlay;
  std::map<std::string, std::vector<uint8_t>, std::less<>> customData;
  uint32_t stringEncoding = 0;  // of the texts in the attachments; 0 when none is noted
};

struct AttachedData {
  AttachedObjects objects;  // one for each class
  Annotations annotations;
  std::vector<DisposalMark> marks;
  bool dropOverlay = false;

  // Replaces an earlier mark of the class.
  void Mark(const DisposalMark& mark) {
    std::erase_if(marks, [&](const DisposalMark& other) { return other.classId == mark.classId; });
    marks.push_back(mark);
  }
};

// What an image carried before a call added to it: all objects, and the size of each group of the
// overlay.
struct EarlierData {
  bool isNoted = false;
  AttachedObjects objects;
  std::vector<size_t> groupSizes;
};

// The entry of that class in a list of objects or marks, or null.
template <class List>
auto* FindClass(List& list, const GUID& classId) {
  const auto entry = std::ranges::find(list, classId, &List::value_type::classId);
  return entry == list.end() ? nullptr : &*entry;
}

// Tells `object` its image and asks its traits.
AttachedObject PrepareToAttach(GRImage_struct* image, const GUID& classId,
                               ComPtr<IImageExtraInfo> object);

// References to all objects, to be used outside the mutex.
AttachedObjects ObjectsOf(const ImageAttachments& attachments);

// Calls body(object) outside the mutex, one by one, which needs no memory.
template <class Body>
void ForEachObject(const ImageAttachments& attachments, const Body& body) {
  for (size_t i = 0;; ++i) {
    ComPtr<IImageExtraInfo> object;
    attachments.Inspect([&](const AttachedData& data) {
      if (i < data.objects.size()) object = data.objects[i].object;
    });
    if (!object) return;
    body(object);
  }
}

inline ImageAttachments& CheckedAttachmentsOf(const GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  return AttachmentsOf(image);
}

template <class Body>
Status InspectAnnotations(const GRImage_struct* image, Body body) {
  return StatusOf([&] {
    CheckedAttachmentsOf(image).Inspect([&](const AttachedData& data) { body(data.annotations); });
  });
}

// Notes that the write lock served information, not pixels.
template <class Body>
Status EditAnnotations(GRImage_struct* image, Body body) {
  return StatusOf([&] {
    ImageAttachments& attachments = CheckedAttachmentsOf(image);
    attachments.NoteInfoWritten();
    attachments.Edit([&](AttachedData& data) { body(data.annotations); });
  });
}
