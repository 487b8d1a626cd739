/* Spatial calibration: setting, copying and reading it, converting points, correcting images.
 * ovra/calibration_learning.h learns one from a target.
 *
 * An image carries a calibration of one of two generations, and gaining one removes the other.
 * The first is set by ovraSetSimpleCalibration and ovraSetCoordinateSystem, and learnt by
 * ovraLearnCalibrationGrid and ovraLearnCalibrationPoints. All other setters and learners work on
 * the second, the model, which also knows lenses. A function that fails leaves the calibration as
 * it was.
 *
 * A calibration travels into copies, extracted parts and the files of ovraWriteLumenoFile. Pixels
 * that go in or come out are always those of the image at hand, also when that is such a part; only
 * error maps and the camera's numbers remain those of the image that was calibrated. One that was
 * read from a file gives a region, a table and an error map at most 256 MiB each, and 256 bytes
 * more for each pixel of the file's image: it does without a larger table, and the others are
 * OutOfMemory.
 *
 * A unit is a code from 0 (none) to 12, which is kept but never interpreted. Axis orientation 1
 * lets the y axis run down when the x axis runs to the right, 0 lets it run up. The angle of the
 * x axis counts counter-clockwise, but clockwise for a model with orientation 0; under perspective
 * it counts from the x axis of the target. Turn the axes of a simple calibration only where both
 * steps are equal, as the steps scale the axes after the turn: with steps of 1 and 2 and a turn of
 * 30 degrees, a length of 78.1 reads 105.9. In the image corrected with `alongAxes` 0 it reads
 * 78.4. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

typedef enum CalibrationKind_enum {
  OVRA_CALIBRATION_PERSPECTIVE = 0, /* a plane seen at an angle, perhaps through a lens */
  /* A small plane around each learnt point. They do not join, so learn from many points: of a sheet
   * that is tilted by 24 degrees, points 47 pixels apart leave steps of up to 0.6 pixel, and 141
   * apart of 9. */
  OVRA_CALIBRATION_MICROPLANE = 1,
  OVRA_CALIBRATION_SIMPLE = 2,
  OVRA_CALIBRATION_CORRECTED = 3, /* of a corrected image */
  OVRA_CALIBRATION_NONE = 4       /* views for a lens are being collected */
} CalibrationKind_enum;

/* The size of a corrected pixel. */
typedef enum CorrectionScaling_enum {
  OVRA_SCALE_PRESERVE_AREA = 0, /* that of an average pixel; at most 4 (width + height)^2 pixels */
  OVRA_SCALE_TO_FIT = 1         /* such that the corrected image has the image's size */
} CorrectionScaling_enum;

/* What is corrected, and where converted points are valid. The calibration region lies around the
 * points of a microplane calibration, the user region is the one given for learning or set-up, and
 * a region that is missing is the whole image. */
typedef enum CorrectionRegion_enum {
  OVRA_REGION_IMAGE = 0,
  OVRA_REGION_CALIBRATION = 1,
  OVRA_REGION_USER = 2,
  OVRA_REGION_BOTH = 3, /* but a converted point is valid in either */
  OVRA_REGION_EITHER = 4
} CorrectionRegion_enum;

/* The size of a pixel, or the distance of a target's dots. Steps are finite and at least 1e-10. */
typedef struct CalibrationGrid {
  float xStep, yStep;
  uint32_t unit;
} CalibrationGrid;

/* The grey values of a target's dots; both ends lie inside. */
typedef struct DotRange {
  float minimum, maximum;
} DotRange;

typedef struct CalibrationLearnOptions {
  uint32_t mode;             /* CalibrationKind_enum; 0 or 1 for learning */
  uint32_t scalingMethod;    /* CorrectionScaling_enum */
  uint32_t correctionRegion; /* CorrectionRegion_enum */
  uint32_t learnErrorMap;
  uint32_t learnTable; /* keeps the source of each corrected pixel: 16 bytes each, 24 in a file */
} CalibrationLearnOptions;

/* ---- Setting ---- */

/* Unit and pixel size of the image's header, which the older particle functions use. They are no
 * calibration. Outputs may be NULL. */
OVRA_API int ovraSetCalibrationInfo(GRImage_struct* image, uint32_t unit, float xDistance,
                                    float yDistance);
OVRA_API int ovraGetCalibrationInfo(const GRImage_struct* image, uint32_t* unit, float* xDistance,
                                    float* yDistance);

