// Reference-counted objects that are made by class identifier and used through interfaces.
#pragma once

#include <compare>
#include <cstdint>
#include <utility>

#include "platform/services/runtime/status.h"

// Stored in this order, the integers little-endian.
struct GUID {
  uint32_t d1;
  uint16_t d2, d3;
  uint8_t d4[8];

  friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};

// From the form "01234567-89AB-CDEF-0123-456789ABCDEF".
consteval GUID MakeGuid(const char (&text)[37]) {
  const auto hex = [&](int first, int digits) {
    uint32_t value = 0;
    for (int i = first; i < first + digits; ++i) {
      if (text[i] < '0' || text[i] > 'F') throw "not an upper-case hexadecimal digit";
      value = value * 16 + uint32_t(text[i] <= '9' ? text[i] - '0' : text[i] - 'A' + 10);
    }
    return value;
  };
  GUID id{hex(0, 8), uint16_t(hex(9, 4)), uint16_t(hex(14, 4)), {}};
  for (int i = 0; i < 8; ++i) id.d4[i] = uint8_t(hex(i < 2 ? 19 + 2 * i : 20 + 2 * i, 2));
  return id;
}

// Negative on failure. Library codes travel in it unchanged.
using HRESULT = int32_t;
inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
inline constexpr HRESULT E_POINTER = HRESULT(0x80004003);
inline constexpr HRESULT E_FAIL = HRESULT(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = HRESULT(0x80040110);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = HRESULT(0x80040154);

// Most library codes share their upper half with kGeneralFailure, and stay as they are; any other
// failure is kOutOfMemory or kGeneralFailure.
Status StatusOfResult(HRESULT result);
inline void ThrowIfFailed(HRESULT result) { ThrowIfError(StatusOfResult(result)); }

// Other libraries implement these interfaces too: the order of the methods is fixed, and
// sdk/user_data.h repeats it for C.
struct IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("00000000-0000-0000-C000-000000000046");

  // `*out` gets a reference of its own, or null.
  virtual HRESULT QueryInterface(const GUID& interfaceId, void** out) = 0;
  // Both return the new count. The object destroys itself at 0.
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;

 protected:
  ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("00000001-0000-0000-C000-000000000046");

  virtual HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) = 0;
  virtual HRESULT LockServer(int32_t lock) = 0;
};

inline constexpr GUID CLSID_ExtraInfoClassRegistrar =
    MakeGuid("89783C56-7707-4134-25BE-078400B40784");

struct IExtraInfoClassRegistrar : IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("F6277CB1-656B-4526-5481-831B759B831B");

  // Takes a reference; replaces an earlier factory of the class.
  virtual HRESULT RegisterClassFactory(const GUID& classId, IClassFactory* factory) = 0;
  virtual HRESULT Unused() = 0;
  // An unknown class is no failure.
  virtual HRESULT RevokeClassFactory(const GUID& classId) = 0;
};

// Makes an object of a registered class, or gives the registrar. Any thread may call it.
HRESULT ZRLumenoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& interfaceId,
                               void** out);

// Holds one reference.
template <class T>
class ComPtr {
 public:
  ComPtr() = default;
  explicit ComPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(other.Detach()) {}
  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~ComPtr() {
    if (object_) object_->Release();
  }

  // Takes over a reference that the caller holds.
  static ComPtr Adopt(T* object) {
    ComPtr pointer;
    pointer.object_ = object;
    return pointer;
  }
  T* Detach() { return std::exchange(object_, nullptr); }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

  // Empty when the object does not answer that interface.
  template <class Interface>
  ComPtr<Interface> As() const {
    void* answer = nullptr;
    if (object_->QueryInterface(Interface::kInterfaceId, &answer) < 0) return {};
    return ComPtr<Interface>::Adopt(static_cast<Interface*>(answer));
  }

 private:
  T* object_ = nullptr;
};

// ZRLumenoCreateInstance that throws its failure.
template <class Interface>
ComPtr<Interface> CreateComponent(const GUID& classId) {
  void* object = nullptr;
  ThrowIfFailed(ZRLumenoCreateInstance(classId, nullptr, Interface::kInterfaceId, &object));
  return ComPtr<Interface>::Adopt(static_cast<Interface*>(object));
}
