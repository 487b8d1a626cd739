/* Spatial calibration; ovra/calibration.h describes the functions of like names. */
#pragma once

#include "gw/regions.h"
#include "ovra/calibration.h"

/* Gives the graphical environment a plain C interface for attaching a calibration to an image,
   moving it to another image, converting points by it and reading it back. There is no separate
   calibration object: every function finds its calibration through the image that comes first. No
   function returns a value, so failure shows only in `error`, the last argument. Data of fixed
   size travels in plain structs, data of varying length in a GWHandle, whose element type both
   sides must agree on. */
OVRA_BEGIN

typedef struct GW_CalibrationLearnOptions {
  /* The struct serves in both directions: GW_LearnCalibrationTemplate takes it as input and
     GW_GetCalibrationInfo fills it. A change to the order or width of the fields therefore affects
     callers of both. */
  uint32_t mode, scalingMethod, correctionRegion;
  /* Single bytes, unlike the 32-bit `learnTable` argument of GW_SetSimpleCalibration. With natural
     alignment they lie at offsets 12 and 13, after three words of 4 bytes. */
  uint8_t learnErrorMap, learnTable;
} GW_CalibrationLearnOptions;

/* Not interchangeable with CalibrationGrid, which it wraps to add the range of the dots. Several
   functions here take the plain grid instead, so check which of the two a parameter wants. */
typedef struct GW_CalibrationGrid {
  CalibrationGrid grid;
  DotRange range;
} GW_CalibrationGrid;

OVRA_API void GW_SetSimpleCalibration(const GW_GRImage_struct* image,
                                      const CoordinateSystem* system, uint32_t scalingMethod,
                                      const CalibrationGrid* grid, uint32_t learnTable,
                                      GW_Error_struct* error);
/* Takes the grid alone; the coordinate system can be given separately through the functions that
   set the axis. */
OVRA_API void GW_SetSimpleCalibration2(const GW_GRImage_struct* image, const CalibrationGrid* grid,
                                       GW_Error_struct* error);
OVRA_API void GW_CalibrationSetAxisInfo(const GW_GRImage_struct* image,
                                        const CoordinateSystem* system, GW_Error_struct* error);

/* Two points fix the origin and the direction of the x axis but leave open to which side y points,
   hence the orientation. With (0, 0) and (20, 0) the x axis runs along the pixel row. */
typedef struct GW_AxisByPixels {
  PointFloat origin, onXAxis;
  uint32_t axisOrientation;
} GW_AxisByPixels;

/* Places the coordinate system of a model by two pixels; NULL stands for (0, 0), (20, 0), 1. */
OVRA_API void GW_CalibrationSetAxisInfoByPixelPoint(const GW_GRImage_struct* image,
                                                    const GW_AxisByPixels* axis,
                                                    GW_Error_struct* error);
/* Both arrays hold PointDouble. */
OVRA_API void GW_CalibrationSetAxisInfoByReferencePoints(const GW_GRImage_struct* image,
                                                         GWHandle pixels, GWHandle realWorld,
                                                         GW_Error_struct* error);
OVRA_API void GW_CalibrationCorrectionLearnSetup(const GW_GRImage_struct* image,
                                                 const CorrectionLearnSetup* setup,
                                                 const GW_ROI* roi, GW_Error_struct* error);
/* Adds only `alongAxes` to the arguments of GW_CalibrationCorrectionLearnSetup. */
OVRA_API void GW_CalibrationCorrectionLearnSetup2(const GW_GRImage_struct* image,
                                                  const CorrectionLearnSetup* setup,
                                                  const GW_ROI* roi, int32_t alongAxes,
                                                  GW_Error_struct* error);
OVRA_API void GW_CalibrationCompactInformation(const GW_GRImage_struct* image,
                                               GW_Error_struct* error);

/* As ovraCopyCalibrationInfo2. The first has the offset (-1, -1), and only the third copies a
 * model. */
OVRA_API void GW_SetCalibrationInfo(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    GW_Error_struct* error);
OVRA_API void GW_SetCalibrationInfo2(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination, const Point_struct* offset,
                                     GW_Error_struct* error);
/* Has the same parameters as GW_SetCalibrationInfo2, so the compiler won't notice if one is
   swapped for the other, yet the outcome differs when the source holds a model. */
OVRA_API void GW_SetCalibrationInfo3(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination, const Point_struct* offset,
                                     GW_Error_struct* error);

