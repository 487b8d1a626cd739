/*
 * Keeps one process-wide table from class identifier to factory and makes objects through it.
 * ZRLumenoCreateInstance answers the registrar's own class directly; for another class it looks up
 * the factory and lets that make the object. The mutex guards just the table: CreateInstance and
 * Release of a factory run with it free, as their code may come back to the registrar and a thread
 * cannot lock a std::mutex twice.
 */
#include "platform/services/attachments/component.h"

#include <map>
#include <mutex>

#include "platform/services/runtime/address_map.h"

namespace {

// Lives as long as the process, so its references need no count.
class Registrar final : public IExtraInfoClassRegistrar {
 public:
  HRESULT QueryInterface(const GUID& interfaceId, void** out) override {
    if (!out) return E_POINTER;
    const bool known = interfaceId == kInterfaceId || interfaceId == IUnknown::kInterfaceId;
    *out = known ? this : nullptr;
    return known ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() override { return 2; }
  uint32_t Release() override { return 1; }

  HRESULT RegisterClassFactory(const GUID& classId, IClassFactory* factory) override {
    if (!factory) return E_POINTER;
    ComPtr<IClassFactory> held(factory);  // the replaced one is released after the mutex
    const std::lock_guard lock(mutex_);
    return StatusOf([&] { std::swap(factories_[classId], held); }) ? E_OUTOFMEMORY : S_OK;
  }
  HRESULT Unused() override { return E_NOTIMPL; }
  HRESULT RevokeClassFactory(const GUID& classId) override {
    // Declared before the lock and so destroyed after the unlock; an unknown class leaves it
    // empty.
    Factories::node_type revoked;
    const std::lock_guard lock(mutex_);
    revoked = factories_.extract(classId);
    return S_OK;
  }

  // The copy takes its reference under the mutex, so a class revoked right afterwards still leaves
  // the caller a live factory.
  ComPtr<IClassFactory> FactoryOf(const GUID& classId) {
    const std::lock_guard lock(mutex_);
    const auto entry = factories_.find(classId);
    return entry == factories_.end() ? ComPtr<IClassFactory>() : entry->second;
  }

 private:
  using Factories = std::map<GUID, ComPtr<IClassFactory>>;

  std::mutex mutex_;
  Factories factories_;
};

// Never destroyed: classes are still revoked while the process ends.
Registrar& TheRegistrar() { return Immortal<Registrar>(); }

}  // namespace

Status StatusOfResult(HRESULT result) {
  const auto upperHalf = [](int32_t code) { return uint32_t(code) >> 16; };
  if (result >= 0) return kSuccess;
  // For example, the upper half of E_OUTOFMEMORY, 0x8007000E, is 0x8007.
  if (upperHalf(result) == upperHalf(kGeneralFailure)) return Status(result);
  return result == E_OUTOFMEMORY ? kOutOfMemory : kGeneralFailure;
}

HRESULT ZRLumenoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& interfaceId,
                               void** out) {
  // Cleared first, since an unknown class or a refused outer returns without writing it.
  if (out) *out = nullptr;
  if (classId == CLSID_ExtraInfoClassRegistrar) {
    return outer ? CLASS_E_NOAGGREGATION : TheRegistrar().QueryInterface(interfaceId, out);
  }
  const ComPtr<IClassFactory> factory = TheRegistrar().FactoryOf(classId);
  return factory ? factory->CreateInstance(outer, interfaceId, out) : REGDB_E_CLASSNOTREG;
}
