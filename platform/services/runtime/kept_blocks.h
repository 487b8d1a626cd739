// Blocks of a page or more that were freed and wait for the next call. From the system they would
// come back page by page, which costs as much as filling them or more, and for which all threads of
// a process wait on each other. They are plain malloc blocks, at most 128 MiB of them together.
#pragma once

#include <cstddef>

#include "platform/function_ref.h"

// The size with which a block has to be allocated, so that a later request for `bytes` gets it.
size_t RoundedForKeeping(size_t bytes);
// One of at least so many bytes, which came from RoundedForKeeping, or null.
void* TakeKeptBlock(size_t bytes);
// False when the caller must free the block.
bool KeepBlock(void* block);

// The mappings of large images wait in the same way, at most 128 MiB more. One of exactly this
// size, with what it held, or null.
void* TakeKeptMapping(size_t bytes);
// Keeps it, or gives it back to the system.
void ReleaseMapping(void* first, size_t bytes);

// Gives all blocks and mappings back to the system; false when there were none.
bool FreeKeptBlocks();

// Does `work` and, if it runs out of memory, `again`, for which a MiB was set aside: so what is
// half written can still be finished when other threads take the last memory. Both throw. Without
// that MiB neither begins, so a caller writes no pixel of a destination before.
void RunWithSpareMemory(FunctionRef<void()> work, FunctionRef<void()> again);
