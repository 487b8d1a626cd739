// The memory behind an image's pixels, and where the rows lie in it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

inline constexpr size_t kRowAlignment = 64;

struct PixelLayout {
  int pixelBytes = 0, width = 0, height = 0, border = 0;
  size_t lineBytes = 0;  // distance of two rows
  size_t origin = 0;     // offset of pixel (0, 0)
  size_t bytes = 0;      // 0 for an image without pixels

  // Throws kSizesDiffer for a negative size and kOutOfMemory for one that cannot be addressed.
  static PixelLayout Of(int pixelBytes, int width, int height, int border);
};

// Aligned to kRowAlignment. Large buffers get their pages when first touched.
class PixelBuffer {
 public:
  PixelBuffer() = default;
  // Throws kOutOfMemory.
  explicit PixelBuffer(size_t bytes);

  std::byte* data() const;
  size_t capacity() const { return block_ ? block_.get_deleter().capacity : 0; }
  // What lies behind these is 0. At first all count as used, unless they are new from the system.
  size_t usedBytes() const { return block_ ? block_.get_deleter().usedBytes : 0; }
  void NoteUse(size_t bytes) {
    size_t& used = block_.get_deleter().usedBytes;
    used = std::max(used, bytes);
  }

 private:
  struct Release {
    size_t capacity, usedBytes;
    void operator()(void* block) const;
  };
  std::unique_ptr<void, Release> block_;
};
