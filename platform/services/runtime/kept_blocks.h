// Large blocks that were freed and wait for the next call. From the system they would come back
// page by page, which costs as much as filling them, and for which all threads of a process wait on
// each other. They are plain malloc blocks, at most 128 MiB of them together.
#pragma once

#include <cstddef>

// The size with which a block has to be allocated, so that a later request for `bytes` gets it.
size_t RoundedForKeeping(size_t bytes);
// One of at least so many bytes, which came from RoundedForKeeping, or null.
void* TakeKeptBlock(size_t bytes);
// False when the caller must free the block.
bool KeepBlock(void* block);
// Gives all back to the system; false when there were none.
bool FreeKeptBlocks();
