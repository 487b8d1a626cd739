// Lists and tables that reach callers. An engine fills one without knowing whether the storage is
// the library's, the host's or a C caller's (frame/objects/host_array.h binds those).
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "frame/calls/results.h"
#include "platform/host/handles.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/arrays.h"

namespace Lumeno {

inline uint32_t CheckedCount(size_t count) {
  ThrowUnless(count <= UINT32_MAX, kCountTooLarge);
  return uint32_t(count);
}

// One pointer, so that it can stand where a host record has a handle. Elements are moved as bytes
// when the storage moves: they are plain records, or records with further typed arrays.
// Any failure of a resize or copy leaves the array empty and is thrown.
template <class T>
class TypedArray1D {
 public:
  using value_type = T;

  TypedArray1D() { ThrowIfError(NewArray1D(&array_)); }
  explicit TypedArray1D(std::span<const T> elements) : TypedArray1D() { Assign(elements); }
  TypedArray1D(const TypedArray1D& other) : TypedArray1D() { CopyFrom(other); }
  // A bound array is copied, and assignment always copies, so that what is bound stays bound.
  TypedArray1D(TypedArray1D&& other) : TypedArray1D() {
    if (other.IsBound()) {
      CopyFrom(other);
    } else {
      std::swap(array_, other.array_);
    }
  }
  TypedArray1D& operator=(const TypedArray1D& other) { return CopyFrom(other), *this; }
  ~TypedArray1D() {
    std::destroy(begin(), end());
    (void)DisposeArray1D(array_);
  }

  // Without the terminator; null gives an empty array.
  static TypedArray1D FromCString(const char* text) requires std::is_same_v<T, char> {
    return TypedArray1D(std::string_view(text ? text : ""));
  }

  // Each access looks the storage up; a hot loop takes a std::span first.
  size_t size() const { return IsHostView() ? HostCount(handle()) : array_->count; }
  bool empty() const { return size() == 0; }
  T* data() { return Elements(); }
  const T* data() const { return Elements(); }
  T* begin() { return data(); }
  T* end() { return data() + size(); }
  const T* begin() const { return data(); }
  const T* end() const { return data() + size(); }
  T& operator[](size_t i) { return data()[i]; }
  const T& operator[](size_t i) const { return data()[i]; }
  Array1D* get() { return array_; }
  const Array1D* get() const { return array_; }

  // New elements are those of T(), which is zero for plain ones.
  void Resize(size_t count) {
    size_t alive = size();
    if (count == alive) return;
    try {
      while (!std::is_trivially_destructible_v<T> && alive > count)
        std::destroy_at(data() + --alive);
      ThrowIfError(ResizeStorage(CheckedCount(count)));
      if constexpr (!std::is_trivially_default_constructible_v<T>) {
        for (; alive < count; ++alive) new (data() + alive) T();
      }
    } catch (...) {
      std::destroy_n(data(), alive);
      (void)ResizeStorage(0);
      throw;
    }
  }
  void Reset() { Resize(0); }

  // `elements` must lie outside this array.
  void Assign(std::span<const T> elements) {
    Resize(elements.size());
    try {
      std::copy(elements.begin(), elements.end(), data());
    } catch (...) {
      Reset();
      throw;
    }
  }
  void CopyFrom(const TypedArray1D& other) {
    if (this != &other) Assign(other);
  }
  void Append(T element) {
    if (std::is_trivially_copyable_v<T> && HasRoom()) {
      new (static_cast<T*>(array_->storage) + array_->count++) T(std::move(element));
      return;
    }
    Resize(size() + 1);
    end()[-1] = std::move(element);
  }

  // Hands the elements to a C caller, never null; own storage goes without a copy.
  template <class Count = int32_t>
  CallerResult<T> DetachToCaller(Count* count = nullptr) requires std::is_trivially_copyable_v<T> {
    SetIfGiven(count, size());
    if (empty() || IsBound()) return CopyToCaller(std::span<const T>(*this));
    CallerResult<T> elements(data());
    (void)Detach1D(array_, nullptr, nullptr);
    return elements;
  }

