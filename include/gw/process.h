/* The state of the process: cores, live images and raw memory. */
#pragma once

#include "gw/types.h"
#include "ovra/cores.h"

typedef struct GW_ImageStatus {
  uint32_t nameOffset, nameLength; /* in the text of all names */
  uint32_t type;                   /* ImageType_enum */
  uint32_t width, height, border;
} GW_ImageStatus;

OVRA_BEGIN

/* ovraMulticoreOptions, with an argument each for the number asked for and the one in force. */
OVRA_API void GW_MulticoreOptions(uint32_t operation, uint32_t requested, uint32_t* cores,
                                  GW_Error_struct* error);

/* A GW_ImageStatus for each live image, oldest first, and their names, one right after another. */
OVRA_API void GW_Status(GWHandle names, GWHandle images, GW_Error_struct* error);

/* Copy bytes, or a zero-terminated text, into a string; a null handle is created. The caller
 * vouches for the address. */
OVRA_API void GW_MemPeek_v2(const void* address, uint32_t length, GWHandle* string,
                            GW_Error_struct* error);
OVRA_API void GW_CharPtrToString_v2(const char* text, GWHandle* string, GW_Error_struct* error);

OVRA_END
