// Engines that are called before they are built, one line each; tools/check counts them.
// The list only shrinks.
//
//   Status SomeEngineImpl(const GRImage_struct*, GRImage_struct*) { return ToCome(); }

#include "patternmatching/store/extra_info.h"
#include "platform/services/runtime/status.h"

[[maybe_unused]] static Status ToCome() { return kNotImplemented; }

Status PatternMatching::ExchangeSampledPatternTemplate(PropertyExchange&, Descriptors&,
                                                       const GRImage_struct*) {
  return ToCome();
}
Status PatternMatching::ExchangeColorPatternTemplate(PropertyExchange&, Descriptors&, uint32_t) {
  return ToCome();
}
