/* Binocular stereo: two cameras, learnt from pictures of one grid, give depths and 3-D points.
 *
 *   1. Give one image of each camera a camera model (ovraLearnCameraModel2). The FIRST view of both
 *      must show the grid in the same place, and number its points alike. Lenses that count in
 *      pixels (ovraLearnCameraModel) serve too, but may take tangential distortion for a shift of
 *      the centre. That costs millimetres of baseline and percents of depth, at the best scores.
 *   2. Create a session and learn it from these two images, or read it from a file.
 *   3. Match each pair of pictures into a disparity image, and turn that into depths or points.
 *
 * A disparity image is I16 or float. In both a pixel holds 16 times the disparity d: the left pixel
 * (x, y) shows what the right pixel (x - d, y) shows. The matchers search along rows only, so they
 * need cameras side by side; those one above the other can be learnt and rectified, but no more.
 *
 * Pixels without a disparity hold the caller's `invalid` value, such as -16. It must not lie above
 * 0 and below 16 * (minDisparity + numberOfDisparities) + 1, nor above 0 at all if that is
 * negative, and should lie more than 1 from every valid one. I16 images hold it rounded or
 * truncated, and both forms are recognised.
 *
 * Lengths have the unit of the grid. Points lie in the frame of the rectified left camera: x to the
 * right, y down, z ahead. Calls on one session run one after another. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* ---- Sessions ---- */

typedef struct Lumeno3DSessionHandle Lumeno3DSessionHandle;

/* ovraDispose releases a session too. */
OVRA_API Lumeno3DSessionHandle* ovra3DLumenoCreateBinocularStereoSession(void);
OVRA_API int ovra3DLumenoDisposeBincocularStereoSession(Lumeno3DSessionHandle* session);

/* A session that was never learnt or read cannot be written. The description is not stored. */
OVRA_API int ovra3DLumenoWriteBincocularStereoFile(Lumeno3DSessionHandle* session, const char* path,
                                                   uint32_t unused, const char* description);
/* Returns `session`, or a new one for NULL. `description` gets an empty text. A failure changes
 * nothing. Tables are built by the first call that needs them. */
OVRA_API Lumeno3DSessionHandle* ovra3DLumenoReadBincocularStereoFile(Lumeno3DSessionHandle* session,
                                                                     const char* path,
                                                                     char* description);

/* Never NULL; {0, 0, 0} works. */
typedef struct StereoLearnOptions_struct {
  uint32_t buildTables;         /* rectify faster, for 16 bytes a pixel (24 with the next) */
  uint32_t unrectifiedGeometry; /* disparities lie as the left picture does, not as the rectified */
  uint32_t scaling; /* 0: rectified images are filled by the pictures; 1: they show them whole */
} StereoLearnOptions_struct;

/* How far the right camera's grid points lie, in pixels, from where the left camera's put them, and
 * from their epipolar lines. A score is 1 if all points of both agree. Where no point could be
 * compared, distances are DBL_MAX and scores 0. Grids that are numbered from different points give
 * a wrong baseline unless the origins were moved, and these values cannot show it. */
typedef struct StereoCalibrationQuality {
  double maxReprojectionDistance, reprojectionScore;
  double maxEpipolarDistance, epipolarScore;
} StereoCalibrationQuality;

/* The images have one type and size. The rig follows from the poses of the first view alone. If the
 * origins were moved, they must lie on one grid point AS THE FIRST VIEW SHOWS IT: taken from the
 * last view, they put the baseline of 16 in 40 exact rigs 20 to 28 mm off, at reprojection
 * distances of 0. Once the images and their camera models are accepted, a failure leaves the
 * session uncalibrated. */
OVRA_API int ovraLumeno3DLearnBincocularStereoCalibration(const GRImage_struct* left,
                                                          const GRImage_struct* right,
                                                          Lumeno3DSessionHandle* session,
                                                          StereoCalibrationQuality* quality,
                                                          const StereoLearnOptions_struct* options);

/* Matrices go by rows. A point P of the left camera is R P + T for the right one. E and F are the
 * essential and the fundamental matrix, F for pixels without distortion. Q turns a rectified left
 * pixel (x, y, d, 1) into a homogeneous point. */
typedef struct StereoCalibrationInfo_struct {
  double* R;
  uint32_t rowsOfR, columnsOfR;
  double* T;
  uint32_t countOfT;
  double* E;
  uint32_t rowsOfE, columnsOfE;
  double* F;
  uint32_t rowsOfF, columnsOfF;
  double* Q;
  uint32_t rowsOfQ, columnsOfQ;
} StereoCalibrationInfo_struct;

