// Assertions that say what differs. Brings testing/images.h and testing/host.h along.
#pragma once

#include <gtest/gtest.h>

#include <iosfwd>
#include <string>

#include "platform/services/runtime/status.h"
#include "testing/host.h"
#include "testing/images.h"

// Same type and size, and no channel further apart than `tolerance`; NaN equals NaN.
testing::AssertionResult NearPixels(const GRImage_struct* actual, const GRImage_struct* expected,
                                    double tolerance);
inline testing::AssertionResult SamePixels(const GRImage_struct* actual,
                                           const GRImage_struct* expected) {
  return NearPixels(actual, expected, 0);
}

// The outcome of a C function, from its result:  EXPECT_EQ(Outcome(ovraFlip(...)), kNotAnImage).
// A result that contradicts the recorded code fails the test.
Status Outcome(bool succeeded);
// The name that was recorded with the last error; empty after a success.
std::string FailedFunction();

void PrintTo(GRLIBError_enum code, std::ostream* out);
