/*
 * Drives classifier sessions through the C calls and through the host's numbered sessions, mostly
 * with custom vectors small enough to work out the expected distances by hand. The C tests check
 * each refusal at once through Outcome. The host tests pass one HostError to a run of calls: a
 * failure stays in it through later successes until Take reads it, so a single check at the end
 * covers all calls since the last one.
 */
#include <gmock/gmock.h>

#include "private/classification.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/regions.h"

namespace {

using testing::ElementsAre;

// Owns a host list of records that begin with a string.
template <class Record>
struct HostRecords : HostArray<Record> {
  // Disposes the names while the elements still exist, since the destructor of the base runs after
  // this one.
  ~HostRecords() {
    for (const Record& record : this->elements()) DisposeHandle(record.className);
  }
};

// The refusals after training must leave the engine in place. The classification of 1, 1 near the
// end would fail with kClassifierNotTrained if one of them had discarded it.
TEST(ClassifierSession, ARefusedCallKeepsSamplesAndTraining) {
  const OwnedSession owned = CustomSessionOf({{"a", {0, 0}}, {"b", {5, 5}}});
  ClassificationSessionHandle* session = owned.get();
  EXPECT_EQ(Outcome(bool(ClassifyVector(owned, {1, 1}))), kClassifierNotTrained);
  TrainNeighbours(owned);
  const TestImage image(OVRA_IMAGE_U8, 4, 4);
  const double x[] = {1, 1};
  EXPECT_EQ(Outcome(AddVector(session, {"", {1, 1}})), kBadLabel);
  EXPECT_EQ(Outcome(AddVector(session, {"a", {1}})), kClassifierVectorLengthDiffers);
  EXPECT_EQ(Outcome(AddVector(session, {"a", {1, NAN}})), kInternalError);
  EXPECT_EQ(Outcome(AddVector(session, {"a", {}})), kNotAnImage);
  EXPECT_EQ(Outcome(AddVector(nullptr, {"a", {1, 1}})), kNotAClassifierSession);
  EXPECT_EQ(Outcome(ovraAddClassifierSample(image, session, nullptr, "a", nullptr, 0)),
            kClassifierWrongSessionType);
  // The session holds samples 0 and 1, so 2 is the first index past the end. Relabelling refuses
  // -1, which deletion takes to mean every sample.
  EXPECT_EQ(Outcome(ovraDeleteClassifierSample(session, 2)), kIndexOutOfRange);
  EXPECT_EQ(Outcome(ovraRelabelClassifierSample(session, -1, "c")), kIndexOutOfRange);
  EXPECT_EQ(Outcome(bool(ClassifyVector(owned, {1}))), kClassifierVectorLengthDiffers);
  EXPECT_EQ(Outcome(bool(ClassifyVector(owned, {1, INFINITY}))), kInternalError);
  // An image together with a vector is ambiguous. The image alone gets a different error, because
  // a custom session cannot extract features.
  EXPECT_EQ(Outcome(ovraClassify(image, session, nullptr, x, 2)), kClassifierAmbiguousInput);
  EXPECT_EQ(Outcome(ovraClassify(image, session, nullptr, nullptr, 0)),
            kClassifierWrongSessionType);
  EXPECT_EQ(Outcome(Ord_312(session)), kClassifierWrongSessionType);
  EXPECT_EQ(Outcome(ovraCreateClassifier(4)), kClassifierBadSessionType);
  EXPECT_STREQ(ClassifyVector(owned, {1, 1})->className, "a");
  // Both values are finite, but their magnitudes add up to more than the largest double, about
  // 1.8e308. Such a vector must still give a result.
  EXPECT_TRUE(ClassifyVector(owned, {1.7e308, -1.7e308}));
}

TEST(ClassifierSession, EditsDiscardTheTrainingAndKeepTheStatistics) {
  const OwnedSession session = CustomSessionOf({{"m", {1}}, {"m", {3}}, {"z", {10}}, {"m", {8}}});
  // The edit runs as the argument, before the body. The session is then trained again, so that
  // each following edit has a training to discard.
  const auto expectUntrained = [&](bool edited) {
    EXPECT_TRUE(edited);
    EXPECT_EQ(Outcome(bool(ClassifyVector(session, {1}))), kClassifierNotTrained);
    return TrainNeighbours(session);
  };
  TrainNeighbours(session);
  expectUntrained(ovraDeleteClassifierSample(session.get(), 0));
  expectUntrained(ovraRelabelClassifierSample(session.get(), 1, "a"));
  // The samples are now m 3, a 10, m 8 and z 20. The classes come in the order a, m, z with means
  // 10, 5.5 and 20, so the row of a is 0, 4.5, 10, and m deviates by at most 2.5.
  const auto report = expectUntrained(AddVector(session.get(), {"z", {20}}));
  EXPECT_THAT(std::vector(report->classDistances[0], report->classDistances[0] + 3),
              ElementsAre(0, 4.5, 10));
  EXPECT_EQ(report->classes[1].largestDeviation, 2.5);

  // Index -1 deletes all samples, after which the error is kClassifierNoSamples rather than
  // kClassifierNotTrained. With no sample left to set the length, a vector of two features is
  // accepted.
  ASSERT_TRUE(ovraDeleteClassifierSample(session.get(), -1));
  EXPECT_EQ(Outcome(bool(ClassifyVector(session, {1}))), kClassifierNoSamples);
  expectUntrained(AddVector(session.get(), {"wider", {1, 2}}));
  // The only sample is 1, 2, so the distance to 1, 5 is 3.
  EXPECT_EQ(ClassifyVector(session, {1, 5})->classScores[0].score, 3);
}

TEST(ClassifierSession, KeepsAThumbnailOfEachSample) {
  const OwnedSession session = CustomSessionOf({});
  // Starts at 9 to show that the call writes the 0. Index -1 asks for the count alone and works in
  // an empty session, where index 0 is refused.
  int32_t count = 9;
  EXPECT_STREQ(Owned(ovraGetClassifierSampleInfo(session.get(), -1, &count))->className, "");
  EXPECT_EQ(count, 0);
  EXPECT_EQ(Outcome(ovraGetClassifierSampleInfo(session.get(), 0, &count)), kClassifierNoSamples);

  const TestImage image = RandomImage<PixelU16>(640, 480);
  // A custom session extracts nothing itself, so the feature is given along with the image, which
  // serves only for the thumbnail.
  const double x = 7;
  ovraAddClassifierSample(image, session.get(), nullptr, "whole", &x, 1);
  ovraAddClassifierSample(image, session.get(), RegionOf({{OVRA_CONTOUR_OVAL, {9, 5, 59, 35}}}),
                          "part", &x, 1);
  AddVector(session.get(), {"none", {8}});
  const auto info = [&](int i) {
    return Owned(ovraGetClassifierSampleInfo(session.get(), i, &count));
  };
  // The whole image is reduced tenfold, from 640 by 480. The oval's bounding box, 59 - 9 by 35 -
  // 5, is small enough to be kept pixel for pixel, including the corners outside the oval.
  EXPECT_EQ(info(0)->sampleImage->width, 64);
  EXPECT_EQ(info(0)->sampleImage->height, 48);
  EXPECT_TRUE(SamePixels(info(1)->sampleImage, GeneratedImage<PixelU16>(50, 30, [&](int u, int v) {
                           return image.at<PixelU16>(u + 9, v + 5);
                         })));
  EXPECT_FALSE(info(2)->sampleImage);
  EXPECT_STREQ(info(2)->className, "none");
  EXPECT_EQ(info(2)->featureVector[0], 8);
  EXPECT_EQ(count, 3);
}

TEST(ClassifierSession, TheHostHas256Numbers) {
  HostError error;
  std::vector<uint32_t> numbers(256);
  for (uint32_t& number : numbers) GW_ClassificationCreateCustomSession(&number, &error);
  // Starts at 7 so that the 0 left by the refused 257th session can be told from an untouched
  // variable.
  uint32_t extra = 7;
  GW_ClassificationCreateParticleSession(&extra, &error);
  EXPECT_EQ(extra, 0u);
  // Kept apart because the disposal gets a pointer to the variable itself. The old number must be
  // refused until a new session takes it over, as the only free one of the 256.
  const uint32_t released = numbers[9];
  GW_ClassificationDisposeSession(&numbers[9], &error);
  EXPECT_EQ(error.Take(), kClassifierTooManySessions);
  GW_ClassificationDeleteSample(&released, 0, true, &error);
  EXPECT_EQ(error.Take(), kNotAClassifierSession);
  GW_ClassificationCreateCustomSession(&numbers[9], &error);
  EXPECT_EQ(numbers[9], released);
  for (uint32_t& number : numbers) GW_ClassificationDisposeSession(&number, &error);
  EXPECT_EQ(error.Take(), kSuccess);
}

TEST(ClassifierSession, FillsTheRecordsOfTheHost) {
  HostError error;
  uint32_t session;
  GW_ClassificationCreateCustomSession(&session, &error);
  for (const auto& [label, x] : {std::pair{"low", 0.0}, {"low", 2}, {"high", 9}, {"x", 11}}) {
    GW_ClassificationAddCustomSample(&session, nullptr, nullptr, HostArray{x}, HostText(label),
                                     &error);
  }
  // Moves the 11 from x to high, which then holds 9 and 11 with mean 10. The class x stays without
  // samples and gives the row and column of zeros in the table below; low has mean 1, hence the 9.
  GW_ClassificationRelabelSample(&session, 3, HostText("high"), &error);
  HostArray<double> features;
  HostArray<char> name;
  int32_t count;
  GW_ClassificationSampleInfo(&session, nullptr, 3, features, name, &count, &error);
  EXPECT_EQ(HostString(name), "high");
  EXPECT_THAT(features.elements(), ElementsAre(11));
  Priv_GetClassMeanFeature(&session, HostText("high"), features, &error);
  EXPECT_THAT(features.elements(), ElementsAre(10));

  const NearestNeighborOptions_struct nearest{0, 1, 3};
  HostArray2D<float> table;
  HostRecords<GW_NearestNeighborClassInfo> classes;
  GW_ClassificationTrainKNN(&session, &nearest, table, classes, &error);
  EXPECT_THAT(table.cells(), ElementsAre(0, 9, 0, 9, 0, 0, 0, 0, 0));
  EXPECT_EQ(classes.elements().at(1).sampleCount, 2u);
  HostRecords<GW_ClassScore> scores;
  HostRecords<GW_SampleScore> neighbours;
  float first, second;
  GW_ClassificationClassifyCustom_V2(&session, HostArray{3.0}, name, &first, &second, scores,
                                     neighbours, &error);
  EXPECT_EQ(HostString(name), "low");
  // The vector 3 lies 1 from the low sample 2 and 6 from the high sample 9. The first value is
  // 1000 * (1 - 1/6), the second 1000 * (1 - 1/9).
  EXPECT_FLOAT_EQ(first, 5000 / 6.f);
  EXPECT_FLOAT_EQ(second, 8000 / 9.f);
  EXPECT_EQ(HostString(scores.elements().at(0).className), "high");
  EXPECT_EQ(scores.elements().at(1).score, 1);
  EXPECT_EQ(neighbours.elements().at(3).index, 3u);

  const auto high = HostText("high");
  const HostArray<GW_LabelWeight> weights{{high, 2.5}};
  const GW_SVMModelOptions model{OVRA_SVM_C, 0.01, 500, 0.2, 0, 4, weights};
  HostRecords<GW_SVMClassInfo> machineClasses;
  GW_ClassificationTrainSVM(&session, &model, &kRadialKernel, table, machineClasses, &error);
  EXPECT_EQ(machineClasses.elements().at(1).supportVectorCount, 2u);
  // The list is attached to the record before the call, which writes the weights into it.
  HostRecords<GW_LabelWeight> storedWeights;
  GW_SVMModelOptions stored{};
  stored.classWeights = storedWeights;
  SVMKernelOptions_struct kernel;
  GW_ClassificationGetSVMOptions(&session, &stored, &kernel, &error);
  EXPECT_EQ(std::tie(stored.nu, stored.cost, kernel.gamma), std::tuple(0.2, 4, 0.25));
  EXPECT_EQ(HostString(storedWeights.elements().at(0).className), "high");
  EXPECT_EQ(storedWeights.elements().at(0).weight, 2.5);
  EXPECT_EQ(error.Take(), kSuccess);

  // The support-vector training replaced the nearest-neighbour engine, so its options can no
  // longer be read. The disposal that follows succeeds and leaves that error in place.
  NearestNeighborOptions_struct other;
  GW_ClassificationGetKNNOptions(&session, &other, &error);
  GW_ClassificationDisposeSession(&session, &error);
  EXPECT_EQ(error.Take(), kClassifierBadEngine);
}

}  // namespace
