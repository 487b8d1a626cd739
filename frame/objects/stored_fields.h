// For stored forms that mirror records of fixed layout, gaps included.
#pragma once

#include "frame/objects/property_exchange.h"

namespace Lumeno {

// Saves zeros, and passes over them when loading.
inline void ExchangeZeros(PropertyExchange& exchange, size_t bytes) {
  uint8_t* block = exchange.AcquireBlock(bytes);
  if (exchange.IsSaving()) std::fill_n(block, bytes, 0);
}

// For numbers, and records and arrays of them without padding.
template <class... Fields>
void ExchangeAsTheyLie(PropertyExchange& exchange, Fields&... fields) {
  static_assert((std::is_trivially_copyable_v<Fields> && ...));
  (exchange.ExchangeBlock(&fields, sizeof fields), ...);
}

// The same for a list whose length is stored elsewhere.
template <class T>
void ExchangeElements(PropertyExchange& exchange, std::vector<T>& list, size_t count) {
  exchange.Require(count, sizeof(T));
  if (exchange.IsLoading()) list.resize(count);
  exchange.ExchangeBlock(list.data(), count * sizeof(T));
}

}  // namespace Lumeno
