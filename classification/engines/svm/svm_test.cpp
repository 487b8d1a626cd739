/*
 * Tests the support-vector machine at three levels. The solver is run directly and its result held
 * against the conditions of an optimum, with kernels computed here by plain formulas. Whole
 * sessions are trained and asked to classify points whose class or score is known beforehand, and
 * refused trainings must leave the session usable. The normaliser is checked by itself.
 */
#include <gmock/gmock.h>

#include "classification/engines/svm/model.h"
#include "classification/engines/svm/solver.h"
#include "testing/checks.h"
#include "testing/classifiers.h"

namespace {

using namespace Classification;

// Computes all four kernels and picks one by number, so the array has to follow the numbering of
// the kernel types, and a type above 3 must not be passed.
double PlainKernel(const SVMKernelOptions& kernel, Features x, Features z) {
  double dot = 0, squares = 0;
  for (size_t i = 0; i < x.size(); ++i) dot += x[i] * z[i], squares += std::pow(x[i] - z[i], 2);
  const double values[] = {dot, std::pow(kernel.gamma * dot + kernel.coefficient, kernel.degree),
                           std::exp(-squares / (2 * kernel.sigma * kernel.sigma)),
                           std::exp(-kernel.gamma * squares)};
  return values[kernel.kernelType];
}

// Vectors inside the margin have the largest coefficient, and those outside it none.
TEST(SVMSolver, ReachesTheOptimumWhateverTheCacheHolds) {
  constexpr size_t kPositives = 37;
  LabelledVectors samples = Clouds({"+", "-"}, 2 * kPositives, 1);
  // Solve wants the positives first, and "+" sorts before "-".
  std::ranges::stable_sort(samples, {}, &LabelledVector::label);
  // These only view the features in samples, which must therefore stay alive and unmoved.
  std::vector<Features> vectors;
  for (const LabelledVector& sample : samples) vectors.push_back(sample.features);
  const FeatureRange all{0, 3};

  for (const uint32_t type : {OVRA_SVM_C, OVRA_SVM_NU, OVRA_SVM_ONE_CLASS}) {
    for (const uint32_t kernelType : {0, 1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << "model " << type << ", kernel " << kernelType);
      // The cost of 0 is not used: Solve gets the costs 20 and 10 as arguments.
      const SVMOptions options{type, 1e-7, 1000000, 0.5, 1, 0, {}};
      const size_t positives = type == OVRA_SVM_ONE_CLASS ? vectors.size() : kPositives;
      const SVMKernelOptions kernel{kernelType, 3, 0.4, 1, 1.5, 0};
      const auto solve = [&](double cacheSize) {
        SVMKernelOptions cached = kernel;
        cached.cacheSize = cacheSize;
        // Each run needs a fresh matrix, because solving reorders it.
        KernelMatrix matrix(vectors, {&all, 1}, cached, false);
        return Solve(matrix, positives, options, 20, 10);
      };
      const DecisionFunction f = solve(10);
      // Compared exactly and not nearly: the cache may change the time taken, but not a single bit
      // of the result.
      EXPECT_EQ(solve(0).coefficients, f.coefficients);
      EXPECT_EQ(solve(0.005).coefficients, f.coefficients);
      // One-class alphas keep the sum they start with, 0.5 * 74 = 37. With two labels the signed
      // coefficients cancel out.
      EXPECT_NEAR(std::accumulate(f.coefficients.begin(), f.coefficients.end(), 0.0),
                  type == OVRA_SVM_ONE_CLASS ? 37 : 0, 1e-6);
      for (size_t i = 0; i < vectors.size(); ++i) {
        double decision = -f.rho;
        for (size_t k = 0; k < vectors.size(); ++k)
          decision += f.coefficients[k] * PlainKernel(kernel, vectors[i], vectors[k]);
        const double label = i < positives ? 1 : -1, alpha = label * f.coefficients[i];
        // How far the vector lies beyond its margin, which is at 1 for two classes and at 0 for
        // one. An alpha strictly between 0 and its bound is accepted only within 1e-4 of the
        // margin.
        const double excess = label * decision - (type != OVRA_SVM_ONE_CLASS);
        // A nu machine's coefficients are rescaled, so their bound is not known beforehand; the
        // largest coefficient stands for it.
        const double bound = type != OVRA_SVM_C ? std::ranges::max(f.coefficients)
                             : label > 0        ? 20
                                                : 10;
        EXPECT_TRUE(alpha >= 0 && (excess < 1e-4 || alpha == 0) &&
                    (excess > -1e-4 || alpha == bound))
            << i << ": " << alpha << ", " << excess;
      }
    }
  }
}

// Samples at 0 and 2 put the boundary at 1 and make the margin 2 wide, so the scores can be worked
// out by hand.
TEST(SVM, ScoresFollowTheMargin) {
  const OwnedSession session = CustomSessionOf({{"a", {0}}, {"b", {2}}});
  const SVMKernelOptions linear{OVRA_KERNEL_LINEAR, 0, 0, 0, 0, 1};
  for (const uint32_t type : {OVRA_SVM_C, OVRA_SVM_NU}) {
    const auto trained = TrainMachine(session, SVMModelOf(type, 100, 0.5), linear);
    EXPECT_THAT(std::vector(trained->classPairValues->values, trained->classPairValues->values + 4),
                testing::ElementsAre(0, 1000, 1000, 0));
    EXPECT_EQ(trained->classes[1].supportVectorCount, 1u);
    // At 1 the decision is 0, which goes to b: half the width gives (1 - 0) * 1000 * 0.5 = 500,
    // shared by two classes 250, and so a score of 750. At -1 the point is past the margin and
    // loses nothing.
    for (const auto& [x, name, score] :
         {std::tuple{-1.0, "a", 1000.f}, {0.5, "a", 875}, {1, "b", 750}, {2, "b", 1000}}) {
      const auto report = ClassifyVector(session, {x});
      EXPECT_STREQ(report->className, name) << x;
      EXPECT_EQ(report->firstScore, 1000) << x;
      EXPECT_FLOAT_EQ(report->secondScore, score) << x;
    }
  }
}

// Samples and point are the same in both rounds, so only the weight can turn the answer.
TEST(SVM, AClassWeightMovesTheBoundary) {
  const OwnedSession session = CustomSessionOf(Clouds({"a", "b"}, 60, 0.7));
  for (const char* favoured : {"a", "b"}) {
    const LabelWeight weight{favoured, 20};
    SVMModelOptions_struct model = SVMModelOf(OVRA_SVM_C, 0.1);
    model.classWeights = &weight, model.classWeightCount = 1;
    ASSERT_TRUE(TrainMachine(session, model));
    EXPECT_STREQ(ClassifyVector(session, {0, 0, 0})->className, favoured);
  }
}

TEST(SVM, OneClassRejectsWhatLiesOutside) {
  const OwnedSession session = CustomSessionOf(Clouds({"good"}, 80, 0));
  const auto trained = TrainMachine(session, SVMModelOf(OVRA_SVM_ONE_CLASS));
  EXPECT_FALSE(trained->classPairValues);
  // An alpha is at most 1 and they sum to nu * 80, so at least that many vectors must share them;
  // 24 corresponds to a nu of 0.3.
  EXPECT_GE(trained->classes[0].supportVectorCount, 24u);
  const auto inside = ClassifyVector(session, {0, 0, 0}), far = ClassifyVector(session, {50, 0, 0});
  EXPECT_STREQ(inside->className, "good");
  // This is a distance, not a merit: 0 means inside.
  EXPECT_EQ(inside->classScores[0].score, 0);
  EXPECT_STREQ(far->className, "Unknown");
  EXPECT_STREQ(far->classScores[0].className, "good");
  // Farther out than the width, the remaining distance is cut off at 0, which gives the full
  // score. The nearer outlier below must stay under it.
  EXPECT_FLOAT_EQ(far->secondScore, 1000);
  EXPECT_LT(ClassifyVector(session, {2, 1.5, 1})->secondScore, 1000);
}

// The first feature is three deviations above its mean and comes out as 1. The others have a
// deviation of 0, which cannot divide, and give 0.5 both at the mean and away from it.
TEST(SVM, ATextureFeatureThatNeverVariedIsNeutral) {
  TrainingSet set(SessionType::kTextureDefect);
  set.featureMeans = {4, 4, 4};
  set.featureDeviations = {2, 0, 0};
  double normalised[3];
  FeatureNormaliser(set).Apply(std::vector{10.0, 4.0, 10.0}, normalised);
  EXPECT_THAT(normalised, testing::ElementsAre(1, 0.5, 0.5));
}

TEST(SVM, ARefusedTrainingChangesNothing) {
  const OwnedSession session = CustomSessionOf({{"a", {0}}, {"b", {3}}, {"b", {4}}});
  // This classifier has to survive all the refusals below.
  TrainNeighbours(session);
  const LabelWeight stranger{"c", 2};
  const SVMModelOptions_struct c = SVMModelOf(OVRA_SVM_C);
  struct Case {
    SVMModelOptions_struct model;
    SVMKernelOptions kernel;
    Status code;
  };
  // A gamma of 0 would make kernel 3 equal 1 everywhere. A single iteration ends before the solver
  // can confirm an optimum, and a cost of 0 holds every alpha at 0.
  for (const auto& [model, kernel, code] :
       {Case{SVMModelOf(3), kRadialKernel, kSvmBadModelType},
        Case{c, {4, 1, 1, 0, 1, 1}, kSvmBadKernelType},
        Case{SVMModelOf(OVRA_SVM_ONE_CLASS), kRadialKernel, kCountMismatch},
        Case{SVMModelOf(OVRA_SVM_NU, 1, 1.5), kRadialKernel, kSvmBadOption},
        Case{c, {3, 1, 0, 0, 1, 1}, kSvmBadOption}, Case{c, {3, 1, 1, 0, 1, 4095}, kSvmBadOption},
        Case{c, {1, 999, 1, 0, 1, 1}, kSvmBadOption},
        Case{{0, 0.001, 9, 0, 1, 1, &stranger, 1}, kRadialKernel, kSvmUnknownWeightClass},
        Case{{0, 0.001, 1, 0, 1, 1, nullptr, 0}, kRadialKernel, kSvmNotConverged},
        Case{SVMModelOf(OVRA_SVM_C, 0), kRadialKernel, kSvmNoSupportVectors}}) {
    EXPECT_EQ(Outcome(bool(TrainMachine(session, model, kernel))), code);
  }
  // Still the answer of the neighbours: from 1 to the nearest b, at 3, it is 2.
  EXPECT_EQ(ClassifyVector(session, {1})->classScores[1].score, 2);

  // Equal vectors with opposite labels cancel out, which leaves a nu machine a margin of 0 to
  // divide by.
  const OwnedSession twins = CustomSessionOf({{"a", {1}}, {"b", {1}}});
  EXPECT_EQ(Outcome(bool(TrainMachine(twins, SVMModelOf(OVRA_SVM_NU)))), kSvmBadOption);
  const OwnedSession single = CustomSessionOf({{"a", {1}}, {"a", {2}}});
  // 1.0 is refused as well; it would put every alpha at its bound.
  for (const double nu : {-0.1, 1.0, 1.1}) {
    EXPECT_EQ(Outcome(bool(TrainMachine(single, SVMModelOf(OVRA_SVM_ONE_CLASS, 1, nu)))),
              kSvmBadOption);
  }
}

// Five classes make ten pairs. The scores from one core and from four must be equal to the last
// bit.
TEST(SVMThreads, TheModelDoesNotDependOnTheCores) {
  const std::vector<std::string> labels{"a", "b", "c", "d", "e"};
  const OwnedSession session = CustomSessionOf(Clouds(labels, 150, 5));
  std::vector<float> scores[2];
  for (const int run : {0, 1}) {
    // Lives to the end of the round, so it covers both training and classifying.
    const ScopedCores cores(run ? 4 : 1);
    ASSERT_TRUE(TrainMachine(session, SVMModelOf(OVRA_SVM_NU)));
    int right = 0;
    for (const auto& [label, features] : Clouds(labels, 50, 5, 3, 2)) {
      const auto report = ClassifyVector(session, features);
      right += report->className == label;
      for (int c = 0; c < 5; ++c) scores[run].push_back(report->classScores[c].score);
    }
    // Keeps the comparison below from passing with two models that are equally useless.
    EXPECT_GE(right, 48);
  }
  EXPECT_EQ(scores[0], scores[1]);
}

}  // namespace
