/*
 * Takes colour images apart into U8 planes and puts planes back, in any of the four byte modes.
 * PlaneConverter turns runs of pixels into words of planes; one lambda for each direction then
 * splits or merges a run, and SpreadRows shares out the rows. Types and sizes are checked before
 * an image is reshaped, so a wrong argument leaves the outputs as they were.
 * ExtractSingleColorPlane maps a selector to a mode and a plane and reuses the general extraction,
 * by way of WriteU8Result so that it can work in place.
 */
#include "platform/services/images/colour_planes.h"

#include <array>

#include "platform/services/images/colour_rows.h"
#include "platform/services/images/rows.h"
#include "platform/services/images/scratch_image.h"

namespace {

// Read as halves, the words need fewer shuffles.
KERNEL void SplitRun(const uint32_t* words, int count, uint8_t* first, uint8_t* second,
                     uint8_t* third) {
  const auto* halves = reinterpret_cast<const uint16_t*>(words);
  LANES for (std::ptrdiff_t x = 0; x < count; ++x) {
    // On a little-endian machine the word 0xAA112233 is the halves 0x2233 and 0xAA11, so the three
    // bytes come out as 0x11, 0x22 and 0x33, and alpha is dropped.
    const uint16_t low = halves[2 * x], high = halves[2 * x + 1];
    first[x] = uint8_t(high);
    second[x] = uint8_t(low >> 8);
    third[x] = uint8_t(low);
  }
}

}  // namespace

void ShapeLike(const GRImage_struct* source, GRImage_struct* destination) {
  if (source == destination) return;
  ThrowIfError(CopyAttributes(source, destination));
  // An image that already has the right size is not resized.
  if (!SameSize(source, destination))
    ThrowIfError(ResizeImage(destination, source->width, source->height));
}

void WriteU8Result(const GRImage_struct* source, GRImage_struct* destination,
                   FunctionRef<void(GRImage_struct*)> write) {
  std::optional<AutoGRImage> spare;
  GRImage_struct* target = destination;
  // The source must keep its pixels while `write` reads them, so the result goes to a spare image,
  // empty until ShapeLike sizes it. If `write` throws, the image is unchanged.
  if (source == destination) target = spare.emplace(OVRA_IMAGE_U8, 0, 0, source->border);
  ThrowUnless(target->type == OVRA_IMAGE_U8, kTypesDiffer);
  ShapeLike(source, target);
  write(target);
  if (spare) ThrowIfError(ReplaceImage(destination, target));
}

Status ExtractColorPlanes(const GRImage_struct* image, GRImage_struct* plane1,
                          GRImage_struct* plane2, GRImage_struct* plane3, int32_t mode) {
  return StatusOf([&] {
    const PlaneConverter converter(image, mode);
    const std::array planes{plane1, plane2, plane3};
    // All three types are checked before the first plane is shaped.
    for (const auto* plane : planes)
      ThrowUnless(!plane || plane->type == OVRA_IMAGE_U8, kTypeNotSupported);
    Plane<uint8_t> out[3] = {};
    for (int p = 0; p < 3; ++p) {
      if (!planes[p]) continue;
      ShapeLike(image, planes[p]);
      out[p] = WritablePixelsOf<PixelU8>(planes[p]);
    }
    const auto split = [&](const uint32_t* words, int x, int y, int count) {
      // With all planes wanted, one pass splits them together; otherwise each wanted plane gets a
      // pass of its own.
      if (plane1 && plane2 && plane3)
        return SplitRun(words, count, &out[0](x, y), &out[1](x, y), &out[2](x, y));
      for (int p = 0; p < 3; ++p) {
        if (planes[p])
          MapRun(
              &out[p](x, y), count, [p](uint32_t word) { return PlaneOf(word, p); }, words);
      }
    };
    SpreadRows(image->height, converter.RowCost(image->width), [&](int begin, int end) {
      const auto in = ColourWords(image);
      // Only a conversion needs the buffer and its limit of kRun pixels. Planes that are the
      // pixels' own bytes are split a whole row at a time.
      if (mode != NativeMode(image)) return converter.ForEachRun(in, begin, end, split);
      for (int y = begin; y < end; ++y) split(in.row(y), 0, y, in.width);
    });
  });
}

Status ReplaceColorPlane(const GRImage_struct* source, GRImage_struct* destination,
                         const GRImage_struct* plane1, const GRImage_struct* plane2,
                         const GRImage_struct* plane3, int32_t mode) {
  return StatusOf([&] {
    const PlaneConverter converter(source, mode);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    const std::array planes{plane1, plane2, plane3};
    for (const auto* plane : planes) {
      ThrowUnless(!plane || plane->type == OVRA_IMAGE_U8, kTypeNotSupported);
      ThrowUnless(!plane || SameSize(plane, source), kSizesDiffer);
    }
    ShapeLike(source, destination);
    // Without a plane to replace, a copy avoids the rounding of a trip through another mode. The
    // merge below also counts on at least one plane, since only the planes' passes fill `out`.
    if (!plane1 && !plane2 && !plane3) {
      if (source != destination) CopyRows(ColourWords(source), WritableColourWords(destination));
      return;
    }
    const auto out = WritableColourWords(destination);
    const auto merge = [&](const uint32_t* words, int x, int y, int count) {
      for (int p = 0; p < 3; ++p) {
        if (!planes[p]) continue;
        const auto put = [shift = PlaneShift(p)](uint32_t word, uint8_t value) {
          // Clears one byte and fills it: for the second plane the shift is 8, and 0xAA112233 with
          // the value 0x55 becomes 0xAA115533.
          return (word & ~(255u << shift)) | value << shift;
        };
        MapRun(&out(x, y), count, put, words, &PixelsOf<PixelU8>(planes[p])(x, y));
        // From here on the next plane must build on the words just written; reading the source
        // again would lose this one.
        words = &out(x, y);
      }
      // Comes after all planes are in, because each pixel's colour depends on the three together.
      converter.ToPixels(&out(x, y), count);
    };
    SpreadRows(source->height, converter.RowCost(source->width), [&](int begin, int end) {
      converter.ForEachRun(ColourWords(source), begin, end, merge);
    });
  });
}

Status ExtractSingleColorPlane(const GRImage_struct* source, GRImage_struct* destination,
                               int32_t selector) {
  return StatusOf([&] {
    RequireColour32(source);
    constexpr struct {
      ColorModeCode mode;
      int plane;
    } kPlanes[] = {
        {kColourRGB, 0}, {kColourRGB, 1}, {kColourRGB, 2},          {kColourHSL, 0},
        {kColourHSL, 1}, {kColourHSL, 2}, {kColourHexconeValue, 2}, {kColourHexconeLightness, 2}};
    // Must precede the look-up, which the selector indexes directly.
    ThrowUnless(selector >= 0 && selector < std::ssize(kPlanes), kBadColorMode);
    const auto [mode, plane] = kPlanes[selector];
    WriteU8Result(source, destination, [&](GRImage_struct* target) {
      // Only the wanted plane is non-null, so the extraction leaves out the others.
      GRImage_struct* planes[3] = {};
      planes[plane] = target;
      ThrowIfError(ExtractColorPlanes(source, planes[0], planes[1], planes[2], mode));
    });
  });
}
