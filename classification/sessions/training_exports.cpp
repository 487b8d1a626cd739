/*
 * Offers training and the reading of engine options to C callers, by handle, and to the host, by
 * session number. Both forms hold the session, for writing to train and for reading to fetch
 * options, and run their work inside a wrapper that takes the thrown errors. They convert their
 * own records to the same options and share TrainKNN and TrainSVM, which replace the session
 * inside the handle. The C calls then return a newly allocated report, while the host calls fill
 * arrays that the host passed in.
 */
#include "classification/sessions/handles.h"
#include "classification/sessions/host_records.h"
#include "classification/sessions/table_results.h"
#include "classification/sessions/training.h"
#include "gw/classification.h"
#include "io/string_list.h"

using namespace Classification;

namespace {

// The list stays owned here until every name has been copied, and release gives it up only at the
// end, so an exception on the way does not leave it without an owner.
template <class Info>
Info* ClassesForCaller(const TrainingReport& report) {
  auto list = NewResult<Info, &Info::className>(report.classes.size());
  for (Info* info = list.get(); const ClassReport& entry : report.classes) {
    info->className = TextForCaller(entry.className).release();
    info->largestDeviation = entry.largestDeviation;
    info->sampleCount = entry.sampleCount;
    // Compiled only for the record of the support-vector machine. In a nearest-neighbour report
    // the count is always 0.
    if constexpr (std::is_same_v<Info, SVMClassInfo_struct>)
      info->supportVectorCount = entry.supportVectorCount;
    ++info;
  }
  return list.release();
}

// The values form a square with a row and a column for each class, so three classes need nine.
// When there are none, as from a one-class machine, the host's array is left as it was.
void SetPairValues(GWHandle table, const TrainingReport& report) {
  const size_t side = report.classes.size();
  if (!report.pairValues.empty())
    CZRGWArray2D<float>(table)->AssignFrom(report.pairValues.data(), side, side);
}

// Of the C record or the host's, without the class weights.
SVMOptions OptionsOf(const auto& record) {
  return {record.modelType,
          record.tolerance,
          int32_t(record.iterationSetting),
          record.nu,
          record.solverFlag,
          record.cost,
          {}};
}

// A classify-only session is refused first, whatever its engine. The result refers into the
// engine, so callers copy it while they still hold the session.
const KNNOptions& KNNOptionsOf(const Session& session) {
  session.CheckNotCompacted();
  return EngineOf<KNN>(session).options();
}

}  // namespace

extern "C" NearestNeighborTrainingReport_struct* ovraTrainNearestNeighborClassifier(
    ClassificationSessionHandle* handle, const KNNOptions* options) {
  return CCallReturning(40305, {HoldSession(handle, Access::kWrite)}, [&] {
    using Report = NearestNeighborTrainingReport_struct;
    // Null options select the defaults here, whereas the host's call requires options.
    const TrainingReport trained =
        TrainKNN(handle->session, options ? *options : kDefaultKNNOptions);
    // The session already has its new engine at this point; the rest only copies the report into
    // memory for the caller.
    auto report = NewResult<Report, &Report::classDistances, &Report::classes>();
    report->classCount = uint32_t(trained.classes.size());
    report->classes = ClassesForCaller<NearestNeighborClassInfo_struct>(trained);
    // The row length follows from the number of cells: nine values for three classes give rows of
    // three.
    report->classDistances =
        TableForCaller<float>(trained.pairValues, report->classCount).release();
    return report;
  });
}

extern "C" int ovraGetNearestNeighborOptions(const ClassificationSessionHandle* handle,
                                             KNNOptions* options) {
  return CCall(40310, {HoldSession(handle, Access::kRead), NotNull(options)},
               [&] { *options = KNNOptionsOf(*handle->session); });
}

