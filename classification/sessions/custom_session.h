// Classifies vectors that the caller has worked out. The first sample fixes their length.
#pragma once

#include "classification/sessions/session.h"

namespace Classification {

class CustomSession final : public SessionOfKind<CustomSession, SessionType::kCustom> {
 public:
  void CopyOptionsFrom(const Session&) override {}
  size_t PrescribedFeatureCount() const override { return 0; }

 private:
  void ExchangeKind(PropertyExchange& exchange) override {
    const PropertyExchangeVersionScope scope(exchange, kFirstVersion, kClassifierDataTooNew);
    ExchangeBase(exchange);
  }
};

}  // namespace Classification