/* Adds to each region the rectangle that the picture fills in its rectified image; it may reach
 * past the right and the lower edge. Neither region is NULL. The result is released with
 * ovraDispose. */
OVRA_API StereoCalibrationInfo_struct* ovraLumeno3DBincocularGetCalibrationInfo(
    Lumeno3DSessionHandle* session, ROI_struct* leftRegion, ROI_struct* rightRegion);

/* From a U8, RGB32 (mean of the colours) or HSL32 (luminance) picture of camera 0 (left) or 1 into
 * a U8 image of the learnt size, 0 where the picture shows nothing. `interpolation` 1 is bilinear;
 * 0 truncates positions, which moves the image half a pixel to the right and down. Here and in the
 * matchers, a picture of less than about a 64th of the learnt area may fail with SizesDiffer. */
OVRA_API int ovraLumeno3DBincocularStereoGetRectifiedImage(const GRImage_struct* source,
                                                           GRImage_struct* destination,
                                                           Lumeno3DSessionHandle* session,
                                                           uint32_t camera, uint32_t interpolation);

/* ---- Matching ---- */

typedef enum PrefilterType_enum {
  OVRA_PREFILTER_NONE = 0,
  /* The difference from the local mean; small sizes put bright, flat areas below the cap. */
  OVRA_PREFILTER_NORMALIZED_RESPONSE = 1,
  OVRA_PREFILTER_X_SOBEL = 2 /* the gradient along the row */
} PrefilterType_enum;

/* {2, 0, 31} works. */
typedef struct PrefilterOptions_struct {
  int32_t prefilterType; /* PrefilterType_enum */
  int32_t prefilterSize; /* of the local mean: odd, 5 to 255 */
  int32_t prefilterCap;  /* 1 to 63: responses are limited to it, and lie around it */
} PrefilterOptions_struct;

/* {0, 9, 0, 64, 1, 1, -16} works. The window and the number of disparities must be less than both
 * sides of the images. Disparities must lie within -2048 to 2047 for an I16 image, and within
 * -32768 to 32767 for a float one. */
typedef struct BlockMatchingOptions_struct {
  int32_t unused;
  int32_t windowSize;               /* odd, 5 to 255 */
  int32_t minDisparity;             /* a multiple of 16 */
  int32_t numberOfDisparities;      /* a positive multiple of 16 */
  int32_t leftRightMaxDifference;   /* in pixels; 0 or less: no left-right check */
  int16_t interpolateRectification; /* above 0: bilinear, also on the way back */
  float invalidDisparity;
} BlockMatchingOptions_struct;

/* {0, 5, 0, 64, 200, 800, 0, 1, 1, -16} works; the limits are those of block matching. */
typedef struct SGBMOptions_struct {
  int32_t unused;
  int32_t windowSize, minDisparity, numberOfDisparities;
  int32_t P1;         /* the penalty for a step of one pixel; 0 or less: 2 */
  int32_t P2;         /* for a larger one; 0 or less: P1 + 1, at least 5 */
  int16_t eightPaths; /* above 0: eight instead of five, for 4 bytes a pixel and disparity */
  int32_t leftRightMaxDifference; /* 0 or less: 1 */
  int16_t interpolateRectification;
  float invalidDisparity;
} SGBMOptions_struct;

/* {10, 10, 2, 100} works. */
typedef struct CorrespondenceFilterOptions_struct {
  int32_t textureThreshold; /* block matching: the least sum of |pixel - cap| over the window */
  /* By how many percent all but the neighbouring disparities must cost more, in semi-global
   * matching of their own cost; 0: no test. A negative one is 0 for block matching and 10 for
   * semi-global matching. */
  int32_t uniquenessRatio;
  /* Areas of up to `speckleWindowSize` pixels, in which neighbours differ by at most `speckleRange`
   * pixels, are removed. A range of 0 removes nothing. Negative values remove nothing in
   * semi-global matching, and all in block matching. */
  int32_t speckleRange, speckleWindowSize;
} CorrespondenceFilterOptions_struct;

/* Both rectify the two pictures, which have one type, and match them. `confidence` is NULL or an
 * I16 image, and gets 0 to 1000. The left band, the first minDisparity + numberOfDisparities
 * columns, cannot be searched whole and is invalid unless it is kept.
 *
 * Block matching leaves half a window at the top and the bottom invalid, and all of an image that
 * is narrower than the window, the largest disparity and a positive least one together. With a
 * float image, a cap above 31 or a window above 21, a match at the largest disparity is invalid
 * too, and of equal costs another may win. The confidence looks at the window that ends at the
 * pixel. */
