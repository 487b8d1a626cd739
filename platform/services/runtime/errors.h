// Where the outcome of a call is recorded: per thread for C callers, in the cluster for the host.
#pragma once

#include <string_view>

#include "gw/types.h"
#include "platform/services/runtime/status.h"

// No error text or recorded function name is longer, with its terminator.
inline constexpr size_t kErrorTextCapacity = 256;

// Records every outcome, so success clears the record. The name is copied; without one, the
// decimal id stands for it. Returns whether the status is kSuccess.
int32_t QBX_ProcessError(Status status, uint32_t functionId, const char* functionName = nullptr);
// An error that the cluster already holds stays.
void GW_ProcessError_v2(Status status, GW_Error_struct* cluster, uint32_t functionId,
                        const char* functionName = nullptr);
void GW_ProcessErrorWithVIName(Status status, GW_Error_struct* cluster, const char* name);

// The code of this thread's last report; the exports tell it through QBX_GetLastError.
Status GetLastErrorImpl();
inline Status QBX_GetLastError() { return GetLastErrorImpl(); }
// The caller frees the text with DisposeMemory.
char* QBX_GetLastErrorFunc();
// A constant text; null for a code that the library does not know.
const char* FindErrorText(Status code);

// A zero-terminated copy in an AllocateMemory block; null when memory is short.
char* AllocateText(std::string_view text);