 private:
  bool IsHostView() const { return array_->count == kHostView; }
  bool IsBound() const { return IsHostView() || array_->callersBuffer; }
  bool HasRoom() const {
    const size_t next = size_t{array_->count} + 1;
    return next < kHostView && next * sizeof(T) <= array_->capacity;
  }
  GWHandle handle() const { return static_cast<GWHandle>(array_->storage); }
  T* Elements() const {
    return IsHostView() ? HostElements<T>(handle()).data() : static_cast<T*>(array_->storage);
  }
  Status ResizeStorage(uint32_t count) {
    // Small elements are padded to the alignment of the count before them.
    constexpr size_t kBlockSize = kHostDataOffset<T> + std::max<size_t>(sizeof(T), 4);
    return ResizeArray1D_v2(array_, sizeof(T), kBlockSize, count);
  }

  Array1D* array_ = nullptr;
};

// Plain cells, row after row.
template <class T>
class TypedArray2D {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  TypedArray2D() { ThrowIfError(NewArray2D(&array_)); }
  TypedArray2D(const TypedArray2D& other) : TypedArray2D() { *this = other; }
  TypedArray2D(TypedArray2D&& other) : TypedArray2D() {
    if (other.IsBound()) {
      *this = other;
    } else {
      std::swap(array_, other.array_);
    }
  }
  TypedArray2D& operator=(const TypedArray2D& other) {
    if (this != &other) AssignFrom(other.data(), other.rows(), other.columns());
    return *this;
  }
  ~TypedArray2D() { (void)DisposeArray2D(array_); }

  size_t rows() const { return Sizes().first; }
  size_t columns() const { return Sizes().second; }
  size_t size() const { return rows() * columns(); }
  bool empty() const { return size() == 0; }
  T* data() { return Cells(); }
  const T* data() const { return Cells(); }
  Plane<T> plane() { return CellsAsPlane(); }
  Plane<const T> plane() const { return CellsAsPlane(); }
  Array2D* get() { return array_; }
  const Array2D* get() const { return array_; }

  // Keeps the leading cells in linear order, without moving rows, and zeroes the others.
  void Resize(size_t rows, size_t columns) {
    try {
      ThrowIfError(ResizeArray2D(array_, sizeof(T), CheckedCount(rows), CheckedCount(columns)));
    } catch (...) {
      Reset();
      throw;
    }
  }
  void Reset() { (void)ResizeArray2D(array_, sizeof(T), 0, 0); }
  void AssignFrom(const T* cells, size_t rows, size_t columns) {
    Resize(rows, columns);
    std::copy_n(cells, size(), data());
  }

  // As for TypedArray1D; read the sizes first.
  CallerResult<T> DetachToCaller() {
    if (empty() || IsBound()) return CopyToCaller(std::span<const T>(data(), size()));
    CallerResult<T> cells(data());
    (void)Detach2D(array_, nullptr, nullptr, nullptr);
    return cells;
  }

 private:
  bool IsBound() const { return array_->rows == kHostView || array_->callersBuffer; }
  std::pair<uint32_t, uint32_t> Sizes() const {
    std::pair<uint32_t, uint32_t> sizes;
    (void)GetArray2DSize(array_, &sizes.first, &sizes.second);
    return sizes;
  }
  T* Cells() const {
    void* cells = nullptr;
    (void)GetArray2DPtr(array_, &cells);
    return static_cast<T*>(cells);
  }
  Plane<T> CellsAsPlane() const {
    const auto [height, width] = Sizes();
    ThrowUnless(height <= INT32_MAX && width <= INT32_MAX, kCountTooLarge);
    return {Cells(), width, int(width), int(height)};
  }

  Array2D* array_ = nullptr;
};

}  // namespace Lumeno

using Lumeno::TypedArray1D;
using Lumeno::TypedArray2D;
