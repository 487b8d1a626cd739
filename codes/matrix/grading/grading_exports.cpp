/*
 * Offers the four grades through two C interfaces, one that returns an error and one that fills in
 * an error struct. Each function names its argument checks and passes a lambda that calls the
 * matching Impl function, so both interfaces give the same grades. The report is assigned only
 * once that function has returned; if it throws, the caller's report stays as it was.
 */
#include "codes/matrix/grading/grading.h"
#include "frame/calls/export.h"
#include "gw/data_matrix.h"

// Callers provide the memory for these structs, so a changed size would break programs built
// against the old layout. The DPM report is the 60 bytes of the ISO 15415 one and 8 more for the
// minimum reflectance.
static_assert(sizeof(AIMGradeReport_struct) == 40 && sizeof(ISO15415GradeReport_struct) == 60 &&
              sizeof(AIMDPMGradeReport_struct) == 68);

extern "C" int ovraGradeDataMatrixBarcodeAIM(const GRImage_struct* image,
                                             AIMGradeReport_struct* report) {
  return CCall(616, {Read(image), NotNull(report)},
               [&] { *report = GradeDataMatrixAIMImpl(image); });
}

extern "C" int ovraGradeDataMatrixBarcodeISO16022(const GRImage_struct* image,
                                                  ISO16022GradeReport_struct* report) {
  return CCall(616, {Read(image), NotNull(report)},
               [&] { *report = GradeDataMatrixISO16022Impl(image); });
}

extern "C" int ovraGradeDataMatrixBarcodeISO15415(const GRImage_struct* image,
                                                  ISO15415GradeReport_struct* report) {
  return CCall(616, {Read(image), NotNull(report)},
               [&] { *report = GradeDataMatrixISO15415Impl(image); });
}

extern "C" int ovraGradeDataMatrixBarcodeAIMDPM(const GRImage_struct* image,
                                                const AIMDPMCalibration_struct* calibration,
                                                AIMDPMGradeReport_struct* report) {
  // The calibration is missing from the checks because it may be null. Zeros then take its place;
  // they pass the test for negative values and give the minimum reflectance the best grade.
  return CCall(616, {Read(image), NotNull(report)}, [&] {
    *report =
        GradeDataMatrixAIMDPMImpl(image, calibration ? *calibration : AIMDPMCalibration_struct{});
  });
}

extern "C" void GW_GradeDataMatrixBarcodeAIM(GW_GRImage_struct* image,
                                             AIMGradeReport_struct* report,
                                             GW_Error_struct* error) {
  // The lambda is generic because the wrapper chooses the pointer type in which it hands over the
  // image.
  GWCall(614, error, {Read(image), NotNull(report)},
         [&](auto* source) { *report = GradeDataMatrixAIMImpl(source); });
}

extern "C" void GW_GradeDataMatrixBarcodeISO16022(GW_GRImage_struct* image,
                                                  ISO16022GradeReport_struct* report,
                                                  GW_Error_struct* error) {
  GWCall(614, error, {Read(image), NotNull(report)},
         [&](auto* source) { *report = GradeDataMatrixISO16022Impl(source); });
}

extern "C" void GW_GradeDataMatrixBarcodeISO15415(GW_GRImage_struct* image,
                                                  ISO15415GradeReport_struct* report,
                                                  GW_Error_struct* error) {
  GWCall(614, error, {Read(image), NotNull(report)},
         [&](auto* source) { *report = GradeDataMatrixISO15415Impl(source); });
}

extern "C" void GW_GradeDataMatrixBarcodeAIMDPM(GW_GRImage_struct* image,
                                                const AIMDPMCalibration_struct* calibration,
                                                AIMDPMGradeReport_struct* report,
                                                GW_Error_struct* error) {
  // As in the other interface, a null calibration becomes zeros and leaves the overall grade to
  // the cells.
  GWCall(614, error, {Read(image), NotNull(report)}, [&](auto* source) {
    *report =
        GradeDataMatrixAIMDPMImpl(source, calibration ? *calibration : AIMDPMCalibration_struct{});
  });
}
