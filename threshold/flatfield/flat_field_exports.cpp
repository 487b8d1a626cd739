/*
 * Exposes the correction and the estimation of a flat field as C functions, in one form for direct
 * callers and one for the host. Each function hands CCall or GWCall a list that says how its
 * arguments are used, and a lambda that does the work with the implementation. In the direct form
 * the lambda captures the caller's pointers; in the host form it receives the images as
 * parameters, in the order of the list. Failures inside a lambda are thrown and reach the caller
 * as a status or in `error`.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/regions/roi.h"
#include "private/flat_field.h"
#include "threshold/flatfield/correction.h"
#include "threshold/flatfield/model.h"

namespace {

// The default for `name` is evaluated where the call stands, so GWCall gets the name of the
// exported function and not of this helper. A further helper in between would change that name.
void ModelForHost(const GW_GRImage_struct* source, GW_GRImage_struct* model,
                  const GW_GRImage_struct* mask, const GW_GRImage_struct* samples,
                  const GW_FlatFieldModelParameters* parameters,
                  const FlatFieldRejectionOptions_struct* rejection, const GW_ROI* roi,
                  GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // The parameters follow the image entries of the list below: source, model, mask, samples. The
  // implementation takes the mask before the destination, so the two change places in the call.
  const auto estimate = [&](auto* from, auto* to, auto* under, auto* samplesOut) {
    return EstimateFlatFieldModelImage(from, under, to, samplesOut, roi ? AutoROI(roi) : AutoROI(),
                                       parameters->model, *rejection);
  };
  // `samples` is written although it points to const. `parameters` and `rejection` are
  // dereferenced in the lambda, so NotNull has to name both.
  GWCall(40557, error,
         {Read(source), WriteOrInPlace(model), ReadIfGiven(mask), WriteIfGiven(samples),
          NotNull(parameters, rejection)},
         estimate, name);
}

}  // namespace

extern "C" int ovraFlatFieldCorrection(const GRImage_struct* source, GRImage_struct* destination,
                                       const GRImage_struct* flatField, const GRImage_struct* dark,
                                       const ROI_struct* roi,
                                       const FlatFieldCorrectionOptions* options) {
  // The flat field is required here, while the host form accepts a dark image alone.
  return CCall(
      40558,
      {Read(source), Read(flatField), Write(destination), NotNull(options), ReadIfGiven(dark)},
      [&] { return FlatFieldCorrectionImpl(source, destination, flatField, dark, roi, *options); });
}

extern "C" void GW_FlatFieldCorrection(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination,
                                       const GW_GRImage_struct* flatField,
                                       const GW_GRImage_struct* dark, const GW_ROI* roi,
                                       float scale, uint32_t byRow, uint32_t storeTable,
                                       GW_Error_struct* error) {
  // A null flat field passes this list, and the implementation decides: with a dark image it only
  // subtracts, with neither it reports kNoFlatFieldImage.
  GWCall(40554, error,
         {Read(source), WriteOrInPlace(destination), ReadIfGiven(flatField), ReadIfGiven(dark)},
         [&](auto* from, auto* to, auto* flat, auto* offsets) {
           // The comparisons turn any nonzero flag into 1 and avoid a narrowing conversion from
           // uint32_t, which braces do not allow.
           return FlatFieldCorrectionImpl(from, to, flat, offsets, roi ? AutoROI(roi) : AutoROI(),
                                          {scale, byRow != 0, storeTable != 0});
         });
}

extern "C" void Priv_IsFlatFieldTablePresent(const GW_GRImage_struct* image, uint32_t* present,
                                             GW_Error_struct* error) {
  GWCall(40554, error, {Read(image), NotNull(present)}, [&](auto* flatField) {
    // `present` is set only after the query has succeeded; on failure the caller's value stays as
    // it was.
    int32_t found;
    ThrowIfError(IsLumenoInfoPresent(flatField, kInfoFlatField, &found));
    *present = found;
  });
}

extern "C" int ovraEstimateFlatFieldModel(const GRImage_struct* source, GRImage_struct* model,
                                          const GRImage_struct* mask, const ROI_struct* roi,
                                          const FlatFieldModelParameters_struct* parameters,
                                          const FlatFieldRejectionOptions_struct* rejection) {
  // The parameters come as the plain model struct, which the host form wraps in a larger one. No
  // image of the samples is offered here, hence the nullptr.
  return CCall(
      40557, {Read(source), ReadIfGiven(mask), Write(model), NotNull(parameters, rejection)}, [&] {
        return EstimateFlatFieldModelImage(source, mask, model, nullptr, roi, *parameters,
                                           *rejection);
      });
}

extern "C" void GW_ComputeFlatFieldImageModel(const GW_GRImage_struct* source,
                                              GW_GRImage_struct* model,
                                              const GW_GRImage_struct* mask,
                                              const GW_FlatFieldModelParameters* parameters,
                                              const FlatFieldRejectionOptions_struct* rejection,
                                              const GW_ROI* roi, GW_Error_struct* error) {
  ModelForHost(source, model, mask, nullptr, parameters, rejection, roi, error);
}

// Unlike the public form it also hands out the samples, but they are written only when rejection
// is enabled; otherwise that image stays untouched.
extern "C" void Priv_ComputeFlatFieldImageModel(
    const GW_GRImage_struct* source, GW_GRImage_struct* model, const GW_GRImage_struct* mask,
    const GW_GRImage_struct* samples, const GW_FlatFieldModelParameters* parameters,
    const FlatFieldRejectionOptions_struct* rejection, const GW_ROI* roi, GW_Error_struct* error) {
  ModelForHost(source, model, mask, samples, parameters, rejection, roi, error);
}

// The order in `parameters` is ignored: the result is always a cubic with (3 + 1) * (3 + 2) / 2 =
// 10 coefficients. With a positive `medianFlag` the median of the model is computed, with 0
// `median` is not touched, and with a negative flag it becomes 0.
extern "C" void GW_ComputeFlatFieldModelCoefficients(
    const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
    const GW_FlatFieldModelParameters* parameters,
    const FlatFieldRejectionOptions_struct* rejection, int32_t medianFlag,
    FlatFieldModelCoefficients* coefficients, int32_t* median, GW_Error_struct* error) {
  const auto estimate = [&](auto* from, auto* under) {
    FlatFieldModelParameters_struct cubic = parameters->model;
    cubic.polynomialOrder = 3;
    std::vector<double> found;
    ThrowIfError(EstimateFlatFieldModelCoefficients(from, under, cubic, *rejection, found,
                                                    medianFlag > 0 ? median : nullptr));
    // The caller's array and sizes change only after the fit has succeeded. The size matters to
    // the reader of the coefficients, as they count from pixel (width / 2, height / 2).
    CZRGWArray<double>(&coefficients->coefficients)->Assign(found);
    coefficients->width = from->width;
    coefficients->height = from->height;
    if (medianFlag < 0) SetIfGiven(median, 0);
  };
  GWCall(40557, error,
         {Read(source), ReadIfGiven(mask), NotNull(parameters, rejection, coefficients)}, estimate);
}
