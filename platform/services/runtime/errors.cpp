/*
 * Records the outcome of calls in two ways. The thread's own record is overwritten by every
 * report, success included, while a cluster takes an error only if it holds none yet. Both get the
 * function's name through the same fixed buffer. The error texts come from a table whose order and
 * lengths are checked at compile time and which is searched by code.
 */
#include "platform/services/runtime/errors.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

#include "platform/services/runtime/arrays.h"
#include "platform/services/runtime/memory.h"

namespace {

struct ErrorText {
  Status code;
  const char* text;
};

constexpr ErrorText kTexts[] = {
#define OVRA_ERROR(name, code, text) {k##name, text},
#include "ovra/error_codes.inc"
#undef OVRA_ERROR
};
// FindErrorText does a binary search, which needs this order.
static_assert(std::ranges::is_sorted(kTexts, {}, &ErrorText::code));
static_assert(std::ranges::all_of(kTexts, [](const ErrorText& entry) {
  return std::string_view(entry.text).size() < kErrorTextCapacity;
}));

// Without a destructor, so that it serves until its thread is gone.
class FunctionName {
 public:
  void Set(uint32_t id, const char* name) {
    if (name) {
      // Longer names are cut to 255 bytes. No terminator is stored, so length_ alone marks the
      // end.
      length_ = strnlen(name, kErrorTextCapacity - 1);
      std::memcpy(text_, name, length_);
    } else {
      // Id 42 becomes "42" and id 0 an empty name. A uint32_t has at most ten digits, so this
      // cannot run out of room.
      length_ = id ? std::to_chars(text_, std::end(text_), id).ptr - text_ : 0;
    }
  }
  void Clear() { length_ = 0; }
  std::string_view text() const { return {text_, length_}; }

 private:
  size_t length_ = 0;
  char text_[kErrorTextCapacity] = {};
};

thread_local struct {
  Status code = kSuccess;
  FunctionName function;
} lastError;

}  // namespace

int32_t QBX_ProcessError(Status status, uint32_t functionId, const char* functionName) {
  lastError.code = status;
  if (status == kSuccess) {
    lastError.function.Clear();
  } else {
    lastError.function.Set(functionId, functionName);
  }
  return status == kSuccess;
}

void GW_ProcessError_v2(Status status, GW_Error_struct* cluster, uint32_t functionId,
                        const char* functionName) {
  if (status == kSuccess || !cluster || cluster->status) return;
  cluster->status = 1;
  cluster->code = status;
  // A local one, so the thread's record stays as it was.
  FunctionName name;
  name.Set(functionId, functionName);
  (void)GW_SetString_v2(name.text().data(), uint32_t(name.text().size()), &cluster->source);
}

void GW_ProcessErrorWithVIName(Status status, GW_Error_struct* cluster, const char* name) {
  GW_ProcessError_v2(status, cluster, 0, name);
}

Status GetLastErrorImpl() { return lastError.code; }

char* QBX_GetLastErrorFunc() { return AllocateText(lastError.function.text()); }

const char* FindErrorText(Status code) {
  if (code == kSuccess) return "No error.";
  // The first entry that is not below the code: it may be the end or belong to a higher code,
  // hence both tests.
  const ErrorText* found = std::ranges::lower_bound(kTexts, code, {}, &ErrorText::code);
  return found != std::end(kTexts) && found->code == code ? found->text : nullptr;
}

char* AllocateText(std::string_view text) {
  void* block;
  if (AllocateMemory(&block, text.size() + 1) != kSuccess) return nullptr;
  *std::ranges::copy(text, static_cast<char*>(block)).out = '\0';
  return static_cast<char*>(block);
}
