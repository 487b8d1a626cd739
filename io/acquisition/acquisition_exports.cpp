/*
 * The C entry points for acquisition, which check arguments, lock images and turn throws into
 * recorded outcomes around the functions of acquisition.h. Those that fill an image go through
 * AcquireCall, which can make the image itself, and the two buffer list setups share one helper
 * that locks the whole list. Ring and sequence setups only prepare the session;
 * ovraStartAcquisition then sets it running, and frames can be copied or extracted from a ring.
 */
#include "frame/calls/rectangle_arguments.h"
#include "io/acquisition/acquisition.h"
#include "ovra/acquisition.h"
#include "platform/host/driver_module.h"

namespace {

// `acquire` fills the caller's image or, without one, a new one.
GRImage_struct* AcquireCall(uint32_t id, Step check, GRImage_struct* image,
                            FunctionRef<void(GRImage_struct*)> acquire,
                            const char* name = __builtin_FUNCTION()) {
  // Holds only an image made here, so that a failed acquisition does not leak it. A caller's image
  // is never put in it and stays the caller's.
  CallerResult<GRImage_struct> created;
  const auto engine = [&] {
    if (!image) {
      // Type and size are placeholders, since the acquisition casts and resizes the image to fit
      // the frame.
      ThrowIfError(NewImage(&image, OVRA_IMAGE_U8, /*width=*/0, /*height=*/0, /*border=*/0));
      created.reset(image);
    }
    acquire(image);
  };
  if (!CCall(id, {check, WriteIfGiven(image)}, engine, name)) return nullptr;
  (void)created.release();
  return image;
}

// The default for `name` is evaluated at the call, so the outcome carries the exported function's
// name.
int SetupBufferListCommon(uint32_t id, BufferList kind, uint32_t session,
                          GRImage_struct* const* images, int32_t count, int32_t skipCount,
                          Rect_struct rect, const char* name = __builtin_FUNCTION()) {
  // An empty list does nothing and leaves the session alone, but still goes through CCall so that
  // an outcome is recorded.
  if (count <= 0)
    return CCall(
        id, {}, [] {}, name);
  const auto engine = [&] {
    std::vector<ImageLockEntry> entries;
    for (GRImage_struct* image : std::span(images, count))
      entries.push_back({image, Access::kWrite});
    // Throws before the inner StatusOf, so a list that was not locked is not unlocked either. NULL
    // entries may be in it and are refused by SetupAcquisitionBuffers.
    ThrowIfError(LockImages(entries.data(), count));
    const Status status = StatusOf([&] {
      // A negative skip count is taken as 0, as the driver's is unsigned.
      SetupAcquisitionBuffers(session, {images, size_t(count)}, std::max(skipCount, 0),
                              BoundsOf(rect), kind);
    });
    (void)UnlockObjects(entries.data(), count);
    return status;
  };
  return CCall(id, {NotNull(images), NotNegative(rect)}, engine, name);
}

}  // namespace

extern "C" GRImage_struct* ovraEasyAcquire(const char* interfaceName) {
  return AcquireCall(495, NotNull(interfaceName), nullptr,
                     [&](auto* into) { EasyAcquireImage(interfaceName, into); });
}

extern "C" GRImage_struct* ovraSnap(uint32_t session, GRImage_struct* image, Rect_struct rect) {
  return AcquireCall(492, NotNegative(rect), image,
                     [&](auto* into) { SnapImage(session, into, BoundsOf(rect)); });
}

extern "C" int ovraSetupGrab(uint32_t session, Rect_struct rect) {
  return CCall(493, {NotNegative(rect)}, [&] { SetupGrabArea(session, BoundsOf(rect)); });
}

extern "C" GRImage_struct* ovraGrab(uint32_t session, GRImage_struct* image, int32_t immediate) {
  // There is no argument to check, so a bare step fills the place.
  return AcquireCall(494, Step{Step::kCheck}, image,
                     [&](auto* into) { GrabImage(session, into, immediate); });
}

extern "C" int ovraSetupRing(uint32_t session, GRImage_struct* const* images, int32_t count,
                             int32_t skipCount, Rect_struct rect) {
  return SetupBufferListCommon(519, BufferList::kRing, session, images, count, skipCount, rect);
}

extern "C" int ovraSetupSequence(uint32_t session, GRImage_struct* const* images, int32_t count,
                                 int32_t skipCount, Rect_struct rect) {
  return SetupBufferListCommon(520, BufferList::kSequence, session, images, count, skipCount, rect);
}

extern "C" int ovraStartAcquisition(uint32_t session) {
  return CCall(521, {}, [&] { return CallDriver("imgSessionStartAcquisition", session); });
}

extern "C" int ovraStopAcquisition(uint32_t session) {
  return CCall(516, {}, [&] { return CallDriver("imgSessionStopAcquisition", session); });
}

extern "C" GRImage_struct* ovraCopyFromRing(uint32_t session, GRImage_struct* image, int32_t wanted,
                                            int32_t* number, Rect_struct rect) {
  return AcquireCall(515, NotNegative(rect), image, [&](auto* into) {
    // The copy throws on failure before the number is stored, so `*number` is then left as it was.
    SetIfGiven(number, CopyRingBuffer(session, into, wanted, BoundsOf(rect)));
  });
}

extern "C" GRImage_struct* ovraExtractFromRing(uint32_t session, int32_t wanted, int32_t* number) {
  GRImage_struct* image = nullptr;
  // AcquireCall does not fit, as the result is an existing image and not one to fill. The number
  // is stored only once the image is found.
  CCall(518, {}, [&] { SetIfGiven(number, ExtractRingBuffer(session, wanted, &image)); });
  return image;
}
