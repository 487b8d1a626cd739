/* Frames from a camera, through the acquisition driver libovra.so. It is loaded by the first call
 * that needs it; without it all fail with OVRA_ERR_AcquisitionDriverFailed. Its own codes are
 * passed on. Sessions are opened with the driver's functions. For trials without a camera,
 * `tools/build release simulated_driver` makes a driver whose interface "sim-u8" gives small test
 * patterns; put its folder, build/release/simulator, on LD_LIBRARY_PATH.
 *
 * An image takes the type and size of the frames: U8, RGB32, HSL32, RGB-U64 or, from any camera
 * with 9 to 16 bits, I16. With all 16 bits in use, the upper half of the values thus reads as
 * negative. Where the image is NULL a new one is returned, for ovraDispose; failure returns NULL.
 *
 * A rectangle must begin within the camera's window and is cut to it; {0, 0, INT32_MAX, INT32_MAX}
 * is all of it. The driver may round it. The region that ovraSetupGrab, ovraSetupRing or
 * ovraSetupSequence sets stays in force, also the whole window; ovraSnap puts the earlier one
 * back. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* One whole frame from the interface of this name, without a session. */
OVRA_API GRImage_struct* ovraEasyAcquire(const char* interfaceName);
/* One frame; the session's settings stay as they are. */
OVRA_API GRImage_struct* ovraSnap(uint32_t session, GRImage_struct* image, Rect_struct rect);

/* Starts a continuous acquisition, from which ovraGrab takes the next frame or, if `immediate`, the
 * last. */
OVRA_API int ovraSetupGrab(uint32_t session, Rect_struct rect);
OVRA_API GRImage_struct* ovraGrab(uint32_t session, GRImage_struct* image, int32_t immediate);

/* Between start and stop the driver fills the images, round and round or once each, and passes over
 * `skipCount` frames before each. They must have equal borders, and stay alive and of one size
 * meanwhile; no lock keeps the driver from writing. A count below 1 does nothing. */
OVRA_API int ovraSetupRing(uint32_t session, GRImage_struct* const* images, int32_t count,
                           int32_t skipCount, Rect_struct rect);
OVRA_API int ovraSetupSequence(uint32_t session, GRImage_struct* const* images, int32_t count,
                               int32_t skipCount, Rect_struct rect);
OVRA_API int ovraStartAcquisition(uint32_t session);
OVRA_API int ovraStopAcquisition(uint32_t session);

/* Frames of a ring count from 0. One that is still to come is waited for; for one that was
 * overwritten the newest is taken, and so it is for -1 once the ring is full; until then -1 is
 * OVRA_ERR_NoSuchFrame. `number`, which may be NULL, tells which it was; from frame 2^31 on it is
 * negative, and the newest is all that can be had. The rectangle of the copy counts from the corner
 * of the ring's images and must meet them. */
OVRA_API GRImage_struct* ovraCopyFromRing(uint32_t session, GRImage_struct* image, int32_t wanted,
                                          int32_t* number, Rect_struct rect);
/* The ring's own image, which the driver leaves alone until ovraReleaseImage. What a number below 0
 * means is up to the driver. */
OVRA_API GRImage_struct* ovraExtractFromRing(uint32_t session, int32_t wanted, int32_t* number);

OVRA_END