/* Sets a first-generation calibration. A learnt one keeps its mapping and scaling method, and takes
 * only the coordinate system. Move the axes of a corrected image by ovraSetCoordinateSystem: here
 * only the first call keeps its scale and unit, and the next takes the steps given; with NULL a
 * length of 10 mm then reads 100. NULL stands for steps of 1, and for origin (0, 0), angle 0,
 * orientation 1. The header gets unit and steps of a simple calibration at angle 0, or else 0, 1,
 * 1. */
OVRA_API int ovraSetSimpleCalibration(GRImage_struct* image, uint32_t scalingMethod, int learnTable,
                                      const CalibrationGrid* grid, const CoordinateSystem* system);

/* The same for an image that has a first-generation calibration, whose other settings stay. */
OVRA_API int ovraSetCoordinateSystem(GRImage_struct* image, const CoordinateSystem* system);

/* Sets a simple model, with the coordinate system and correction set-up of the image's model. A
 * lens stays and so does the plane learnt with it, whose units the steps then multiply: 25.4 turns
 * inches into millimetres. To scale the pixels behind a lens, call this first and learn the lens
 * afterwards. */
OVRA_API int ovraSetSimpleCalibration2(GRImage_struct* image, const CalibrationGrid* grid);

/* Places the coordinate system of a model. That of a corrected image is noted but has no effect. To
 * measure in a part's own system, take the `position` and `calibratedRotation` of
 * ovraMatchPattern4, the latter negated for orientation 0. Under a tilted camera take
 * `pixel.position` and the real-world `angle` of ovraMatchGeometricPattern2, negated likewise: at
 * 0.1 mm a pixel a point of the part then stays within 0.02 mm, and by ovraMatchPattern4 within
 * 0.06 to 0.26. The angle counts from the axes that were learnt, so copy the learnt calibration
 * back before the next search. */
OVRA_API int ovraCalibrationSetAxisInfo(GRImage_struct* image, const CoordinateSystem* system);

/* The same by three pixels, all inside the image and not on one line, and their real-world
 * positions. The first pair is met exactly, the second gives the angle, the third the orientation;
 * the scale stays. An image that was corrected along its axes is refused. */
OVRA_API int ovraCalibrationSetAxisInfoByReferencePoints(GRImage_struct* image,
                                                         const PointDouble* pixels,
                                                         int32_t pixelCount,
                                                         const PointDouble* realWorld,
                                                         int32_t realWorldCount);

typedef struct CorrectionLearnSetup {
  uint32_t scalingMethod, correctionRegion;
  int8_t learnTable;
} CorrectionLearnSetup;

/* Says how a model corrects images. `roi` becomes the user region; NULL or an empty one keeps the
 * last. It lies in the image and consists of rectangles, ovals, polygons and annuli.
 * With `alongAxes` above 0, as in the first function, the rows of a corrected image follow the
 * coordinate system; otherwise they follow the target, and the corrected image gets a simple model.
 * Files do not keep `alongAxes`: after reading it is 1. */
OVRA_API int ovraCalibrationCorrectionLearnSetup(GRImage_struct* image,
                                                 const CorrectionLearnSetup* setup,
                                                 const ROI_struct* roi);
OVRA_API int ovraCalibrationCorrectionLearnSetup2(GRImage_struct* image,
                                                  const CorrectionLearnSetup* setup,
                                                  const ROI_struct* roi, int32_t alongAxes);

/* Drops the views of a model. It still converts and corrects, but learns nothing more, and has an
 * error map only if that was asked for before. */
OVRA_API int ovraCalibrationCompactInformation(GRImage_struct* image);

/* Shares the source's calibration. `offset` is where the destination's pixel (0, 0) lies in the
 * image that was calibrated: (0, 0) in the first function. With (-1, -1) the two are of one size,
 * and the destination shows the same part of it as the source. */
OVRA_API int ovraCopyCalibrationInfo(GRImage_struct* destination, const GRImage_struct* source);
OVRA_API int ovraCopyCalibrationInfo2(GRImage_struct* destination, const GRImage_struct* source,
                                      Point_struct offset);

/* ---- Using ---- */

typedef struct PointConversionReport {
  PointFloat* points;
  int32_t*
      valid; /* 0 outside the image or the correction region; a simple calibration has no end */
  int32_t count;
} PointConversionReport;

/* Points are converted whether they are valid or not; those that are not finite stay as they are.
 */
OVRA_API PointConversionReport* ovraTransformPixelToRealWorld(const GRImage_struct* image,
                                                              const PointFloat* points,
                                                              int32_t count);
OVRA_API PointConversionReport* ovraTransformRealWorldToPixel(const GRImage_struct* image,
                                                              const PointFloat* points,
                                                              int32_t count);

