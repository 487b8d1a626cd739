/*
 * Classifies one sample with a session and hands the answer out in one of two ways: as a report
 * allocated for a C caller, or through host handles and optional pointers. Both ways pass through
 * ClassifyVector or ClassifyImage, which check the kind of session before they share AnswerFor.
 * The exports wrap this work in a call that takes a list of steps, among them the read hold on the
 * session. An Answer refers back to its session for names, so it is made, read and dropped inside
 * that one call.
 */
#include "classification/sessions/handles.h"
#include "classification/sessions/host_records.h"
#include "io/string_list.h"
#include "private/classification.h"

using namespace Classification;

namespace {

// It must not outlive the session's lock.
struct Answer : ClassificationResult {
  // Dereferences the session pointer, which only AnswerFor sets. The default Answer that
  // ClassifyImage returns for missing features leaves it null, so ask for names only of records
  // that Classify has filled in.
  std::string_view NameOf(const DistanceRecord& record) const {
    return session->ClassName(record.classIndex);
  }

  const Session* session = nullptr;
  std::string_view className;
};

Answer AnswerFor(const Session& session, Features features, bool wantNeighbours) {
  Answer answer;
  session.Classify(features, answer, wantNeighbours);
  answer.session = &session;
  // The lookup has to follow Classify, which fills in classIndex.
  answer.className = session.ClassName(answer.classIndex);
  return answer;
}

// Takes the vector as it is, so only a custom session will do. The other kinds work out their
// features from an image.
Answer ClassifyVector(const Session& session, Features features, bool wantNeighbours) {
  ThrowUnless(session.type() == SessionType::kCustom, kClassifierWrongSessionType);
  return AnswerFor(session, features, wantNeighbours);
}

// A colour session is accepted with or without neighbours, a particle session only without. A
// particle session with wantNeighbours set therefore ends in kClassifierWrongSessionType before
// any feature is extracted.
Answer ClassifyImage(const Session& session, const GRImage_struct* image, const ROI_struct* roi,
                     bool wantNeighbours) {
  ThrowUnless(session.type() == SessionType::kColor ||
                  (session.type() == SessionType::kParticle && !wantNeighbours),
              kClassifierWrongSessionType);
  const std::vector<double> features = session.ExtractFeatures(image, roi);
  // No features is not an error here: the caller gets an Answer without a class name or a session.
  // ColorSession returns a vector of fixed length even for an empty region, so it does not take
  // this path.
  return features.empty() ? Answer() : AnswerFor(session, features, wantNeighbours);
}

template <class Entry>
void ListForCaller(const Answer& answer, std::span<const DistanceRecord> records, Entry*& list,
                   uint32_t& count) {
  // `list` and `count` refer to fields of the report that ClassifyForCaller still owns. They are
  // set before the names are made, so if a later name throws, the earlier ones can still be
  // reached from that report.
  list = NewResult<Entry, &Entry::className>(records.size()).release();
  count = uint32_t(records.size());
  for (size_t i = 0; i < records.size(); ++i) {
    char* name = TextForCaller(answer.NameOf(records[i])).release();
    // The entry type picks the form at compile time, as only AdvancedScoreEntry_struct takes the
    // index of the sample as well.
    if constexpr (std::is_same_v<Entry, AdvancedScoreEntry_struct>) {
      list[i] = {name, float(records[i].distance), records[i].sampleIndex};
    } else {
      list[i] = {name, float(records[i].distance)};
    }
  }
}

// `kEntries` is the member that holds the neighbours, if the report has one.
template <class Report, auto... kEntries>
Report* ClassifyForCaller(uint32_t id, const GRImage_struct* image,
                          const ClassificationSessionHandle* handle, const ROI_struct* roi,
                          const double* features, uint32_t size,
                          const char* name = __builtin_FUNCTION()) {
  // Naming a member is also the request for neighbours. ovraClassify names none, so the pack has
  // size 0 and this is false; ovraAdvanceClassify names `entries`, which makes it 1 and true.
  constexpr bool kNeighbours = sizeof...(kEntries) > 0;
  const auto classify = [&] {
    // `size` alone decides where the features come from. With size 3 the three doubles at
    // `features` are classified, and with size 0 they come from the image and region.
    const Answer answer = size > 0 ? ClassifyVector(*handle->session, {features, size}, kNeighbours)
                                   : ClassifyImage(*handle->session, image, roi, kNeighbours);
    auto report = NewResult<Report, &Report::className, &Report::classScores, kEntries...>();
    report->className = TextForCaller(answer.className).release();
    report->firstScore = float(answer.classificationScore);
    report->secondScore = float(answer.identificationScore);
    ListForCaller(answer, answer.classDistances, report->classScores, report->classScoreCount);
    // This must be decided at compile time, because a report without neighbours need not have the
    // fields `entries` and `entryCount`.
    if constexpr (kNeighbours)
      ListForCaller(answer, answer.sampleDistances, report->entries, report->entryCount);
    return report;
  };
  // A vector and an image exclude each other: size 5 with an image gives
  // kClassifierAmbiguousInput, while size 0 makes the image the input and ignores `features`, even
  // if it is not null. The default argument `name` is evaluated where this template is called, so
  // it holds the name of the exported function.
  return CCallReturning(
      id,
      {HoldSession(handle, Access::kRead), Require(size != UINT32_MAX, kCapacityExceeded),
       Require(size == 0 || features, kNullPointer),
       size > 0 ? Require(!image, kClassifierAmbiguousInput) : Read(image)},
      classify, name);
}

// Exports that ask for no neighbours leave `sampleScores` at its null default. The two scores go
// through SetIfGiven, so the host may leave them out.
void AnswerHost(const Answer& answer, GWHandle className, float* firstScore, float* secondScore,
                GWHandle classScores, GWHandle sampleScores = nullptr) {
  // Joins distance and sample index into one value, since each record is a name paired with a
  // single value.
  struct SampleScore {
    float value;
    uint32_t index;
  };
  CZRGWArray<char>(className)->Assign(answer.className);
  SetIfGiven(firstScore, answer.classificationScore);
  SetIfGiven(secondScore, answer.identificationScore);
  SetNamedRecords<float>(classScores, answer.classDistances, [&](const DistanceRecord& record) {
    return std::pair(answer.NameOf(record), float(record.distance));
  });
  SetNamedRecords<SampleScore>(sampleScores, answer.sampleDistances, [&](const auto& record) {
    return std::pair(answer.NameOf(record),
                     SampleScore{float(record.distance), record.sampleIndex});
  });
}

}  // namespace

