// Where encoded images come from and where they go. Failures are thrown.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <vector>

#include "platform/services/runtime/large_lists.h"

namespace ImageFiles {

using Bytes = std::vector<uint8_t>;
using FileBytes = LargeVector<uint8_t>;  // of a whole file
using ByteView = std::span<const uint8_t>;

// A file, a pipe read to its end, or borrowed bytes, as one seekable stream.
class Input {
 public:
  explicit Input(const char* path);
  explicit Input(ByteView bytes) { View(bytes); }

  FILE* stream() const { return stream_.get(); }
  uint64_t size() const { return size_; }
  uint64_t position() const { return ftello(stream()); }

  // Both fail with kBadFileFormat beyond the end.
  void Seek(uint64_t offset);
  void Read(void* to, size_t count);
  // For callbacks that must not throw.
  bool TrySeek(uint64_t offset);
  size_t ReadUpTo(void* to, size_t count) { return fread(to, 1, count, stream()); }

 private:
  struct Closer {
    void operator()(FILE* stream) const { fclose(stream); }
  };
  void View(ByteView bytes);

  FileBytes piped_;
  std::unique_ptr<FILE, Closer> stream_;
  uint64_t size_ = 0;
};

// Collects what a codec library writes. Its callbacks must not throw, so a lack of memory is
// remembered until the bytes are taken.
class Output {
 public:
  bool Write(const void* from, size_t count) noexcept;
  void Seek(uint64_t offset) { position_ = offset; }
  uint64_t position() const { return position_; }
  uint64_t size() const { return bytes_.size(); }
  void Reserve(size_t count) { bytes_.reserve(count); }

  // `encoded` is the library's own verdict.
  FileBytes Take(bool encoded);

 private:
  FileBytes bytes_;
  size_t position_ = 0;
  bool outOfMemory_ = false;
};

// Makes `bytes` the content of the file, or fails with kCannotWriteFile and leaves the old content,
// unless the disk fails while that is overwritten.
// Links are followed; owner, permissions and other names of the file stay; devices and pipes are
// written to.
void StoreFile(const char* path, ByteView bytes);

}  // namespace ImageFiles
