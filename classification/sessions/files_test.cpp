/*
 * Checks that classifier files preserve what a session does: round trips for each engine, merging,
 * the byte layout, failures, damaged records and a change of encoding. Most tests compare sessions
 * through Answers, which boils a session down to its verdicts on one shared set of probes, so that
 * two sessions can be compared with a single ==. Sessions are built by CustomSessionOf or
 * TrainedSession, and the files live in a folder that each test makes for itself.
 */
#include <map>

#include "classification/sessions/extra_info.h"
#include "classification/sessions/handles.h"
#include "gw/classification.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/files.h"

namespace {

using namespace Classification;

// Their vectors must be as long as those of the sessions they are tried on, or nothing can be
// classified.
const LabelledVectors kProbes = Clouds({"a", "b", "c"}, 12, 2, 3, 5);

// For each probe, its winner and then the classes with their scores.
std::vector<std::pair<std::string, float>> Answers(const OwnedSession& session) {
  std::vector<std::pair<std::string, float>> answers;
  for (const LabelledVector& probe : kProbes) {
    const auto report = ClassifyVector(session, probe.features);
    // One failed probe empties the whole result. Two sessions that both fail would thus compare
    // equal, which is why the round trip first asserts that the answers are not empty.
    if (!report) return {};
    // Adds the two scores because a pair has room for only one number beside the name.
    answers.emplace_back(report->className, report->firstScore + report->secondScore);
    for (const auto& [name, score] : std::span(report->classScores, report->classScoreCount))
      answers.emplace_back(name, score);
  }
  return answers;
}

OwnedSession Read(const char* path, uint32_t mode = OVRA_CLASSIFIER_READ_ALL) {
  return OwnedSession(ovraReadClassifierFile(nullptr, path, mode, nullptr, nullptr, nullptr));
}

// The call returns the handle it was given, so the result is only tested and not wrapped in a
// second owner.
Status ReadInto(const OwnedSession& session, const char* path, uint32_t mode) {
  return Outcome(ovraReadClassifierFile(session.get(), path, mode, nullptr, nullptr, nullptr));
}

// 0 to 2 are the nearest-neighbour methods and 3 to 5 the machines.
OwnedSession TrainedSession(uint32_t engine, size_t count = 30) {
  using Labels = std::vector<std::string>;
  // Engine 5 is trained on a single class. The others get three labels that are deliberately not
  // in alphabetical order, so a mix-up of class indices would show.
  OwnedSession session =
      CustomSessionOf(Clouds(engine == 5 ? Labels{"b"} : Labels{"d", "b", "c"}, count, 2));
  if (engine != OVRA_K_NEAREST_SAMPLES) {  // which takes no emptied class
    // The clouds hold `count` samples in all, so this one gets the index `count`, 30 by default.
    // Deleting it leaves a class without samples, which a file must cope with.
    AddVector(session.get(), {"a, emptied", {1, 2, 3}});
    ovraDeleteClassifierSample(session.get(), int32_t(count));
  }
  // Engines 3 to 5 map to machine models 0 to 2.
  EXPECT_TRUE(engine < 3 ? bool(TrainNeighbours(session, {engine, 2, 3}))
                         : bool(TrainMachine(session, SVMModelOf(engine - 3))));
  return session;
}

TEST(ClassifierFile, EveryEngineAnswersTheSameAfterARoundTrip) {
  const TestFolder folder;
  for (uint32_t engine = 0; engine < 6; ++engine) {
    const OwnedSession session = TrainedSession(engine);
    const auto answers = Answers(session);
    ASSERT_FALSE(answers.empty());
    // Classify-only must be the last mode, because writing it makes the session itself
    // classify-only.
    for (const uint32_t mode : {OVRA_CLASSIFIER_WRITE_ALL, OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY}) {
      SCOPED_TRACE(testing::Message() << "engine " << engine << ", mode " << mode);
      ASSERT_TRUE(ovraWriteClassifierFile(session.get(), folder / "f", mode, "gears"));
      // The expected type is 0, so `type` starts at 9 to show whether it was written at all.
      uint32_t type = 9, engineType;
      char description[256];
      const OwnedSession read(
          ovraReadClassifierFile(nullptr, folder / "f", 0, &type, &engineType, description));
      // Integer division gives engine type 1 for engines 0 to 2 and 2 for engines 3 to 5.
      EXPECT_EQ(std::tuple(type, engineType, std::string(description)),
                std::tuple(0u, 1 + engine / 3, "gears"));
      // The written session and the one read back must behave alike, in what they refuse as well
      // as in what they answer.
      for (const OwnedSession* each : {&session, &read}) {
        EXPECT_EQ(Outcome(ovraWriteClassifierFile(each->get(), folder / "g", 0, nullptr)),
                  mode ? kClassifierNotEditable : kSuccess);
        if (mode) {
          EXPECT_EQ(Outcome(bool(TrainNeighbours(*each, {0, 0, 3}))), kClassifierNotEditable);
          EXPECT_EQ(Outcome(AddVector(each->get(), kProbes[0])), kClassifierNotEditable);
        }
        EXPECT_EQ(Answers(*each), answers);
      }
    }
  }
}

TEST(ClassifierFile, AWildSampleLeavesNoTraceInItsClass) {
  const TestFolder folder;
  const OwnedSession session = CustomSessionOf(Clouds({"a", "b"}, 20, 2));
  // Neighbouring doubles near 1e18 are 128 apart, so a running sum would swallow the ordinary
  // values. Subtracting the sample again would not bring the class mean back.
  for (const char* label : {"a", "b"}) AddVector(session.get(), {label, {1e18, 0, 0}});
  // The ordinary samples are 0 to 19, so the wild one of "a" is 20 and that of "b" is 21. Deleting
  // 21 first leaves 20 where it was. One class thus loses its wild sample by deletion, the other
  // by relabelling.
  ovraDeleteClassifierSample(session.get(), 21);
  ovraRelabelClassifierSample(session.get(), 20, "wild");
  ovraRelabelClassifierSample(session.get(), 0, "b");
  EXPECT_NEAR(TrainNeighbours(session, {OVRA_NEAREST_CLASS_MEAN, 2, 3})->classDistances[0][1], 4,
              1);
  ovraWriteClassifierFile(session.get(), folder / "f", OVRA_CLASSIFIER_WRITE_ALL, nullptr);
  EXPECT_EQ(Answers(Read(folder / "f")), Answers(session));
}

TEST(ClassifierFile, HasItsFixedLayout) {
  // "B" is added first on purpose: the record lists the names in sorted order but keeps the
  // samples in the order they were added.
  const OwnedSession session = CustomSessionOf({{"B", {2}}, {"A", {-2}}});
  TrainNeighbours(session, {0, 2, 5});
  struct {
    uint32_t versions[2] = {0x71000, 0x71000};
    std::string description;
    uint32_t range[4] = {1, 0x71000, 0, 1};
    double weight = 1000;
    int32_t metric = 2;
    std::vector<std::string> names{"A", "B"};
    uint32_t two = 2, one = 1, zero = 0;
    std::vector<double> first{2}, second{-2};
    bool no = false, yes = true;
    uint32_t options[3] = {5, 2, 0};
  } e;
  // The order of the arguments is the layout under test. Fields such as `one` and `no` appear more
  // than once where the record repeats a value.
  const std::vector<uint8_t> record = Lumeno::SaveToBytes(
      e.versions, e.description, e.range, e.weight, e.metric, e.names, e.two, e.first, e.one, e.no,
      e.second, e.zero, e.no, e.yes, e.one, e.versions, e.no, e.options);
  EXPECT_EQ(Lumeno::SaveToBytes(*session->session), record);

  // Builds a block of the older version: two words that Load skips, the class identifier, then the
  // session's record without a presence byte.
  uint8_t older[8 + sizeof(GUID)] = {};
  std::memcpy(older + 8, &kSessionClassIds[0], sizeof(GUID));
  std::vector<uint8_t> block = Lumeno::SaveToBytes(older, *session->session);
  const auto info = NewComObject<ClassificationExtraInfo>();
  const uint8_t* end = block.data() + block.size();
  // The version passed here selects the older path in Load, which does not touch the image, so
  // null will do.
  ASSERT_EQ(info->Load(nullptr, block.data(), 0x71000, &end), S_OK);
  EXPECT_EQ(Lumeno::SaveToBytes(*info->payload.component->session), record);
}

TEST(ClassifierFile, MergesSamples) {
  const TestFolder folder;
  const OwnedSession source = TrainedSession(OVRA_NEAREST_SAMPLE);
  ovraWriteClassifierFile(source.get(), folder / "f", OVRA_CLASSIFIER_WRITE_ALL, nullptr);
  // Only samples are taken over, so the new session refuses to classify until it has been trained.
  const OwnedSession merged = Read(folder / "f", OVRA_CLASSIFIER_READ_SAMPLES);
  EXPECT_EQ(Outcome(bool(ClassifyVector(merged, {0, 0, 0}))), kClassifierNotTrained);
  TrainNeighbours(merged, {0, 2, 3});
  EXPECT_EQ(Answers(merged), Answers(source));
  ASSERT_EQ(ReadInto(merged, folder / "f", OVRA_CLASSIFIER_READ_SAMPLES), kSuccess);
  // The 30 samples are spread over three labels, ten each. Merging the same file a second time
  // makes it 20.
  EXPECT_EQ(TrainNeighbours(merged)->classes[0].sampleCount, 20u);

  // The target holds vectors of length 1, which the samples in the file do not match.
  EXPECT_EQ(ReadInto(CustomSessionOf({{"a", {1}}}), folder / "f", 1),
            kClassifierVectorLengthDiffers);
  EXPECT_EQ(ReadInto(OwnedSession(ovraCreateClassifier(OVRA_CLASSIFIER_PARTICLE)), folder / "f", 2),
            kClassifierFileTypeDiffers);
  // Comes at the end because it turns `source` into a classify-only session.
  ovraWriteClassifierFile(source.get(), folder / "f", OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY, nullptr);
  EXPECT_EQ(ReadInto(merged, folder / "f", 1), kClassifierCannotMergeFile);
}

TEST(ClassifierFile, AFailureLeavesTheSessionAsItWas) {
  const TestFolder folder;
  const OwnedSession session = TrainedSession(3);
  const auto answers = Answers(session);
  const auto write = [&](const char* path, uint32_t mode, size_t descriptionLength) {
    return Outcome(ovraWriteClassifierFile(session.get(), path, mode,
                                           std::string(descriptionLength, 'x').c_str()));
  };
  // Mode 1 compacts before the file is written, so a session that had been compacted in place
  // would give itself away in the final checks.
  EXPECT_NE(write(folder / "none/f", 1, 0), kSuccess);
  // One character beyond the longest description; 255 is accepted below.
  EXPECT_EQ(write(folder / "f", 1, 256), kDescriptionTooLong);
  EXPECT_EQ(write(folder / "f", 2, 0), kClassifierBadFileMode);
  // Mode 0 keeps the session editable and leaves the file that the following reads rely on.
  ASSERT_EQ(write(folder / "f", 0, 255), kSuccess);
  EXPECT_EQ(ReadInto(session, folder / "f", 3), kClassifierBadFileMode);
  EXPECT_EQ(ReadInto(session, folder / "missing", 0), kCannotReadFile);
  const std::string content = (folder / "f").Content();
  (folder / "f").Write(content.substr(0, content.size() / 2));
  // A truncated file counts as bad content, unlike the missing one above, which keeps its own
  // code.
  EXPECT_EQ(ReadInto(session, folder / "f", 0), kBadFileFormat);
  EXPECT_EQ(Answers(session), answers);
  EXPECT_EQ(Outcome(ovraWriteClassifierFile(CustomSessionOf({}).get(), folder / "f", 1, nullptr)),
            kClassifierCannotSaveUntrained);
}

TEST(ClassifierFile, ADamagedRecordIsRefusedOrSafeToUse) {
  for (const uint32_t engine : {1, 4}) {
    // Nine samples keep the record short, since it is loaded twice for each of its bytes.
    const std::vector<uint8_t> record = Lumeno::SaveToBytes(*TrainedSession(engine, 9)->session);
    for (size_t i = 0; i < 2 * record.size(); ++i) {
      std::vector<uint8_t> damaged = record;
      // Each byte is damaged in two ways, wrapping at 256: i = 6 adds 0x7F to byte 3 and i = 7
      // adds 1 to it.
      damaged[i / 2] += i % 2 ? 1 : 0x7F;
      const std::unique_ptr<Session> session = NewSession(SessionType::kCustom);
      (void)StatusOf([&] {
        Lumeno::LoadFromBytes(damaged, *session);
        ClassificationResult result;
        session->Classify(kProbes[0].features, result, /*wantNeighbours=*/true);
        // Reached only if the damaged record loads and classifies. A refusal throws earlier and is
        // accepted by dropping the status.
        EXPECT_LT(result.classIndex, session->classes().size());
      });
    }
  }
}

TEST(ClassifierFile, AMachineFollowsItsNamesIntoAnotherEncoding) {
  // The two encodings put these in different orders.
  const std::map<std::string, std::string> utf8Of{
      {"\x80", "\u20AC"}, {"\xA3", "\u00A3"}, {"\xE9", "\u00E9"}, {"z", "z"}};
  const TestFolder folder;
  const OwnedSession session = CustomSessionOf(Clouds({"\x80", "\xA3", "\xE9", "z"}, 40, 3));
  TrainMachine(session, SVMModelOf(OVRA_SVM_NU));
  ovraWriteClassifierFile(session.get(), folder / "f", 0, "\xE9");

  HostError error;
  // No session is given, so the read makes one and puts its number here.
  uint32_t number = 0;
  HostArray<char> description;
  GW_ClassificationReadClassifierFileNG(&number, HostText((folder / "f").path.native()), 0,
                                        description, nullptr, nullptr, &error);
  EXPECT_EQ(HostString(description), "\u00E9");
  const Session& converted = *FindSession(&number)->session;
  // As the single byte 0x80 the euro sign sorts before 0xA3 and 0xE9. In UTF-8 it starts with 0xE2
  // and sorts after the other two, which start with 0xC2 and 0xC3, so it moves to index 2.
  EXPECT_EQ(converted.ClassName(2), "\u20AC");
  for (const LabelledVector& probe : kProbes) {
    const auto expected = ClassifyVector(session, probe.features);
    ClassificationResult result;
    converted.Classify(probe.features, result);
    EXPECT_EQ(converted.ClassName(result.classIndex), utf8Of.at(expected->className));
    // Scores are matched by name, because the positions of the classes differ between the two
    // sessions.
    for (const auto& [name, score] : std::span(expected->classScores, 4))
      EXPECT_NEAR(result.classDistances[*converted.FindClass(utf8Of.at(name))].distance, score,
                  1e-3);
  }
  GW_ClassificationWriteClassifierFileNG(&number, HostText((folder / "g").path.native()), 1,
                                         description, &error);
  // Ends the life of the session behind `converted`, so that reference must not be used from here
  // on.
  GW_ClassificationDisposeSession(&number, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // The names must come back in the first encoding and with the same scores, although this file
  // was written from the converted session.
  EXPECT_EQ(Answers(Read(folder / "g")), Answers(session));
}

}  // namespace
