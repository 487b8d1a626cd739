// The counting and the interface lookup of component classes.
#pragma once

#include <atomic>

#include "platform/services/attachments/component.h"

namespace Lumeno {
class PropertyExchange;
}

// The interface of sessions, which are stored inside another object's block.
struct IPropertyExchange : IUnknown {
  static constexpr GUID kInterfaceId = MakeGuid("05FF47AD-0264-49CC-96CB-6E38A5C65681");

  virtual void Exchange(Lumeno::PropertyExchange& exchange) = 0;
};

// Base of a class that implements these interfaces; the first one also answers IUnknown. Objects
// live on the heap and start without a reference. Only the counting is thread-safe.
template <class First, class... Others>
class CZRComObject : public First, public Others... {
 public:
  HRESULT QueryInterface(const GUID& interfaceId, void** out) override {
    if (!out) return E_POINTER;
    const std::pair<GUID, void*> interfaces[] = {
        {IUnknown::kInterfaceId, static_cast<First*>(this)},
        {First::kInterfaceId, static_cast<First*>(this)},
        {Others::kInterfaceId, static_cast<Others*>(this)}...};
    for (const auto& [id, object] : interfaces) {
      if (id != interfaceId) continue;
      AddRef();
      *out = object;
      return S_OK;
    }
    *out = nullptr;
    return E_NOINTERFACE;
  }

  uint32_t AddRef() final { return ++references_; }

  uint32_t Release() final {
    const uint32_t left = --references_;
    if (left == 0) {
      references_ = 1;  // a reference taken and dropped by a destructor must not start over
      delete this;
    }
    return left;
  }

 protected:
  virtual ~CZRComObject() = default;

 private:
  std::atomic<uint32_t> references_ = 0;
};

template <class T, class... Arguments>
ComPtr<T> NewComObject(Arguments&&... arguments) {
  return ComPtr<T>(new T(std::forward<Arguments>(arguments)...));
}
