// The forms of lock lists that extensions use. Library code keeps its entries on the stack.
#pragma once

#include <cstdint>

#include "ovra/types.h"
#include "platform/services/runtime/locks.h"

// LockImages and UnlockImages over two parallel lists.
Status LockImage(const GRImage_struct* const* images, const Access* accesses, uint32_t count);
Status UnlockImage(const GRImage_struct* const* images, const Access* accesses, uint32_t count);
