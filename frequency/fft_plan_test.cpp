/*
 * Transforms of random signals are compared with the plain Fourier sum, and the plan cache is
 * tested for forgetting and sharing. The frequencies are read through positions(), because a
 * transform leaves them out of order.
 */
#include "frequency/fft_plan.h"

#include <gtest/gtest.h>

#include <complex>
#include <numbers>
#include <random>
#include <thread>

namespace {

using namespace Fourier;

// The largest error of some frequencies, relative to the typical size of one.
double ErrorOfTransform(int length, int frequencies) {
  // Seeded with the length, so a failure repeats. The lane changes with the length too, and
  // successive lengths go through all lanes.
  std::mt19937 random(length);
  std::uniform_real_distribution<double> uniform(-1, 1);
  const int lane = length % kLanes;
  std::vector<std::complex<double>> signal, roots;
  std::vector<Batch> data(length);
  for (int j = 0; j < length; ++j) {
    data[j].Set(lane, {uniform(random), uniform(random)});
    signal.emplace_back(data[j][lane].re, data[j][lane].im);
    roots.push_back(std::polar(1.0, -2 * std::numbers::pi * j / length));
  }
  const FFTPlan plan(length);
  // The temporary scratch lives until the end of the whole statement, so it outlasts the
  // transform.
  plan.Transform(data.data(), std::vector<Batch>(plan.scratchSize()).data());

  double worst = 0;
  for (int i = 0; i < std::min(frequencies, length); ++i) {
    const int k = length <= frequencies ? i : int(random() % length);
    std::complex<double> sum;
    for (int j = 0; j < length; ++j) sum += signal[j] * roots[j * k % length];
    const Value actual = data[plan.positions()[k]][lane];
    const double error = std::abs(sum - std::complex(actual.re, actual.im));
    // Written so that NaN is kept: a NaN error fails the comparison and is stored, and isnan then
    // holds on to it, which makes the callers' ASSERT_LT fail.
    if (!(error <= worst)) worst = std::isnan(worst) ? worst : error;
  }
  // A sum of n random terms grows like the root of n.
  return worst / std::sqrt(length);
}

TEST(FFTPlan, AgreesWithTheDirectSum) {
  for (int length = 1; length <= 256; ++length)
    ASSERT_LT(ErrorOfTransform(length, 256), 1e-13) << length;
  // Deep recursions, and each kind of prime both before another factor and last.
  for (int length :
       {640, 1000, 1024, 11 * 13 * 17, 2187, 2401, 2879, 53 * 59, 3 * 1361, 4093, 4096, 67 * 71})
    EXPECT_LT(ErrorOfTransform(length, 256), 1e-13) << length;
}

// Takes some seconds: run with --gtest_also_run_disabled_tests after a change to the transform.
TEST(FFTPlan, DISABLED_AgreesWithTheDirectSumAtEveryLength) {
  for (int length = 1; length <= 4096; ++length)
    ASSERT_LT(ErrorOfTransform(length, 64), 1e-13) << length;
}

TEST(FFTPlan, IsForgottenAfterManyOtherLengths) {
  const std::weak_ptr<const FFTPlan> first = AcquireFFTPlan(1);
  // The cache empties itself when a new length meets 64 kept ones, which 199 further lengths must
  // bring about. The weak pointer does not keep the plan alive.
  for (int length = 2; length <= 200; ++length) AcquireFFTPlan(length);
  EXPECT_TRUE(first.expired());
}

TEST(FFTPlanThreads, ShareOnePlanThatOutlivesTheCache) {
  std::shared_ptr<const FFTPlan> plans[8];
  {
    // The threads are joined at the end of this block, before the plans are read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&, i] { plans[i] = AcquireFFTPlan(1009 + i % 2); });
  }
  for (int i = 0; i < 8; ++i) EXPECT_EQ(plans[i], AcquireFFTPlan(1009 + i % 2));
  ClearFFTPlanCache();
  // The old plan is still held, so the new one cannot reuse its address and the comparison is
  // sound.
  EXPECT_NE(AcquireFFTPlan(1009), plans[0]);
  EXPECT_EQ(plans[0]->length(), 1009);
}

}  // namespace
