// Versions, typed arrays and optional objects in the stored form of learnt objects:
//
//   void Model::Exchange(PropertyExchange& exchange) {
//     const PropertyExchangeVersionScope scope(exchange, 0x90000, kModelDataTooNew);
//     exchange(score, points);
//     if (exchange.IsVersionAtLeast(0x90000)) exchange(mask);
//   }
#pragma once

#include <memory>

#include "frame/objects/typed_array.h"
#include "platform/services/attachments/exchange.h"

namespace Lumeno {

// Stores `supported` or loads the stored version, which becomes the current one. A newer one
// throws PropertyExchange::VersionError.
void ExchangeVersion(PropertyExchange& exchange, int32_t supported);

// ExchangeVersion for the fields of one object; the outer object's version returns at the end.
class PropertyExchangeVersionScope {
 public:
  // `tooNew` is thrown for newer data; with kSuccess they are read under their own version.
  PropertyExchangeVersionScope(PropertyExchange& exchange, int32_t supported, Status tooNew);
  ~PropertyExchangeVersionScope() { exchange_.SetVersion(outerVersion_); }
  PropertyExchangeVersionScope(const PropertyExchangeVersionScope&) = delete;

 private:
  PropertyExchange& exchange_;
  int32_t outerVersion_;
};

template <class T>
void ExchangeFields(PropertyExchange& exchange, TypedArray1D<T>& array) {
  ExchangeList(exchange, array, [&](size_t count) { array.Resize(count); });
}

// Rows, columns, cells.
template <PlainField T>
void ExchangeFields(PropertyExchange& exchange, TypedArray2D<T>& array) {
  const size_t rows = ExchangeCount(exchange, array.rows());
  const size_t columns = ExchangeCount(exchange, array.columns());
  exchange.Require(rows * columns, sizeof(T));
  if (exchange.IsLoading()) array.Resize(rows, columns);
  exchange.ExchangeBlock(array.data(), rows * columns * sizeof(T));
}

// A presence byte, then the object. A load makes a new one and replaces the old one only when it
// is complete, so others who share that one are not disturbed.
template <class T>
void ExchangeFields(PropertyExchange& exchange, std::shared_ptr<T>& pointer) {
  bool present = pointer != nullptr;
  exchange(present);
  std::shared_ptr<T> object = pointer;
  if (exchange.IsLoading()) object = present ? std::make_shared<T>() : nullptr;
  if (present) {
    const int32_t version = exchange.version();
    exchange(*object);
    exchange.SetVersion(version);
  }
  if (exchange.IsLoading()) pointer = std::move(object);
}

}  // namespace Lumeno

using Lumeno::PropertyExchange;
using Lumeno::PropertyExchangeVersionScope;
