/* For libraries that add operators of their own: what a wrapper does on its way in and out.
 *
 * Unless it says otherwise, an ovraSDK function tags the thread as a C caller's, records its
 * outcome (ovra/errors.h) and returns 1 or 0. */
#pragma once

#include "gw/regions.h"

/* Ends the objects of ovraSDKPrepareForExit. */
#define OVRA_SDK_END ((void*)(intptr_t)-1)

OVRA_BEGIN

/* Tags the thread as a C caller's (0) or as the graphical environment's (1). */
OVRA_API int ovraSDKSetThreadCore(uint32_t mode);

/* Gives each object up to OVRA_SDK_END to ovraDispose, then records `status` as the outcome of
 * `function`. Returns whether the status is 0. */
OVRA_API int ovraSDKPrepareForExit(int status, const char* function, ...);

/* Tags the thread as the environment's and returns whether an error came in. Records nothing. */
OVRA_API int ovraSDK_CheckErrorStatus(const GW_Error_struct* error);
/* Reports `status` in the cluster under `name`; an error that it already holds stays. */
OVRA_API int ovraSDK_GW_ProcessError(int status, GW_Error_struct* error, const char* name);

/* The image that a reference names; NULL, and no failure, when it names none. */
OVRA_API int ovraSDKGW_ImageToImage(GRImage_struct** image, const GW_GRImage_struct* reference);
OVRA_API int ovraSDKGW_ImageToConstImage(const GRImage_struct** image,
                                         const GW_GRImage_struct* reference);

/* A copy of the environment's region, for ovraDispose to release; NULL on failure. */
OVRA_API ROI_struct* ovraSDKCreateROIFromGWROI(const GW_ROI* region);

OVRA_END
