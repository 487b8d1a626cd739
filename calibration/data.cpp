/*
 * Converts points between pixels and the real world and tells which of them the calibration
 * covers. Convert runs the mapping and MarkValid over one block at a time, and MarkValid in turn
 * asks IsInImage and IsInRegion. Share takes a finished calibration by value, records its facts
 * and hands it on as const, so changes have to come before it. FirstLearntPixel goes through
 * PlaneView when the plane does not carry its own learnt points.
 */
#include "calibration/data.h"

namespace Calibration {
namespace {

// Few enough points to stay in the nearest cache from one stage to the next.
constexpr size_t kBlock = 512;

bool MarkValid(const CalibrationData& data, std::span<const PointDouble> pixels, int32_t* valid) {
  const bool endless = !data.mapping.HasLearntPlane() && !data.mapping.HasLens();
  const bool hasRegions = data.calibrationRegion || data.userRegion;
  bool all = true;
  for (const PointDouble& p : pixels) {
    // Without a plane or lens the mapping has no bounds, so even a pixel outside the image holds.
    // The regions count only if at least one is set.
    const bool holds = endless || (data.IsInImage(p) && (!hasRegions || data.IsInRegion(p)));
    if (valid) *valid++ = holds;
    all &= holds;
  }
  return all;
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
  // The facts are read from `data` here because the move below gives its contents away.
  data.facts_ = {.kind = data.kind,
                 .modelBased = data.modelBased,
                 .hasLens = data.mapping.HasLens(),
                 .axis = data.axis,
                 .step = data.grid.step,
                 .mapping = data.table.mapping,
                 .correctedWidth = data.table.columns,
                 .correctedHeight = data.table.rows};
  return std::make_shared<const CalibrationData>(std::move(data));
}

bool CalibrationData::Convert(std::span<PointDouble> points, Towards direction,
                              int32_t* valid) const {
  bool all = true;
  for (size_t first = 0; first < points.size(); first += kBlock) {
    const auto block = points.subspan(first, std::min(kBlock, points.size() - first));
    if (direction == Towards::kPixels) mapping.ToPixels(block, Frame::kRealWorld);
    // The test needs pixels, so it stands after the conversion to them and before the conversion
    // from them.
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

const ImageSampleRecord* CalibrationData::PlaneView() const {
  if (mapping.microplane) return views.empty() ? nullptr : &views.front();
  return mapping.perspective && currentView ? &*currentView : nullptr;
}

PointDouble CalibrationData::FirstLearntPixel() const {
  if (mapping.microplane) {
    // These points belong to the mapping itself, so they serve even when no views are kept.
    const Points& learnt = mapping.microplane->forward.points;
    ThrowUnless(learnt.size() >= 3, kCalibrationTooFewPoints);
    return learnt.front();
  }
  const ImageSampleRecord* view = PlaneView();
  return view ? view->pairs->pixels.front() : ImageCentre();
}

}  // namespace Calibration
