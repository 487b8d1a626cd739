/*
 * Carries perspective, microplane and lens learning, and the reading back of a learned view, to
 * callers through C entry points. The ovra functions take plain pointers with counts, while the GW
 * functions take host arrays behind handles and an error struct. Both sorts turn their points into
 * a TargetView and run the same Impl function as a lambda inside CCall, CCallReturning or GWCall,
 * together with an id and the argument checks. The lens entry points differ in id, version and
 * whether the camera is handed out, so they all end in one of the two LearnLens overloads. The
 * view readers share GetImageSampleInfo and differ in the function that computes the modelled
 * points.
 */
#include "calibration/learning/model.h"
#include "calibration/lens/perspective.h"
#include "calibration/lens/pose.h"
#include "calibration/storage/attached.h"
#include "calibration/views.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/calibration_learning.h"

using namespace Calibration;

namespace {

// These ids do more than name the call: LearnLens compares its id with the camera id to decide
// whether a camera is estimated. An entry point with the wrong id would therefore learn something
// else, not just report another number.
constexpr uint32_t kCameraId = 40529, kDistortionId = 40530;
constexpr uint32_t kHostCameraId = 40503, kHostDistortionId = 40502;

// The view borrows the caller's arrays and picture, so it must not outlive the call. `points` is
// dereferenced at once, which is why the callers list it under NotNull. The two counts are passed
// on as given and are not compared here.
TargetView ViewOf(const CalibrationPoints_struct* points, const GRImage_struct* picture) {
  return {CallerElements(points->pixels, points->pixelCount),
          CallerElements(points->realWorld, points->realWorldCount),
          points->unit,
          points->width,
          points->height,
          picture};
}

// Lengths come with the host arrays, so there are no count fields to read. `picture` may be null
// here, as the GW entry points fetch it with ReadIfGiven.
TargetView ViewOf(const GW_CalibrationPoints* points, const GRImage_struct* picture) {
  return {HostElements<const PointDouble>(points->pixels),
          HostElements<const PointDouble>(points->realWorld),
          points->unit,
          points->width,
          points->height,
          picture};
}

// Version 1 counts the offsets of a polynomial lens in focal lengths, the others in pixels.
LensRequest RequestOf(bool camera, const DistortionOptions* options, int32_t computeNow,
                      uint8_t version) {
  // Zero and negative `computeNow` both mean no. Version 1 gives pixelUnits = false, while 0, 2 or
  // any other number gives true. The options are copied, so the request does not depend on the
  // caller's pointer.
  return {options ? *options : kDefaultDistortion, camera, computeNow > 0, version != 1};
}

// `name` has to stay a default argument: __builtin_FUNCTION() is then evaluated where LearnLens is
// called and yields the exported function's name. Called in the body, it would yield LearnLens for
// every entry point.
CallerResult<CameraParameters_struct> LearnLens(uint32_t id, GRImage_struct* image,
                                                const GRImage_struct* picture,
                                                const CalibrationPoints_struct* points,
                                                const DistortionOptions* options,
                                                int32_t computeNow, uint8_t version,
                                                const char* name = __builtin_FUNCTION()) {
  const auto engine = [&] {
    // The result is made before the learning starts, so an allocation that throws does so while
    // the image is still untouched.
    auto camera = NewResult<CameraParameters_struct>();
    *camera = LearnCameraModelImpl(image, ViewOf(points, picture),
                                   RequestOf(id == kCameraId, options, computeNow, version));
    return camera;
  };
  // The raw pointer gets an owner at once. The camera entry points release it to their caller; the
  // distortion entry points only test it and let the owner dispose of it.
  return CallerResult<CameraParameters_struct>(
      CCallReturning(id, {Write(image), Read(picture), NotNull(points)}, engine, name));
}

// The host variant returns nothing: the camera goes to `camera`, which is null for the distortion
// entry points, and failures go to `error`. The picture is optional here, unlike in the overload
// above.
void LearnLens(uint32_t id, const GW_GRImage_struct* image, const GW_GRImage_struct* picture,
               const GW_CalibrationPoints* points, const DistortionOptions* options,
               int32_t computeNow, uint8_t version, CameraParameters_struct* camera,
               GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // GWCall hands over one image for each Write or Read argument, in their order, so `to` is the
  // image and `shown` the picture; NotNull adds no parameter. The camera is stored after the
  // learning has returned, so a throw leaves the caller's struct as it was.
  const auto engine = [&](auto* to, auto* shown) {
    const LensRequest request = RequestOf(id == kHostCameraId, options, computeNow, version);
    SetIfGiven(camera, LearnCameraModelImpl(to, ViewOf(points, shown), request));
  };
  GWCall(id, error, {Write(image), ReadIfGiven(picture), NotNull(points)}, engine, name);
}

// Serves as the `model` of GetImageSampleInfo, so its signature has to match that of
// ReprojectView. Without a lens the result is empty, even if the caller asked for modelled points.
Points UndistortedByLens(const CalibrationData& data, const ImageSampleRecord& view) {
  return data.mapping.HasLens() ? Undistorted(data.mapping.lens, view.pairs->pixels) : Points();
}

// Reads one learned view back into host arrays. `flags` holds three switches, for the projected
// points, the modelled points and the angles, and a switch is on when above 0. {1, 0, 1} fills
// `projected`, empties `modelled` and writes the angles.
void GetImageSampleInfo(Points (*model)(const CalibrationData&, const ImageSampleRecord&),
                        const GW_GRImage_struct* image, const int32_t* index, GWHandle flags,
                        GW_CalibrationPoints* points, GWHandle projected, GWHandle modelled,
                        double* angles, GW_Error_struct* error,
                        const char* name = __builtin_FUNCTION()) {
  const auto engine = [&](auto* from) {
    const ImageCalibration data = Required(GetModelCalibrationData(from));
    const auto wanted = HostElements<const int32_t>(flags);
    // Checked before the first output is written, so a flags array that is too short leaves them
    // all unchanged, without an error.
    if (wanted.size() < 3) return;
    const ImageSampleRecord& view = GetImageSample(*data, *index);
    const auto& [pixels, real] = *view.pairs;
    CZRGWArray<PointDouble>(&points->pixels)->Assign(pixels);
    CZRGWArray<PointDouble>(&points->realWorld)->Assign(real);
    // The unit belongs to the single view, but the size is taken from the grid of the whole
    // calibration.
    points->unit = view.unit;
    points->width = data->grid.width;
    points->height = data->grid.height;
    const CZRGWArray<PointDouble> ideal(projected), ofModel(modelled);
    // An output that is not wanted is emptied rather than skipped, so that points of an earlier
    // call cannot be taken for this one's.
    ideal->Assign(wanted[0] > 0 ? Projected(view.mapping.H, real) : Points());
    ofModel->Assign(wanted[1] > 0 ? model(*data, view) : Points());
    // The pose is computed from a camera, so without a valid one the angles keep their former
    // contents.
    if (wanted[2] > 0 && angles && data->camera.valid)
      std::ranges::copy(ViewAngles(ComputeViewPose(*data, *view.pairs)), angles);
  };
  // Without an image, callers know the failure by another number.
  const uint32_t id = image && IsImage(image->image) ? 40510 : 40173;
  GWCall(id, error, {Read(image), NotNull(index, points)}, engine, name);
}

}  // namespace

