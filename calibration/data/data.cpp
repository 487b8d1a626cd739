/*
 * Converts points in blocks, tests pixels against the image and the regions, and publishes a
 * calibration together with facts about it. Share measures those facts on the finished data:
 * RunOfAxes maps a small cross to find turn and mirroring, and LatticeAlongAxes gives size and
 * place of the corrected image in the real-world frame. Both depend on the mapping, grid, regions
 * and options, so these must be final before Share is called.
 */
#include "calibration/data/data.h"

#include "calibration/data/correction_table.h"
#include "geometry/points.h"
#include "platform/services/regions/angles.h"

namespace Calibration {
namespace {

// Few enough points to stay in the nearest cache from one stage to the next.
constexpr size_t kBlock = 512;

bool MarkValid(const CalibrationData& data, std::span<const PointDouble> pixels, int32_t* valid) {
  const bool endless = !data.mapping.HasLearntPlane() && !data.mapping.HasLens();
  const bool hasRegions = data.calibrationRegion || data.userRegion;
  bool all = true;
  for (const PointDouble& p : pixels) {
    // A mapping without plane or lens goes on past the edges of the image, so it refuses no point.
    const bool holds = endless || (data.IsInImage(p) && (!hasRegions || data.IsInRegion(p)));
    if (valid) *valid++ = holds;
    all &= holds;
  }
  return all;
}

// Measured at the middle of what is corrected, since a tilted plane may end elsewhere in the image.
AxisRun RunOfAxes(const CalibrationData& data) {
  constexpr double kReach = 10, kNegligibleDegrees = 0.01;
  const PointDouble middle = MiddleOfCorrection(data);
  PointDouble cross[] = {{middle.x - kReach, middle.y},
                         {middle.x + kReach, middle.y},
                         {middle.x, middle.y - kReach},
                         {middle.x, middle.y + kReach}};
  data.mapping.FromPixels(cross, Frame::kRealWorld);
  const PointDouble right = cross[1] - cross[0], down = cross[3] - cross[2];
  // Pixel y grows downwards, so right (20, 0) and down (0, 20) give 400 and are not mirrored. With
  // down (0, -20) the signs of both arguments below are turned over, and the angle comes out as 0
  // instead of 180.
  const bool mirrored = Cross(right, down) < 0;
  // Of the way across the image on which only the real-world x grows.
  const double turn =
      ToDegrees(mirrored ? std::atan2(-right.y, -down.y) : std::atan2(right.y, down.y));
  // A turn of up to 0.01 degrees is reported as exactly 0.
  return {std::abs(turn) > kNegligibleDegrees ? turn : 0, mirrored};
}

// What engines take for the corrected image lies in the real-world frame, however a correction lays
// its rows.
CorrectionTable LatticeAlongAxes(const CalibrationData& data) {
  if (data.correctionFrame == Frame::kRealWorld || data.kind == Kind::kCorrected) return data.table;
  CalibrationData alongAxes = data;
  alongAxes.correctionFrame = Frame::kRealWorld;
  // Works on the copy, so the table that `data` is corrected with stays as it is. Only the
  // geometry is needed, hence no sources are filled. A failure here is thrown on through Share.
  ComputeCorrectionGeometry(alongAxes, kAutomaticStep);
  return alongAxes.table;
}

}  // namespace

CalibrationData CalibrationData::NewModel() {
  CalibrationData data;
  data.modelBased = true;
  data.axis.origin = {0, 0};
  data.options.learnErrorMap = 1;
  return data;
}

std::shared_ptr<const CalibrationData> CalibrationData::Share(CalibrationData data) {
  const bool calibrated = data.kind != Kind::kNone;
  // An uncalibrated one skips both measurements, which could throw for want of a usable mapping or
  // image size.
  const CorrectionTable lattice = calibrated ? LatticeAlongAxes(data) : data.table;
  data.facts_ = {.kind = data.kind,
                 .hasLens = data.mapping.HasLens(),
                 .axes = calibrated ? RunOfAxes(data) : AxisRun(),
                 .mapping = lattice.mapping,
                 .correctedWidth = lattice.columns,
                 .correctedHeight = lattice.rows};
  return std::make_shared<const CalibrationData>(std::move(data));
}

bool CalibrationData::Convert(std::span<PointDouble> points, Towards direction,
                              int32_t* valid) const {
  bool all = true;
  for (size_t first = 0; first < points.size(); first += kBlock) {
    const auto block = points.subspan(first, std::min(kBlock, points.size() - first));
    if (direction == Towards::kPixels) mapping.ToPixels(block, Frame::kRealWorld);
    // For real-world input the flags judge the pixels that come out, for pixel input those that
    // went in. A point that fails is converted all the same.
    all &= MarkValid(*this, block, valid ? valid + first : nullptr);
    if (direction == Towards::kRealWorld) mapping.FromPixels(block, Frame::kRealWorld);
  }
  return all;
}

bool CalibrationData::IsInRegion(PointDouble pixel) const {
  switch (options.correctionRegion) {
    case OVRA_REGION_IMAGE:
      return true;
    case OVRA_REGION_CALIBRATION:
      return IsIn(calibrationRegion, pixel);
    case OVRA_REGION_USER:
      return IsIn(userRegion, pixel);
    default:
      return IsIn(calibrationRegion, pixel) || IsIn(userRegion, pixel);
  }
}

// The pointer leads into this object, to `views` or `currentView`, and lasts only as long as those
// are left unchanged.
const ImageSampleRecord* CalibrationData::PlaneView() const {
  if (mapping.microplane) return views.empty() ? nullptr : &views.front();
  return mapping.perspective && currentView ? &*currentView : nullptr;
}

PointDouble CalibrationData::FirstLearntPixel() const {
  if (mapping.microplane) {
    const Points& learnt = mapping.microplane->forward.points;
    ThrowUnless(learnt.size() >= 3, kCalibrationTooFewPoints);
    return learnt.front();
  }
  const ImageSampleRecord* view = PlaneView();
  return view ? view->pairs->pixels.front() : ImageCentre();
}

}  // namespace Calibration
