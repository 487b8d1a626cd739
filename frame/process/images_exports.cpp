/*
 * Exports the basic image functions to C callers. The bodies run inside CCall or CCallReturning,
 * which get a function number, the checks on the arguments and the work itself. Image checks stand
 * before those for null outputs, so a bad image is reported first. Results go through pointers,
 * while the return value tells success by being nonzero.
 */
#include "frame/calls/export.h"
#include "frame/calls/image_result.h"
#include "operators/statistics/pixel_range.h"
#include "ovra/images.h"
#include "platform/host/driver_module.h"

extern "C" GRImage_struct* ovraCreateImage(uint32_t type, int border) {
  return CCallReturning(277, {}, [&] { return NewImageForCaller(type, border); });
}

// Takes objects of several kinds, so it lists no image check; DisposeObject has to sort them out.
extern "C" int ovraDispose(void* object) {
  return CCall(278, {}, [&] { return DisposeObject(object); });
}

// The driver's own status becomes the outcome, unlike that of a missing driver, which is
// kAcquisitionDriverFailed.
extern "C" int ovraReleaseImage(uint32_t session) {
  return CCall(517, {}, [&] { return CallDriver("imgSessionReleaseBuffer", session); });
}

extern "C" int ovraGetImageInfo(const GRImage_struct* image, ImageInfo* info) {
  return CCall(281, {Read(image), NotNull(info)}, [&] { *info = *image; });
}

// Either output may be null if the caller wants just the other.
extern "C" int ovraGetImageSize(const GRImage_struct* image, int* width, int* height) {
  return CCall(365, {Read(image)}, [&] {
    SetIfGiven(width, image->width);
    SetIfGiven(height, image->height);
  });
}

extern "C" int ovraSetImageSize(GRImage_struct* image, int width, int height) {
  return CCall(280, {Write(image)}, [&] {
    // An unchanged size returns early, so SetImageSize does not run and can't disturb the image.
    const bool changes = width != image->width || height != image->height;
    return changes ? SetImageSize(image, width, height) : kSuccess;
  });
}

extern "C" int ovraGetImageType(const GRImage_struct* image, ImageType_enum* type) {
  return CCall(541, {Read(image), NotNull(type)}, [&] { *type = ImageType_enum(image->type); });
}

extern "C" int ovraGetBytesPerPixel(const GRImage_struct* image, int* bytes) {
  return CCall(542, {Read(image), NotNull(bytes)},
               [&] { return ImageBytesPerPixel(image, bytes); });
}

extern "C" int ovraGetBitDepth(const GRImage_struct* image, uint32_t* depth) {
  return CCall(40294, {Read(image), NotNull(depth)}, [&] { return GetBitDepth(image, depth); });
}

extern "C" int ovraSetBitDepth(GRImage_struct* image, uint32_t depth) {
  return CCall(40295, {Write(image)}, [&] { return SetBitDepth(image, depth); });
}

// A null offset is accepted and simply not filled.
extern "C" int ovraGetMaskOffset(const GRImage_struct* image, Point_struct* offset) {
  return CCall(355, {Read(image)}, [&] {
    SetIfGiven(offset, Point_struct{image->xOffset, image->yOffset});
  });
}

extern "C" int ovraSetMaskOffset(GRImage_struct* image, Point_struct offset) {
  return CCall(354, {Write(image)}, [&] { return SetOffset(image, offset.x, offset.y); });
}

// The answer is in `empty`; the return value says whether the question could be asked.
extern "C" int ovraIsImageEmpty(const GRImage_struct* image, int* empty) {
  return CCall(543, {Read(image), NotNull(empty)}, [&] { return IsImageEmptyImpl(image, empty); });
}
