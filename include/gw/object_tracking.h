/* Object tracking for the graphical environment, whose run-time names a session by a refnum;
 * ovra/object_tracking.h has the rules. Labels and texts that are handles are strings. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/object_tracking.h"

OVRA_BEGIN

OVRA_API void GW_CreateObjectTrackingRefnum(uint32_t* refnum, GW_Error_struct* error);
/* Runs although an error came in. */
OVRA_API void GW_CloseObjectTrackingRefnum(uint32_t refnum, GW_Error_struct* error);
/* The host calls it for a refnum that it drops itself. Returns a code. */
OVRA_API int GW_ObjectTrackingClose(void* session);

/* A refnum other than 0 that names no session gets a new one, which stays without data if the file
 * cannot be read. The functions that end in NG give and take their texts as UTF-8. */
OVRA_API void GW_ReadObjectTrackingRefnum(uint32_t* refnum, const char* path, GWHandle info,
                                          uint32_t* algorithm, uint32_t* objectCount,
                                          GW_Error_struct* error);
OVRA_API void GW_ReadObjectTrackingRefnumNG(uint32_t* refnum, const char* path, GWHandle info,
                                            uint32_t* algorithm, uint32_t* objectCount,
                                            GW_Error_struct* error);
OVRA_API void GW_WriteObjectTrackingRefnum(uint32_t refnum, const char* path, const char* info,
                                           GW_Error_struct* error);
OVRA_API void GW_WriteObjectTrackingRefnumNG(uint32_t refnum, const char* path, const char* info,
                                             GW_Error_struct* error);

OVRA_API void GW_GetObjectTrackingSessionInfo(uint32_t refnum, uint32_t* algorithm,
                                              uint32_t* objectCount, GW_Error_struct* error);
OVRA_API void GW_SetMeanShiftOptions(uint32_t refnum, uint32_t set, int32_t* bins,
                                     double* updateRate, int32_t* maxIterations,
                                     GW_Error_struct* error);
/* The iterations come last here. */
OVRA_API void GW_SetEMeanShiftOptions(uint32_t refnum, uint32_t set, int32_t* bins,
                                      double* updateRate, double* scaleTolerance,
                                      double* maxAngleChange, double* aspectRatioTolerance,
                                      int32_t* maxIterations, GW_Error_struct* error);

OVRA_API void GW_AddObjectTrackingInstance(uint32_t refnum, const GW_GRImage_struct* frame,
                                           const GW_ROI* roi, GWHandle label,
                                           GW_Error_struct* error);
OVRA_API void GW_DeleteObjectTrackingInstance(uint32_t refnum, int32_t index,
                                              GW_Error_struct* error);
OVRA_API void GW_RenameObjectTrackingLabel(uint32_t refnum, int32_t index, GWHandle label,
                                           GW_Error_struct* error);
/* The image is optional. */
OVRA_API void GW_GetObjectTrackingInstance(uint32_t refnum, int32_t index, GW_GRImage_struct* image,
                                           GWHandle label, PointDouble* position, double* angle,
                                           GW_Error_struct* error);
OVRA_API void GW_SetInitialObjectPosition(uint32_t refnum, int32_t index, double x, double y,
                                          double angle, GW_Error_struct* error);

typedef struct GW_ObjectTrackReport {
  GWHandle label;
  int32_t score;
  double angle, x, y;
  GWHandle corners; /* PointDouble */
  uint32_t found;
} GW_ObjectTrackReport;

/* Both arrays get a GW_ObjectTrackReport for each object. */
OVRA_API void GW_TrackObjectTrackingInstances(uint32_t refnum, const GW_GRImage_struct* frame,
                                              uint32_t minimumScore, GWHandle pixelReports,
                                              GWHandle realWorldReports, GW_Error_struct* error);

/* Shows how the session's bins would tell a region from its surroundings. The U8 destination, which
 * must exist, covers the region's box and as much again on each side, within the source. A pixel is
 * the brighter the more its value speaks for the region. */
OVRA_API void GW_GetObjectTrackingBackprojectedImage(uint32_t refnum,
                                                     const GW_GRImage_struct* source,
                                                     GW_GRImage_struct* destination,
                                                     const GW_ROI* roi, GW_Error_struct* error);

OVRA_END
