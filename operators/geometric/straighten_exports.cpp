// Rings and tetragons, made upright by the engines of geometry/sampling.
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/sampling/tetragon.h"
#include "geometry/sampling/unwrap.h"
#include "gw/transforms.h"
#include "ovra/transforms.h"
#include "platform/services/regions/roi.h"

// The annulus is dereferenced inside the body, after NotNull has been checked.
extern "C" int ovraUnwrapImage(GRImage_struct* destination, const GRImage_struct* source,
                               const Annulus* annulus, uint32_t orientation, uint32_t method) {
  return CCall(40196, {Read(source), Write(destination), NotNull(annulus)},
               [&] { return UnwrapImageImpl(source, destination, *annulus, orientation, method); });
}

extern "C" void GW_UnwrapImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               const GW_Annulus* annulus, uint32_t orientation, uint32_t method,
                               GW_Error_struct* error) {
  GWCall(
      34, error, {Read(source), WriteOrInPlace(destination), NotNull(annulus)},
      [&](auto* from, auto* to) {
        // GW_Annulus is a type of its own, so its fields are taken apart and put together again as
        // the engine's annulus. The binding goes by position and must name every field: adding one
        // breaks the build, but swapping two of the same type would go unnoticed.
        const auto [centre, inner, outer, start, end] = *annulus;
        return UnwrapImageImpl(from, to, {centre, inner, outer, start, end}, orientation, method);
      });
}

// Either a region or corners will do, and kTooFewCorners is the answer when both are null.
extern "C" int ovraExtractTetragon(const GRImage_struct* source, GRImage_struct* destination,
                                   const ROI_struct* roi, const PointFloat* corners,
                                   const ExtractTetragonOptions* options) {
  return CCall(40562, {Read(source), Write(destination), Require(roi || corners, kTooFewCorners)},
               [&] {
                 // No count comes with corners, so a caller who passes them must provide four
                 // points. Null options stand for default ones.
                 ExtractTetragonImpl(source, destination, roi, CallerElements(corners, 4),
                                     options ? *options : ExtractTetragonOptions{});
               });
}

// Unlike ovraExtractTetragon, this function refuses null options. The corners come as a host
// array, and the engine gets no region.
extern "C" void GW_ExtractTetragonPointArray(const GW_GRImage_struct* source,
                                             GW_GRImage_struct* destination, GWHandle corners,
                                             const ExtractTetragonOptions* options,
                                             GW_Error_struct* error) {
  GWCall(40410, error, {Read(source), WriteOrInPlace(destination), NotNull(options)},
         [&](auto* from, auto* to) {
           ExtractTetragonImpl(from, to, nullptr, HostElements<const PointFloat>(corners),
                               *options);
         });
}

// Shares its call number with the point array function, and requires options as well.
extern "C" void GW_ExtractTetragonRoi(const GW_GRImage_struct* source,
                                      GW_GRImage_struct* destination, const GW_ROI* roi,
                                      const ExtractTetragonOptions* options,
                                      GW_Error_struct* error) {
  GWCall(40410, error, {Read(source), WriteOrInPlace(destination), NotNull(options)},
         [&](auto* from, auto* to) {
           // A named local, so that the region lives until the engine has returned. The empty
           // corner list beside it leaves the region as the sole description of the tetragon.
           const AutoROI region = AutoROI::OrEmpty(roi);
           ExtractTetragonImpl(from, to, region, {}, *options);
         });
}
