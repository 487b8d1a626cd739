/*
 * Wraps the threshold, multithreshold and magic wand for two kinds of callers. The C functions
 * take the destination first and return an int, while the GW functions take the source first,
 * report through `error` and may work in place. Both hand their image checks to CCall or GWCall,
 * then convert flags, ranges and seeds in the lambda and call the shared implementation.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/threshold.h"
#include "operators/pixelwise/threshold.h"
#include "ovra/threshold.h"
#include "platform/kernels/numbers.h"
#include "threshold/magic_wand.h"
#include "threshold/multithreshold.h"

namespace {

// Copies the caller's ranges into the engine's type. Only the low byte of the flag survives, so
// 256 means keep the pixels and 257 means replace them.
std::vector<ThresholdRange> EngineRanges(std::span<const ThresholdRange_struct> given) {
  std::vector<ThresholdRange> ranges;
  for (const auto& [minimum, maximum, newValue, useNewValue] : given)
    ranges.push_back({minimum, maximum, newValue, uint8_t(useNewValue)});
  return ranges;
}

}  // namespace

extern "C" int ovraThreshold(GRImage_struct* destination, const GRImage_struct* source,
                             float minimum, float maximum, int useNewValue, float newValue) {
  const ThresholdRange range{minimum, maximum, newValue, uint8_t(useNewValue)};
  return CCall(437, {Read(source), Write(destination)},
               [&] { return ThresholdImpl(source, destination, range); });
}

extern "C" void GW_Threshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             const GW_FloatRange* range, float newValue, uint8_t useNewValue,
                             GW_Error_struct* error) {
  // NotNull stands in the list of checks because the lambda reads through `range`.
  GWCall(204, error, {Read(source), WriteOrInPlace(destination), NotNull(range)},
         [&](auto* from, auto* to) {
           return ThresholdImpl(from, to, {range->minimum, range->maximum, newValue, useNewValue});
         });
}

extern "C" int ovraMultithreshold(GRImage_struct* destination, const GRImage_struct* source,
                                  const ThresholdRange_struct* ranges, int32_t count) {
  // The vector from EngineRanges is a temporary that lives until MultithresholdImpl returns, so
  // the span onto it must not be kept longer.
  return CCall(438, {Read(source), Write(destination), NotNull(ranges)}, [&] {
    return MultithresholdImpl(source, destination, EngineRanges(CallerElements(ranges, count)));
  });
}

extern "C" void GW_MultiThreshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  GWHandle ranges, GW_Error_struct* error) {
  GWCall(228, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return MultithresholdImpl(from, to, EngineRanges(HostElements<ThresholdRange_struct>(ranges)));
  });
}

extern "C" int ovraMagicWand(GRImage_struct* destination, const GRImage_struct* source,
                             Point_struct seed, float tolerance, int32_t connectivity8,
                             float newValue) {
  // The new value is wrapped into a byte: 200.9 gives 200, and 256 gives 0, which marks nothing.
  // The connectivity counts by its low 16 bits, so 256 still means eight neighbours but 65536
  // means four.
  return CCall(364, {Read(source), Write(destination)}, [&] {
    return MagicWandImpl(source, destination, seed, tolerance, Wrapped<uint8_t>(newValue),
                         uint16_t(connectivity8) != 0);
  });
}

// The new value comes before the connectivity here, the other way round than in ovraMagicWand.
// When working in place the source is also the destination, so it has to be U8.
extern "C" void GW_MagicWand(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             GWHandle seed, float tolerance, int32_t newValue,
                             int32_t connectivity8, GW_Error_struct* error) {
  GWCall(270, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    const auto point = HostElements<int32_t>(seed);
    // Checked before the two reads below. The seed is x, then y, and further elements are ignored.
    ThrowUnless(point.size() >= 2, kTooFewPoints);
    return MagicWandImpl(from, to, {point[0], point[1]}, tolerance, uint8_t(newValue),
                         uint16_t(connectivity8) != 0);
  });
}
