#include <initializer_list>

#include "COMSupport/class_factory.h"

HRESULT RegisterExtraInfoClassFactories(bool registering) {
  // A line `ClassOf<T>(),` for each class that is read from files or cloned with an image.
  const std::initializer_list<ComClass> classes = {};
  return RegisterClassFactories(classes, registering);
}
