/*
 * Makes thumbnails of pictures, hands them out, and gives the points and poses of single views.
 * GetImageSample turns an index into a record for the others: from 0 on it counts the stored
 * views, and -1 is the current view, if there is one. The centred functions move points and pose
 * by the same zero on the target, so that the two still fit together.
 */
#include "calibration/views.h"

#include "calibration/lens/perspective.h"
#include "calibration/lens/pose.h"
#include "platform/services/images/resample.h"

namespace Calibration {
namespace {

enum ThumbnailType : uint32_t { kOfLensView, kOfPerspective, kOfMicroplanes };

Plane<uint8_t> BytesOf(GRImage_struct* image) {
  const int size = BytesPerPixel(image->type);
  // The width is in bytes and the stride covers the whole line, so padding between rows is stepped
  // over.
  return {static_cast<uint8_t*>(BeginPixelWrite(image)), ptrdiff_t{image->pixelsPerLine} * size,
          image->width * size, image->height};
}

// Throws for a type that such a model never has; null for one that it only lacks.
const ImageSampleRecord* ViewOfThumbnail(const CalibrationData& data, uint32_t type,
                                         uint32_t index) {
  const Mapping& mapping = data.mapping;
  if (!mapping.HasLens() && mapping.HasLearntPlane()) {
    ThrowUnless(type == (mapping.microplane ? kOfMicroplanes : kOfPerspective),
                kCalibrationTypeNotAvailable);
    return data.PlaneView();
  }
  if (!mapping.HasLens()) return nullptr;
  ThrowUnless(type != kOfMicroplanes, kCalibrationTypeNotAvailable);
  // The index matters only for views of the lens; the plane has a single view.
  if (type != kOfLensView) return type == kOfPerspective ? data.PlaneView() : nullptr;
  ThrowUnless(index < data.views.size(), kCalibrationNoThumbnail);
  return &data.views[index];
}

// A caller who only turns the axes or sets steps hands the origin back, rounded.
bool HasMovedOrigin(const CalibrationData& data) {
  constexpr double kSamePlace = 0.01;  // in pixels
  const Mapping& mapping = data.mapping;
  // The default origin is the pixel that shows the plane's zero or, without a learnt plane, pixel
  // (0, 0).
  const PointDouble unmoved =
      mapping.HasLearntPlane() ? mapping.ToPixel({0, 0}, Frame::kPlane) : PointDouble{0, 0};
  // An origin that is not finite counts as not moved. The negated comparison makes a NaN distance
  // count as moved.
  return IsFinitePoint(data.axis.origin) &&
         !(PointLength(data.axis.origin - unmoved) <= kSamePlace);
}

PointDouble ZeroOnTarget(const CalibrationData& data, const ImageSampleRecord& view) {
  if (!HasMovedOrigin(data)) return {0, 0};
  // Snaps to the learnt point nearest to the origin, so the zero is a point of the target and not
  // one in between.
  return view.pairs->real[PointIndex(view.pairs->pixels).Nearest(data.axis.origin).index];
}

}  // namespace

std::shared_ptr<const Thumbnail> MakeThumbnail(const GRImage_struct* picture) {
  constexpr double kLongerSide = 64;
  if (!picture) return nullptr;
  // At least 1, so small pictures are not enlarged. 640 by 480 gives 10, and so 64 by 48.
  const double factor = std::max(1.0, std::max(picture->width, picture->height) / kLongerSide);
  const int width = int(picture->width / factor + 0.5),
            height = int(picture->height / factor + 0.5);
  // A very narrow picture can round to nothing: 1000 by 5 has the factor 15.625, and its height of
  // 0.32 becomes 0.
  if (width == 0 || height == 0) return nullptr;
  const AutoGRImage small(picture->type);
  ThrowIfError(ResampleImpl(picture, small, nullptr, width, height, kResampleBilinear));
  Thumbnail thumbnail = {small->type, uint32_t(height), uint32_t(width), {}};
  const Plane<uint8_t> bytes = BytesOf(small);
  // Rows are stored without padding, which GetCalibrationThumbnailImpl counts on when it copies
  // them back.
  for (int y = 0; y < height; ++y)
    thumbnail.bytes.insert(thumbnail.bytes.end(), bytes.row(y), bytes.row(y) + bytes.width);
  return std::make_shared<Thumbnail>(std::move(thumbnail));
}

void GetCalibrationThumbnailImpl(const CalibrationData& data, GRImage_struct* destination,
                                 uint32_t type, uint32_t index) {
  ThrowUnless(!data.compacted, kCalibrationNoLearningData);
  const ImageSampleRecord* view = ViewOfThumbnail(data, type, index);
  // Where there is no picture the destination becomes empty, but a view behind a lens leaves it.
  if (!view || (!view->thumbnail && !data.mapping.HasLens()))
    ThrowIfError(ResizeImage(destination, 0, 0));
  // Follows the resize, so the destination is already empty when a missing view throws.
  ThrowUnless(view, kCalibrationNoThumbnail);
  if (!view->thumbnail) return;
  const Thumbnail& thumbnail = *view->thumbnail;
  ThrowIfError(ResizeAndCastImage(destination, thumbnail.columns, thumbnail.rows, thumbnail.type));
  const Plane<uint8_t> bytes = BytesOf(destination);
  for (int y = 0; y < bytes.height; ++y)
    std::copy_n(&thumbnail.bytes[size_t(y) * bytes.width], bytes.width, bytes.row(y));
}

const ImageSampleRecord& GetImageSample(const CalibrationData& data, int32_t index) {
  if (index == -1 && data.currentView) return *data.currentView;
  // The cast makes negative indices huge, so -1 without a current view ends here too.
  ThrowUnless(size_t(index) < data.views.size(), kIndexOutOfRange);
  return data.views[index];
}

Points ReprojectView(const CalibrationData& data, const ImageSampleRecord& view) {
  const Lens& lens = data.mapping.lens;
  if (lens.form != LensForm::kPolynomial) return {};
  const PointDouble focal = data.camera.focalLength;
  Points points = view.pairs->real;
  for (PointDouble& p : points) {
    // Goes from the target to the camera, then by focal length and centre to undistorted pixels.
    // The lens bends all points in one call at the end.
    const PointDouble seen = SeenFromCamera(view.pose, p);
    p = PointDouble{focal.x * seen.x, focal.y * seen.y} + lens.centre;
  }
  lens.Distort(points);
  return points;
}

ViewPose GetImageSamplePose(const CalibrationData& data, int32_t index) {
  ThrowUnless(data.camera.valid, kCalibrationNoCameraModel);
  const ImageSampleRecord& view = GetImageSample(data, index);
  // A rotation still at its default means that no pose was stored, so it is computed from the
  // pairs. That is also done for the current view, whatever it holds.
  const bool known = index >= 0 && view.pose.rotation != ViewPose().rotation;
  return known ? view.pose : ComputeViewPose(data, *view.pairs);
}

CentredSample GetImageSamplePointsCentred(const CalibrationData& data, int32_t index) {
  // Refuses the current view too, unlike GetImageSamplePoseCentred, which returns its pose
  // unmoved.
  ThrowUnless(index >= 0, kIndexOutOfRange);
  const ImageSampleRecord& view = GetImageSample(data, index);
  // The pairs are copied, so moving the zero leaves the learnt view as it was.
  CentredSample sample = {*view.pairs, Undistorted(data.mapping.lens, view.pairs->pixels),
                          view.unit};
  const PointDouble zero = ZeroOnTarget(data, view);
  for (PointDouble& p : sample.pairs.real) p = p - zero;
  return sample;
}

ViewPose GetImageSamplePoseCentred(const CalibrationData& data, int32_t index) {
  ViewPose pose = GetImageSamplePose(data, index);
  if (index < 0) return pose;
  const PointDouble zero = ZeroOnTarget(data, data.views[index]);
  // Adds the rotated zero, which makes up for the points having lost it. Without rotation, a zero
  // at (10, 20) turns the translation (0, 0, 500) into (10, 20, 500).
  for (int i = 0; i < 3; ++i)
    pose.translation[i] += pose.rotation[3 * i] * zero.x + pose.rotation[3 * i + 1] * zero.y;
  return pose;
}

}  // namespace Calibration
