/*
 * Gives C callers the last error, its function and the text of a code. The texts are blocks that
 * the caller owns; Priv_GetLastErrorData copies them into buffers of kErrorTextCapacity bytes and
 * releases them.
 */
#include <string_view>

#include "frame/calls/errors.h"
#include "frame/calls/results.h"
#include "ovra/errors.h"
#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/threads.h"
#include "private/errors.h"

namespace {

void CopyAndDispose(char* text, char* buffer) {
  const CallerResult<char> owner(text);
  // A null text, which ovraGetErrorText gives when its allocation fails, becomes an empty string;
  // a long one is cut to leave room for the final zero.
  buffer[std::string_view(text ? text : "").copy(buffer, kErrorTextCapacity - 1)] = '\0';
}

}  // namespace

extern "C" int ovraGetLastError() {
  SetThreadCore(ThreadTag::kC);
  return QBX_GetLastError();
}

extern "C" char* ovraGetLastErrorFunc() {
  SetThreadCore(ThreadTag::kC);
  return QBX_GetLastErrorFunc();
}

extern "C" char* ovraGetErrorText(int code) {
  SetThreadCore(ThreadTag::kC);
  char* text = nullptr;
  (void)StatusOf([&] { text = AllocateText(ErrorText(Status(code))); });
  return text;
}

extern "C" int ovraClearError() { return ovraSetError(kSuccess, nullptr); }

extern "C" int ovraSetError(int code, const char* function) {
  SetThreadCore(ThreadTag::kC);
  return QBX_ProcessError(Status(code), 0, function);
}

extern "C" void Priv_GetLastErrorData(char* text, char* function) {
  const int code = ovraGetLastError();
  if (text) CopyAndDispose(ovraGetErrorText(code), text);
  if (function) CopyAndDispose(ovraGetLastErrorFunc(), function);
}
