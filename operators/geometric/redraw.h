// What the geometric operators share: their pixel types, their fill and their destination.
#pragma once

#include <cstdint>

#include "calibration/view/invalidate.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/access/pixel_value.h"
#include "platform/kernels/warp.h"
#include "platform/services/images/pixel_types.h"

// Colour pixels as one word, the first channel in the low byte.
struct PackedRGB32 : PixelTag<uint32_t, OVRA_IMAGE_RGB32> {};
struct PackedHSL32 : PixelTag<uint32_t, OVRA_IMAGE_HSL32> {};

template <class Body>
void ForGreyOrPackedType(uint32_t type, Body&& body) {
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PackedRGB32, PackedHSL32>(type, body);
}

inline void RequireGreyOrPacked(const GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  ForGreyOrPackedType(image->type, [](auto) {});
}

template <class P>
ValueOf<P> FillPixel(float grey, uint32_t colour) {
  return IsGrey(P::kType) ? StoredPixel<ValueOf<P>>({.grey = grey}) : ValueOf<P>(colour);
}

// Calls draw(target) with an image of this size that has the source's attributes, but for its
// calibration, and is not the source. The destination is that image afterwards; in place, a failure
// leaves it as it was.
template <class Draw>
void Redraw(const GRImage_struct* source, GRImage_struct* destination, int width, int height,
            Draw draw) {
  WriteApart(source, destination, [&](GRImage_struct* target) {
    ThrowIfError(CopyAttributes(source, target));
    InvalidateCalibration(target);
    ThrowIfError(ResizeImage(target, width, height));
    draw(target);
  });
}

// The same for a destination that must have the source's type.
template <class Draw>
void RedrawSameType(const GRImage_struct* source, GRImage_struct* destination, int width,
                    int height, Draw draw) {
  ThrowUnless(destination, kNotAnImage);
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  Redraw(source, destination, width, height, draw);
}

// WarpRows on all cores.
template <class T, class Mapping, class Rule>
void ParallelWarp(Plane<const T> in, Plane<T> out, Mapping mapping, Rule rule, T fill) {
  constexpr size_t kBytesOfEqualTime = 16 * Rule::kTaps;
  if (out.empty()) return;
  if (in.empty()) return MapPixels(out, [=] { return fill; });
  ParallelRows(out.height, out.width * kBytesOfEqualTime,
               [&](int begin, int end) { WarpRows(in, out, begin, end, mapping, rule, fill); });
}
