/*
 * Converts an image to another pixel type, in place or into a second image. CastImageImpl derives
 * a mode from its arguments and hands over to CastImage2Impl, which checks them and locks the
 * images; CastHeldImage then prepares the target, and ConvertInto fills it in the way that ModeOf
 * picks.
 */
#include "operators/access/cast.h"

#include "frame/objects/image_holder.h"
#include "operators/access/type_conversion.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/locks.h"

namespace {

struct Cast {
  uint32_t type, narrowingMode;
  std::span<const float> lookup;
  int shift;
};

bool Has16Bits(uint32_t type) { return IsOneOf<PixelI16, PixelU16>(type); }

// The caller's mode counts from 16 bits to U8 alone. Elsewhere a table is used if there is one and
// the pair of types widens; from U16 to I16 or from float to U8 it is ignored.
uint32_t ModeOf(const Cast& cast, uint32_t from) {
  if (Has16Bits(from) && cast.type == OVRA_IMAGE_U8) return cast.narrowingMode;
  const bool widens = from == OVRA_IMAGE_U8
                          ? IsOneOf<PixelI16, PixelU16, PixelFloat32, PixelRGB32>(cast.type)
                          : Has16Bits(from) && IsOneOf<PixelFloat32, PixelRGB32>(cast.type);
  return widens && !cast.lookup.empty() ? OVRA_CAST_LOOKUP : OVRA_CAST_PLAIN;
}

Status ConvertInto(const GRImage_struct* source, GRImage_struct* target, const Cast& cast) {
  switch (ModeOf(cast, source->type)) {
    case OVRA_CAST_PLAIN:
      return Convert(source, target);
    case OVRA_CAST_SHIFT:
      return Shift16To8Impl(source, target, cast.shift);
    case OVRA_CAST_LOOKUP:
      // An empty table gets here only if the caller's mode asked for a lookup.
      return ConvertByLookup(source, target, cast.lookup);
    default:
      return kBadCastMode;
  }
}

void CastHeldImage(const GRImage_struct* source, GRImage_struct* destination, const Cast& cast) {
  // With equal types the mode, the table and the shift have no say, not even an invalid mode.
  if (source->type == cast.type) return ThrowIfError(DuplicateImage(source, destination));
  // Rebuilding the target gives it a new type and size, so it can't be the image that is still
  // being read.
  WriteApart(source, destination, [&](GRImage_struct* target) {
    ThrowIfError(
        ReconstructImage(target, cast.type, source->width, source->height, source->border));
    ThrowIfError(ConvertInto(source, target, cast));
  });
}

}  // namespace

Status CastImageImpl(const GRImage_struct* source, GRImage_struct* destination, uint32_t type,
                     std::span<const float> lookup, int shift) {
  // The plain conversion leaves an I16 image without a bit depth unscaled, as a shift of 0 does.
  const uint32_t unshifted = lookup.empty() ? OVRA_CAST_PLAIN : OVRA_CAST_LOOKUP;
  // A shift other than 0 wins over a table. The mode chosen here has no effect unless 16 bits
  // become U8.
  return CastImage2Impl(source, destination, type, shift ? uint32_t{OVRA_CAST_SHIFT} : unshifted,
                        lookup, shift);
}

Status CastImage2Impl(const GRImage_struct* source, GRImage_struct* destination, uint32_t type,
                      uint32_t mode, std::span<const float> lookup, int shift) {
  if (BytesPerPixel(type) == 0) return kTypeNotSupported;
  if (!source) return kNotAnImage;
  if (!destination) destination = const_cast<GRImage_struct*>(source);

  const Cast cast{type, mode, lookup, shift};
  // In place, the same image is listed twice, for reading and for writing.
  return WithImagesLocked({{source, Access::kRead}, {destination, Access::kWrite}},
                          [&] { CastHeldImage(source, destination, cast); });
}
