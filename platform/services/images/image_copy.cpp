// Copying and exchanging pixels and attributes.
#include <cstring>
#include <optional>
#include <utility>

#include "platform/services/images/convert.h"
#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"

namespace {

// The pixels with `margin` of their border on each side.
template <class T>
Plane<T> WithMargin(Plane<T> plane, int margin) {
  // The negative start reaches into the border, so the storage must have at least `margin` border
  // pixels on each side.
  return plane.part(-margin, -margin, plane.width + 2 * margin, plane.height + 2 * margin);
}

// Between images of one type and size.
void CopyWhole(const GRImage_struct* source, GRImage_struct* destination, int margin = 0) {
  // Needed with a margin: an image of width 0 and margin 2 would otherwise yield a plane 4 pixels
  // wide without storage.
  if (!HasPixels(source)) return;
  ForPixelSize(source->type, [&]<class P>(P) {
    CopyRows(WithMargin(PixelsOf<P>(source), margin),
             WithMargin(WritablePixelsOf<P>(destination), margin));
  });
}

// Between parts of one image: no row is overwritten before it is read.
template <class T>
void MoveRows(Plane<const T> in, Plane<T> out) {
  // When the target starts later in memory the last row goes first: moving rows 0 to 2 down by one
  // copies row 2, then 1, then 0. Overlap within a row is left to memmove.
  const bool downward = out.first > in.first;
  for (int i = 0; i < out.height; ++i) {
    const int y = downward ? out.height - 1 - i : i;
    std::memmove(out.row(y), in.row(y), out.width * sizeof(T));
  }
}

// The pixels of `bounds` in the source that, moved by (dx, dy), land in the destination.
RectBounds ClipToBoth(const RectBounds& bounds, const ImageInfo* source,
                      const ImageInfo* destination, int64_t dx, int64_t dy) {
  // A source column x lands at x + dx, so it must lie from -dx up to width - dx. With a
  // destination 10 wide and dx = 4 that is -4 to 6. The shifts are 64 bits wide and saturated,
  // because they can exceed the range of the bounds.
  const RectBounds reach{Saturate<int32_t>(-dx), Saturate<int32_t>(-dy),
                         Saturate<int32_t>(destination->width - dx),
                         Saturate<int32_t>(destination->height - dy)};
  return Intersection(Intersection(bounds, BoundsOf(source)), reach);
}

// `bounds` are in source coordinates and (dx, dy) leads from there into `plane`. They must be
// clipped beforehand, so that the sums fit an int and the part lies within the plane.
template <class T>
Plane<T> MovedPartOf(Plane<T> plane, const RectBounds& bounds, int64_t dx, int64_t dy) {
  return plane.part(int(bounds.left + dx), int(bounds.top + dy), bounds.right - bounds.left,
                    bounds.bottom - bounds.top);
}

// `position` is where the source's first pixel lands, while the mask lies over the source at its
// own offset. With position.x = 10 and a mask offset of 2, source column 2 is governed by mask
// column 0 and lands in column 12.
void PasteMasked(const GRImage_struct* source, const GRImage_struct* mask,
                 GRImage_struct* destination, Point_struct position) {
  const RectBounds part = ClipToBoth(CoveredBounds(CalcMaskPart(*source, *mask)), source,
                                     destination, position.x, position.y);
  if (IsEmpty(part)) return;
  ForPixelSize(
      source->type, [&]<class P, class T = ValueOf<P>>(P) {
        // Serves as input and output: where the mask is 0, the destination's own pixel is written
        // back.
        const auto out =
            MovedPartOf(WritablePixelsOf<P>(destination), part, position.x, position.y);
        SpreadPixels(
            out, [](T below, T above, uint8_t inside) { return inside ? above : below; }, out,
            PartOf(PixelsOf<P>(source), part),
            MovedPartOf(PixelsOf<PixelU8>(mask), part, -mask->xOffset, -mask->yOffset));
      });
}

void CopyHeaderAttributes(const ImageObject& from, ImageObject& to) {
  to.unit = from.unit;
  to.xStep = from.xStep;
  to.yStep = from.yStep;
  to.xOffset = from.xOffset;
  to.yOffset = from.yOffset;
  // A depth means something only if both types record one; otherwise 0 stands for no record, and a
  // later conversion is not scaled by a depth of another type.
  to.bitDepth = HasBitDepth(from.type) && HasBitDepth(to.type) ? from.bitDepth : 0;
}

// Exchanges contents without copying pixels. Header, layout and buffer have to move together,
// since type and size describe the storage that goes with them.
void Exchange(ImageObject& first, ImageObject& second) {
  std::swap<ImageInfo>(first, second);
  std::swap(first.layout, second.layout);
  std::swap(first.buffer, second.buffer);
  std::swap(first.bitDepth, second.bitDepth);
  first.attachments.Swap(second.attachments);
}

}  // namespace

// The destination keeps its type. If the types differ the pixels are converted, otherwise it takes
// the source's size and an exact copy without the border.
Status CopyImagePixels(const GRImage_struct* source, GRImage_struct* destination) {
  if (!source || !destination) return kNotAnImage;
  if (source == destination) return kSuccess;
  if (source->type != destination->type) return ConvertPixels(source, destination);
  return StatusOf([&] {
    ShapeForWriting(destination, source->type, source->width, source->height);
    CopyWhole(source, destination);
  });
}