// Both lists are read with the one `count`, so they must be equally long.
extern "C" int ovraEstimatePerspectiveProjection(const PointPairs* points, double projection[18]) {
  return CCall(432, {NotNull(points, projection)}, [&] {
    // Widening float to double is exact, so the estimate starts from the very numbers the caller
    // gave.
    const auto widened = [&](const PointFloat* list) {
      Points wide;
      for (const PointFloat& p : CallerElements(list, points->count)) wide.push_back(ToDouble(p));
      return wide;
    };
    const auto [g, h] = EstimateProjection(widened(points->first), widened(points->second));
    // The inner copy returns the position after its last element, where the outer one goes on: g
    // comes first and h directly behind it, within the 18 doubles.
    std::ranges::copy(h, std::ranges::copy(g, projection).out);
  });
}

extern "C" int ovraLearnPerspectiveCalibration(GRImage_struct* image, const GRImage_struct* picture,
                                               const CalibrationPoints_struct* points) {
  return CCall(40521, {Write(image), Read(picture), NotNull(points)},
               [&] { LearnPerspectiveCalibrationImpl(image, ViewOf(points, picture)); });
}

// Without a picture `shown` is null and the view is stored without a thumbnail.
extern "C" void GW_LearnPerspectiveCalibration(const GW_GRImage_struct* image,
                                               const GW_GRImage_struct* picture,
                                               const GW_CalibrationPoints* points,
                                               GW_Error_struct* error) {
  GWCall(
      40501, error, {Write(image), ReadIfGiven(picture), NotNull(points)},
      [&](auto* to, auto* shown) { LearnPerspectiveCalibrationImpl(to, ViewOf(points, shown)); });
}

extern "C" int ovraLearnMicroPlaneCalibration(GRImage_struct* image, const GRImage_struct* picture,
                                              const CalibrationPoints_struct* points) {
  return CCall(40528, {Write(image), Read(picture), NotNull(points)},
               [&] { LearnMicroPlaneCalibrationImpl(image, ViewOf(points, picture)); });
}

extern "C" void GW_LearnMicroPlaneCalibration(const GW_GRImage_struct* image,
                                              const GW_GRImage_struct* picture,
                                              const GW_CalibrationPoints* points,
                                              GW_Error_struct* error) {
  GWCall(40513, error, {Write(image), ReadIfGiven(picture), NotNull(points)},
         [&](auto* to, auto* shown) { LearnMicroPlaneCalibrationImpl(to, ViewOf(points, shown)); });
}

// Version 0, so a polynomial lens has its offsets in pixels. The caller owns the returned struct.
extern "C" CameraParameters_struct* ovraLearnCameraModel(GRImage_struct* image,
                                                         const GRImage_struct* picture,
                                                         const CalibrationPoints_struct* points,
                                                         const DistortionOptions* options,
                                                         int32_t computeNow) {
  return LearnLens(kCameraId, image, picture, points, options, computeNow, 0).release();
}

