/*
 * Offers the casts to C callers and to the host, along with a bare shift from 16 to 8 bits. The
 * exports name the images to be read and written, check the type and then call the engine in a
 * lambda. They differ mainly in the table: a C caller gives a bare pointer, whose length follows
 * from the source's type, while the host gives an array handle.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/cast.h"
#include "operators/access/cast.h"
#include "operators/access/type_conversion.h"
#include "ovra/cast.h"
#include "platform/services/images/pixel_types.h"
#include "private/filters.h"

namespace {

Step KnownType(uint32_t type) { return Require(BytesPerPixel(type) > 0, kTypeNotSupported); }

// The source's type tells the length, so the exports lock the images before the engine does.
std::span<const float> CallerLookup(const float* lookup, const ImageInfo* source) {
  // One entry for each value of a pixel: a caller must supply 256 for U8 and 65536 for 16 bits.
  return CallerElements(lookup, source->type == OVRA_IMAGE_U8 ? 256 : 65536);
}

}  // namespace

extern "C" int ovraCast(GRImage_struct* destination, GRImage_struct* source, uint32_t type,
                        const float* lookup, int32_t shift) {
  // The C functions take the destination first, the engine the source. Without a destination the
  // source is the image to be written, so it is named in both steps.
  return CCall(
      539, {Read(source), Write(destination ? destination : source), KnownType(type)}, [&] {
        // The table is wrapped inside the lambda because that reads source->type, which needs the
        // source to have passed its step.
        return CastImageImpl(source, destination, type, CallerLookup(lookup, source), shift);
      });
}

extern "C" int ovraCast2(GRImage_struct* destination, GRImage_struct* source, uint32_t type,
                         uint32_t mode, const float* lookup, int32_t shift) {
  return CCall(
      40285, {Read(source), Write(destination ? destination : source), KnownType(type)}, [&] {
        return CastImage2Impl(source, destination, type, mode, CallerLookup(lookup, source), shift);
      });
}

extern "C" void GW_CastImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             uint32_t type, GWHandle lookup, int32_t shift,
                             GW_Error_struct* error) {
  // WriteOrInPlace admits an empty destination, which means in place.
  GWCall(40166, error, {Read(source), WriteOrInPlace(destination), KnownType(type)},
         [&](auto* from, auto* to) {
           // No length is derived here, so a host table may be shorter than the range of the
           // pixels.
           return CastImageImpl(from, to, type, HostElements<const float>(lookup), shift);
         });
}

extern "C" void GW_CastImage2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              uint32_t type, uint32_t mode, GWHandle lookup, int32_t shift,
                              GW_Error_struct* error) {
  GWCall(40657, error, {Read(source), WriteOrInPlace(destination), KnownType(type)},
         [&](auto* from, auto* to) {
           return CastImage2Impl(from, to, type, mode, HostElements<const float>(lookup), shift);
         });
}

extern "C" int Priv_Shift16To8(GRImage_struct* destination, const GRImage_struct* source,
                               int shift) {
  // Goes straight to the shift, without the choice of a mode, and has no in-place form for a null
  // destination.
  return CCall(40131, {Read(source), Write(destination)},
               [&] { return Shift16To8Impl(source, destination, shift); });
}
