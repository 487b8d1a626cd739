/*
 * Offers local thresholds to C callers and to the host. The exported functions sort their
 * parameters into LocalThresholdSettings, directly or through ThresholdForHost, and the call
 * wrappers check the pointers around LocalThresholdImpl. Each side has one form with a deviation
 * range and one that leaves it at 0.
 */
#include "frame/calls/export.h"
#include "gw/threshold.h"
#include "threshold/local/local_threshold.h"

namespace {

// As a default argument, __builtin_FUNCTION() yields the name of the calling function, so a
// failure is reported under the exported name. Called in the body, it would name this helper.
int ThresholdForCaller(GRImage_struct* destination, const GRImage_struct* source,
                       const LocalThresholdSettings& settings,
                       const char* name = __builtin_FUNCTION()) {
  const auto threshold = [&] { return LocalThresholdImpl(source, destination, settings); };
  return CCall(578, {Read(source), Write(destination)}, threshold, name);
}

void ThresholdForHost(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                      const GW_ThresholdWindow* window, double factor, double range,
                      uint32_t method, uint32_t objectType, float newValue, GW_Error_struct* error,
                      const char* name = __builtin_FUNCTION()) {
  // `window` is read only inside the lambda, which leaves the NotNull check in the call below time
  // to refuse a null pointer.
  const auto threshold = [&](auto* from, auto* to) {
    return LocalThresholdImpl(
        from, to, {window->width, window->height, method, factor, objectType, newValue, range});
  };
  GWCall(572, error, {Read(source), WriteOrInPlace(destination), NotNull(window)}, threshold, name);
}

}  // namespace

extern "C" int ovraLocalThreshold(GRImage_struct* destination, const GRImage_struct* source,
                                  int32_t windowWidth, int32_t windowHeight, uint32_t method,
                                  double deviationFactor, uint32_t objectType, float newValue) {
  // Without a range the settings keep their default of 0, for which the relative deviation is
  // refused, even with a factor of 0.
  return ThresholdForCaller(
      destination, source,
      {windowWidth, windowHeight, method, deviationFactor, objectType, newValue});
}

extern "C" int ovraLocalThreshold2(GRImage_struct* destination, const GRImage_struct* source,
                                   int32_t windowWidth, int32_t windowHeight, uint32_t method,
                                   double deviationFactor, double deviationRange,
                                   uint32_t objectType, float newValue) {
  // The range comes last in the settings, unlike in the parameter list, since only a trailing
  // member can be left out by the earlier form.
  return ThresholdForCaller(
      destination, source,
      {windowWidth, windowHeight, method, deviationFactor, objectType, newValue, deviationRange});
}

extern "C" void GW_LocalThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  const GW_ThresholdWindow* window, double deviationFactor,
                                  uint32_t method, uint32_t objectType, float newValue,
                                  GW_Error_struct* error) {
  ThresholdForHost(source, destination, window, deviationFactor, /*range=*/0, method, objectType,
                   newValue, error);
}

// Here the factor and the range come before the method, while the C functions begin with the
// method. These are plain numbers that convert silently in a call, so a mixed-up order would still
// compile.
extern "C" void GW_LocalThreshold2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   const GW_ThresholdWindow* window, double deviationFactor,
                                   double deviationRange, uint32_t method, uint32_t objectType,
                                   float newValue, GW_Error_struct* error) {
  ThresholdForHost(source, destination, window, deviationFactor, deviationRange, method, objectType,
                   newValue, error);
}
