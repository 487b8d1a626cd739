// The test program is its own run-time: it exports the functions below.
#include "platform/host/runtime_calls.h"

#include <sstream>

#include "platform/host/handles.h"
#include "platform/host/runtime_module.h"
#include "testing/checks.h"
#include "testing/stand_in.h"

namespace {

// What the latest call of Receive was given, as text. GWRTCookieToSession does not write here.
std::string received;

// A handle would convert to void* as well; with an overload of its own it shows the string it
// holds.
std::string_view Shown(GWHandle string) { return HostString(string); }
std::string_view Shown(void* session) { return static_cast<const char*>(session); }
int Shown(int number) { return number; }

void Receive(auto... arguments) {
  // A space follows each argument, the last one too, so the expected texts end in one.
  std::ostringstream text;
  ((text << Shown(arguments) << ' '), ...);
  received = text.str();
}

// The tests compare its address and also find its text in `received`.
char theSession[] = "session";

}  // namespace

// Knows only the refnum that GWRTRegisterSession below gives out.
STAND_IN Status GWRTCookieToSession(uint32_t refnum, void** session) {
  *session = refnum == 7 ? theSession : nullptr;
  return kSuccess;
}
// CallHost calls this through a pointer whose type it builds from its arguments, so these
// parameters must match them one by one. `refnum` is not recorded; the test sees it by the number
// written through it.
STAND_IN Status GWRTRegisterSession(GWHandle name, void* session, GWHandle component, GWHandle kind,
                                    uint32_t* refnum, int a, GWHandle pattern, int b, GWHandle path,
                                    GWHandle close) {
  Receive(name, session, component, kind, a, pattern, b, path, close);
  *refnum = 7;
  return kSuccess;
}
// Gives 8 where the other form gives 7, so a test can tell which of them has run.
STAND_IN Status GWRTRegisterSessionKind(GWHandle name, void* session, GWHandle component,
                                        GWHandle kind, int a, uint32_t* refnum, int b,
                                        GWHandle pattern, int c, GWHandle path, int d,
                                        GWHandle close, int e, int f, int g) {
  Receive(name, session, component, kind, a, b, pattern, c, path, d, close, e, f, g);
  *refnum = 8;
  return kSuccess;
}
STAND_IN Status GWRTRemoveSession(void* session, GWHandle component, GWHandle kind, int a) {
  Receive(session, component, kind, a);
  return kSuccess;
}
STAND_IN Status GWRTRemoveSessionKind(void* session, GWHandle component, GWHandle kind, int a,
                                      int b) {
  Receive(session, component, kind, a, b);
  // Not a success, to show that the run-time's status comes back unchanged.
  return kNotATrackingSession;
}
STAND_IN Status GWRTDisposeHandle(GWHandle string) {
  Receive(string);
  return kSuccess;
}

namespace {

// Makes the test program the stored run-time for one test and takes it back afterwards.
class HostCalls : public testing::Test {
 protected:
  HostCalls() { StoreGWRTModule(ThisProgram()); }
  ~HostCalls() override { StoreGWRTModule(nullptr); }
};

TEST_F(HostCalls, ArgumentsAndResultsPassInTheHostsOrder) {
  const auto name = HostText("name"), component = HostText("component"), kind = HostText("kind");
  const auto pattern = HostText("pattern"), path = HostText("path"), close = HostText("close");
  const HostSession entry{theSession, component, kind};
  const HostRegistration how{name, pattern, path, close};
  uint32_t refnum = 0;
  void* session = nullptr;

  EXPECT_EQ(HostRegisterSession(entry, how, &refnum), kSuccess);
  EXPECT_EQ(received, "name session component kind 2 pattern 1 path close ");
  EXPECT_EQ(HostCookieToSession(refnum, &session), kSuccess);
  EXPECT_EQ(session, theSession);
  EXPECT_EQ(HostRemoveSession(entry), kSuccess);
  EXPECT_EQ(received, "session component kind 1 ");

  EXPECT_EQ(HostRegisterSessionKind(entry, how, &refnum), kSuccess);
  // In the call, the refnum's address stands between 20 and 2.
  EXPECT_EQ(received, "name session component kind 20 2 pattern 1 path 0 close 0 0 0 ");
  EXPECT_EQ(refnum, 8u);
  EXPECT_EQ(HostRemoveSessionKind(entry), kNotATrackingSession);
  EXPECT_EQ(received, "session component kind 20 1 ");

  EXPECT_EQ(HostDisposeHandle(name), kSuccess);
  EXPECT_EQ(received, "name ");
}

using HostCallsDeathTest = HostCalls;

TEST_F(HostCallsDeathTest, AMissingFunctionOrRunTimeEndsTheProcess) {
  // In this style the child process starts the program afresh and runs the test up to the
  // statement, so the fixture and the line that clears the module take effect there too.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Merely looking for a function does not end the process; calling it does.
  EXPECT_EQ(FindHostFunction("GWRTMissing"), nullptr);
  EXPECT_EXIT((void)CallHost("GWRTMissing"), testing::ExitedWithCode(1),
              "could not locate \"GWRTMissing\"");
  // The search now goes on to the program and the loaded libraries. The expected text appears only
  // if none of them passes for a run-time, so this program must not export GWRTVersion or
  // GWRTMemoryManager.
  StoreGWRTModule(nullptr);
  EXPECT_EXIT((void)HostDisposeHandle(nullptr), testing::ExitedWithCode(1),
              "was not called from a Glyphwork process");
}

}  // namespace
