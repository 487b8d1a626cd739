// The image object: creation, size, copying, filling and borders.
//
// Callers hold the locks. Sources come before destinations and may be the same image. Empty
// images are legal everywhere. "Attributes" are unit, steps, offsets, bit depth, overlays, custom
// data and learnt objects.
#pragma once

#include <cstdint>

#include "gw/types.h"
#include "platform/services/runtime/status.h"

// Rows start on 64-byte boundaries. The rest of the object is private to this layer.
struct GRImage_struct : ImageInfo {};

// Safe for any pointer value.
bool IsImage(const void* pointer);
// An empty reference gives null and kSuccess, a stale one null and kNotAnImage.
Status GW_GWDTToGRImage(const GW_GRImage_struct* reference, GRImage_struct** image);

// New pixels are 0, border included. After a failure `*out` is null.
Status NewImage(GRImage_struct** out, uint32_t type, int width, int height, int border);
// For a caller of the library; comes locked for writing.
Status NewPublicImage(GRImage_struct** out, uint32_t type, int width, int height, int border);
// Scratch: never listed, and locking it does nothing.
Status NewUnlockableImage(GRImage_struct** out, uint32_t type, int width, int height, int border);
// Null is allowed. Either function frees an image of any kind.
Status DisposeImage(GRImage_struct* image);
Status DisposeUnlockableImage(GRImage_struct* image);

// The same size keeps the pixels, and a smaller height alone the upper rows. After a change of type
// at the same width the pixels have no value to rely on; after any other change they are 0.
Status ResizeImage(GRImage_struct* image, int width, int height);
inline Status SetImageSize(GRImage_struct* image, int width, int height) {
  return ResizeImage(image, width, height);
}
Status ResizeAndCastImage(GRImage_struct* image, int width, int height, uint32_t type);
Status ReconstructImage(GRImage_struct* image, uint32_t type, int width, int height, int border);
// Keeps the pixels that both sizes have; the others are 0.
Status ResizeImagePreserveData(GRImage_struct* image, int width, int height);
// Keeps the pixels; a border of another width is 0.
Status ResizeBorder(GRImage_struct* image, int border);
Status SetOffset(GRImage_struct* image, int x, int y);
Status ImageBytesPerPixel(const GRImage_struct* image, int32_t* bytes);
// Significant bits; 0 when none are recorded. Only I16, U16, float and RGB-U64 images have them.
Status GetBitDepth(const GRImage_struct* image, uint32_t* depth);
Status SetBitDepth(GRImage_struct* image, uint32_t depth);
inline uint32_t BitDepthOf(const GRImage_struct* image) {
  uint32_t depth;
  ThrowIfError(GetBitDepth(image, &depth));
  return depth;
}

// The border is allowed. An image without pixels gives null at (0, 0).
Status GetImagePixel(GRImage_struct* image, int x, int y, void** address);
Status GetConstImagePixel(const GRImage_struct* image, int x, int y, const void** address);
// Pixel (0, 0) for writing: what was learnt from the old pixels goes when the write lock ends.
void* BeginPixelWrite(GRImage_struct* image);

Status CopyAttributes(const GRImage_struct* source, GRImage_struct* destination);
// The destination takes the source's size and keeps its type, border and attributes.
Status CopyImagePixels(const GRImage_struct* source, GRImage_struct* destination);
// Type, size, pixels and attributes, and the wider of the two borders.
Status DuplicateImage(const GRImage_struct* source, GRImage_struct* destination);
// An image that a call holds for writing is again what it was if the call ends for want of memory.
// Only pixels that were overwritten are lost, unless the image had a template. Work that changes a
// source in several steps, and may fail between them, calls this first: it saves the pixels too,
// for the time that a copy takes. So write where you can after all that needs memory.
void KeepOriginal(GRImage_struct* image);
// For a failure that is to leave what the call has made of the image.
void GiveUpOriginal(GRImage_struct* image);
// Exchanges everything but identity: name, locks and kind stay.
Status SwapImages(GRImage_struct* a, GRImage_struct* b);
// Clipped on both sides; the parts may overlap.
Status CopyImageRect(const GRImage_struct* source, const RectBounds& bounds,
                     GRImage_struct* destination, Point_struct position);
// `result` (null: `first`) becomes `first` with `second` laid over it at the bounds' top left
// corner, where `mask` (null: everywhere) is not 0.
Status ImageToImage(GRImage_struct* first, const GRImage_struct* second, GRImage_struct* result,
                    const RectBounds& bounds, const GRImage_struct* mask);

// `pixel` points to one pixel of the image's type. The border is left alone.
Status FillImage(GRImage_struct* image, const void* pixel);
Status FillImageRect(GRImage_struct* image, const RectBounds& bounds, const void* pixel);
Status FillMaskedImage(GRImage_struct* image, const GRImage_struct* mask, const void* pixel);
Status ClearImage(GRImage_struct* image);

// The part of an image that a mask covers at its offset; all 0 when they do not meet.
struct MaskPart {
  int32_t imageX, imageY, maskX, maskY, width, height;
};
MaskPart CalcMaskPart(const ImageInfo& image, const ImageInfo& mask);

Status CopyBorder(GRImage_struct* image);    // the nearest edge pixel
Status MirrorBorder(GRImage_struct* image);  // reflected, the edge pixel repeated
Status ClearBorder(GRImage_struct* image);
Status FillBorder(GRImage_struct* image, const void* pixel);
