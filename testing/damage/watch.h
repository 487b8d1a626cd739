// Ends the program, naming the case at hand, when that runs without end or, under the address
// sanitizer, crashes or asks for memory out of all proportion. For one file of a program.
#pragma once

#include <dlfcn.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>

extern "C" {
const char* __ubsan_default_options();
const char* __ubsan_default_options() { return "abort_on_error=1"; }
const char* __asan_default_options() {
  return "abort_on_error=1:max_allocation_size_mb=64:hard_rss_limit_mb=1024:quarantine_size_mb=32";
}

// The pixels of large images do not come from malloc.
void* mmap(void* address, size_t bytes, int protection, int flags, int file,
           off_t offset) noexcept {
  if (bytes > 64 << 20) std::abort();
  const auto next = reinterpret_cast<decltype(&mmap)>(dlsym(RTLD_NEXT, "mmap"));
  return next(address, bytes, protection, flags, file, offset);
}
}
#endif

class Watch {
 public:
  Watch(const char* kind, long mutation) {
    std::snprintf(note_, sizeof note_, "%s, mutation %ld\n", kind, mutation);
    for (const int signal : {SIGABRT, SIGPROF}) std::signal(signal, End);
    SetTimer(kProcessorSeconds);
  }
  ~Watch() { SetTimer(0); }
  Watch(const Watch&) = delete;

 private:
  static constexpr int kProcessorSeconds = 3;  // a sound object takes milliseconds

  static void SetTimer(int seconds) {
    const itimerval timer{.it_interval = {}, .it_value = {seconds, 0}};
    setitimer(ITIMER_PROF, &timer, nullptr);
  }
  static void End(int signal) {
    for (const char* text :
         {signal == SIGPROF ? "No end to " : "Stopped by ", std::as_const(note_)})
      (void)!write(STDERR_FILENO, text, std::strlen(text));
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_print_stack_trace();
#endif
    _exit(EXIT_FAILURE);
  }

  static inline char note_[80];
};
