/*
 * Checks both accuracy measures, first on seven numbers whose results can be worked out by hand,
 * then on 80 samples in two clouds. The first test reads the same figures from the C report and
 * the host arrays, then makes the host call fail to see the arrays emptied. The second allows the
 * scores a margin and checks that validation leaves the session's samples alone.
 */
#include "classification/evaluation/accuracy.h"

#include <gmock/gmock.h>

#include <future>

#include "classification/sessions/handles.h"
#include "private/classification.h"
#include "testing/checks.h"
#include "testing/classifiers.h"

namespace {

using namespace Classification;
using testing::ElementsAre;

// The last "a" lies among the others.
const LabelledVectors kSamples{{"a", {0}},  {"a", {1}},  {"a", {2}}, {"a", {23}},
                               {"b", {20}}, {"b", {21}}, {"b", {19}}};

TEST(ClassifierAccuracy, CountsTheAnswersForEachClass) {
  const OwnedSession session = CustomSessionOf(kSamples);
  EXPECT_EQ(Outcome(ovraGetClassifierAccuracy(session.get())), kClassifierNotTrained);
  TrainNeighbours(session, {OVRA_NEAREST_CLASS_MEAN, 1, 0});
  const auto report = Owned(ovraGetClassifierAccuracy(session.get()));
  // The class means are 26 / 4 = 6.5 for a and 20 for b, so 23 is taken for b. That gives the rows
  // 3, 1 and 0, 3.
  EXPECT_EQ(report->accuracy, 6 / 7.f);
  EXPECT_STREQ(report->classNames[1], "b");
  EXPECT_EQ(report->confusionMatrix[0][1], 1u);
  EXPECT_EQ(report->confusionMatrix[1][0], 0u);
  EXPECT_EQ(report->predictiveValues[1], 0.75);
  EXPECT_EQ(report->classRates[0], 0.75);

  uint32_t number = SessionForHost(session->session->Clone());
  HostError error;
  float accuracy;
  HostArray<GWHandle> names;
  HostArray2D<uint32_t> confusion;
  HostArray<double> predictive, rates;
  GW_ClassificationAccuracy(&number, &accuracy, names, confusion, predictive, rates, &error);
  EXPECT_EQ(HostString(names.elements().at(1)), "b");
  EXPECT_THAT(confusion.cells(), ElementsAre(3, 1, 0, 3));
  EXPECT_THAT(predictive.elements(), ElementsAre(1, 0.75));
  EXPECT_THAT(rates.elements(), ElementsAre(0.75, 1));

  double validated, distance;
  Priv_ClassificationCrossValidationAccuracy(&number, INT32_MAX, &validated, &distance, &error);
  // With this many folds a sample is tested alone, except that the last of each class share a
  // fold. Whatever the shuffle, 23 is the one error: the other a's have the mean 1, which is 22
  // away.
  EXPECT_DOUBLE_EQ(validated, 6000 / 7.0);
  EXPECT_GE(distance, 21.5);

  // The edit undoes the training, so the arrays filled above have to come back empty.
  GW_ClassificationDeleteSample(&number, 0, false, &error);
  GW_ClassificationAccuracy(&number, &accuracy, names, confusion, predictive, rates, &error);
  GW_ClassificationDisposeSession(&number, &error);
  EXPECT_EQ(error.Take(), kClassifierNotTrained);
  EXPECT_TRUE(names.elements().empty() && confusion.cells().empty());
}

TEST(CrossValidation, JudgesUnseenSamples) {
  const OwnedSession owned = CustomSessionOf(Clouds({"a", "b"}, 80, 1));
  const auto validate = [&](int32_t folds) { return CrossValidate(*owned->session, folds); };
  TrainNeighbours(owned);
  // A new thread starts the random sequence afresh, so two of them deal the same folds.
  const auto onNewThread = [&] { return std::async(std::launch::async, validate, 4).get(); };
  EXPECT_NEAR(onNewThread().accuracy, 780, 100);
  EXPECT_EQ(onNewThread().largestDistance, onNewThread().largestDistance);
  EXPECT_EQ(StatusOf([&] { validate(-1); }), kInternalError);
  // A single fold leaves nothing to train on.
  EXPECT_EQ(StatusOf([&] { validate(1); }), kClassifierNoSamples);

  TrainMachine(owned, SVMModelOf(OVRA_SVM_C));
  EXPECT_NEAR(validate(4).accuracy, 830, 100);
  EXPECT_EQ(validate(4).largestDistance, 0);
  EXPECT_EQ(owned->session->samples().size(), 80u);
}

}  // namespace
