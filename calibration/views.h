// The views that a model keeps, and what stereo reads of them. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// Null for a picture that is null or comes out without pixels.
std::shared_ptr<const Thumbnail> MakeThumbnail(const GRImage_struct* picture);
// As ovraCalibrationGetThumbnailImage.
void GetCalibrationThumbnailImpl(const CalibrationData& data, GRImage_struct* destination,
                                 uint32_t type, uint32_t index);

// Index -1 is the view of a perspective plane. kIndexOutOfRange for a view that is not there.
const ImageSampleRecord& GetImageSample(const CalibrationData& data, int32_t index);
// The target's points as the view's pose and a polynomial lens show them; none for another lens.
Points ReprojectView(const CalibrationData& data, const ImageSampleRecord& view);
// Worked out now for a view that has none, and for -1. kCalibrationNoCameraModel without a valid
// camera.
ViewPose GetImageSamplePose(const CalibrationData& data, int32_t index);

// These count the target from the grid point that the view shows nearest to the origin, if the
// caller has moved that, and else from the target's own zero: learning leaves the origin where the
// last view had it, and two cameras must agree on the point.
struct CentredSample {
  PointPairList pairs;
  Points undistorted;  // the pixels without the lens
  uint32_t unit;
};
CentredSample GetImageSamplePointsCentred(const CalibrationData& data, int32_t index);
// For -1 it counts as GetImageSamplePose does.
ViewPose GetImageSamplePoseCentred(const CalibrationData& data, int32_t index);

}  // namespace Calibration