OVRA_API int ovraLumeno3DBinocularStereoCorrespondenceUsingBM2(
    const GRImage_struct* left, const GRImage_struct* right, GRImage_struct* disparity,
    GRImage_struct* confidence, Lumeno3DSessionHandle* session, uint32_t unused,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand);
/* Semi-global matching needs a disparity image with a border. A disparity of exactly 0 is invalid.
 * `preFilterCap` is 1 to 63, and counts as an odd number of at least 15. Costs along the paths end
 * at 32767, so windows above 21 tell less and less. Its fractions lean towards whole pixels more
 * than those of block matching. */
OVRA_API int ovraLumeno3DBinocularStereoCorrespondenceUsingSGBM2(
    const GRImage_struct* left, const GRImage_struct* right, GRImage_struct* disparity,
    GRImage_struct* confidence, Lumeno3DSessionHandle* session, uint32_t unused,
    uint32_t preFilterCap, const SGBMOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand);

/* Fills the holes from one surface, a polynomial of `degree` (0 to 15) in x plus one in y, that is
 * fitted to every `step`-th valid pixel. With fewer than 2 * degree + 1 of these it fails, and the
 * destination, which has the source's type, is a copy. */
OVRA_API int ovraInterpolateDisparityImage2(const GRImage_struct* source,
                                            GRImage_struct* destination, int32_t step,
                                            uint32_t degree, int32_t minDisparity,
                                            int32_t numberOfDisparities, float invalid,
                                            uint32_t interpolateLeftBand);

/* How many disparities, a multiple of 16, lie between infinity and `minDepth`, and the depth that
 * so many reach. Infinity lies at the disparity -Q[3][3] / Q[3][2], which is 0 only for parallel
 * cameras. For others begin `minDisparity` at the multiple of 16 below it and search 16 more, or
 * near objects are lost. A `width` other than -1 limits the number to about half of it. */
OVRA_API int ovraGetMaxDisparityFromMinDepth(const double* Q, const uint32_t* rows,
                                             const uint32_t* columns, double minDepth,
                                             int32_t width, int32_t* maxDisparity, double* depth);

/* ---- Depths and points ---- */

/* Both ends lie inside. {-1, -1} keeps all that lies ahead. */
typedef struct StereoDepthRange {
  double minimum, maximum;
} StereoDepthRange;

/* The results are float images, NaN where the disparity is invalid or the depth outside the range.
 * `depthError`, which is never NULL, gets the change of depth for one pixel of disparity; for a
 * disparity d below 1 it is that at 2 - d. A disparity that is exactly that of infinity gives the
 * focal length as its depth. */
OVRA_API int ovraLumeno3DBincocularStereoGetDepthImage(
    const GRImage_struct* disparity, GRImage_struct* depth, GRImage_struct* depthError,
    Lumeno3DSessionHandle* session, uint32_t unused, float invalid, const StereoDepthRange* range);
/* With tables and the unrectified geometry, this and the next need an image of the learnt size. */
OVRA_API int ovraLumeno3DBincocularStereoGetDepthPlanes(
    const GRImage_struct* disparity, GRImage_struct* x, GRImage_struct* y, GRImage_struct* z,
    Lumeno3DSessionHandle* session, uint32_t unused, float invalid, const StereoDepthRange* range);

typedef struct StereoPoint {
  double x, y, z;
} StereoPoint;

/* A status is 1 where there is a disparity. The point is NaN without one or outside the depth
 * range, and (x, y, 1) for a position outside the image. */
typedef struct StereoPointReport_struct {
  StereoPoint point; /* of the single position */
  StereoPoint* points;
  int32_t pointCount;
  int32_t status; /* of the single position */
  int32_t* statuses;
  int32_t statusCount;
} StereoPointReport_struct;

/* Converts `positions` or, if there are none, the single `position`; either may be NULL. The
 * disparity is that of the truncated position. A point is turned about z (x towards y), then y (x
 * towards z), then x (z towards y) by `angles` in degrees, and moved by `translation`; the range
 * applies after that. The result is released with ovraDispose. */
OVRA_API StereoPointReport_struct* ovraLumeno3DBincocularConvertPixelTo3DCoordinates(
    Lumeno3DSessionHandle* session, const GRImage_struct* disparity, uint32_t unused,
    const StereoPoint* translation, const StereoPoint* angles, const PointFloat* position,
    const PointFloat* positions, int32_t count, float invalid, double minDepth, double maxDepth);

OVRA_END
