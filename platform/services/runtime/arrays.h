// Untyped arrays whose storage is their own, a C caller's buffer or a block of the host.
// Most library code uses them through frame/objects/typed_array.h.
#pragma once

#include <cstdint>
#include <span>

#include "gw/types.h"
#include "platform/services/runtime/status.h"

inline constexpr uint32_t kHostView = 0xFFFFFFFF;

// Private callers pass this record by address: its size is fixed.
struct Array1D {
  void* storage = nullptr;   // an AllocateMemory block, a caller's buffer or a host handle
  uint32_t count = 0;        // kHostView: `storage` is a handle, whose block holds the count
  uint32_t elementSize = 0;  // of the last resize; 0 when unknown
  uint16_t dataOffset = 4;   // of the elements in a host block: 4 or 8
  bool callersBuffer = false;
  bool madeForHost = false;  // under the host's thread tag: Detach1D then yields a handle
  uint32_t reserved = 0;
  uint64_t capacity = 0;  // bytes
};
static_assert(sizeof(Array1D) == 32);

struct Array2D {
  void* storage = nullptr;
  uint32_t rows = 0;  // kHostView: `storage` is a handle, whose block holds both sizes
  uint32_t columns = 0;
  uint32_t cellSize = 0;
  bool callersBuffer = false;
  bool madeForHost = false;
  uint64_t capacity = 0;
};

Status NewArray1D(Array1D** out);
// Frees the record and its storage, a host handle included, but never a caller's buffer.
Status DisposeArray1D(Array1D* array);
// The same pair for a record that lives elsewhere.
Status InitArray1D(Array1D* array);
Status DisposeArray1DBytes(Array1D* array);
Status GetArray1DSize(const Array1D* array, uint32_t* count);
// Stable until the next resize; null for an empty array.
Status GetArray1DPtr(Array1D* array, void** out);
Status GetConstArray1DPtr(const Array1D* array, const void** out);
// Keeps the leading elements and zeroes new ones; a failure changes nothing. `blockSize` is the
// size of a host block of one element, which tells the elements' alignment.
Status ResizeArray1D_v2(Array1D* array, uint32_t elementSize, uint32_t blockSize, uint32_t count);
Status ResizeArray1D(Array1D* array, uint32_t elementSize, uint32_t count);
// Parts the storage from the record, which is empty afterwards. Either output may be null.
Status Detach1D(Array1D* array, void** out, uint32_t* count);

// Typed access for the services themselves. Both throw.
template <class T>
std::span<const T> ElementsOf(const Array1D* array) {
  const void* elements;
  uint32_t count;
  ThrowIfError(GetConstArray1DPtr(array, &elements));
  ThrowIfError(GetArray1DSize(array, &count));
  return {static_cast<const T*>(elements), count};
}
template <class T>
T* ResizedElements(Array1D* array, size_t count) {
  ThrowUnless(count <= UINT32_MAX, kCountTooLarge);
  constexpr uint32_t kBlockSize = sizeof(T) + (alignof(T) > 4 ? 8 : 4);
  void* elements;
  ThrowIfError(ResizeArray1D_v2(array, sizeof(T), kBlockSize, uint32_t(count)));
  ThrowIfError(GetArray1DPtr(array, &elements));
  return static_cast<T*>(elements);
}

// The same functions in two dimensions. A resize keeps the leading cells in linear order.
Status NewArray2D(Array2D** out);
Status DisposeArray2D(Array2D* array);
Status DisposeArray2DBytes(Array2D* array);
Status GetArray2DSize(const Array2D* array, uint32_t* rows, uint32_t* columns);
Status GetArray2DPtr(Array2D* array, void** out);
Status GetConstArray2DPtr(const Array2D* array, const void** out);
Status ResizeArray2D(Array2D* array, uint32_t cellSize, uint32_t rows, uint32_t columns);
Status CloneArray2D(Array2D* to, const Array2D* from, uint32_t cellSize);
Status Detach2D(Array2D* array, void** out, uint32_t* rows, uint32_t* columns);

// Make the record a view, whatever it held before; Detach ends the view.
Status GW_HandleToArray1D(Array1D* array, GWHandle handle);
Status GW_HandleToArray2D(Array2D* array, GWHandle handle);
// Without `own` the buffer is never freed or moved, and growing past it is kCapacityExceeded.
Status QBX_PtrToArray1D_v2(Array1D* array, void* data, uint32_t count, bool own);
Status QBX_PtrToArray2D_v2(Array2D* array, void* data, uint32_t rows, uint32_t columns, bool own);

// Makes `*array` a view of the handle, which may be null; a null `*array` becomes a new record.
Status GW_ChangeHandleToArray1DUsing1DModel(Array1D** array, GWHandle handle);
// Turns the handle in a field of a host record into an Array1D* that views it.
Status ChangeToInternalForm1D(void** field);
// The same for elements that start at `dataOffset` of the host's block.
Status GW_ChangeToInternalForm1D(void** field, uint16_t dataOffset = 4);
// Back: frees the Array1D, whichever storage it has, and always leaves a handle or null.
Status ChangeToExternalForm1D(void** field);

// Replaces a host string's content; a null handle is created.
Status GW_SetString_v2(const void* bytes, uint32_t length, GWHandle* string);
