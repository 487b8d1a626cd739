/* Why a call failed. A function that fails records a code and its own name for the calling thread;
 * the thread's next successful call clears both. */
#pragma once

#include "ovra/types.h"

/* The acquisition driver's codes, 0xBFF60001 to 0xBFF603FF, and its warnings, 0x3FF60001 to
 * 0x3FF60400, are passed on as they are and have no name here. */
typedef enum OvraError_enum {
  OVRA_SUCCESS = 0,
#define OVRA_ERROR(name, code, text) OVRA_ERR_##name = (int32_t)(code),
#include "ovra/error_codes.inc"
#undef OVRA_ERROR
} OvraError_enum;

OVRA_BEGIN

/* The recorded code. This function and the next two leave the record as it is. */
OVRA_API int ovraGetLastError(void);

/* The function that recorded it; empty when there is none. Release it with ovraDispose. */
OVRA_API char* ovraGetLastErrorFunc(void);

/* A sentence for any code; NULL only when memory is short. Release it with ovraDispose. */
OVRA_API char* ovraGetErrorText(int code);

/* Always returns 1. */
OVRA_API int ovraClearError(void);

/* Records a code as if `function` had failed with it. The name may be NULL; its first 255 bytes are
 * kept. Returns 1 for code 0, else 0. */
OVRA_API int ovraSetError(int code, const char* function);

OVRA_END
