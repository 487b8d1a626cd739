/* Learning a calibration from a flat target. ovra/calibration.h has the conventions. */
#pragma once

#include "ovra/calibration.h"

OVRA_BEGIN

/* ---- The first generation ---- */

/* Finds a grid of dots in a U8, I16 or U16 image and learns from it: a perspective from at least 4,
 * microplanes from at least 9. Dots that touch the border and specks are left out, and so is what
 * lies off the grid: a ring, a scratch or a label costs the dots that it hides. Letters as large as
 * the dots can pass for those under a label, and put lengths up to 4 % off. Square grids may be
 * tilted by up to 33 degrees, and those with steps of 1 : 2 or 1 : 3 by up to 25. Beyond that some
 * are misnumbered: lengths are up to 28 % off, at a quality of 995 or more.
 *
 * `roi` limits the search and becomes the user region. The origin of `system` is a pixel; with both
 * coordinates negative it is the first dot of the leftmost column. NULL stands for: the whole
 * image; options {0, 0, 2, 0, 0}; steps of 1; origin (0, 0), angle 0, orientation 1; the range 0 to
 * 180. The range must leave out the paper and the ground around it: where either was about as dark
 * as the range's end, false dots moved the origin by up to 130 mm, at a quality of 1000.
 *
 * `quality`, if given, is 1000 where the dots fit exactly, which is no proof of a grid: four always
 * fit. A photographed chessboard gets 1000, and its equal squares then measure 4 to 4,800; give its
 * corners, which ovraCornerDetection finds in no order and some twice, to
 * ovraLearnCalibrationPoints. Nor does it tell of a lens: it was 999.9 where distances were up to
 * 1.7 mm off in 128. The error map does, with a mean of 0.45 mm. */
OVRA_API int ovraLearnCalibrationGrid(GRImage_struct* image, const ROI_struct* roi,
                                      const CalibrationLearnOptions* options,
                                      const CalibrationGrid* grid, const CoordinateSystem* system,
                                      const DotRange* range, float* quality);

typedef struct PointPairs {
  const PointFloat* first;
  const PointFloat* second;
  int32_t count;
} PointPairs;

/* The same from pixels (first) and their real-world positions (second). Pixels outside the image
 * or `roi` are left out. With a count of 0 it looks for dots.
 *
 * The positions give scale and axes but not the origin, which `system` places as above. Its
 * orientation counts from those axes: 1 keeps them as given, also when their y axis runs up. */
OVRA_API int ovraLearnCalibrationPoints(GRImage_struct* image, const PointPairs* points,
                                        const ROI_struct* roi,
                                        const CalibrationLearnOptions* options,
                                        const CalibrationGrid* grid, const CoordinateSystem* system,
                                        float* quality);

/* Fits a projective mapping to at least 4 pairs. `projection` gets two 3 x 3 matrices by rows: from
 * the first points to the second, and back. */
OVRA_API int ovraEstimatePerspectiveProjection(const PointPairs* points, double projection[18]);

/* ---- Models ---- */

/* One view of a target: at least 4 pairs, not on one line. */
typedef struct CalibrationPoints_struct {
  PointDouble* pixels;
  int32_t pixelCount;
  PointDouble* realWorld;
  int32_t realWorldCount;
  uint32_t unit;
  uint32_t width, height; /* of the image, which must be that of the image to be calibrated */
} CalibrationPoints_struct;
typedef CalibrationPoints_struct CalibrationTargetPointsReport;

/* How many steps around the middle dot are wanted: half of these each way. If either is 0,
 * all dots stay. */
typedef struct DotWindow {
  uint32_t columns, rows;
} DotWindow;

/* Numbers at least 9 dots, which are the particles of `dots` (U8, I16 or U16) within `roi`; an
 * empty region, but not NULL, is the whole image. The first dot of the leftmost column lies at
 * (0, 0). Filter specks out first: one beside the target can become that dot. Dots that the image's
 * edge cuts are numbered too, with shifted centres: on a grid of 128 mm under a perspective,
 * distances are then up to 0.38 mm off, and 0.001 mm if ovraRejectBorder has taken them out of
 * `dots`. With `grey`, the picture of which `dots` is the threshold, the centre of each dark dot of
 * some 7 pixels or more is that of an ellipse through its edges. `grey` and `window` may be NULL.
 */
