/*
 * Checks that codes get a text and that the error record belongs to one thread. Texts are taken as
 * owned results, so the tests release what the C functions allocate.
 */
#include "frame/calls/errors.h"

#include <thread>

#include "frame/calls/results.h"
#include "ovra/errors.h"
#include "platform/services/runtime/errors.h"
#include "private/errors.h"
#include "testing/checks.h"

namespace {

std::string TextOf(int code) { return CallerResult<char>(ovraGetErrorText(code)).get(); }

TEST(Errors, EveryCodeHasAText) {
  EXPECT_EQ(TextOf(OVRA_ERR_NotAnImage), "The argument is not an image.");
  EXPECT_EQ(TextOf(OVRA_SUCCESS), "No error.");
  for (const int code : {1, -1, INT32_MIN, INT32_MAX}) {
    EXPECT_EQ(TextOf(code), TextOf(OVRA_ERR_UnknownError));
  }
  for (const int code : {-20037, 20031}) {  // the solvers' own
    EXPECT_NE(TextOf(code), TextOf(OVRA_ERR_UnknownError));
  }
  EXPECT_NE(TextOf(OVRA_ERR_GeneralFailure - 1), "") << "the driver's, installed or not";
}

TEST(ErrorThreads, TheRecordIsTheThreadsOwnAndReadingKeepsIt) {
  // Of the 1000 letters 255 come back below; the rest is cut to leave room for the final zero.
  EXPECT_EQ(ovraSetError(OVRA_ERR_NoPixels, std::string(1000, 'x').c_str()), 0);
  std::jthread([] {
    // A new thread starts with success, and the error that it sets next must not reach the outer
    // thread's record.
    EXPECT_EQ(ovraGetLastError(), OVRA_SUCCESS);
    ovraSetError(OVRA_ERR_NullPointer, nullptr);
  }).join();
  char text[kErrorTextCapacity], function[kErrorTextCapacity];
  Priv_GetLastErrorData(text, nullptr);
  Priv_GetLastErrorData(nullptr, function);
  EXPECT_EQ(text, TextOf(OVRA_ERR_NoPixels));
  EXPECT_EQ(function, std::string(255, 'x'));
  EXPECT_EQ(ovraGetLastError(), OVRA_ERR_NoPixels);
  EXPECT_EQ(Outcome(ovraClearError()), kSuccess);
}

}  // namespace
