// Lets an engine work on a caller's arrays in place for the length of a scope.
//
//   HostElements<const PointFloat>(points)         a host list that is only read
//   CZRGWArray<float> distances(handle);           a host list; pass *distances to the engine
//   CZRGWArray2D<float> table(handle);             a host table
//   CZRGWDataType<ProfileReport> report(cluster);  a host record that holds lists
//   CallerElements(points, count)                  a C caller's list that is only read
//   CZRCArray<float> distances(buffer, count);     a C caller's buffer that is filled
//
// A record with nested arrays lists them:  auto Arrays() { return std::tie(name, points); }
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"

namespace zr::Detail {

template <class T>
inline constexpr bool kIsTypedArray = false;
template <class T>
inline constexpr bool kIsTypedArray<TypedArray1D<T>> = true;

template <class T>
concept HoldsArrays = kIsTypedArray<T> || requires(T value) {
  value.Arrays();
};

// Turns every handle in `value` into an array, outer ones first, and counts them.
template <class T>
void BindHandles(T& value, size_t& bound) {
  if constexpr (kIsTypedArray<T>) {
    using Element = typename T::value_type;
    ThrowIfError(
        GW_ChangeToInternalForm1D(reinterpret_cast<void**>(&value), kHostDataOffset<Element>));
    ++bound;
    if constexpr (HoldsArrays<Element>) {
      for (Element& element : value) BindHandles(element, bound);
    }
  } else {
    std::apply([&](auto&... fields) { (BindHandles(fields, bound), ...); }, value.Arrays());
  }
}

// Turns the first `bound` arrays back, counted in the same order.
template <class T>
void ReleaseHandles(T& value, size_t& bound) {
  if constexpr (kIsTypedArray<T>) {
    if (bound == 0) return;
    --bound;
    if constexpr (HoldsArrays<typename T::value_type>) {
      for (auto& element : value) ReleaseHandles(element, bound);
    }
    (void)ChangeToExternalForm1D(reinterpret_cast<void**>(&value));
  } else {
    std::apply([&](auto&... fields) { (ReleaseHandles(fields, bound), ...); }, value.Arrays());
  }
}

// Shows a host record as the engine's record T, which has typed arrays where the host has handles.
// The possibly new handles are written back at the end, also after a failure.
template <HoldsArrays T>
class CZRGWDataType {
 public:
  template <class HostRecord>
  explicit CZRGWDataType(HostRecord* record) : value_(reinterpret_cast<T*>(record)) {
    static_assert(sizeof(HostRecord) == sizeof(T));
    ThrowUnless(record, kNullPointer);
    size_t bound = 0;
    try {
      BindHandles(*value_, bound);
    } catch (...) {
      ReleaseHandles(*value_, bound);
      throw;
    }
  }
  ~CZRGWDataType() {
    size_t all = SIZE_MAX;
    ReleaseHandles(*value_, all);
  }
  CZRGWDataType(const CZRGWDataType&) = delete;

  T& operator*() const { return *value_; }
  T* operator->() const { return value_; }

 private:
  T* value_;
};

}  // namespace zr::Detail

using zr::Detail::CZRGWDataType;

template <class T>
class CZRGWArray {
 public:
  // A null handle reads as empty, and what is written to it is dropped.
  explicit CZRGWArray(GWHandle handle) : handle_(handle), dropped_(!handle), array_(&handle_) {}
  // A null handle in the slot is replaced by a new one when elements are written.
  explicit CZRGWArray(GWHandle* slot) : array_(slot) {}
  ~CZRGWArray() {
    if (!dropped_) return;
    std::destroy(array_->begin(), array_->end());
    (void)DisposeArray1DBytes(array_->get());
  }

  TypedArray1D<T>& operator*() const { return *array_; }
  TypedArray1D<T>* operator->() const { return &*array_; }

 private:
  GWHandle handle_ = nullptr;
  bool dropped_ = false;
  CZRGWDataType<TypedArray1D<T>> array_;
};

template <class T>
class CZRGWArray2D {
 public:
  // A null handle reads as empty, and what is written to it is dropped.
  explicit CZRGWArray2D(GWHandle handle) : bound_(handle) {
    if (bound_) ThrowIfError(GW_HandleToArray2D(array_.get(), handle));
  }
  ~CZRGWArray2D() {
    if (bound_) (void)Detach2D(array_.get(), nullptr, nullptr, nullptr);
  }
  CZRGWArray2D(const CZRGWArray2D&) = delete;

  TypedArray2D<T>& operator*() { return array_; }
  TypedArray2D<T>* operator->() { return &array_; }

 private:
  bool bound_;
  TypedArray2D<T> array_;
};

// A null pointer or a negative count gives an empty list.
template <class T>
std::span<T> CallerElements(T* elements, int64_t count) {
  return {elements, elements && count > 0 ? size_t(count) : 0};
}

// The array may shrink and grow again within the buffer; past it, it fails with kCapacityExceeded.
template <class T>
class CZRCArray {
 public:
  CZRCArray(T* buffer, int64_t count) {
    const uint32_t elements = Lumeno::CheckedCount(CallerElements(buffer, count).size());
    ThrowIfError(QBX_PtrToArray1D_v2(array_.get(), buffer, elements, /*own=*/false));
  }
  CZRCArray(const CZRCArray&) = delete;

  TypedArray1D<T>& operator*() { return array_; }
  TypedArray1D<T>* operator->() { return &array_; }

 private:
  TypedArray1D<T> array_;
};
