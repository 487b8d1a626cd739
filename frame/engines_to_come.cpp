// Engines that are called before they are built, one line each; tools/check counts them.
// The list only shrinks.
//
//   Status SomeEngineImpl(const GRImage_struct*, GRImage_struct*) { return ToCome(); }

#include "patternmatching/interface/match.h"
#include "patternmatching/learn/learn_front.h"
#include "patternmatching/store/extra_info.h"
#include "platform/services/runtime/status.h"

[[maybe_unused]] static Status ToCome() { return kNotImplemented; }

Status PatternMatching::LearnPattern4Sampled(const LearnRequest&) { return ToCome(); }
Status PatternMatching::ExchangeSampledPatternTemplate(PropertyExchange&, Descriptors&,
                                                       const GRImage_struct*) {
  return ToCome();
}
Status PatternMatching::ExchangeSampledTemplateData(PropertyExchange&, Descriptors&,
                                                    const GRImage_struct*, uint32_t) {
  return ToCome();
}
Status PatternMatching::ExchangeColorPatternTemplate(PropertyExchange&, Descriptors&, uint32_t) {
  return ToCome();
}
Status PatternMatching::MatchPattern4BySamples(const GRImage_struct*, const GRImage_struct*,
                                               const MatchRequest&,
                                               std::vector<PatternMatchRecord>&) {
  return ToCome();
}