Status CopyAttributes(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    const ImageObject& from = ObjectOf(source);
    ImageObject& to = ObjectOf(destination);
    if (&from == &to) return;
    // This step can fail, so it precedes the header fields, which then keep their old values.
    ThrowIfError(to.attachments.CopyAsAttributes(from.attachments));
    CopyHeaderAttributes(from, to);
  });
}

Status DuplicateImage(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    const ImageObject& from = ObjectOf(source);
    ImageObject& to = ObjectOf(destination);
    if (&from == &to) return to.attachments.NoteInfoWritten();
    ThrowIfError(to.attachments.Duplicate(from.attachments));
    // The larger border wins. With 3 in the source and 1 in the destination it becomes 3, so the
    // source's border pixels fit in the copy below; a wider destination border stays.
    to.Reshape(from.type, from.width, from.height, std::max(from.border, to.border),
               NewPixels::kOverwritten);
    CopyWhole(source, destination, /*margin=*/from.border);
    CopyHeaderAttributes(from, to);
    // Comes last, when the pixels and the duplicated attachments are both in place.
    to.attachments.NoteInfoMatchesPixels();
  });
}

void KeepOriginal(GRImage_struct* image) { ObjectOf(image).KeepOriginal(); }

void GiveUpOriginal(GRImage_struct* image) { ObjectOf(image).GiveUpOriginal(); }

Status SwapImages(GRImage_struct* a, GRImage_struct* b) {
  return StatusOf([&] {
    if (a == b) return;
    Exchange(ObjectOf(a), ObjectOf(b));
    // After the exchange neither image may keep an original from before it. Swapping an image with
    // itself returns earlier and keeps its original.
    GiveUpOriginal(a);
    GiveUpOriginal(b);
  });
}

Status ReplaceImage(GRImage_struct* image, GRImage_struct* result) {
  return StatusOf([&] {
    AttachmentsOf(result).ShareSessions(AttachmentsOf(image));
    // Objects that both now hold are told of each in turn: in this order, `image` is the last.
    Exchange(ObjectOf(result), ObjectOf(image));
    // `result` now holds what `image` held before the exchange, so the original is taken from
    // there.
    ObjectOf(image).KeepOriginalFrom(ObjectOf(result));
  });
}

Status CopyImageRect(const GRImage_struct* source, const RectBounds& bounds,
                     GRImage_struct* destination, Point_struct position) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == destination->type, kTypesDiffer);
    // The shift is taken from the unclipped bounds, so clipping does not move the pixels: with
    // bounds.left = -2 and position.x = 5, source column 0 lands in column 7. The difference of
    // two 32-bit values needs 64 bits.
    const int64_t dx = int64_t{position.x} - bounds.left, dy = int64_t{position.y} - bounds.top;
    const RectBounds part = ClipToBoth(bounds, source, destination, dx, dy);
    if (IsEmpty(part)) return;
    ForPixelSize(source->type, [&]<class P>(P) {
      const auto in = PartOf(PixelsOf<P>(source), part);
      const auto out = MovedPartOf(WritablePixelsOf<P>(destination), part, dx, dy);
      // Within one image the two parts may overlap, which needs the ordered copy.
      if (source == destination) return MoveRows(in, out);
      CopyRows(in, out);
    });
  });
}

// Copies `first` with its attributes to the result, then lays `second` over it, through the mask
// if there is one. A null result means `first` itself. Only the left and top of `bounds` matter;
// the extent comes from `second` and the mask.
Status ImageToImage(GRImage_struct* first, const GRImage_struct* second, GRImage_struct* result,
                    const RectBounds& bounds, const GRImage_struct* mask) {
  return StatusOf([&] {
    ThrowUnless(first && second, kNotAnImage);
    if (!result) result = first;
    ThrowUnless(second->type == first->type && result->type == first->type, kTypesDiffer);
    ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
    const Point_struct position{bounds.left, bounds.top};
    // The target receives `first` before `second` and the mask are read, so a result that is also
    // one of these would lose its input. The mask is named if it is the result, otherwise
    // `second`.
    WriteApart(result == mask ? mask : second, result, [&](GRImage_struct* target) {
      ThrowIfError(CopyAttributes(first, target));
      ThrowIfError(CopyImagePixels(first, target));
      if (mask) return PasteMasked(second, mask, target, position);
      ThrowIfError(CopyImageRect(second, BoundsOf(second), target, position));
    });
  });
}

// The mask's offsets place it in image coordinates. For an image 10 wide and a mask 8 wide at
// offset -3, the part starts at image column 0 and mask column 3 and is 5 wide. Without overlap
// the members are zero, which callers treat as an empty part.
MaskPart CalcMaskPart(const ImageInfo& image, const ImageInfo& mask) {
  const RectBounds part = Intersection(
      BoundsOf(&image), BoundsOf(Rect_struct{mask.yOffset, mask.xOffset, mask.height, mask.width}));
  if (IsEmpty(part)) return {};
  return {part.left,
          part.top,
          part.left - mask.xOffset,
          part.top - mask.yOffset,
          part.right - part.left,
          part.bottom - part.top};
}
