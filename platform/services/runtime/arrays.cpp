#include "platform/services/runtime/arrays.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "platform/host/handles.h"
#include "platform/services/runtime/memory.h"
#include "platform/services/runtime/threads.h"

// The templates serve both kinds of array; these overloads say how the kinds differ.
namespace {

struct Shape {
  uint32_t rows = 0, columns = 0;  // a one-dimensional array is a column
  uint64_t count() const { return uint64_t{rows} * columns; }
};

bool IsHostView(const Array1D& array) { return array.count == kHostView; }
bool IsHostView(const Array2D& array) { return array.rows == kHostView; }
size_t DataOffset(const Array1D& array) { return array.dataOffset; }
size_t DataOffset(const Array2D&) { return 8; }
uint32_t& ItemSize(Array1D& array) { return array.elementSize; }
uint32_t& ItemSize(Array2D& array) { return array.cellSize; }
GWHandle HandleOf(const auto& array) { return static_cast<GWHandle>(array.storage); }

uint32_t* HostSizes(const auto& array) {
  return array.storage ? reinterpret_cast<uint32_t*>(*HandleOf(array)) : nullptr;
}

Shape ShapeOf(const Array1D& array) {
  return {IsHostView(array) ? HostCount(HandleOf(array)) : array.count, 1};
}
Shape ShapeOf(const Array2D& array) {
  if (!IsHostView(array)) return {array.rows, array.columns};
  const uint32_t* sizes = HostSizes(array);
  return sizes ? Shape{sizes[0], sizes[1]} : Shape{};
}

void SetShape(Array1D& array, Shape shape) {
  uint32_t& count = IsHostView(array) ? *HostSizes(array) : array.count;
  count = shape.rows;
}
void SetShape(Array2D& array, Shape shape) {
  const bool isHostView = IsHostView(array);
  uint32_t& rows = isHostView ? HostSizes(array)[0] : array.rows;
  uint32_t& columns = isHostView ? HostSizes(array)[1] : array.columns;
  rows = shape.rows;
  columns = shape.columns;
}

void ViewHandle(Array1D& array, GWHandle handle) { array = {handle, kHostView}; }
void ViewHandle(Array2D& array, GWHandle handle) { array = {handle, kHostView}; }

uint8_t* ItemsOf(const auto& array) {
  if (ShapeOf(array).count() == 0) return nullptr;
  return IsHostView(array) ? *HandleOf(array) + DataOffset(array)
                           : static_cast<uint8_t*>(array.storage);
}

// Leaves the storage to whoever has its address.
template <class Array>
void Abandon(Array& array) {
  array = {.madeForHost = array.madeForHost};
}

template <class Array>
Status Init(Array* array) {
  if (!array) return kNullPointer;
  *array = {.madeForHost = GetThreadCore() == ThreadTag::kHost};
  return kSuccess;
}

template <class Array>
Status New(Array** out) {
  void* record = nullptr;
  if (!out) return kNullPointer;
  const Status status = AllocateMemory(&record, sizeof(Array));
  *out = record ? new (record) Array : nullptr;
  return record ? Init(*out) : status;
}

Status DisposeBytes(auto* array) {
  if (!array) return kNullPointer;
  if (IsHostView(*array)) {
    DisposeHandle(HandleOf(*array));
  } else if (!array->callersBuffer) {
    (void)DisposeMemory(array->storage);
  }
  Abandon(*array);
  return kSuccess;
}

Status Dispose(auto* array) {
  if (!array) return kSuccess;
  ForgetDisposeProc(array);
  (void)DisposeBytes(array);
  return DisposeMemory(array);
}

Status GetItems(const auto* array, auto** out) {
  if (!array || !out) return kNullPointer;
  *out = ItemsOf(*array);
  return kSuccess;
}

Status FitHostBlock(auto& array, uint64_t bytes) {
  if (array.storage) return ResizeHandle(HandleOf(array), DataOffset(array) + bytes);
  array.storage = NewHandle(DataOffset(array) + bytes);
  return array.storage ? kSuccess : kOutOfMemory;
}

// Grows by at least a half if it can, so that appending one by one takes linear time.
Status FitOwnBlock(auto& array, uint64_t bytes) {
  if (bytes == 0) {
    array.capacity = 0;
    return DisposeMemory(std::exchange(array.storage, nullptr));
  }
  if (bytes <= array.capacity) return kSuccess;
  for (const uint64_t capacity : {std::max(bytes, array.capacity + array.capacity / 2), bytes}) {
    if (ReallocateMemory(&array.storage, capacity) != kSuccess) continue;
    array.capacity = capacity;
    return kSuccess;
  }
  return kOutOfMemory;
}

Status FitStorage(auto& array, uint64_t bytes) {
  if (IsHostView(array)) return FitHostBlock(array, bytes);
  if (array.callersBuffer) return bytes <= array.capacity ? kSuccess : kCapacityExceeded;
  return FitOwnBlock(array, bytes);
}

Status Resize(auto* array, uint32_t itemSize, Shape shape) {
  if (!array) return kNullPointer;
  if (shape.rows == kHostView) return kCountTooLarge;
  int64_t bytes;
  if (__builtin_mul_overflow(shape.count(), itemSize, &bytes)) return kOutOfMemory;
  // Bound storage learns the size of its items, and so its capacity, from the first resize.
  const uint32_t oldItemSize = ItemSize(*array) ? ItemSize(*array) : itemSize;
  const uint64_t oldBytes = ShapeOf(*array).count() * oldItemSize;
  array->capacity = std::max(array->capacity, oldBytes);
  if (const Status status = FitStorage(*array, bytes)) return status;
  SetShape(*array, shape);
  ItemSize(*array) = itemSize;
  if (uint64_t(bytes) > oldBytes) std::memset(ItemsOf(*array) + oldBytes, 0, bytes - oldBytes);
  return kSuccess;
}

template <class Array>
Status Clone(Array* to, const Array* from, uint32_t itemSize) {
  if (!to || !from) return kNullPointer;
  if (to == from) return kSuccess;
  const Shape shape = ShapeOf(*from);
  if (const Status status = Resize(to, itemSize, shape)) return status;
  if (const size_t bytes = shape.count() * itemSize) {
    std::memmove(ItemsOf(*to), ItemsOf(*from), bytes);
  }
  return kSuccess;
}

template <class Array>
Status MoveToHost(Array& array) {
  if (IsHostView(array)) return kSuccess;
  Array view;
  ViewHandle(view, nullptr);
  if constexpr (std::is_same_v<Array, Array1D>) view.dataOffset = array.dataOffset;
  if (const Status status = Clone(&view, &array, ItemSize(array))) return status;
  (void)DisposeBytes(&array);
  view.madeForHost = array.madeForHost;
  array = view;
  return kSuccess;
}

Status Detach(auto* array, void** out, uint32_t* rows, uint32_t* columns) {
  if (!array) return kNullPointer;
  if (out && array->madeForHost) {
    if (const Status status = MoveToHost(*array)) return status;
  }
  if (out) *out = array->storage;
  if (rows) *rows = ShapeOf(*array).rows;
  if (columns) *columns = ShapeOf(*array).columns;
  Abandon(*array);
  return kSuccess;
}

Status BindHandle(auto* array, GWHandle handle) {
  if (!array) return kNullPointer;
  ViewHandle(*array, handle);
  return kSuccess;
}

Status BindBuffer(auto* array, void* data, Shape shape, bool own) {
  if (!array) return kNullPointer;
  *array = {};
  if (!data && shape.count() > 0) return kNullPointer;
  if (shape.rows == kHostView) return kCountTooLarge;
  array->storage = data;
  array->callersBuffer = !own;
  SetShape(*array, shape);
  return kSuccess;
}

}  // namespace

