/* The last error for callers that cannot free a text. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Copies the texts of ovraGetErrorText and ovraGetLastErrorFunc for the calling thread's last
 * error. Each buffer is NULL or has room for 256 bytes. */
OVRA_API void Priv_GetLastErrorData(char* text, char* function);

OVRA_END
