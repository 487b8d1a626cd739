/*
 * Offers labelling as a C call, which lists the source for writing as well because its border gets
 * cleared.
 */
#include "frame/calls/export.h"
#include "operators/labels/label.h"
#include "ovra/label.h"

extern "C" int ovraLabel(GRImage_struct* destination, GRImage_struct* source, int connectivity8,
                         int32_t* particleCount) {
  int32_t unwanted;
  int32_t& count = particleCount ? *particleCount : unwanted;
  // The cut to 16 bits makes 0x10000 mean 4-connectivity.
  return CCall(439, {Write(source), Write(destination)},
               [&] { return LabelImpl(source, destination, uint16_t(connectivity8) != 0, count); });
}
