/*
 * Reads and changes the custom bytes and the text encoding in an image's annotations. Changes go
 * through EditAnnotations and reads through InspectAnnotations; their callbacks report a failure
 * by throwing a status. What a caller receives is a copy in AllocateMemory blocks, held by a Block
 * until it is handed over. For encodings, one function notes the thread's, another compares the
 * noted one with it, and a conversion rewrites the texts and the note together.
 */
#include "platform/services/attachments/custom_data.h"

#include <cstring>
#include <memory>

#include "platform/services/attachments/attached_data.h"
#include "platform/services/runtime/memory.h"

namespace {

struct Disposer {
  void operator()(void* block) const { (void)DisposeMemory(block); }
};
using Block = std::unique_ptr<void, Disposer>;

Block NewBlock(size_t bytes) {
  void* block = nullptr;
  ThrowIfError(AllocateMemory(&block, bytes));
  return Block(block);
}

Block CopyToBlock(const void* data, size_t bytes) {
  Block block = NewBlock(bytes);
  // An empty vector may give a null pointer, which memcpy must not get even for 0 bytes.
  if (bytes > 0) std::memcpy(block.get(), data, bytes);
  return block;
}

}  // namespace

Status WriteCustomData(GRImage_struct* image, const char* key, const void* data, uint32_t size) {
  return EditAnnotations(image, [&](Annotations& annotations) {
    // Null data with size 0 stores an empty entry, and the key then exists.
    ThrowUnless(key && (data || size == 0), kNullPointer);
    const auto* first = static_cast<const uint8_t*>(data);
    annotations.customData.insert_or_assign(key, std::vector(first, first + size));
  });
}

Status ReadCustomData(const GRImage_struct* image, const char* key, void** data, uint32_t* size) {
  if (!key || !data) return kNullPointer;
  *data = nullptr;
  const Status status = InspectAnnotations(image, [&](const Annotations& annotations) {
    const auto entry = annotations.customData.find(key);
    if (entry == annotations.customData.end()) return;
    *data = CopyToBlock(entry->second.data(), entry->second.size()).release();
    if (size) *size = uint32_t(entry->second.size());
  });
  // An unknown key shows only as a null `*data` after a successful inspection; `*size` is then
  // left unwritten.
  return status == kSuccess && !*data ? kGeneralFailure : status;
}

Status RemoveCustomData(GRImage_struct* image, const char* key) {
  return EditAnnotations(image, [&](Annotations& annotations) {
    ThrowUnless(key, kNullPointer);
    ThrowUnless(annotations.customData.erase(key) > 0, kGeneralFailure);
  });
}

Status EnumerateCustomKeys(const GRImage_struct* image, char*** keys, uint32_t* count) {
  if (!keys || !count) return kNullPointer;
  *keys = nullptr;
  *count = 0;
  return StatusOf([&] {
    // Owns the key copies until the array exists too, so a failed allocation frees them all and
    // the caller still sees null and 0.
    std::vector<Block> copies;
    ThrowIfError(InspectAnnotations(image, [&](const Annotations& annotations) {
      for (const auto& [key, data] : annotations.customData) {
        // One byte more for the terminating zero: the key "ab" takes 3.
        copies.push_back(CopyToBlock(key.c_str(), key.size() + 1));
      }
    }));
    *keys = static_cast<char**>(NewBlock(copies.size() * sizeof(char*)).release());
    // Nothing can throw from here on, so each block passes to the caller exactly once.
    for (Block& copy : copies) (*keys)[(*count)++] = static_cast<char*>(copy.release());
  });
}

Status HasCustomDataKey(const GRImage_struct* image, const char* key, int32_t* has) {
  if (!key || !has) return kNullPointer;
  *has = false;
  return InspectAnnotations(image,
                            [&](const Annotations& a) { *has = a.customData.contains(key); });
}

Status SetStringEncodingCustomKey(GRImage_struct* image) {
  return EditAnnotations(image, [](Annotations& a) { a.stringEncoding = uint32_t(GetEncoding()); });
}

Status CheckAndApplyStringDataConversion(const GRImage_struct* image, StringConversion convert,
                                         void* context) {
  return StatusOf([&] {
    StringEncoding noted = StringEncoding::kSingleByte;
    ThrowIfError(InspectAnnotations(image, [&](const Annotations& annotations) {
      if (annotations.stringEncoding != 0) noted = StringEncoding(annotations.stringEncoding);
    }));
    // Runs after the inspection has ended, so `convert` may itself edit the annotations.
    return noted == GetEncoding() ? kSuccess : convert(context, noted, GetEncoding());
  });
}

Status ModifyOverlayGroupNameStringEncoding(void* image, StringEncoding from, StringEncoding to) {
  return EditAnnotations(static_cast<GRImage_struct*>(image), [&](Annotations& annotations) {
    std::vector<OverlayGroup>& groups = annotations.overlay.groups;
    // Converted apart from the groups because ConvertEncoding may throw midway; the moves that
    // follow cannot.
    std::vector<std::string> names;
    for (const OverlayGroup& group : groups) names.push_back(ConvertEncoding(group.name, from, to));
    for (size_t i = 0; i < groups.size(); ++i) groups[i].name = std::move(names[i]);
    // With the note updated, a later check in this encoding does not convert the names twice.
    annotations.stringEncoding = uint32_t(to);
  });
}
