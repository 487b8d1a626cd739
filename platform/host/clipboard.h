// The clipboard: one bitmap (platform/services/images/bitmaps.h) for the whole process. No desktop
// is behind it.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

// Keeps the clipboard open for a scope; other threads wait until it ends. Not recursive.
class Clipboard {
 public:
  Clipboard();

  void Empty();
  void SetBitmap(std::vector<uint8_t> bitmap);
  // Empty when there is none. Valid until the scope ends or the content changes.
  std::span<const uint8_t> bitmap() const;

 private:
  std::lock_guard<std::mutex> open_;
};
