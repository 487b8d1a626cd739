// Size, border width, offset, bit depth and pixel addresses.
#include "platform/services/images/images.h"

#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"

namespace {

// Moves the pixels that both shapes have into a new buffer; the rest of it is 0.
void Relocate(ImageObject& image, int width, int height, int border) {
  // Starts as 0, border included, so the old border's values are lost. If the allocation fails,
  // the image is untouched. From 2 x 2 to 3 x 1, the part copied is 2 x 1.
  ImageObject moved(image.type, width, height, border);
  if (HasPixels(&image) && HasPixels(&moved)) {
    ForPixelSize(image.type, [&]<class P>(P) {
      CopyRows(PixelsOf<P>(&image),
               WritablePixelsOf<P>(&moved).part(0, 0, std::min(width, image.width),
                                                std::min(height, image.height)));
    });
  }
  image.TakePixels(moved);
}

// For size 5 and border 2, these are the positions -2 to 6.
bool IsAddressable(int position, int size, int border) {
  return position >= -border && position < size + border;
}

}  // namespace

Status ReconstructImage(GRImage_struct* image, uint32_t type, int width, int height, int border) {
  return StatusOf([&] { ObjectOf(image).Reshape(type, width, height, border, NewPixels::kZero); });
}

// Null is caught here because the border is read before ReconstructImage could check.
Status ResizeAndCastImage(GRImage_struct* image, int width, int height, uint32_t type) {
  return image ? ReconstructImage(image, type, width, height, image->border) : kNotAnImage;
}

// Goes by the header's type, which a caller may have written. Reshape compares its pixel size with
// the layout, and so finds a fitting buffer.
Status ResizeImage(GRImage_struct* image, int width, int height) {
  return image ? ResizeAndCastImage(image, width, height, image->type) : kNotAnImage;
}

Status ResizeImagePreserveData(GRImage_struct* image, int width, int height) {
  return StatusOf([&] {
    ImageObject& object = ObjectOf(image);
    // The pixels keep their address and do not count as written.
    if (width == object.width && height == object.height) return;
    Relocate(object, width, height, object.border);
    object.attachments.NotePixelsWritten();
  });
}

Status ResizeBorder(GRImage_struct* image, int border) {
  return StatusOf([&] {
    ImageObject& object = ObjectOf(image);
    // Noted even when the width stays the same. The pixels do not count as written, since Relocate
    // carries their values over.
    object.attachments.NoteInfoWritten();
    if (border != object.border) Relocate(object, object.width, object.height, border);
  });
}

Status SetOffset(GRImage_struct* image, int x, int y) {
  if (!image) return kNotAnImage;
  image->xOffset = x;
  image->yOffset = y;
  AttachmentsOf(image).NoteInfoWritten();
  return kSuccess;
}

Status ImageBytesPerPixel(const GRImage_struct* image, int32_t* bytes) {
  if (!image) return kNotAnImage;
  if (!bytes) return kNullPointer;
  *bytes = BytesPerPixel(image->type);
  return *bytes > 0 ? kSuccess : kTypeNotSupported;
}

// The header's type decides, so a depth left from an earlier type does not show once a caller has
// written one without depths.
Status GetBitDepth(const GRImage_struct* image, uint32_t* depth) {
  if (!image) return kNotAnImage;
  if (!depth) return kNullPointer;
  *depth = HasBitDepth(image->type) ? ObjectOf(image).bitDepth : 0;
  return kSuccess;
}

Status SetBitDepth(GRImage_struct* image, uint32_t depth) {
  if (!image) return kNotAnImage;
  // Other types ignore the depth, still with kSuccess.
  if (HasBitDepth(image->type)) ObjectOf(image).bitDepth = depth;
  AttachmentsOf(image).NoteInfoWritten();
  return kSuccess;
}

Status GetConstImagePixel(const GRImage_struct* image, int x, int y, const void** address) {
  if (!image) return kNotAnImage;
  if (!address) return kNullPointer;
  *address = nullptr;
  // Without pixels even a border position is outside.
  if (!HasPixels(image)) return x == 0 && y == 0 ? kSuccess : kOutsideImageAndBorder;
  if (!IsAddressable(x, image->width, image->border) ||
      !IsAddressable(y, image->height, image->border)) {
    return kOutsideImageAndBorder;
  }
  // Border positions can give negative indexes: (-1, -1) at 64 pixels per line is -65. The product
  // needs 64 bits. The pixel size below comes from the layout, as the header's type may have been
  // changed.
  const int64_t index = int64_t{y} * image->pixelsPerLine + x;
  *address =
      static_cast<const std::byte*>(image->pixels) + index * ObjectOf(image).layout.pixelBytes;
  return kSuccess;
}

Status GetImagePixel(GRImage_struct* image, int x, int y, void** address) {
  const Status status = GetConstImagePixel(image, x, y, const_cast<const void**>(address));
  // The address stays right, because BeginPixelWrite puts a copy elsewhere and leaves the buffer
  // in place. That copy can run out of memory, and the call then fails with the address already
  // set.
  return status != kSuccess ? status : StatusOf([&] { BeginPixelWrite(image); });
}

void* BeginPixelWrite(GRImage_struct* image) {
  ObjectOf(image).BeginPixelWrite();
  return image->pixels;
}
