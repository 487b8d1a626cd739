// The host calls that write and read the bytes of a setup.
#pragma once

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "frame/objects/property_exchange.h"

namespace PatternMatching {

// Replaces the bytes by those of the setup that rewrite(bytes) returns, or by none if it throws.
void RewriteSetup(uint32_t id, GWHandle handle, GW_Error_struct* error, const auto& rewrite,
                  const char* name = __builtin_FUNCTION()) {
  const auto replace = [&] {
    const CZRGWArray<uint8_t> bytes(handle);
    const std::vector<uint8_t> before(bytes->begin(), bytes->end());
    bytes->Reset();
    auto setup = rewrite(std::span(before));
    bytes->Assign(Lumeno::SaveToBytes(setup));
  };
  GWCall(id, error, {}, replace, name);
}

// Copies the first `size` bytes of the loaded Setup to the record, and returns the code.
template <class Setup>
int ShowSetup(GWHandle handle, void* record, size_t size, GW_Error_struct* error,
              const char* name = __builtin_FUNCTION()) {
  const auto show = [&] {
    Setup setup{};
    Lumeno::LoadFromBytes(HostElements<const uint8_t>(handle), setup);
    std::memcpy(record, &setup, size);
  };
  GWCall(40181, error, {NotNull(record)}, show, name);
  return error && error->status ? error->code : 0;
}

}  // namespace PatternMatching