// Version 1: same work as ovraLearnCameraModel, but the offsets are in focal lengths.
extern "C" CameraParameters_struct* ovraLearnCameraModel2(GRImage_struct* image,
                                                          const GRImage_struct* picture,
                                                          const CalibrationPoints_struct* points,
                                                          const DistortionOptions* options,
                                                          int32_t computeNow) {
  return LearnLens(kCameraId, image, picture, points, options, computeNow, 1).release();
}

// The temporary result lives until the comparison is done, so nothing is left for the caller to
// dispose of; 1 means learned, 0 failed.
extern "C" int ovraLearnDistortionModel(GRImage_struct* image, const GRImage_struct* picture,
                                        const CalibrationPoints_struct* points,
                                        const DistortionOptions* options, int32_t computeNow) {
  return LearnLens(kDistortionId, image, picture, points, options, computeNow, 0) != nullptr;
}

extern "C" int ovraLearnDistortionModel2(GRImage_struct* image, const GRImage_struct* picture,
                                         const CalibrationPoints_struct* points,
                                         const DistortionOptions* options, int32_t computeNow) {
  return LearnLens(kDistortionId, image, picture, points, options, computeNow, 1) != nullptr;
}

// Leaves the version to the caller, whereas the two functions below fix it at 0 and 1.
extern "C" void GW_LearnCameraModelCommon(const GW_GRImage_struct* image,
                                          const GW_GRImage_struct* picture,
                                          const GW_CalibrationPoints* points,
                                          const DistortionOptions* options, int32_t computeNow,
                                          uint8_t version, CameraParameters_struct* camera,
                                          GW_Error_struct* error) {
  LearnLens(kHostCameraId, image, picture, points, options, computeNow, version, camera, error);
}

extern "C" void GW_LearnCameraModel(const GW_GRImage_struct* image,
                                    const GW_GRImage_struct* picture,
                                    const GW_CalibrationPoints* points,
                                    const DistortionOptions* options, int32_t computeNow,
                                    CameraParameters_struct* camera, GW_Error_struct* error) {
  LearnLens(kHostCameraId, image, picture, points, options, computeNow, 0, camera, error);
}

extern "C" void GW_LearnCameraModel2(const GW_GRImage_struct* image,
                                     const GW_GRImage_struct* picture,
                                     const GW_CalibrationPoints* points,
                                     const DistortionOptions* options, int32_t computeNow,
                                     CameraParameters_struct* camera, GW_Error_struct* error) {
  LearnLens(kHostCameraId, image, picture, points, options, computeNow, 1, camera, error);
}

// The null camera makes LearnLens drop the parameters; what was learned stays with the image.
extern "C" void GW_LearnDistortionModelCommon(const GW_GRImage_struct* image,
                                              const GW_GRImage_struct* picture,
                                              const GW_CalibrationPoints* points,
                                              const DistortionOptions* options, int32_t computeNow,
                                              uint8_t version, GW_Error_struct* error) {
  LearnLens(kHostDistortionId, image, picture, points, options, computeNow, version, nullptr,
            error);
}

extern "C" void GW_LearnDistortionModel(const GW_GRImage_struct* image,
                                        const GW_GRImage_struct* picture,
                                        const GW_CalibrationPoints* points,
                                        const DistortionOptions* options, int32_t computeNow,
                                        GW_Error_struct* error) {
  LearnLens(kHostDistortionId, image, picture, points, options, computeNow, 0, nullptr, error);
}

extern "C" void GW_LearnDistortionModel2(const GW_GRImage_struct* image,
                                         const GW_GRImage_struct* picture,
                                         const GW_CalibrationPoints* points,
                                         const DistortionOptions* options, int32_t computeNow,
                                         GW_Error_struct* error) {
  LearnLens(kHostDistortionId, image, picture, points, options, computeNow, 1, nullptr, error);
}

// The modelled points are the view's own pixels with the lens distortion taken out.
extern "C" void GW_PrivCalibrationGetImageSampleInfo(const GW_GRImage_struct* image,
                                                     const int32_t* index, GWHandle flags,
                                                     GW_CalibrationPoints* points,
                                                     GWHandle projected, GWHandle modelled,
                                                     double angles[3], GW_Error_struct* error) {
  GetImageSampleInfo(UndistortedByLens, image, index, flags, points, projected, modelled, angles,
                     error);
}

// Differs from the function above only in taking the modelled points from ReprojectView.
extern "C" void GW_PrivCalibrationGetImageSampleInfoUsingRT(const GW_GRImage_struct* image,
                                                            const int32_t* index, GWHandle flags,
                                                            GW_CalibrationPoints* points,
                                                            GWHandle projected, GWHandle modelled,
                                                            double angles[3],
                                                            GW_Error_struct* error) {
  GetImageSampleInfo(ReprojectView, image, index, flags, points, projected, modelled, angles,
                     error);
}
