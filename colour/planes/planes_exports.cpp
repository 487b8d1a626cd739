/*
 * Exposes plane extraction and replacement, Bayer decoding, equalisation, table lookup and
 * brightness, contrast and gamma to C callers and to a GW host. Where an operation has both an
 * ovra and a GW call, the two end in the same engine function, so what it does to pixels is
 * decided there and only arguments are handled here. Argument order differs between signatures and
 * engines, and since source and mask are both const images, swapping those two would still
 * compile.
 */
#include "colour/mode_arguments.h"
#include "colour/planes/lookup.h"
#include "frame/objects/host_array.h"
#include "gw/colour.h"
#include "platform/services/images/bayer.h"
#include "platform/services/images/colour_planes.h"

namespace {

// Null options mean a default BCGParameters. The braces fill by position, so its fields must stay
// in the order brightness, contrast, gamma.
BCGParameters BCGOf(const BCGParameters_struct* given) {
  return given ? BCGParameters{given->brightness, given->contrast, given->gamma} : BCGParameters{};
}

}  // namespace

extern "C" int ovraExtractColorPlanes(const GRImage_struct* image, int32_t mode,
                                      GRImage_struct* plane1, GRImage_struct* plane2,
                                      GRImage_struct* plane3) {
  // Each plane may be left out on its own, so a caller can take just one of the three.
  return CCall(445,
               {Read(image), WriteIfGiven(plane1), WriteIfGiven(plane2), WriteIfGiven(plane3),
                RequirePlaneMode(mode)},
               [&] { return ExtractColorPlanes(image, plane1, plane2, plane3, mode); });
}

extern "C" void GW_ExtractColorPlanes(const GW_GRImage_struct* image, GW_GRImage_struct* plane1,
                                      GW_GRImage_struct* plane2, GW_GRImage_struct* plane3,
                                      int32_t mode, GW_Error_struct* error) {
  // GWCall passes the lambda one pointer for each entry of the braced list, in the list's order,
  // so the two must be changed together. The engine gets these pointers, not the outer parameters,
  // which are of the GW type.
  GWCall(151, error,
         {Read(image), WriteIfGiven(plane1), WriteIfGiven(plane2), WriteIfGiven(plane3)},
         [&](auto* from, auto* first, auto* second, auto* third) {
           return ExtractColorPlanes(from, first, second, third, mode);
         });
}

extern "C" int ovraReplaceColorPlanes(GRImage_struct* destination, const GRImage_struct* source,
                                      int32_t mode, const GRImage_struct* plane1,
                                      const GRImage_struct* plane2, const GRImage_struct* plane3) {
  return CCall(
      446,
      {Write(destination), Read(source), ReadIfGiven(plane1), ReadIfGiven(plane2),
       ReadIfGiven(plane3), RequirePlaneMode(mode)},
      [&] { return ReplaceColorPlane(source, destination, plane1, plane2, plane3, mode); });
}

extern "C" void GW_ReplaceColorPlane(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination,
                                     const GW_GRImage_struct* plane1,
                                     const GW_GRImage_struct* plane2,
                                     const GW_GRImage_struct* plane3, int32_t mode,
                                     GW_Error_struct* error) {
  GWCall(155, error,
         {Read(source), WriteOrInPlace(destination), ReadIfGiven(plane1), ReadIfGiven(plane2),
          ReadIfGiven(plane3)},
         [&](auto* from, auto* to, auto* first, auto* second, auto* third) {
           return ReplaceColorPlane(from, to, first, second, third, mode);
         });
}

// The reserved argument is ignored, but it is part of the signature that callers are built
// against, so it has to stay in its place before the gains.
extern "C" int ovraBayerToRGB(const GRImage_struct* source, GRImage_struct* destination,
                              int32_t cell, int32_t /*reserved*/, double redGain, double greenGain,
                              double blueGain) {
  return CCall(40533, {Read(source), Write(destination)}, [&] {
    return CommonBayerDecode(source, destination, cell, redGain, greenGain, blueGain);
  });
}

