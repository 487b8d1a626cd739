/*
 * Starts pools of workers in hostile surroundings and checks that they still do their work. The
 * first two tests put limits on the process that would burden later tests, so they run in the
 * child of a death test and report by exit code. The third stays in the test process and reads a
 * worker's signal mask from inside its part.
 */
#include "platform/services/runtime/workers.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <thread>

namespace {

// The sanitizers need address space themselves.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Workers, AreAsManyAsTheSystemGrants) {
  const auto workWithoutRoomForStacks = [] {
    // Soft and hard limit are both 0, so no new mapping, such as a thread's stack, succeeds from
    // here on.
    const rlimit none{};
    setrlimit(RLIMIT_AS, &none);
    Workers workers(100);
    std::atomic<size_t> sum = 0;
    workers.Run(100, [&](size_t part) { sum += part; });
    _exit(sum == 99 * 100 / 2 ? 0 : 1);
  };
  EXPECT_EXIT(workWithoutRoomForStacks(), testing::ExitedWithCode(0), "");
}
#endif

// As in a service whose system calls are filtered.
TEST(Workers, StartWhereProcessorsMayNotBeChosen) {
  const auto startInASandbox = [] {
    // On a match the jump skips nothing and the call gets EPERM; otherwise it skips one rule and
    // the call is allowed.
    sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_sched_setaffinity, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{4, rules};
    // An unprivileged process may install a filter only after this.
    prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0) _exit(2);
    static Workers workers(3);
    _exit(workers.count() == 3 ? 0 : 1);
  };
  EXPECT_EXIT(startInASandbox(), testing::ExitedWithCode(0), "");
}

// One that waits for SIGTERM in a thread of its own would be ended by it.
TEST(WorkersThreads, LeaveSignalsToTheApplication) {
  static Workers workers(1);
  std::atomic<bool> isChecked = false;
  // A caller that takes one part spins in it until the worker has checked its mask in the other.
  workers.Run(2, [&, caller = std::this_thread::get_id()](size_t) {
    if (std::this_thread::get_id() != caller) {
      sigset_t blocked;
      pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
      EXPECT_TRUE(sigismember(&blocked, SIGTERM));
      EXPECT_FALSE(sigismember(&blocked, SIGSEGV)) << "its handler would not be called";
      isChecked = true;
    }
    while (!isChecked) std::this_thread::yield();
  });
}

}  // namespace
