/* What the run-time of the graphical environment calls for itself. None records an outcome. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The run-time's dlopen handle. It may be set again at any time. */
OVRA_API void SetGWRTModule(void* module);
/* A pthread key under which each thread holds the handle of its own run-time, which then goes
 * first; 0xFFFFFFFF for none. */
OVRA_API void SetGWRTTLSIndex(uint32_t index);

/* Fills as many of the 22 callbacks of an image control as fit into the table. The high half of
 * `version` is four decimal digits: 0x0850 is 8.5. Returns 0, or 1 for a host before 7.0 or a table
 * below 4 bytes. */
OVRA_API int LoadImageControlVTable(void* reserved1, uint32_t version, void* reserved2,
                                    void** table, int32_t tableBytes);

/* 1 for NULL and for a window overlay, or a region, that the library has handed out and that was
 * not disposed of; else 0. Safe for any pointer value. */
OVRA_API int UP_CheckOverlay(const void* overlay);
OVRA_API int UP_CheckROI(const void* roi);

/* Closes an interface or a session of the acquisition driver. Returns 0 or an error code. */
OVRA_API int UP_CloseZROVRA(uint32_t id, uint32_t freeResources);

OVRA_END