extern "C" int ovraColorEqualize(GRImage_struct* destination, const GRImage_struct* source,
                                 int32_t allPlanes) {
  // Any nonzero `allPlanes`, not just 1, selects all three planes; 0 selects lightness only.
  return CCall(448, {Read(source), Write(destination)},
               [&] { return ColorEqualizeImpl(source, destination, allPlanes != 0); });
}

extern "C" void GW_ColorEqualize(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 int32_t allPlanes, GW_Error_struct* error) {
  // The destination may be the source, because ColorEqualizeImpl writes it only after the planes
  // have been extracted and equalised.
  GWCall(143, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ColorEqualizeImpl(from, to, allPlanes != 0); });
}

extern "C" int ovraColorLookup(GRImage_struct* destination, const GRImage_struct* source,
                               int32_t mode, const GRImage_struct* mask, const int16_t* table1,
                               const int16_t* table2, const int16_t* table3) {
  // A bare pointer carries no length, so a table that is given has to hold 256 entries. The spans
  // only point to the caller's memory, which must stay valid and unchanged until the call ends.
  const PlaneTables tables{CallerElements(table1, 256), CallerElements(table2, 256),
                           CallerElements(table3, 256)};
  return CCall(447, {Read(source), Write(destination), ReadIfGiven(mask), RequirePlaneMode(mode)},
               [&] { return ColorLookupImpl(source, destination, mask, tables, mode); });
}

extern "C" void GW_ColorLookup(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               const GW_GRImage_struct* mask, GWHandle table1, GWHandle table2,
                               GWHandle table3, int32_t mode, GW_Error_struct* error) {
  GWCall(149, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [&](auto* from, auto* under, auto* to) {
           // Host arrays bring their own length, so a table may be shorter than 256: one of 100
           // entries leaves the values 100 to 255 as they are. If all three are empty, the image
           // is just copied.
           return ColorLookupImpl(from, to, under,
                                  {HostElements<int16_t>(table1), HostElements<int16_t>(table2),
                                   HostElements<int16_t>(table3)},
                                  mode);
         });
}

extern "C" int ovraBCGTransform(GRImage_struct* destination, const GRImage_struct* source,
                                const BCGParameters_struct* options, const GRImage_struct* mask) {
  // The BCG engines take the mask before the destination, while ColorLookupImpl takes it after.
  return CCall(436, {Read(source), Write(destination), ReadIfGiven(mask)},
               [&] { return BCGLookupImpl(source, mask, destination, BCGOf(options)); });
}

extern "C" void GW_BCGLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                             GW_GRImage_struct* destination, const BCGParameters_struct* options,
                             GW_Error_struct* error) {
  GWCall(301, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [&](auto* from, auto* under, auto* to) {
           return BCGLookupImpl(from, under, to, BCGOf(options));
         });
}

extern "C" int ovraColorBCGTransform(GRImage_struct* destination, const GRImage_struct* source,
                                     const BCGParameters_struct* red,
                                     const BCGParameters_struct* green,
                                     const BCGParameters_struct* blue, const GRImage_struct* mask) {
  return CCall(449, {Read(source), Write(destination), ReadIfGiven(mask)}, [&] {
    // Each colour is defaulted on its own: with only `red` given, green and blue run with default
    // parameters.
    return ColorBCGLookupImpl(source, mask, destination, BCGOf(red), BCGOf(green), BCGOf(blue));
  });
}

extern "C" void GW_ColorBCGLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                                  GW_GRImage_struct* destination, const BCGParameters_struct* red,
                                  const BCGParameters_struct* green,
                                  const BCGParameters_struct* blue, GW_Error_struct* error) {
  // An HSL32 source fails with kTypeNotSupported, since ColorBCGLookupImpl takes RGB32 only.
  GWCall(302, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [&](auto* from, auto* under, auto* to) {
           return ColorBCGLookupImpl(from, under, to, BCGOf(red), BCGOf(green), BCGOf(blue));
         });
}

extern "C" void GW_ExtractSingleColorPlane(const GW_GRImage_struct* source,
                                           GW_GRImage_struct* destination, int32_t selector,
                                           GW_Error_struct* error) {
  // One selector takes the place of the mode and the three plane arguments, and goes on to the
  // engine as it came.
  GWCall(40178, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ExtractSingleColorPlane(from, to, selector); });
}
