/*
 * Exposes the library's one- and two-dimensional arrays as C functions. Each body runs inside
 * CCall or CCallReturning, which turns its outcome into the caller's result. An array is created
 * empty, then resized or bound to a buffer or a handle, read through its size and pointer, and may
 * finally give up its storage by a detach. Creation for the host and binding to a handle run under
 * the host's thread tag.
 */
#include "frame/calls/export.h"
#include "frame/sdk/host_tag.h"
#include "platform/services/runtime/arrays.h"
#include "sdk/arrays.h"

namespace {

// The disposal function is a template argument, so each kind of array is adopted together with the
// function that frees it.
template <class Array, Status kNew(Array**), Status kDispose(Array*)>
CallerResult<Array> NewArrayForCaller(bool forHost) {
  Array* array;
  // For the host, just the creation runs under its tag; AsHost has set the tag back to C before
  // the array is adopted. A failure throws here, so the pointer is not read unless kNew succeeded.
  ThrowIfError(forHost ? AsHost([&] { return kNew(&array); }) : kNew(&array));
  return AdoptForCaller<kDispose>(array);
}

}  // namespace

// Any nonzero forHost counts as true, through the conversion to bool.
extern "C" Array1D* ovraSDKNewArray1D(int forHost) {
  return CCallReturning(
      77, {}, [&] { return NewArrayForCaller<Array1D, NewArray1D, DisposeArray1D>(forHost); });
}

extern "C" Array2D* ovraSDKNewArray2D(int forHost) {
  return CCallReturning(
      78, {}, [&] { return NewArrayForCaller<Array2D, NewArray2D, DisposeArray2D>(forHost); });
}

// For an array bound to a handle, the resize acts on the host's own elements: growing one from 2
// to 3 keeps the first two.
extern "C" int ovraSDKResizeArray1D(Array1D* array, uint32_t elementSize, uint32_t count) {
  return CCall(306, {}, [&] { return ResizeArray1D(array, elementSize, count); });
}

extern "C" int ovraSDKResizeArray2D(Array2D* array, uint32_t cellSize, uint32_t rows,
                                    uint32_t columns) {
  return CCall(309, {}, [&] { return ResizeArray2D(array, cellSize, rows, columns); });
}

extern "C" int ovraSDKGetArray1DSize(const Array1D* array, uint32_t* count) {
  return CCall(72, {}, [&] { return GetArray1DSize(array, count); });
}

extern "C" int ovraSDKGetArray2DSize(const Array2D* array, uint32_t* rows, uint32_t* columns) {
  return CCall(74, {}, [&] { return GetArray2DSize(array, rows, columns); });
}

extern "C" int ovraSDKGetArray1DPtr(Array1D* array, void** elements) {
  return CCall(71, {}, [&] { return GetArray1DPtr(array, elements); });
}

extern "C" int ovraSDKGetArray2DPtr(Array2D* array, void** cells) {
  return CCall(73, {}, [&] { return GetArray2DPtr(array, cells); });
}

extern "C" int ovraSDKGetConstArray1DPtr(const Array1D* array, const void** elements) {
  return CCall(75, {}, [&] { return GetConstArray1DPtr(array, elements); });
}

extern "C" int ovraSDKGetConstArray2DPtr(const Array2D* array, const void** cells) {
  return CCall(76, {}, [&] { return GetConstArray2DPtr(array, cells); });
}

// A binding that fails leaves its array empty by itself.

extern "C" int ovraSDK_QBX_PtrToArray1D(Array1D* array, void* elements, uint32_t count,
                                        uint32_t own) {
  // With own = 0 the buffer stays the caller's and must outlive the binding. Such an array cannot
  // grow past it: a resize from 2 to 3 elements fails with kCapacityExceeded.
  return CCall(61, {}, [&] { return QBX_PtrToArray1D_v2(array, elements, count, own); });
}

extern "C" int ovraSDK_QBX_PtrToArray2D(Array2D* array, void* cells, uint32_t rows,
                                        uint32_t columns, uint32_t own) {
  return CCall(62, {}, [&] { return QBX_PtrToArray2D_v2(array, cells, rows, columns, own); });
}

extern "C" int ovraSDK_GW_HandleToArray1D(Array1D* array, GWHandle handle) {
  // The inner status is returned through both lambdas, so a failed binding becomes the result of
  // the outer call.
  return CCall(65, {}, [&] { return AsHost([&] { return GW_HandleToArray1D(array, handle); }); });
}

extern "C" int ovraSDK_GW_HandleToArray2D(Array2D* array, GWHandle handle) {
  return CCall(66, {}, [&] { return AsHost([&] { return GW_HandleToArray2D(array, handle); }); });
}

extern "C" int ovraSDKDetach1D(Array1D* array, void** storage, uint32_t* count) {
  // Both output pointers may be null when the caller merely wants to end a binding to a handle.
  return CCall(373, {}, [&] { return Detach1D(array, storage, count); });
}

extern "C" int ovraSDKDetach2D(Array2D* array, void** storage, uint32_t* rows, uint32_t* columns) {
  // An array created for the host yields a handle here, which the caller then has to dispose of.
  return CCall(374, {}, [&] { return Detach2D(array, storage, rows, columns); });
}
