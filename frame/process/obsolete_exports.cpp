/*
 * Generates C entries from the included list; they do no work and report kObsoleteFunction.
 */
#include "frame/calls/export.h"
#include "gw/obsolete.h"

#define OVRA_OBSOLETE(name, id, ...)                          \
  extern "C" void name(__VA_ARGS__, GW_Error_struct* error) { \
    GWCall(id, error, {}, [] { return kObsoleteFunction; });  \
  }
#include "gw/obsolete.inc"
#undef OVRA_OBSOLETE
