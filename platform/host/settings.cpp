/*
 * Finds one number in a text file by its name. The path is copied under a mutex, so the file is
 * read without holding it.
 */
#include "platform/host/settings.h"

#include <cerrno>
#include <charconv>
#include <fstream>
#include <mutex>
#include <new>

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
  errno = 0;
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(start)) continue;
    // The `=` is no blank, so the end cannot fall before the number's start.
    const char* const end = line.data() + line.find_last_not_of(" \t\r") + 1;
    uint32_t value = 0;
    // The first line with the name decides. `n=8 ` gives 8 and `n=8x` gives 0, as the parse stops
    // early; a number too large leaves `value` at 0.
    return std::from_chars(line.data() + start.size(), end, value).ptr == end ? value : 0;
  }
  // The stream keeps the lack of memory to itself.
  if (file.bad() && errno == ENOMEM) throw std::bad_alloc();
  return 0;
}

void SetSettingsPath(std::string path) {
  const std::lock_guard lock(pathMutex);
  settingsPath = std::move(path);
}
