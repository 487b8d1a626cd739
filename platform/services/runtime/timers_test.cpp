/*
 * Checks the sign of differences and deadlines for extreme durations; `!(milliseconds > 0)` also
 * counts NaN as expired.
 */
#include "platform/services/runtime/timers.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(Timers, DurationsAreSignedMillisecondsOfAnySize) {
  EXPECT_EQ(DiffHiResTime(4'000'000, 1'500'000), -2.5);
  for (const double milliseconds : {0.0, -1.0, double(NAN), 1e7, double(INFINITY)}) {
    ExpirationRecord record;
    SetExpirationTime(&record, milliseconds);
    EXPECT_EQ(HasTimeExpired(&record), !(milliseconds > 0)) << milliseconds;
  }
}
