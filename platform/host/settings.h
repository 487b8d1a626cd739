// The machine's settings: lines `name=value` in one file, which is read on every call.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

inline constexpr const char* kSettingsPath = "/etc/zrlumeno/settings";

// 0 when the file or the name is missing, or the value is no unsigned 32-bit decimal number.
uint32_t ReadSetting(std::string_view name);

// For tests.
void SetSettingsPath(std::string path);