extern "C" SVMTrainingReport_struct* ovraClassificationTrainSVM(ClassificationSessionHandle* handle,
                                                                const SVMModelOptions_struct* model,
                                                                const SVMKernelOptions* kernel) {
  return CCallReturning(40588, {HoldSession(handle, Access::kWrite), NotNull(model, kernel)}, [&] {
    using Report = SVMTrainingReport_struct;
    using Pairs = SVMClassPairValues_struct;
    SVMOptions options = OptionsOf(*model);
    // A null list is accepted with a count of zero or less, and refused if the count promises
    // entries.
    ThrowUnless(model->classWeights || model->classWeightCount <= 0, kNullPointer);
    for (const LabelWeight& entry : CallerElements(model->classWeights, model->classWeightCount)) {
      ThrowUnless(entry.className, kNullPointer);
      options.classWeights.push_back({entry.className, entry.weight});
    }
    const TrainingReport trained = TrainSVM(handle->session, options, *kernel);
    auto report = NewResult<Report, &Report::classes, &Report::classPairValues>();
    const uint32_t count = report->classCount = uint32_t(trained.classes.size());
    report->classes = ClassesForCaller<SVMClassInfo_struct>(trained);
    // A one-class machine has no pair values, so no block is allocated for them.
    if (!trained.pairValues.empty()) {
      // The block is attached to the report before the values are copied, so the report already
      // holds it if the copy throws.
      report->classPairValues = NewResult<Pairs, &Pairs::values>().release();
      *report->classPairValues = {CopyToCaller<float>(trained.pairValues).release(), count, count};
    }
    return report;
  });
}

extern "C" void GW_ClassificationTrainKNN(const uint32_t* number, const KNNOptions* options,
                                          GWHandle classDistances, GWHandle classes,
                                          GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40338, error, {HoldSession(handle, Access::kWrite), NotNull(options)}, [&] {
    // The part of a host record that follows the name. Its order and types must match what the
    // host reads.
    struct Info {
      float largestDeviation;
      uint32_t sampleCount;
    };
    const TrainingReport trained = TrainKNN(handle->session, *options);
    SetPairValues(classDistances, trained);
    SetNamedRecords<Info>(classes, trained.classes, [](const ClassReport& c) {
      return std::pair(std::string_view(c.className), Info{c.largestDeviation, c.sampleCount});
    });
  });
}

extern "C" void GW_ClassificationGetKNNOptions(const uint32_t* number, KNNOptions* options,
                                               GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40339, error, {HoldSession(handle, Access::kRead), NotNull(options)},
         [&] { *options = KNNOptionsOf(*handle->session); });
}

extern "C" void GW_ClassificationTrainSVM(const uint32_t* number, const GW_SVMModelOptions* model,
                                          const SVMKernelOptions* kernel, GWHandle classPairValues,
                                          GWHandle classes, GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40431, error, {HoldSession(handle, Access::kWrite), NotNull(model, kernel)}, [&] {
    // As for nearest neighbours, with the support vectors as a further count behind the samples.
    struct Info {
      float largestDeviation;
      uint32_t sampleCount, supportVectorCount;
    };
    SVMOptions options = OptionsOf(*model);
    // The host gives each name as a handle, so it is turned into a string here, before training
    // compares it with anything.
    for (const GW_LabelWeight& entry : HostElements<const GW_LabelWeight>(model->classWeights))
      options.classWeights.push_back({std::string(HostString(entry.className)), entry.weight});
    const TrainingReport trained = TrainSVM(handle->session, options, *kernel);
    SetPairValues(classPairValues, trained);
    SetNamedRecords<Info>(classes, trained.classes, [](const ClassReport& c) {
      return std::pair(std::string_view(c.className),
                       Info{c.largestDeviation, c.sampleCount, c.supportVectorCount});
    });
  });
}

extern "C" void GW_ClassificationGetSVMOptions(const uint32_t* number, GW_SVMModelOptions* model,
                                               SVMKernelOptions* kernel, GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40432, error, {HoldSession(handle, Access::kRead), NotNull(model, kernel)}, [&] {
    // Throws kClassifierBadEngine if the session was last trained with nearest neighbours, before
    // anything is written to the caller's records.
    const SVM& engine = EngineOf<SVM>(*handle->session);
    const SVMOptions& o = engine.options();
    // The weights go into the list that the caller attached to the record. The assignment below
    // overwrites the whole record, so it has to carry that list's handle over, and reads it only
    // after this call, which is given its address.
    SetNamedRecords<double>(&model->classWeights, o.classWeights, [](const SVMClassWeight& w) {
      return std::pair(std::string_view(w.className), w.weight);
    });
    *model = {o.svmType,   o.tolerance, uint32_t(o.maxIterations), o.nu,
              o.shrinking, o.cost,      model->classWeights};
    *kernel = engine.kernelOptions();
  });
}
