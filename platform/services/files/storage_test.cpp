/*
 * Checks StoreFile and Input against real files, links, pipes and a device. Store turns a thrown
 * status into a value that a test can compare, and StoreOnFullDisk runs it under a tiny file size
 * limit. Counting the entries of the fixture's folder shows whether a temporary file was left
 * behind. The limit, the signal handlers, the umask and the effective user belong to the whole
 * process, so they are put back after use.
 */
#include "platform/services/files/storage.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "testing/checks.h"
#include "testing/files.h"

namespace {

namespace fs = std::filesystem;

Status Store(const char* path, std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  return StatusOf([&] { ImageFiles::StoreFile(path, {bytes, text.size()}); });
}

// As if the disk were full after five bytes.
Status StoreOnFullDisk(const char* path, std::string_view text) {
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Only the soft limit drops; with the hard one untouched, the old value can be set again without
  // privileges.
  const rlimit tiny{5, usual.rlim_max};
  // Going over the limit raises SIGXFSZ, which by default ends the process; when it is ignored,
  // the write fails instead.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &tiny);
  const Status status = Store(path, text);
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, handler);
  return status;
}

class FileStorage : public testing::Test {
 protected:
  const TestFolder folder;
  const TestFile file = folder / "file", link = folder / "link";
};

TEST_F(FileStorage, AFullDiskLeavesWhatWasThere) {
  EXPECT_EQ(StoreOnFullDisk(file, "new content"), kCannotWriteFile);
  EXPECT_EQ(folder.EntryCount(), 0);
  file.Write("the old content");
  EXPECT_EQ(StoreOnFullDisk(file, "new content"), kCannotWriteFile);
  EXPECT_EQ(folder.EntryCount(), 1);
  // The second name rules out a replacement, so the file would be overwritten in place: 11 bytes
  // against a limit of 5 are refused before the first old byte changes.
  fs::create_hard_link(file.path, link.path);
  EXPECT_EQ(StoreOnFullDisk(file, "new content"), kCannotWriteFile);
  EXPECT_EQ(file.Content(), "the old content");
  if (fs::is_character_file("/dev/full")) {
    EXPECT_EQ(Store("/dev/full", "new content"), kCannotWriteFile);
  }
}

TEST_F(FileStorage, LinksAndPermissionsStay) {
  fs::create_symlink("file", link.path);
  ASSERT_EQ(Store(link, "first"), kSuccess);
  const mode_t mask = umask(0);
  umask(mask);
  EXPECT_EQ(fs::status(file.path).permissions(), fs::perms(0666 & ~mask));

  fs::permissions(file.path, fs::perms(0640));
  ASSERT_EQ(Store(link, "second"), kSuccess);
  EXPECT_TRUE(fs::is_symlink(link.path));
  EXPECT_EQ(file.Content(), "second");
  EXPECT_EQ(fs::status(file.path).permissions(), fs::perms(0640));

  const TestFile twin = folder / "twin";
  fs::create_hard_link(file.path, twin.path);
  // The first text makes the file of 6 bytes grow to 16 in place, the second cuts it to 3. Had the
  // file been replaced, the twin would still show the old text.
  for (const char* text : {"third and longer", "4th"}) {
    ASSERT_EQ(Store(file, text), kSuccess);
    EXPECT_EQ(twin.Content(), text);
  }
  EXPECT_EQ(folder.EntryCount(), 3);
}

TEST_F(FileStorage, TheFilesOwnPermissionDecidesNotTheFolders) {
  file.Write("old");
  link.Write("protected");
  fs::permissions(file.path, fs::perms(0666));
  fs::permissions(link.path, fs::perms(0444));
  const auto storeUnprivileged = [&](const char* path, int folderMode) {
    fs::permissions(file.path.parent_path(), fs::perms(folderMode));
    // Root is not bound by permissions. Only the effective user changes, so that root can be taken
    // back afterwards.
    const bool dropped = geteuid() == 0 && seteuid(65534) == 0;
    const Status status = Store(path, "new");
    EXPECT_TRUE(!dropped || seteuid(0) == 0);
    return status;
  };
  // The closed folder admits no temporary file, so the old one is written in place.
  EXPECT_EQ(storeUnprivileged(file, 0555), kSuccess);
  EXPECT_EQ(file.Content(), "new");
  // The folder would allow a rename here, but the file refuses to be opened for writing.
  EXPECT_EQ(storeUnprivileged(link, 0777), kCannotWriteFile);
}

TEST_F(FileStorage, PipesAreWrittenToAndReadFromThroughSignals) {
  ASSERT_EQ(mkfifo(file, 0600), 0);
  const std::string text(100'000, 'x');
  using Action = struct sigaction;
  // The flags stay without SA_RESTART, so a waiting call returns with EINTR instead of resuming by
  // itself.
  Action interrupt{}, usual;
  interrupt.sa_handler = [](int) {};
  sigaction(SIGUSR1, &interrupt, &usual);
  const auto disturb = [](pthread_t waiting) {
    for (int i = 0; i < 10; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      pthread_kill(waiting, SIGUSR1);
    }
  };
  for (const bool readerWaits : {false, true}) {
    // `reader` is set where the lambda is created, so it names the test's thread and not the
    // writer's.
    std::jthread writer([&, reader = pthread_self()] {
      if (readerWaits) disturb(reader);
      EXPECT_EQ(Store(file, text), kSuccess);
    });
    if (!readerWaits) disturb(writer.native_handle());
    EXPECT_EQ(ImageFiles::Input(file).size(), text.size());
  }
  sigaction(SIGUSR1, &usual, nullptr);
  EXPECT_TRUE(fs::is_fifo(file.path));
}

TEST_F(FileStorage, PathsThatLeadToNoFile) {
  fs::create_symlink("link", link.path);
  for (const TestFile& path : {folder / "no/file", folder / ".", link, TestFile{}}) {
    EXPECT_EQ(Store(path, "text"), kCannotWriteFile) << path.path;
    EXPECT_EQ(StatusOf([&] { ImageFiles::Input{path}; }), kCannotReadFile) << path.path;
  }
  EXPECT_EQ(folder.EntryCount(), 1);
}

}  // namespace
