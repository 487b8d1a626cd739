/*
 * Publishes the four spectrum filters through two C interfaces. The ovra functions take the
 * destination first and return what CCall makes of the filter's Status, while the GW functions
 * take the source first and report through `error`. Each lists its images with the access it needs
 * and hands over the filter as a lambda, which in the GW functions receives its images from
 * GWCall. Both interfaces end in the same Impl functions, so a change there reaches both.
 */
#include "frame/calls/export.h"
#include "frequency/spectrum_filters.h"
#include "gw/frequency.h"

namespace {

// The result names the frequencies to weaken or clear, not those to keep.
Frequencies LowIf(bool low) { return low ? Frequencies::kLow : Frequencies::kHigh; }

}  // namespace

extern "C" int ovraAttenuate(GRImage_struct* destination, const GRImage_struct* source,
                             int32_t mode) {
  return CCall(419, {Read(source), Write(destination)}, [&] {
    // Every mode other than OVRA_LOW_FREQUENCIES counts as high, so an unknown value is not
    // rejected here.
    return ComplexAttenuateImpl(source, destination, LowIf(mode == OVRA_LOW_FREQUENCIES));
  });
}

extern "C" int ovraTruncate(GRImage_struct* destination, const GRImage_struct* source, int32_t mode,
                            float percentage) {
  return CCall(422, {Read(source), Write(destination)}, [&] {
    return ComplexTruncateImpl(source, destination, LowIf(mode == OVRA_LOW_FREQUENCIES),
                               percentage);
  });
}

extern "C" int ovraConjugate(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(420, {Read(source), Write(destination)},
               [&] { return ComplexConjugateImpl(source, destination); });
}

extern "C" int ovraFlipFrequencies(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(421, {Read(source), Write(destination)},
               [&] { return ComplexFlipFrequencyImpl(source, destination); });
}

extern "C" void GW_ComplexAttenuate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    int32_t low, GW_Error_struct* error) {
  // A zeroed destination means that the source is filtered in place. Any nonzero `low` selects the
  // low frequencies.
  GWCall(177, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ComplexAttenuateImpl(from, to, LowIf(low)); });
}

extern "C" void GW_ComplexTruncate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   int32_t low, float percentage, GW_Error_struct* error) {
  GWCall(186, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ComplexTruncateImpl(from, to, LowIf(low), percentage);
  });
}

extern "C" void GW_ComplexConjugate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    GW_Error_struct* error) {
  GWCall(178, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ComplexConjugateImpl(from, to); });
}

extern "C" void GW_ComplexFlipFrequency(const GW_GRImage_struct* source,
                                        GW_GRImage_struct* destination, GW_Error_struct* error) {
  GWCall(180, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ComplexFlipFrequencyImpl(from, to); });
}
