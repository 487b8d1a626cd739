// Engines that are called before they are built, one line each; tools/check counts them.
// The list only shrinks.
//
//   Status SomeEngineImpl(const GRImage_struct*, GRImage_struct*) { return ToCome(); }

#include "platform/services/runtime/status.h"

[[maybe_unused]] static Status ToCome() { return kNotImplemented; }
