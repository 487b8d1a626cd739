#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

// Whether decoded bytes hold anything but printable ASCII, delete, line ends and backspace.
inline bool IsBinaryData(std::string_view data) {
  return std::ranges::any_of(data, [](uint8_t byte) {
    return (byte < 32 || byte > 127) && byte != '\r' && byte != '\n' && byte != '\b';
  });
}