Status NewArray1D(Array1D** out) { return New(out); }
Status DisposeArray1D(Array1D* array) { return Dispose(array); }
Status InitArray1D(Array1D* array) { return Init(array); }
Status DisposeArray1DBytes(Array1D* array) { return DisposeBytes(array); }
Status GetArray1DPtr(Array1D* array, void** out) { return GetItems(array, out); }
Status GetConstArray1DPtr(const Array1D* array, const void** out) { return GetItems(array, out); }

Status GetArray1DSize(const Array1D* array, uint32_t* count) {
  if (!array || !count) return kNullPointer;
  *count = ShapeOf(*array).rows;
  return kSuccess;
}

Status ResizeArray1D_v2(Array1D* array, uint32_t elementSize, uint32_t blockSize, uint32_t count) {
  if (array) array->dataOffset = blockSize - elementSize == 8 ? 8 : 4;
  return ResizeArray1D(array, elementSize, count);
}

Status ResizeArray1D(Array1D* array, uint32_t elementSize, uint32_t count) {
  return Resize(array, elementSize, {count, 1});
}

Status Detach1D(Array1D* array, void** out, uint32_t* count) {
  return Detach(array, out, count, nullptr);
}

Status NewArray2D(Array2D** out) { return New(out); }
Status DisposeArray2D(Array2D* array) { return Dispose(array); }
Status DisposeArray2DBytes(Array2D* array) { return DisposeBytes(array); }
Status GetArray2DPtr(Array2D* array, void** out) { return GetItems(array, out); }
Status GetConstArray2DPtr(const Array2D* array, const void** out) { return GetItems(array, out); }

