/*
 * Makes the grey level operations callable from outside, in two forms. Each function passes a
 * number, the checks on its arguments and a lambda with the work to CCall or GWCall. The plain C
 * functions return an int and take tables as bare pointers, while the GW functions report through
 * an error struct and take tables as handles to arrays that know their length.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/lookup.h"
#include "operators/levels/equalize.h"
#include "operators/levels/grey_corrections.h"
#include "operators/levels/lookup.h"
#include "operators/levels/math_transform.h"

// The pointer carries no length, so the caller must supply a whole table: 256 entries for a U8
// source and 65536 for any other. A shorter one would be read past its end.
extern "C" int ovraLookup(GRImage_struct* destination, const GRImage_struct* source,
                          const int16_t* table, const GRImage_struct* mask) {
  return CCall(433, {Read(source), ReadIfGiven(mask), Write(destination), NotNull(table)}, [&] {
    // The source's type is read inside the lambda, not while the arguments of CCall are being put
    // together.
    return LookupImageCore(source, mask, destination, {table, LookupTableSize(source->type)});
  });
}

// The table needs as many entries as for ovraLookup, but of 32 bits. U16 images are accepted here,
// and a mask that misses the source leaves the destination alone.
extern "C" int ovraLookup2(GRImage_struct* destination, const GRImage_struct* source,
                           const int32_t* table, const GRImage_struct* mask) {
  return CCall(40446, {Read(source), ReadIfGiven(mask), Write(destination), NotNull(table)}, [&] {
    return LookupImpl(source, mask, destination, {table, LookupTableSize(source->type)});
  });
}

extern "C" int ovraMathTransform(GRImage_struct* destination, const GRImage_struct* source,
                                 uint32_t method, float minimum, float maximum, float power,
                                 const GRImage_struct* mask) {
  // The condition is worked out here, but it takes its place in the list after the images.
  const Step isKnown = Require(method <= OVRA_TRANSFORM_ROOT, kBadMathTransform);
  return CCall(434, {Read(source), ReadIfGiven(mask), Write(destination), isKnown}, [&] {
    return MathTransformImpl(source, mask, destination, method, {minimum, maximum}, power);
  });
}

extern "C" int ovraInverse(GRImage_struct* destination, const GRImage_struct* source,
                           const GRImage_struct* mask) {
  return CCall(432, {Read(source), ReadIfGiven(mask), Write(destination)},
               [&] { return InverseImpl(source, mask, destination); });
}

// The two unnamed pointers are ignored. Without a report EqualizeImpl makes its own histogram, and
// the empty range stands for all values.
extern "C" int ovraEqualize(GRImage_struct* destination, const GRImage_struct* source, const void*,
                            const void*, const GRImage_struct* mask) {
  return CCall(440, {Read(source), ReadIfGiven(mask), Write(destination)},
               [&] { return EqualizeImpl(source, mask, destination, /*report=*/nullptr, {}); });
}

// The length comes from the array behind the handle, so a short table is fine here and goes on as
// the identity. An empty destination means that the source is changed in place.
extern "C" void GW_UserLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                              GW_GRImage_struct* destination, GWHandle table,
                              GW_Error_struct* error) {
  GWCall(122, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [&](auto* from, auto* under, auto* to) {
           return LookupImageCore(from, under, to, HostElements<const int16_t>(table));
         });
}

// As GW_UserLookup, with 32-bit entries and with U16 images allowed.
extern "C" void GW_UserLookup2(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                               GW_GRImage_struct* destination, GWHandle table,
                               GW_Error_struct* error) {
  GWCall(40447, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [&](auto* from, auto* under, auto* to) {
           return LookupImpl(from, under, to, HostElements<const int32_t>(table));
         });
}

extern "C" void GW_MathLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                              GW_GRImage_struct* destination, uint32_t method,
                              const GW_FloatRange* range, float power, GW_Error_struct* error) {
  // The range is listed as NotNull because the lambda reads through it.
  GWCall(
      123, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination), NotNull(range)},
      [&](auto* from, auto* under, auto* to) {
        return MathTransformImpl(from, under, to, method, {range->minimum, range->maximum}, power);
      });
}

// A destination of another type than the source is refused by InverseImpl itself.
extern "C" void GW_Inverse(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                           GW_GRImage_struct* destination, GW_Error_struct* error) {
  GWCall(303, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [](auto* from, auto* under, auto* to) { return InverseImpl(from, under, to); });
}

extern "C" void GW_Equalize(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, GW_HistogramReport* histogram,
                            const GW_FloatRange* range, GW_Error_struct* error) {
  GWCall(121, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination), NotNull(range)},
         [&](auto* from, auto* under, auto* to) {
           // The converted report is local to the lambda and lasts until EqualizeImpl has
           // returned. One without classes makes EqualizeImpl count the source itself.
           const CZRGWDataType<HistogramReport> report(histogram);
           return EqualizeImpl(from, under, to, &*report, {range->minimum, range->maximum});
         });
}