/* Resamples the source on a square lattice of the real world, whose y axis then runs down, and
 * calibrates the result. So the corrected image is upside down where the y axis runs up. The images
 * are grey, RGB32 or HSL32, of one type, and may be the same; the source has the size that was
 * calibrated and is not itself corrected. `interpolation` is 0 for the nearest pixel or 1 for
 * bilinear, which rounds down in each direction. `roi`, if given, lies in the correction region and
 * limits the result. Pixels without a source get `fill`, whose grey value wraps around.
 *
 * A lens from a file of an earlier release corrects to the same places as there. What it bends
 * further out than the corners is then missing, which a lens learnt anew shows: with a pincushion
 * of 5 percent up to 3 of 240 rows at the top and at the bottom. Not every file tells its release:
 * with a `roi`, or once axes or set-up change, places can then differ by up to 3 pixels of 480
 * rows. */
OVRA_API int ovraCorrectCalibratedImage(GRImage_struct* destination, const GRImage_struct* source,
                                        PixelValue fill, uint32_t interpolation,
                                        const ROI_struct* roi);

/* ---- Reading; both forms answer for both generations ---- */

typedef struct CalibrationReport {
  /* For each pixel, the error that half of the points measured there stay below, in real-world
   * units. 95 percent stay below 2.1 times that, or 2.6 with microplanes. -1 outside the
   * calibration region. */
  float* errorMap;
  int32_t errorMapColumns, errorMapRows;
  ROI_struct* userRegion; /* empty when there is none */
  ROI_struct* calibrationRegion;
  CalibrationLearnOptions options;
  CalibrationGrid grid; /* the steps of a model are 0 unless it is simple */
  /* After a grid was learnt with its first dot as origin, that is (-1, -1): right for learning it
   * again, but ovraSetCoordinateSystem takes it for a pixel, and the origin jumps there. */
  CoordinateSystem system;
  DotRange range;
  float quality; /* 0 to 1000 for a learnt first-generation calibration, else 0 */
} CalibrationReport;

/* The first always asks for the error map. */
OVRA_API CalibrationReport* ovraGetCalibrationInfo2(const GRImage_struct* image);
OVRA_API CalibrationReport* ovraGetCalibrationInfo3(const GRImage_struct* image, int wantErrorMap);

typedef struct ModelLearnInfo {
  uint32_t kind;          /* CalibrationKind_enum */
  int32_t distortionForm; /* -1 without a lens, 0 polynomial, 1 rational */
  uint32_t scalingMethod, correctionRegion;
  uint8_t learnTable;
} ModelLearnInfo;

typedef struct ErrorStatistics {
  double mean, maximum, standardDeviation; /* of the error map, where it is not -1 */
  double
      distortionPercentage; /* mean miss at the learnt points over their distance from the centre */
} ErrorStatistics;

typedef struct ModelCalibrationReport {
  ROI_struct* userRegion;
  ROI_struct* calibrationRegion;
  CoordinateSystem system;
  ModelLearnInfo learnInfo;
  CalibrationGrid grid;
  float* errorMap;
  uint64_t errorMapRows, errorMapColumns;
  ErrorStatistics statistics; /* 0 unless the error map of a model was asked for */
} ModelCalibrationReport;

/* A model works its error map out when that is first asked for. */
OVRA_API ModelCalibrationReport* ovraCalibrationGetCalibrationInfo(const GRImage_struct* image,
                                                                   int wantErrorMap);

/* In pixels. */
typedef struct CameraParameters_struct {
  uint8_t centreFixed; /* the views were too few, or too much alike, to give a camera model */
  float focalLengthX, focalLengthY, opticalCentreX, opticalCentreY;
} CameraParameters_struct;

typedef struct CameraReport {
  double* matrix; /* 3 x 3, from undistorted pixels to the target's plane; 0 x 0 without a plane */
  uint64_t matrixRows, matrixColumns;
  int32_t distortionForm;
  float* radial; /* k1, or k1 to k3 */
  int32_t radialCount;
  float p1, p2;
  uint32_t reserved;
  float k; /* of the rational form */
  uint32_t reserved2;
  CameraParameters_struct camera;
} CameraReport;

/* For a model. ovra/calibration_learning.h gives the formulas. */
OVRA_API CameraReport* ovraCalibrationGetCameraParameters(const GRImage_struct* image);

/* A copy of a learning image, up to 64 pixels on its longer side. `type` 0 is view `index` of a
 * lens, 1 the view of a perspective plane, 2 that of a microplane model. */
OVRA_API int ovraCalibrationGetThumbnailImage(const GRImage_struct* image,
                                              GRImage_struct* destination, uint32_t type,
                                              uint32_t index);

OVRA_END
