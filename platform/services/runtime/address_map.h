// What the registries of this layer are made of.
#pragma once

#include <cstdint>
#include <unordered_map>

// An address in a form that a leak checker does not take for a reference to the object.
class AddressKey {
 public:
  AddressKey(const void* address) : inverted_(~reinterpret_cast<uintptr_t>(address)) {}
  void* address() const { return reinterpret_cast<void*>(~inverted_); }
  bool operator==(const AddressKey&) const = default;

  struct Hash {
    size_t operator()(AddressKey key) const noexcept { return key.inverted_; }
  };

 private:
  uintptr_t inverted_;
};

template <class Value>
using AddressMap = std::unordered_map<AddressKey, Value, AddressKey::Hash>;

// The process's one T: built at its first use and never destroyed, so that it also serves the
// constructors and destructors of static objects.
template <class T>
T& Immortal() {
  static union Storage {
    Storage() : value() {}
    ~Storage() {}
    T value;
  } storage;
  return storage.value;
}
