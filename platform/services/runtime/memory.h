// Memory that crosses the library's boundary, and how `ovraDispose` finds out how to free it.
#pragma once

#include <cstdint>

#include "platform/services/runtime/status.h"

// Plain malloc blocks, not cleared. 0 bytes give a block too; after a failure `*out` is null.
Status AllocateMemory(void** out, uint64_t bytes);
// Keeps the leading bytes; a failure leaves the old block. A null block is allocated.
Status ReallocateMemory(void** block, uint64_t bytes);
// The bytes that the block can hold, at least as many as were asked for; 0 for null.
uint64_t BlockCapacity(void* block);
// Null is allowed.
Status DisposeMemory(void* block);

using DisposeProc = Status (*)(void* object, void* context);

// Replaces an earlier registration of the same address.
Status RegisterDisposeProc(void* object, void* context, DisposeProc procedure);
// The same, but DisposeObject leaves the registration: the procedure must refuse a second call.
Status RegisterLastingDisposeProc(void* object, DisposeProc procedure);
// As the first, for a context that is an AllocateMemory block: it is freed when the registration
// fails or ends, in whichever way.
Status RegisterDisposeProcWithRecord(void* object, void* record, DisposeProc procedure);
// Whoever frees a registered object by other means calls this first.
void ForgetDisposeProc(const void* object);
// Null when none is registered.
DisposeProc FindDisposeProc(const void* object);
// Runs the registered procedure; any other pointer is freed as a plain block. Null is allowed.
Status DisposeObject(void* object);
