#include "platform/services/files/storage.h"

#include <fcntl.h>
#include <stdio_ext.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <string>
#include <utility>

#include "platform/services/runtime/status.h"

namespace ImageFiles {
namespace {

namespace fs = std::filesystem;
using FileStatus = struct stat;

class Descriptor {
 public:
  explicit Descriptor(int number) : number_(number) {}
  ~Descriptor() { Close(); }
  Descriptor(const Descriptor&) = delete;

  operator int() const { return number_; }
  // Network file systems may report a full disk only here.
  bool Close() { return number_ < 0 || close(std::exchange(number_, -1)) == 0; }

 private:
  int number_;
};

// A signal may end the wait for the other side of a pipe, in each call here that opens, reads or
// writes.
int OpenForWriting(const char* path) {
  int file;
  do {
    file = open(path, O_WRONLY | O_CLOEXEC | O_NOCTTY);
  } while (file < 0 && errno == EINTR);
  return file;
}

bool WriteAll(int file, ByteView bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(file, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    bytes = bytes.subspan(written);
  }
  return true;
}

// The name at the end of a chain of links, whether or not it exists.
fs::path FollowLinks(fs::path path) {
  constexpr int kMaxLinks = 40;
  for (int links = 0; links <= kMaxLinks; ++links) {
    std::error_code noLink;
    const fs::path next = fs::read_symlink(path, noLink);
    if (noLink) return path;
    path = path.parent_path() / next;
  }
  throw kCannotWriteFile;
}

// A new file in the folder of `target`; it is removed again unless it takes the target's place.
class Draft {
 public:
  Draft(const fs::path& target, mode_t mode) : target_(target), file_(Create(mode)) {}
  ~Draft() {
    if (!name_.empty()) unlink(name_.c_str());
  }

  int file() const { return file_; }
  void Fill(ByteView bytes, bool flush) {
    ThrowUnless(WriteAll(file_, bytes) && (!flush || fdatasync(file_) == 0) && file_.Close(),
                kCannotWriteFile);
  }
  bool Publish() {
    if (rename(name_.c_str(), target_.c_str()) != 0) return false;
    name_.clear();
    return true;
  }

 private:
  int Create(mode_t mode) {
    static std::atomic<uint64_t> serial;
    int file;
    do {
      name_ = target_.parent_path() /
              (".ovra-" + std::to_string(getpid()) + "-" + std::to_string(serial++) + ".tmp");
      file = open(name_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    } while (file < 0 && errno == EEXIST);
    if (file < 0) name_.clear();
    return file;
  }

  fs::path target_, name_;
  Descriptor file_;
};

void CreateFile(const char* path, ByteView bytes) {
  Draft draft(FollowLinks(path), 0666);
  draft.Fill(bytes, /*flush=*/false);
  ThrowUnless(draft.Publish(), kCannotWriteFile);
}

// Readers see the old file or the new one, also after a loss of power. False when a new file
// cannot stand for the old one: other names, an access list, a foreign owner, a closed folder.
bool Replace(const char* path, int file, const FileStatus& old, ByteView bytes) {
  if (old.st_nlink > 1 || fgetxattr(file, "system.posix_acl_access", nullptr, 0) > 0) return false;
  const fs::path target = FollowLinks(path);
  if (access(target.c_str(), F_OK) != 0) return false;  // the link of a nameless open file
  Draft draft(target, 0600);
  if (draft.file() < 0 || fchown(draft.file(), old.st_uid, old.st_gid) != 0) return false;
  (void)fchmod(draft.file(), old.st_mode & 0777);  // some file systems have no permissions
  draft.Fill(bytes, /*flush=*/true);
  return draft.Publish();
}

// Makes sure of the space before it touches the first old byte.
void Overwrite(int file, const FileStatus& old, ByteView bytes) {
  rlimit limit;
  ThrowUnless(getrlimit(RLIMIT_FSIZE, &limit) == 0 && bytes.size() <= limit.rlim_cur,
              kCannotWriteFile);
  const off_t size = bytes.size();
  const bool reserved =
      size <= old.st_size || posix_fallocate(file, old.st_size, size - old.st_size) == 0;
  const bool written = reserved && WriteAll(file, bytes);
  ThrowUnless(ftruncate(file, written ? size : old.st_size) == 0 && written, kCannotWriteFile);
}

}  // namespace

Input::Input(const char* path) {
  ThrowUnless(path, kNullPointer);
  do {
    stream_.reset(fopen(path, "rbe"));
  } while (!stream_ && errno == EINTR);
  if (!stream_) throw errno == ENOMEM ? kOutOfMemory : kCannotReadFile;
  FileStatus status;
  ThrowUnless(fstat(fileno(stream()), &status) == 0, kCannotReadFile);
  __fsetlocking(stream(), FSETLOCKING_BYCALLER);
  size_ = status.st_size;
  if (S_ISREG(status.st_mode)) return;

  ThrowUnless(S_ISFIFO(status.st_mode), kCannotReadFile);
  uint8_t block[1 << 14];
  while (const ssize_t count = read(fileno(stream()), block, sizeof block)) {
    if (count < 0 && errno == EINTR) continue;
    ThrowUnless(count > 0, kCannotReadFile);
    piped_.insert(piped_.end(), block, block + count);
  }
  View(piped_);
}

void Input::View(ByteView bytes) {
  ThrowUnless(!bytes.empty(), kBadFileFormat);
  stream_.reset(fmemopen(const_cast<uint8_t*>(bytes.data()), bytes.size(), "rb"));
  ThrowUnless(stream(), kOutOfMemory);
  size_ = bytes.size();
}

bool Input::TrySeek(uint64_t offset) {
  return offset <= size_ && fseeko(stream(), off_t(offset), SEEK_SET) == 0;
}

void Input::Seek(uint64_t offset) { ThrowUnless(TrySeek(offset), kBadFileFormat); }

void Input::Read(void* to, size_t count) {
  ThrowUnless(count == 0 || ReadUpTo(to, count) == count, kBadFileFormat);
}

bool Output::Write(const void* from, size_t count) noexcept {
  const auto* source = static_cast<const uint8_t*>(from);
  const Status status = StatusOf([&] {
    if (position_ > bytes_.size()) bytes_.resize(position_);
    const size_t over = std::min(count, bytes_.size() - position_);
    std::copy_n(source, over, bytes_.begin() + position_);
    bytes_.insert(bytes_.end(), source + over, source + count);
  });
  position_ += count;
  outOfMemory_ |= status != kSuccess;
  return !outOfMemory_;
}

FileBytes Output::Take(bool encoded) {
  ThrowUnless(!outOfMemory_, kOutOfMemory);
  ThrowUnless(encoded, kCannotWriteFile);
  return std::move(bytes_);
}

void StoreFile(const char* path, ByteView bytes) {
  ThrowUnless(path, kNullPointer);
  // Opening the old file asks for the right to write it, which a rename alone would not.
  Descriptor file(OpenForWriting(path));
  if (file < 0 && errno == ENOENT) return CreateFile(path, bytes);
  FileStatus old;
  ThrowUnless(fstat(file, &old) == 0, kCannotWriteFile);
  if (!S_ISREG(old.st_mode)) {
    ThrowUnless(WriteAll(file, bytes), kCannotWriteFile);
  } else if (!Replace(path, file, old, bytes)) {
    Overwrite(file, old, bytes);
  }
  ThrowUnless(file.Close(), kCannotWriteFile);
}

}  // namespace ImageFiles