Status GetArray2DSize(const Array2D* array, uint32_t* rows, uint32_t* columns) {
  if (!array) return kNullPointer;
  if (rows) *rows = ShapeOf(*array).rows;
  if (columns) *columns = ShapeOf(*array).columns;
  return kSuccess;
}

Status ResizeArray2D(Array2D* array, uint32_t cellSize, uint32_t rows, uint32_t columns) {
  return Resize(array, cellSize, {rows, columns});
}

Status CloneArray2D(Array2D* to, const Array2D* from, uint32_t cellSize) {
  return Clone(to, from, cellSize);
}

Status Detach2D(Array2D* array, void** out, uint32_t* rows, uint32_t* columns) {
  return Detach(array, out, rows, columns);
}

Status GW_HandleToArray1D(Array1D* array, GWHandle handle) { return BindHandle(array, handle); }
Status GW_HandleToArray2D(Array2D* array, GWHandle handle) { return BindHandle(array, handle); }

Status QBX_PtrToArray1D_v2(Array1D* array, void* data, uint32_t count, bool own) {
  return BindBuffer(array, data, {count, 1}, own);
}

Status QBX_PtrToArray2D_v2(Array2D* array, void* data, uint32_t rows, uint32_t columns, bool own) {
  return BindBuffer(array, data, {rows, columns}, own);
}

Status GW_ChangeHandleToArray1DUsing1DModel(Array1D** array, GWHandle handle) {
  if (!array) return kNullPointer;
  if (const Status status = *array ? kSuccess : NewArray1D(array)) return status;
  ViewHandle(**array, handle);
  return kSuccess;
}

Status ChangeToInternalForm1D(void** field) {
  Array1D* array = nullptr;
  if (!field) return kNullPointer;
  const Status status = GW_ChangeHandleToArray1DUsing1DModel(&array, static_cast<GWHandle>(*field));
  if (status == kSuccess) *field = array;
  return status;
}

Status GW_ChangeToInternalForm1D(void** field, uint16_t dataOffset) {
  const Status status = ChangeToInternalForm1D(field);
  if (status == kSuccess) static_cast<Array1D*>(*field)->dataOffset = dataOffset;
  return status;
}

Status ChangeToExternalForm1D(void** field) {
  if (!field) return kNullPointer;
  auto* array = static_cast<Array1D*>(std::exchange(*field, nullptr));
  if (!array) return kSuccess;
  const Status status = array->storage ? MoveToHost(*array) : kSuccess;
  if (IsHostView(*array)) *field = std::exchange(array->storage, nullptr);
  (void)DisposeArray1D(array);
  return status;
}

Status GW_SetString_v2(const void* bytes, uint32_t length, GWHandle* string) {
  Array1D text, view;
  if (!string) return kNullPointer;
  if (const Status status = BindBuffer(&text, const_cast<void*>(bytes), {length, 1}, false)) {
    return status;
  }
  ViewHandle(view, *string);
  const Status status = Clone(&view, &text, 1);
  *string = HandleOf(view);
  return status;
}
