// How the image services come to make this library's objects by class identifier.
#pragma once

#include <span>

#include "COMSupport/com_object.h"

struct ComClass {
  GUID id;
  // Makes an object and returns its QueryInterface. May throw.
  HRESULT (*create)(const GUID& interfaceId, void** out);
};

// T has a default constructor and a constant kClassId.
template <class T>
constexpr ComClass ClassOf() {
  return {T::kClassId, [](const GUID& interfaceId, void** out) {
            return NewComObject<T>()->QueryInterface(interfaceId, out);
          }};
}

// Registers or revokes the classes in their order, and stops at the first failure.
HRESULT RegisterClassFactories(std::span<const ComClass> classes, bool registering);

// The library's own classes: called when it is loaded and unloaded.
HRESULT RegisterExtraInfoClassFactories(bool registering);
HRESULT RegisterOCRSessionClassFactory(bool registering);
