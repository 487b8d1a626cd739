// One list of an object's fields serves to measure, save and load it:
//
//   void Exchange(PropertyExchange& exchange) { exchange(count, weights, name); }
//
// Fields follow each other little-endian, without padding or tags. Failures are thrown. Library
// code includes frame/objects/property_exchange.h, which adds versions and its own containers.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

static_assert(std::endian::native == std::endian::little, "numbers are stored as they lie");

namespace Lumeno {

// Stored as it lies in memory.
template <class T>
concept PlainField = (std::is_arithmetic_v<T> || std::is_enum_v<T>)&&!std::is_same_v<T, bool>;

// One pass, on one thread. Only a loading pass writes to the fields.
class PropertyExchange {
 public:
  struct VersionError {};

  bool IsLoading() const { return pass_ == Pass::kLoad; }
  bool IsSaving() const { return pass_ == Pass::kSave; }
  bool IsSizing() const { return pass_ == Pass::kSize; }

  // Bytes passed so far.
  size_t Position() const { return position_; }
  // Throws kDataEndEarly unless `count` items of `size` bytes remain. A loader calls it before it
  // allocates for a stored count.
  void Require(uint64_t count, size_t size = 1) const {
    ThrowUnless(size == 0 || count <= (length_ - position_) / size, kDataEndEarly);
  }
  // Passes the next bytes and returns their address, null when measuring.
  uint8_t* AcquireBlock(size_t bytes) {
    Require(bytes);
    position_ += bytes;
    return bytes_ ? bytes_ + position_ - bytes : nullptr;
  }
  void Advance(size_t bytes) { AcquireBlock(bytes); }
  void ExchangeBlock(void* data, size_t bytes) {
    uint8_t* block = AcquireBlock(bytes);
    if (bytes == 0) return;
    if (IsSaving()) std::memcpy(block, data, bytes);
    if (IsLoading()) std::memcpy(data, block, bytes);
  }

  // Numbers, enumerations, bool (one byte), objects with a method Exchange(PropertyExchange&), and
  // whatever has a function ExchangeFields(PropertyExchange&, T&) in its namespace or this one.
  template <class... Fields>
  void operator()(Fields&... fields) {
    (Field(fields), ...);
  }

  // Of the object whose fields are being passed; 0 at first.
  int32_t version() const { return version_; }
  void SetVersion(int32_t version) { version_ = version; }
  bool IsVersionAtLeast(int32_t version) const { return version <= version_; }
  bool IsVersionBelow(int32_t version) const { return version > version_; }

 protected:
  enum class Pass { kSize, kSave, kLoad };
  PropertyExchange(Pass pass, uint8_t* bytes, size_t length)
      : pass_(pass), bytes_(bytes), length_(length) {}

 private:
  template <class T>
  void Field(T& field) {
    static_assert(!std::is_const_v<T>);
    if constexpr (PlainField<T>) {
      ExchangeBlock(&field, sizeof field);
    } else if constexpr (std::is_same_v<T, bool>) {
      uint8_t byte = !IsLoading() && field;
      Field(byte);
      if (IsLoading()) field = byte != 0;
    } else if constexpr (requires { field.Exchange(*this); }) {
      field.Exchange(*this);
    } else {
      ExchangeFields(*this, field);
    }
  }

  Pass pass_;
  uint8_t* bytes_;
  size_t length_, position_ = 0;
  int32_t version_ = 0;
};

struct PropertyExchangeGetSize : PropertyExchange {
  PropertyExchangeGetSize() : PropertyExchange(Pass::kSize, nullptr, SIZE_MAX) {}
};
struct StrPropertyExchangeSave : PropertyExchange {
  explicit StrPropertyExchangeSave(std::span<uint8_t> room)
      : PropertyExchange(Pass::kSave, room.data(), room.size()) {}
};
struct StrPropertyExchangeLoad : PropertyExchange {
  explicit StrPropertyExchangeLoad(std::span<const uint8_t> bytes)
      : PropertyExchange(Pass::kLoad, const_cast<uint8_t*>(bytes.data()), bytes.size()) {}
};

// A size as 32 bits; returns the stored one.
inline uint32_t ExchangeCount(PropertyExchange& exchange, size_t size) {
  ThrowUnless(size <= UINT32_MAX, kCountTooLarge);
  uint32_t count = uint32_t(size);
  exchange(count);
  return count;
}

// The count, then the elements, each of which takes at least one byte. What a load allocates
// stays in proportion to the bytes that are really there, whatever the count says.
template <class List, class Resize>
void ExchangeList(PropertyExchange& exchange, List& list, Resize resize) {
  using T = typename List::value_type;
  const size_t count = ExchangeCount(exchange, list.size());
  if (exchange.IsLoading()) {
    exchange.Require(count, PlainField<T> ? sizeof(T) : 1);
    resize(PlainField<T> ? count : 0);
  }
  if constexpr (PlainField<T>) {
    exchange.ExchangeBlock(list.data(), count * sizeof(T));
  } else {
    for (size_t i = 0; i < count; ++i) {
      if (i == list.size()) resize(std::min(count, 2 * i + 4));
      exchange(list[i]);
    }
  }
}

template <class T, class Allocator>
void ExchangeFields(PropertyExchange& exchange, std::vector<T, Allocator>& list) {
  ExchangeList(exchange, list, [&](size_t count) { list.resize(count); });
}
inline void ExchangeFields(PropertyExchange& exchange, std::string& text) {
  ExchangeList(exchange, text, [&](size_t count) { text.resize(count); });
}
// Arrays of fixed size have no count.
template <class T, size_t N>
void ExchangeFields(PropertyExchange& exchange, std::array<T, N>& elements) {
  for (T& element : elements) exchange(element);
}
template <class T, size_t N>
void ExchangeFields(PropertyExchange& exchange, T (&elements)[N]) {
  for (T& element : elements) exchange(element);
}
template <class First, class Second>
void ExchangeFields(PropertyExchange& exchange, std::pair<First, Second>& pair) {
  exchange(pair.first, pair.second);
}
inline void ExchangeFields(PropertyExchange& exchange, Point_struct& p) { exchange(p.x, p.y); }
inline void ExchangeFields(PropertyExchange& exchange, PointFloat& p) { exchange(p.x, p.y); }
inline void ExchangeFields(PropertyExchange& exchange, PointDouble& p) { exchange(p.x, p.y); }

template <class... Fields>
size_t StoredSize(Fields&... fields) {
  PropertyExchangeGetSize exchange;
  exchange(fields...);
  return exchange.Position();
}

template <class... Fields>
std::vector<uint8_t> SaveToBytes(Fields&... fields) {
  std::vector<uint8_t> bytes(StoredSize(fields...));
  StrPropertyExchangeSave exchange(bytes);
  exchange(fields...);
  return bytes;
}

// Returns the bytes that were not read. After a failure the fields are partly loaded.
template <class... Fields>
std::span<const uint8_t> LoadFromBytes(std::span<const uint8_t> bytes, Fields&... fields) {
  StrPropertyExchangeLoad exchange(bytes);
  exchange(fields...);
  return bytes.subspan(exchange.Position());
}

}  // namespace Lumeno

// Type, size, border, bit depth, offsets and pixels, without attachments; a load gives the image
// all of these. The exchange's version stays as it is.
Status DoImagePropertyExchange(GRImage_struct* image, Lumeno::PropertyExchange& exchange);
