/*
 * Carries the two keypoint detectors to C callers, who get an allocated report, and to a host that
 * passes handles of its own arrays. An entry point runs a detector inside a call wrapper that is
 * given the image and options to check, then hands the corners and the image to KeypointLists.
 * That splits them into parallel lists, in which one index means one corner, and adds real-world
 * positions from the image's calibration. ToCaller or ToHost then copies the lists out.
 */
#include "calibration/view/view.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/points.h"
#include "gw/keypoints.h"
#include "keypoints/detection/detection.h"
#include "platform/services/regions/roi.h"

using namespace Detection;

namespace {

// The lists that a caller receives.
struct KeypointLists {
  std::vector<PointFloat> pixelPoints, realWorldPoints;
  std::vector<double> strengths;
  std::vector<int32_t> realWorldValid;  // empty without a calibration

  KeypointLists(const GRImage_struct* image, const Corners& corners)
      : pixelPoints(corners.size()), strengths(corners.size()) {
    std::ranges::transform(corners, pixelPoints.begin(), ToFloat, &Corner::position);
    std::ranges::transform(corners, strengths.begin(), &Corner::strength);
    // An uncalibrated image reports its pixel positions as real-world ones, so this list has the
    // length of the others either way.
    realWorldPoints = pixelPoints;
    const ImageCalibrationView view(image);
    if (!view.IsCalibrated()) return;
    // The conversion starts from the double positions, as pixelPoints is already rounded to float,
    // and overwrites them in place.
    std::vector<PointDouble> points(corners.size());
    std::ranges::transform(corners, points.begin(), &Corner::position);
    // Must come before the call, which writes one flag per point through the bare pointer.
    realWorldValid.resize(corners.size());
    view.PixelToRealWorld(points, realWorldValid.data());
    std::ranges::transform(points, realWorldPoints.begin(), ToFloat);
  }

  CallerResult<KeypointReport_struct> ToCaller() const {
    using Report = KeypointReport_struct;
    auto report = NewResult<Report, &Report::keypoints, &Report::strengths,
                            &Report::realWorldKeypoints, &Report::realWorldValid>();
    // Without corners nothing is copied, and the report goes out as NewResult made it.
    if (pixelPoints.empty()) return report;
    report->numKeypoints = int32_t(pixelPoints.size());
    // release() passes the copy's ownership to the report at once; the four members filled here
    // are those named to NewResult.
    report->keypoints = CopyToCaller<PointFloat>(pixelPoints).release();
    report->strengths = CopyToCaller<double>(strengths).release();
    report->realWorldKeypoints = CopyToCaller<PointFloat>(realWorldPoints).release();
    if (!realWorldValid.empty())
      report->realWorldValid = CopyToCaller<int32_t>(realWorldValid).release();
    return report;
  }

  void ToHost(GWHandle pixelList, GWHandle strengthList, GWHandle realWorldList,
              GWHandle validList) const {
    // Unlike ToCaller, this also assigns empty lists, so that a host's array does not keep
    // elements of an earlier call.
    CZRGWArray<PointFloat>(pixelList)->Assign(pixelPoints);
    CZRGWArray<double>(strengthList)->Assign(strengths);
    CZRGWArray<PointFloat>(realWorldList)->Assign(realWorldPoints);
    CZRGWArray<int32_t>(validList)->Assign(realWorldValid);
  }
};

}  // namespace

extern "C" KeypointReport_struct* ovraFastDetection(const GRImage_struct* image,
                                                    const ROI_struct* roi, int32_t threshold,
                                                    int32_t nonMaxSuppression) {
  return CCallReturning(40580, {Read(image)}, [&] {
    return KeypointLists(image, DetectFastCorners(image, roi, threshold, nonMaxSuppression))
        .ToCaller();
  });
}

extern "C" KeypointReport_struct* ovraCornerDetection(const GRImage_struct* image,
                                                      const ROI_struct* roi,
                                                      const CornerDetectionOptions_struct* options,
                                                      int32_t pyramidLevels) {
  return CCallReturning(40581, {Read(image), NotNull(options)}, [&] {
    // DetectTensorCorners takes the levels unsigned: -1 turns into 4294967295, which it cuts to
    // what the image's size allows.
    return KeypointLists(image, DetectTensorCorners(image, roi, *options, pyramidLevels))
        .ToCaller();
  });
}

extern "C" void GW_FastDetection(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 int32_t threshold, int32_t nonMaxSuppression, GWHandle keypoints,
                                 GWHandle strengths, GWHandle realWorldKeypoints,
                                 GWHandle realWorldValid, GW_Error_struct* error) {
  GWCall(40575, error, {Read(image)}, [&](auto* source) {
    const Corners corners =
        DetectFastCorners(source, AutoROI::OrEmpty(roi), threshold, nonMaxSuppression);
    // The image is needed again after the search, because its calibration is read here.
    KeypointLists(source, corners).ToHost(keypoints, strengths, realWorldKeypoints, realWorldValid);
  });
}

extern "C" void GW_CornerDetection(const GW_GRImage_struct* image, const GW_ROI* roi,
                                   const CornerDetectionOptions_struct* options,
                                   int32_t pyramidLevels, GWHandle keypoints, GWHandle strengths,
                                   GWHandle realWorldKeypoints, GWHandle realWorldValid,
                                   GW_Error_struct* error) {
  GWCall(40576, error, {Read(image), NotNull(options)}, [&](auto* source) {
    const Corners corners =
        DetectTensorCorners(source, AutoROI::OrEmpty(roi), *options, pyramidLevels);
    KeypointLists(source, corners).ToHost(keypoints, strengths, realWorldKeypoints, realWorldValid);
  });
}