OVRA_API CalibrationTargetPointsReport* ovraCalibrationTargetToPoints(const GRImage_struct* dots,
                                                                      const ROI_struct* roi,
                                                                      const CalibrationGrid* grid,
                                                                      const DotWindow* window);
OVRA_API CalibrationTargetPointsReport* ovraCalibrationTargetToPoints2(const GRImage_struct* dots,
                                                                       const GRImage_struct* grey,
                                                                       const ROI_struct* roi,
                                                                       const CalibrationGrid* grid,
                                                                       const DotWindow* window);

/* These give the image a model whose coordinate system is the target's. `picture` shows the target
 * and yields the thumbnail; it may be the image. The correction set-up stays. A perspective is
 * learnt through the lens that the image has; microplanes replace it. Without a lens every pair
 * counts in full: one of 108 that is 20 pixels off moves a perspective by up to 3 pixels. */
OVRA_API int ovraLearnPerspectiveCalibration(GRImage_struct* image, const GRImage_struct* picture,
                                             const CalibrationPoints_struct* points);
OVRA_API int ovraLearnMicroPlaneCalibration(GRImage_struct* image, const GRImage_struct* picture,
                                            const CalibrationPoints_struct* points);

/* With (x, y) the undistorted offset from the centre and r its length, the polynomial form moves a
 * point by
 *   x (k1 r^2 + k2 r^4 + k3 r^6) + 2 p1 x y + p2 (r^2 + 2 x^2),
 *   y (k1 r^2 + k2 r^4 + k3 r^6) + 2 p2 x y + p1 (r^2 + 2 y^2),
 * and is undone in five rounds. Under strong distortion they leave a rest: 0.1 pixel in the corners
 * of 640 x 480 pixels where the lens moves them by 55, and 3 where by 100. In the rational form a
 * distorted offset d is undone to d / (1 + k |d|^2), in pixels from (width / 2, height / 2); the
 * camera report gives the centre as (0, 0) all the same. */
typedef struct DistortionOptions {
  int32_t form;       /* 0 polynomial, 1 rational */
  int32_t radial;     /* 0 for k1 alone, 1 for k1 to k3 */
  int32_t tangential; /* 1 for p1 and p2 */
} DistortionOptions;

/* Each call adds a view to the image's model. With `computeNow` above 0 the lens is learnt from all
 * views, and the last one becomes the plane that is measured in; over a simple model the steps
 * stay in its place. Until a lens is first computed the image counts as uncalibrated.
 *
 * `options` (NULL: {0, 1, 1}) are read when the form changes, so with the first view. A camera
 * model needs three or more views whose angles differ by over 20 degrees, and two whose planes
 * differ by over 8: turning the target on a table shows the camera nothing new, so tilt it. Take
 * the polynomial form for it: where a lens moves the corners by 5 percent, the rational one misses
 * the optical centre by 4 pixels for each 10 between that and the image's. The functions that end
 * in 2 count polynomial offsets in focal lengths and fit a pose to each view; the others count them
 * in pixels. The result is released with ovraDispose.
 *
 * Let the points reach into the corners. Where one view's target spans 70 percent of the picture,
 * NULL leaves the corners 1 to 2 pixels off; where it spans half, over 10. There k1 alone,
 * {0, 0, 0}, leaves 0.3 if the lens has no k2 and k3, but 2 to 9 if it has. Two wrong pairs of 108
 * do little harm; eight cost a polynomial lens 2 pixels, and at times 15. */
OVRA_API CameraParameters_struct* ovraLearnCameraModel(GRImage_struct* image,
                                                       const GRImage_struct* picture,
                                                       const CalibrationPoints_struct* points,
                                                       const DistortionOptions* options,
                                                       int32_t computeNow);
OVRA_API CameraParameters_struct* ovraLearnCameraModel2(GRImage_struct* image,
                                                        const GRImage_struct* picture,
                                                        const CalibrationPoints_struct* points,
                                                        const DistortionOptions* options,
                                                        int32_t computeNow);
/* The same without a camera model, which stereo needs; one view will do. */
OVRA_API int ovraLearnDistortionModel(GRImage_struct* image, const GRImage_struct* picture,
                                      const CalibrationPoints_struct* points,
                                      const DistortionOptions* options, int32_t computeNow);
OVRA_API int ovraLearnDistortionModel2(GRImage_struct* image, const GRImage_struct* picture,
                                       const CalibrationPoints_struct* points,
                                       const DistortionOptions* options, int32_t computeNow);

OVRA_END
