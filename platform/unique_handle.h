// Owns an object of a C library:  UniqueHandle<FILE, fclose>
#pragma once

#include <memory>

template <auto kRelease>
struct HandleReleaser {
  // Some functions take the pointer's address, to clear it.
  template <class T>
  void operator()(T* handle) const {
    if constexpr (requires { kRelease(handle); }) {
      (void)kRelease(handle);
    } else {
      (void)kRelease(&handle);
    }
  }
};

template <class T, auto kRelease>
using UniqueHandle = std::unique_ptr<T, HandleReleaser<kRelease>>;
