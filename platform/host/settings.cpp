#include "platform/host/settings.h"

#include <charconv>
#include <fstream>
#include <mutex>

namespace {

std::mutex pathMutex;
std::string settingsPath = kSettingsPath;

std::string CurrentPath() {
  const std::lock_guard lock(pathMutex);
  return settingsPath;
}

}  // namespace

uint32_t ReadSetting(std::string_view name) {
  std::ifstream file(CurrentPath());
  const std::string start = std::string(name) + '=';
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(start)) continue;
    const char* const end = line.data() + line.find_last_not_of(" \t\r") + 1;
    uint32_t value = 0;
    return std::from_chars(line.data() + start.size(), end, value).ptr == end ? value : 0;
  }
  return 0;
}

void SetSettingsPath(std::string path) {
  const std::lock_guard lock(pathMutex);
  settingsPath = std::move(path);
}