extern "C" ClassificationReport_struct* ovraClassify(const GRImage_struct* image,
                                                     const ClassificationSessionHandle* handle,
                                                     const ROI_struct* roi, const double* features,
                                                     uint32_t size) {
  return ClassifyForCaller<ClassificationReport_struct>(40308, image, handle, roi, features, size);
}

extern "C" AdvancedClassificationReport_struct* ovraAdvanceClassify(
    const GRImage_struct* image, const ClassificationSessionHandle* handle, const ROI_struct* roi,
    const double* features, uint32_t size) {
  using Report = AdvancedClassificationReport_struct;
  // Because neighbours are wanted, an image is accepted here only with a colour session. A custom
  // session gets its neighbours by way of the vector.
  return ClassifyForCaller<Report, &Report::entries>(40422, image, handle, roi, features, size);
}

extern "C" void GW_ClassificationClassify(const uint32_t* number, const GW_GRImage_struct* image,
                                          const GW_ROI* roi, GWHandle className, float* firstScore,
                                          float* secondScore, GWHandle classScores,
                                          GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  // ClassifyImage is given `source`, which the call passes in, and not `image`, which is the
  // host's own structure.
  GWCall(40326, error, {Read(image), HoldSession(handle, Access::kRead)}, [&](auto* source) {
    AnswerHost(ClassifyImage(*handle->session, source, AutoROI::OrEmpty(roi), false), className,
               firstScore, secondScore, classScores);
  });
}

extern "C" void GW_ClassificationAdvanceColorClassify(const uint32_t* number,
                                                      const GW_GRImage_struct* image,
                                                      const GW_ROI* roi, GWHandle className,
                                                      float* firstScore, float* secondScore,
                                                      GWHandle classScores, GWHandle sampleScores,
                                                      GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40421, error, {Read(image), HoldSession(handle, Access::kRead)}, [&](auto* source) {
    // Passing true fills the sample distances for `sampleScores` and also rules out particle
    // sessions.
    AnswerHost(ClassifyImage(*handle->session, source, AutoROI::OrEmpty(roi), true), className,
               firstScore, secondScore, classScores, sampleScores);
  });
}

extern "C" void GW_ClassificationClassifyCustom(const uint32_t* number, GWHandle features,
                                                GWHandle className, float* firstScore,
                                                float* secondScore, GWHandle classScores,
                                                GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40334, error, {HoldSession(handle, Access::kRead)}, [&] {
    // No image is involved, so an empty array is still classified as a vector. In ovraClassify a
    // size of 0 would switch to the image instead.
    AnswerHost(ClassifyVector(*handle->session, HostElements<const double>(features), false),
               className, firstScore, secondScore, classScores);
  });
}

extern "C" void GW_ClassificationClassifyCustom_V2(const uint32_t* number, GWHandle features,
                                                   GWHandle className, float* firstScore,
                                                   float* secondScore, GWHandle classScores,
                                                   GWHandle sampleScores, GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  // Uses the same number, 40334, as GW_ClassificationClassifyCustom. The two differ in the
  // neighbours, which are asked for and returned only here.
  GWCall(40334, error, {HoldSession(handle, Access::kRead)}, [&] {
    AnswerHost(ClassifyVector(*handle->session, HostElements<const double>(features), true),
               className, firstScore, secondScore, classScores, sampleScores);
  });
}

// Once the session is held, the answer is kClassifierWrongSessionType whatever its kind.
extern "C" int Ord_312(const ClassificationSessionHandle* handle) {
  return CCall(40181, {HoldSession(handle, Access::kRead)},
               [] { return kClassifierWrongSessionType; });
}
