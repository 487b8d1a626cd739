/*
 * Answers in the pixels of one image while the calibration counts in those of the image it was
 * made for. The offset joins the two: it is added on the way in and subtracted on the way out. On
 * the other side, corrected pixels are scaled to and from real-world units.
 */
#include "calibration/view/view.h"

#include <algorithm>

#include "calibration/view/class_ids.h"
#include "platform/services/attachments/extra_info.h"

namespace {

void Move(std::span<PointDouble> points, double dx, double dy) {
  if (dx == 0 && dy == 0) return;
  for (PointDouble& point : points) point = {point.x + dx, point.y + dy};
}

}  // namespace

ImageCalibrationView::ImageCalibrationView(const GRImage_struct* image) {
  if (!image) return;
  // The first id that yields a calibrated view wins; an uncalibrated one lets the search go on.
  for (const GUID& classId : {CLSID_CalibrationExtraInfo, CLSID_CalibrationExtraInfo2}) {
    const auto* carrier = dynamic_cast<const CalibrationCarrier*>(FindExtraInfo(image, classId));
    if (carrier) *this = carrier->View();
    if (IsCalibrated()) return;
  }
}

ImageCalibrationView::ImageCalibrationView(std::shared_ptr<const CalibrationSource> source,
                                           Point_struct offset)
    : offset_{double(offset.x), double(offset.y)} {
  // A source of kind kNone is dropped, so the other methods need only test the pointer.
  if (source && source->facts().kind != CalibrationKind::kNone) source_ = std::move(source);
}

bool ImageCalibrationView::Convert(std::span<PointDouble> points, Towards direction,
                                   WorldUnits units, int32_t* valid) const {
  if (!source_) {
    if (valid) std::fill_n(valid, points.size(), 0);
    return false;
  }
  const CorrectionMapping mapping = GetCorrectionMapping();
  const bool corrected = units == WorldUnits::kCorrectedPixels;
  // With an offset of (100, 50), pixel (5, 5) is asked as (105, 55). Corrected pixels become
  // real-world units first, as the source knows no others.
  if (direction == Towards::kRealWorld) {
    Move(points, offset_.x, offset_.y);
  } else if (corrected) {
    for (PointDouble& point : points) point = ScalePointByMapping(mapping, point);
  }
  const bool holds = source_->Convert(points, direction, valid);
  if (direction == Towards::kPixels) {
    Move(points, -offset_.x, -offset_.y);
  } else if (corrected) {
    for (PointDouble& point : points) point = UnscalePointByMapping(mapping, point);
  }
  return holds;
}

bool ImageCalibrationView::IsPointInCalibratedRegion(PointDouble pixel) const {
  return source_ && source_->IsInRegion({pixel.x + offset_.x, pixel.y + offset_.y});
}

PointDouble ImageCalibrationView::GetFirstLearntPixel() const {
  ThrowUnless(IsCalibrated(), kNotCalibrated);
  const PointDouble pixel = source_->FirstLearntPixel();
  return {pixel.x - offset_.x, pixel.y - offset_.y};
}
