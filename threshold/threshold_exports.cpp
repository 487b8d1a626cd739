#include "frame/calls/export.h"
#include "gw/threshold.h"
#include "operators/pixelwise/threshold.h"
#include "ovra/threshold.h"

extern "C" int ovraThreshold(GRImage_struct* destination, const GRImage_struct* source,
                             float minimum, float maximum, int useNewValue, float newValue) {
  const ThresholdRange range{minimum, maximum, newValue, uint8_t(useNewValue)};
  return CCall(437, {Read(source), Write(destination)},
               [&] { return ThresholdImpl(source, destination, range); });
}

extern "C" void GW_Threshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             const GW_FloatRange* range, float newValue, uint8_t useNewValue,
                             GW_Error_struct* error) {
  GWCall(204, error, {Read(source), WriteOrInPlace(destination), NotNull(range)},
         [&](auto* from, auto* to) {
           return ThresholdImpl(from, to, {range->minimum, range->maximum, newValue, useNewValue});
         });
}
