/*
 * Offers MaxDifferenceImpl to C callers and spreads its result over three output pointers.
 */
#include "frame/calls/export.h"
#include "gw/max_difference.h"
#include "operators/pixelwise/max_difference.h"
#include "platform/services/images/pixel_types.h"

extern "C" void GW_MaxDifferencePlusVisualization(const GW_GRImage_struct* a,
                                                  const GW_GRImage_struct* b,
                                                  GW_GRImage_struct* visualization,
                                                  uint8_t* identical, double maxima[4],
                                                  uint32_t* count, GW_Error_struct* error) {
  GWCall(40181, error, {Read(a), Read(b), Write(visualization), NotNull(identical, maxima, count)},
         [&](auto* first, auto* second, auto* shown) {
           ImageDifference difference;
           // A failure throws past the lines below, so the outputs are not written. `identical`
           // comes from the maxima, not the count: tiny float differences can give 0 for both.
           ThrowIfError(MaxDifferenceImpl(first, second, shown, &difference));
           *identical = difference.identical();
           std::ranges::copy(difference.maxima, maxima);
           *count = Saturate<uint32_t>(difference.visiblePixels);
         });
}
