// What the graphical environment would pass to a GW_ function.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <vector>

#include "platform/host/handles.h"

// Owns a host array of plain elements and converts to its handle.
template <class T>
class HostArray {
 public:
  HostArray(std::initializer_list<T> elements = {}) : HostArray(std::vector<T>(elements)) {}
  explicit HostArray(const std::vector<T>& elements)
      : handle_(NewHandle(kHostDataOffset<T> + elements.size() * sizeof(T))) {
    *reinterpret_cast<uint32_t*>(*handle_) = uint32_t(elements.size());
    std::ranges::copy(elements, HostElements<T>(handle_).begin());
  }
  ~HostArray() { DisposeHandle(handle_); }
  HostArray(const HostArray&) = delete;

  operator GWHandle() const { return handle_; }
  GWHandle* slot() { return &handle_; }
  std::vector<T> elements() const {
    const auto all = HostElements<T>(handle_);
    return {all.begin(), all.end()};
  }

 private:
  GWHandle handle_;
};

inline HostArray<char> HostText(std::string_view text) {
  return HostArray<char>(std::vector<char>(text.begin(), text.end()));
}

template <class T>
class HostArray2D {
 public:
  explicit HostArray2D(uint32_t rows = 0, uint32_t columns = 0, const std::vector<T>& cells = {})
      : handle_(NewHandle(8 + size_t{rows} * columns * sizeof(T))) {
    sizes()[0] = rows;
    sizes()[1] = columns;
    std::ranges::copy(cells, data());
  }
  ~HostArray2D() { DisposeHandle(handle_); }
  HostArray2D(const HostArray2D&) = delete;

  operator GWHandle() const { return handle_; }
  uint32_t rows() const { return sizes()[0]; }
  uint32_t columns() const { return sizes()[1]; }
  std::vector<T> cells() const { return {data(), data() + size_t{rows()} * columns()}; }

 private:
  uint32_t* sizes() const { return reinterpret_cast<uint32_t*>(*handle_); }
  T* data() const { return reinterpret_cast<T*>(*handle_ + 8); }

  GWHandle handle_;
};

// An error cluster:  GW_Inverse(..., &error);  EXPECT_EQ(error.Take(), kSuccess);
struct HostError : GW_Error_struct {
  HostError() : GW_Error_struct{} {}
  ~HostError() { DisposeHandle(source); }
  HostError(const HostError&) = delete;

  // The reported code; the cluster is then clear for the next call.
  Status Take() {
    const Status reported = status ? Status(code) : kSuccess;
    status = 0;
    code = 0;
    return reported;
  }
};
