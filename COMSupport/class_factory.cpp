/*
 * Gives each class description a factory object and hands it to the registrar, or revokes it there
 * by identifier. Whatever is thrown while a factory makes an object or is itself being made
 * becomes an HRESULT here, so that no exception crosses a component call.
 */
#include "COMSupport/class_factory.h"

namespace {

class CZRLumenoClassFactory final : public CZRComObject<IClassFactory> {
 public:
  explicit CZRLumenoClassFactory(const ComClass& made) : made_(made) {}

  HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    try {
      return made_.create(interfaceId, out);
    } catch (...) {
      return E_OUTOFMEMORY;
    }
  }
  HRESULT LockServer(int32_t) override { return E_NOTIMPL; }

 private:
  ComClass made_;
};

HRESULT Register(IExtraInfoClassRegistrar& registrar, const ComClass& made) try {
  // The temporary pointer drops its reference when this statement ends, so the factory lives on
  // only through a reference that the registrar took.
  return registrar.RegisterClassFactory(made.id, NewComObject<CZRLumenoClassFactory>(made).get());
} catch (...) {
  return E_OUTOFMEMORY;
}

}  // namespace

HRESULT RegisterClassFactories(std::span<const ComClass> classes, bool registering) {
  using Registrar = IExtraInfoClassRegistrar;
  void* created = nullptr;
  HRESULT result = ZRLumenoCreateInstance(CLSID_ExtraInfoClassRegistrar, nullptr,
                                          Registrar::kInterfaceId, &created);
  const auto registrar = ComPtr<Registrar>::Adopt(static_cast<Registrar*>(created));
  for (const ComClass& each : classes) {
    // Also covers a registrar that could not be created: the loop ends before the pointer is used.
    if (result != S_OK) break;
    result =
        registering ? Register(*registrar.get(), each) : registrar->RevokeClassFactory(each.id);
  }
  return result;
}
