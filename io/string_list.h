// Lists of texts that are handed to C callers.
#pragma once

#include <string_view>

#include "frame/calls/results.h"

inline Status DisposeStringList(void* list, void* count) {
  for (char* text : std::span(static_cast<char**>(list), reinterpret_cast<size_t>(count)))
    (void)DisposeMemory(text);
  return DisposeMemory(list);
}

// Takes over an AllocateMemory block of `count` such blocks, also when it fails.
inline CallerResult<char*> AdoptStringList(char** list, size_t count) {
  void* const context = reinterpret_cast<void*>(count);
  if (const Status status = RegisterDisposeProc(list, context, DisposeStringList)) {
    (void)DisposeStringList(list, context);
    throw status;
  }
  return CallerResult<char*>(list);
}

inline CallerResult<char> TextForCaller(std::string_view text) {
  CallerResult<char> copy = NewResult<char>(text.size() + 1);
  text.copy(copy.get(), text.size());
  return copy;
}

template <class Texts>
CallerResult<char*> StringListForCaller(const Texts& texts) {
  CallerResult<char*> list =
      AdoptStringList(NewResult<char*>(texts.size()).release(), texts.size());
  for (char** next = list.get(); const auto& text : texts) *next++ = TextForCaller(text).release();
  return list;
}
