/*
 * Offers labelling and convex hulls through two C interfaces that end in the same two Impl
 * functions. The ovra functions take the destination first and return the status, the GW ones take
 * the source first and report through an error record.
 */
#include "frame/calls/export.h"
#include "gw/particles.h"
#include "ovra/label.h"
#include "particles/pictures.h"

extern "C" int ovraLabel2(GRImage_struct* destination, GRImage_struct* source, int connectivity8,
                          int32_t* particleCount) {
  // Takes the number when the caller passes null, since Label2Impl needs something to write to.
  int32_t unwanted;
  int32_t& count = particleCount ? *particleCount : unwanted;
  return CCall(40277, {Write(source), Write(destination)}, [&] {
    // Only the low 16 bits decide: 1 means 8 neighbours, but 0x10000 means 4.
    return Label2Impl(source, destination, uint16_t(connectivity8) != 0, count);
  });
}

extern "C" int ovraConvexHull(GRImage_struct* destination, GRImage_struct* source,
                              int connectivity8) {
  return CCall(40278, {Write(source), Write(destination)},
               [&] { return ConvexHullImpl(source, destination, uint16_t(connectivity8) != 0); });
}

extern "C" void GW_Label2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          int16_t connectivity8, int32_t* count, GW_Error_struct* error) {
  // Here the count is required, as the lambda dereferences it without a test.
  GWCall(233, error, {Write(source), WriteOrInPlace(destination), NotNull(count)},
         [&](auto* from, auto* to) { return Label2Impl(from, to, connectivity8 != 0, *count); });
}

extern "C" void GW_ConvexHull(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              int16_t connectivity8, GW_Error_struct* error) {
  GWCall(40266, error, {Write(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ConvexHullImpl(from, to, connectivity8 != 0); });
}
