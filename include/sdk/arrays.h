/* Arrays for extensions (sdk/calls.h). Their storage is their own, a C caller's buffer or a block
 * of the graphical environment, so one engine serves all callers. */
#pragma once

#include "gw/types.h"

typedef struct Array1D Array1D;
typedef struct Array2D Array2D; /* cells row after row */

OVRA_BEGIN

/* An empty array, or NULL. ovraDispose frees it with its storage, a bound handle included, but
 * never a borrowed buffer. With `forHost` not 0, detaching it yields a handle. */
OVRA_API Array1D* ovraSDKNewArray1D(int forHost);
OVRA_API Array2D* ovraSDKNewArray2D(int forHost);

/* Keep the leading elements, in linear order, and zero the new ones; a failure changes nothing.
 * Sizes are bytes. A borrowed buffer cannot grow. */
OVRA_API int ovraSDKResizeArray1D(Array1D* array, uint32_t elementSize, uint32_t count);
OVRA_API int ovraSDKResizeArray2D(Array2D* array, uint32_t cellSize, uint32_t rows,
                                  uint32_t columns);

OVRA_API int ovraSDKGetArray1DSize(const Array1D* array, uint32_t* count);
/* Either output may be NULL. */
OVRA_API int ovraSDKGetArray2DSize(const Array2D* array, uint32_t* rows, uint32_t* columns);

/* The elements, valid until the next resize; NULL when there are none. */
OVRA_API int ovraSDKGetArray1DPtr(Array1D* array, void** elements);
OVRA_API int ovraSDKGetArray2DPtr(Array2D* array, void** cells);
OVRA_API int ovraSDKGetConstArray1DPtr(const Array1D* array, const void** elements);
OVRA_API int ovraSDKGetConstArray2DPtr(const Array2D* array, const void** cells);

/* Make an empty array a view of a C caller's buffer. With `own` 0 the buffer is borrowed; else it
 * comes from malloc and is the array's from now on. After a failure the array is empty. */
OVRA_API int ovraSDK_QBX_PtrToArray1D(Array1D* array, void* elements, uint32_t count, uint32_t own);
OVRA_API int ovraSDK_QBX_PtrToArray2D(Array2D* array, void* cells, uint32_t rows, uint32_t columns,
                                      uint32_t own);
/* The same for a handle, whose elements in one dimension must start at byte 4. Detach the array
 * before disposing of it. */
OVRA_API int ovraSDK_GW_HandleToArray1D(Array1D* array, GWHandle handle);
OVRA_API int ovraSDK_GW_HandleToArray2D(Array2D* array, GWHandle handle);

/* Part the storage from the array, which is empty afterwards and still to be disposed of.
 * `*storage` becomes the buffer, the handle, or a block for ovraDispose. Outputs may be NULL. */
OVRA_API int ovraSDKDetach1D(Array1D* array, void** storage, uint32_t* count);
OVRA_API int ovraSDKDetach2D(Array2D* array, void** storage, uint32_t* rows, uint32_t* columns);

OVRA_END