/* Convert the array `points` (PointFloat, with int32_t flags) or, when that is empty, `point`. */
OVRA_API void GW_ConvertPixelToRealWorld(const GW_GRImage_struct* image, const PointFloat* point,
                                         GWHandle points, PointFloat* result, GWHandle results,
                                         int32_t* valid, GWHandle valids, GW_Error_struct* error);
/* The arguments form two sets, `point`, `result` and `valid` for one point and the plurals for
   many. Results are PointFloat again, so a trip to the real world and back need not end exactly
   where it began. */
OVRA_API void GW_ConvertRealWorldToPixel(const GW_GRImage_struct* image, const PointFloat* point,
                                         GWHandle points, PointFloat* result, GWHandle results,
                                         int32_t* valid, GWHandle valids, GW_Error_struct* error);

/* The fill comes twice, as a float for grey images and as an integer for colour ones. */
OVRA_API void GW_CorrectCalibratedImage(const GW_GRImage_struct* source,
                                        GW_GRImage_struct* destination, const GW_ROI* roi,
                                        float greyFill, uint32_t colourFill, uint32_t interpolation,
                                        GW_Error_struct* error);

/* As ovraGetCalibrationInfo2 and 3. `errorMap` is a table of floats. Outputs may be NULL. */
OVRA_API void GW_GetCalibrationInfo(const GW_GRImage_struct* image, GW_ROI* userRegion,
                                    GW_ROI* calibrationRegion, CoordinateSystem* system,
                                    GW_CalibrationLearnOptions* options, GW_CalibrationGrid* grid,
                                    GWHandle errorMap, float* quality, GW_Error_struct* error);
/* `wantErrorMap` lets a caller do without the map, which is a whole table. Both functions of this
   pair return the grid with its dot range, while the GW_CalibrationGet pair below returns a plain
   CalibrationGrid. */
OVRA_API void GW_GetCalibrationInfo2(const GW_GRImage_struct* image, int32_t wantErrorMap,
                                     GW_ROI* userRegion, GW_ROI* calibrationRegion,
                                     CoordinateSystem* system, GW_CalibrationLearnOptions* options,
                                     GW_CalibrationGrid* grid, GWHandle errorMap, float* quality,
                                     GW_Error_struct* error);

/* Holds the same three fields as GW_AxisByPixels, but with `angle` between them, so copy field by
   field and never cast one to the other. */
typedef struct GW_ExtendedCoordinateSystem {
  PointFloat origin;
  float angle;
  PointFloat onXAxis; /* a pixel on the x axis of a model, else (0, 0) */
  uint32_t axisOrientation;
} GW_ExtendedCoordinateSystem;

/* `statistics` is written only with the error map of a model. */
OVRA_API void GW_CalibrationGetCalibrationInfo(const GW_GRImage_struct* image, int32_t wantErrorMap,
                                               GW_ROI* userRegion, GW_ROI* calibrationRegion,
                                               CoordinateSystem* system, ModelLearnInfo* learnInfo,
                                               CalibrationGrid* grid, GWHandle errorMap,
                                               ErrorStatistics* statistics, GW_Error_struct* error);
/* Differs from GW_CalibrationGetCalibrationInfo only in the type of `system`; the caller's struct
   must match the function, since the callee writes through that pointer. */
OVRA_API void GW_CalibrationGetCalibrationInfo3(
    const GW_GRImage_struct* image, int32_t wantErrorMap, GW_ROI* userRegion,
    GW_ROI* calibrationRegion, GW_ExtendedCoordinateSystem* system, ModelLearnInfo* learnInfo,
    CalibrationGrid* grid, GWHandle errorMap, ErrorStatistics* statistics, GW_Error_struct* error);

/* Copying this struct copies the handle, not the floats behind it, so both copies then refer to
   the same array. */
typedef struct GW_LensCoefficients {
  int32_t distortionForm;
  GWHandle radial; /* floats */
  float p1, p2, k;
} GW_LensCoefficients;

/* `matrix` is a table of doubles, left alone without a plane. */
OVRA_API void GW_CalibrationGetCameraParamters(const GW_GRImage_struct* image, GWHandle matrix,
                                               GW_LensCoefficients* lens,
                                               CameraParameters_struct* camera,
                                               GW_Error_struct* error);
/* The destination must name an image. */
OVRA_API void GW_CalibrationGetThumbnailImage(const GW_GRImage_struct* image,
                                              const GW_GRImage_struct* destination, uint32_t type,
                                              uint32_t index, GW_Error_struct* error);

OVRA_END
