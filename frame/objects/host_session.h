// Thread-safe objects that the graphical environment names by refnums. Failures are thrown.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw/types.h"

struct HostSessionKind {
  std::string_view name;
  std::string_view olderComponent, olderName;  // for a run-time without component paths
  std::string_view closeFunction;  // the export that the host calls when it drops a refnum itself

  // The host owns the object from then on; after a failure the caller still does.
  void Register(void* object, uint32_t* refnum) const;
  // Takes the object from the host and destroys it.
  void Close(void* object) const;
};

// Null for a refnum that names none, which Hold refuses with the kind's code. Null also under an
// incoming error: the host is not asked by a call that an error passes through.
void* HostSessionOrNull(uint32_t refnum, const GW_Error_struct* error);
