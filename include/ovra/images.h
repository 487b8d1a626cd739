/* Making, describing and releasing images. Unless it says otherwise, a function returns 1, or 0
 * after recording why (ovra/errors.h). */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* An image of an ImageType_enum, still without pixels. `border` is the number of addressable pixels
 * on each side, 0 or more, which filters need; ovraLabel and ovraMatchShape need up to 2. Release
 * it with ovraDispose. NULL on failure. */
OVRA_API GRImage_struct* ovraCreateImage(uint32_t type, int border);

/* Releases an image, or anything else that a function of this library has handed out, once. It
 * waits for other threads' calls on an image. NULL is allowed. An image that was released lately
 * is refused; any other foreign or released pointer is as harmful as it is to free(). The memory of
 * released images, usually up to some 256 MiB, stays with the process for the next ones: a
 * container needs room for it. After batches of pictures whose sizes change from batch to batch it
 * can be twice what was held at once; malloc_trim(0) gives most of it back. */
OVRA_API int ovraDispose(void* object);

/* Gives the ring buffer that an acquisition session has lent out back to the driver. */
OVRA_API int ovraReleaseImage(uint32_t session);

/* Type, size, layout and the address of the pixels. Copy a camera's frame there, row by row,
 * `pixelsPerLine` pixels apart. What is written through the address goes unnoticed, so templates of
 * the old pixels stay on the image: learn them anew, or remove them with ovraRemoveLumenoInfo2. */
OVRA_API int ovraGetImageInfo(const GRImage_struct* image, ImageInfo* info);

/* In pixels, without the border. Either output may be NULL. */
OVRA_API int ovraGetImageSize(const GRImage_struct* image, int* width, int* height);
/* Sizes are 0 or more. Do not rely on the pixels after the size has changed. */
OVRA_API int ovraSetImageSize(GRImage_struct* image, int width, int height);

OVRA_API int ovraGetImageType(const GRImage_struct* image, ImageType_enum* type);
/* 1, 2, 4 or 8. */
OVRA_API int ovraGetBytesPerPixel(const GRImage_struct* image, int* bytes);

/* The significant bits of a 16-bit, float or 64-bit RGB image; 0 stands for "not recorded".
 * They scale the conversion of 16 bits to 8 (ovra/cast.h). Setting them checks no range, changes no
 * pixel and has no effect on the other types. */
OVRA_API int ovraGetBitDepth(const GRImage_struct* image, uint32_t* depth);
OVRA_API int ovraSetBitDepth(GRImage_struct* image, uint32_t depth);

/* Where the image's top left pixel lies on another image when it serves as its mask. The output
 * may be NULL. */
OVRA_API int ovraGetMaskOffset(const GRImage_struct* image, Point_struct* offset);
OVRA_API int ovraSetMaskOffset(GRImage_struct* image, Point_struct offset);

/* `*empty` becomes 1 when every pixel of a grey image is 0, else 0. */
OVRA_API int ovraIsImageEmpty(const GRImage_struct* image, int* empty);

OVRA_END
