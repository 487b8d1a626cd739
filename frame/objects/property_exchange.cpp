#include "frame/objects/property_exchange.h"

namespace Lumeno {

void ExchangeVersion(PropertyExchange& exchange, int32_t supported) {
  int32_t version = supported;
  exchange(version);
  exchange.SetVersion(version);
  if (version > supported) throw PropertyExchange::VersionError{};
}

PropertyExchangeVersionScope::PropertyExchangeVersionScope(PropertyExchange& exchange,
                                                           int32_t supported, Status tooNew)
    : exchange_(exchange), outerVersion_(exchange.version()) {
  try {
    ExchangeVersion(exchange, supported);
  } catch (PropertyExchange::VersionError) {
    ThrowIfError(tooNew);
  }
}

}  // namespace Lumeno
