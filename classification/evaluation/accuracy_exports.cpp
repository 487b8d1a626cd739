/*
 * Offers both accuracy measures to C callers and to a host that names its sessions by number. The
 * C function returns a newly made report, while the host functions write into handles and pointers
 * that the caller passes. The session is held for reading during the work, which runs in a lambda
 * so that what it throws becomes the error of the call. The two cross-validation entries share a
 * helper and differ in whether they ask for the largest distance.
 */
#include "classification/evaluation/accuracy.h"
#include "classification/sessions/handles.h"
#include "classification/sessions/table_results.h"
#include "frame/objects/host_array.h"
#include "io/string_list.h"
#include "private/classification.h"

using namespace Classification;

namespace {

// The default argument is evaluated where the helper is called, so `name` is that of the exported
// function and not of this one.
void CrossValidateForHost(const uint32_t* number, int32_t foldCount, double* accuracy,
                          double* largestDistance, GW_Error_struct* error,
                          const char* name = __builtin_FUNCTION()) {
  const ClassificationSessionHandle* handle = FindSession(number);
  const auto validate = [&] {
    // Set before the work, so that a failed validation leaves 0 here, while `accuracy` keeps its
    // old value.
    SetIfGiven(largestDistance, 0);
    const CrossValidation outcome = CrossValidate(*handle->session, foldCount);
    SetIfGiven(accuracy, outcome.accuracy);
    SetIfGiven(largestDistance, outcome.largestDistance);
  };
  GWCall(40436, error, {HoldSession(handle, Access::kRead)}, validate, name);
}

}  // namespace

extern "C" ClassifierAccuracyReport_struct* ovraGetClassifierAccuracy(
    const ClassificationSessionHandle* handle) {
  return CCallReturning(40321, {HoldSession(handle, Access::kRead)}, [&] {
    using Report = ClassifierAccuracyReport_struct;
    const AccuracyReport found = ComputeAccuracy(*handle->session);
    auto report = NewResult<Report, &Report::classNames, &Report::predictiveValues,
                            &Report::classRates, &Report::confusionMatrix>();
    // Has to be set before the table is made: TableForCaller takes it as the row length when it
    // splits the flat confusion counts.
    report->classCount = uint32_t(found.classNames.size());
    report->accuracy = found.accuracy;
    report->classNames = StringListForCaller(found.classNames).release();
    report->predictiveValues = CopyToCaller<double>(found.predictiveValues).release();
    report->classRates = CopyToCaller<double>(found.classRates).release();
    report->confusionMatrix =
        TableForCaller<uint32_t>(found.confusion, report->classCount).release();
    return report;
  });
}

extern "C" void GW_ClassificationAccuracy(const uint32_t* number, float* accuracy,
                                          GWHandle classNames, GWHandle confusionMatrix,
                                          GWHandle predictiveValues, GWHandle classRates,
                                          GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40337, error, {HoldSession(handle, Access::kRead)}, [&] {
    AccuracyReport found;
    // Holds a failure back for a moment. `found` is then still empty, so the host's arrays are
    // emptied and do not keep the figures of an earlier call. ThrowIfError reports the failure
    // after that, and before `accuracy` is written.
    const Status status = StatusOf([&] { found = ComputeAccuracy(*handle->session); });
    const size_t side = found.classNames.size();
    const CZRGWArray<TypedArray1D<char>> names(classNames);
    names->Resize(side);
    for (size_t c = 0; c < side; ++c) (*names)[c].Assign(found.classNames[c]);
    CZRGWArray2D<uint32_t>(confusionMatrix)->AssignFrom(found.confusion.data(), side, side);
    CZRGWArray<double>(predictiveValues)->Assign(found.predictiveValues);
    CZRGWArray<double>(classRates)->Assign(found.classRates);
    ThrowIfError(status);
    SetIfGiven(accuracy, found.accuracy);
  });
}

extern "C" void GW_ClassificationCrossValidationAccuracy(const uint32_t* number, int32_t foldCount,
                                                         double* accuracy, GW_Error_struct* error) {
  // A null pointer tells the helper that the distance is not wanted.
  CrossValidateForHost(number, foldCount, accuracy, nullptr, error);
}

extern "C" void Priv_ClassificationCrossValidationAccuracy(const uint32_t* number,
                                                           int32_t foldCount, double* accuracy,
                                                           double* largestDistance,
                                                           GW_Error_struct* error) {
  CrossValidateForHost(number, foldCount, accuracy, largestDistance, error);
}
