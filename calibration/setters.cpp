/*
 * Sets, moves, copies and compacts the calibration attached to an image, for the first generation
 * and for models. Images can share the data of a calibration, so a change is made to a copy, and
 * the copy is attached once it is complete; what throws before that leaves the image as it was. A
 * part cut from a larger image uses the larger one's data with an offset, so points given in the
 * part's own pixels are shifted before they enter the data. The unit and steps in the image's
 * header are written after the attaching.
 */
#include "calibration/setters.h"

#include "calibration/data/axes.h"
#include "calibration/data/correction_table.h"
#include "calibration/view/subimage.h"
#include "platform/services/regions/raster.h"

namespace Calibration {
namespace {

constexpr PointDouble kNoSteps = {1, 1};

// Whether the steps are those of a pixel. Over a learnt plane they multiply the target's units.
bool HasPlainSteps(const CalibrationData& data) {
  return data.kind == Kind::kSimple && !data.mapping.HasLearntPlane() && data.axis.angle == 0;
}

// Calls change(copy, original) for the model of the image, and attaches the copy.
void ChangeModel(GRImage_struct* image, auto change) {
  // Throws for an image without a model, even if it has a first-generation calibration. `old`
  // keeps the shared data alive and knows the image's shift, which the copied data does not.
  const ImageCalibration old = Required(GetModelCalibrationData(image));
  CalibrationData data = *old;
  change(data, old);
  AttachCalibration(image, std::move(data), old.offset);
}

void AttachCopy(const GRImage_struct* source, GRImage_struct* destination,
                const ImageCalibration& calibration, Point_struct offset) {
  // kNoCalibrationOffset stands for the same part of another picture: the sizes must agree, and
  // the source's own offset goes along. Any other offset, (0, 0) included, takes the place of the
  // source's and is not added to it.
  const bool samePart = SamePixel(offset, kNoCalibrationOffset);
  ThrowUnless(!samePart || SameSize(source, destination), kSizesDiffer);
  AttachCalibration(destination, {Required(calibration).data,
                                  samePart ? calibration.offset : std::optional(offset)});
}

}  // namespace

AxisInfo AxisInfoFromInterface(const CoordinateSystem* system) {
  if (!system) return {{0, 0}, 0, 1};
  return {ToDouble(system->origin), system->angle, system->axisOrientation};
}

CalibrationGridRecord GridRecordFromInterface(const CalibrationGrid* grid, const DotRange* range,
                                              const GRImage_struct* image) {
  const auto [xStep, yStep, unit] = grid ? *grid : CalibrationGrid{1, 1, 0};
  const auto [minimum, maximum] = range ? *range : DotRange{0, 180};
  return {{xStep, yStep}, unit, minimum, maximum, image->width, image->height};
}

void CheckUnit(uint32_t unit) { ThrowUnless(unit <= kLastUnit, kCalibrationBadUnit); }

void CheckSteps(PointDouble step) {
  // The finite check is not covered by the comparison: std::min(1, NAN) returns its first
  // argument, 1, because a comparison with NaN is false, and the step would pass.
  ThrowUnless(IsFinitePoint(step) && std::min(step.x, step.y) >= 1e-10, kCalibrationBadGridStep);
}

void CheckAxis(const AxisInfo& axis) {
  ThrowUnless(IsFinitePoint(axis.origin) && std::isfinite(axis.angle),
              kCalibrationCoordinateNotFinite);
  ThrowUnless(axis.direction <= 1, kBadAxisDirection);
}

void CheckCorrectionOptions(const CalibrationLearnOptions& options) {
  ThrowUnless(options.scalingMethod <= OVRA_SCALE_TO_FIT, kCalibrationBadScalingMethod);
  ThrowUnless(options.correctionRegion <= OVRA_REGION_EITHER, kCalibrationBadCorrectionRegion);
}

void SetImageScale(GRImage_struct* image, uint32_t unit, PointDouble step) {
  image->unit = unit;
  image->xStep = float(step.x);
  image->yStep = float(step.y);
}

void SetSimpleCalibrationImpl(GRImage_struct* image, AxisInfo axis, uint32_t scalingMethod,
                              const CalibrationGridRecord& grid, bool learnTable) {
  const CalibrationLearnOptions options = {.mode = 0,  // the kind of the data stands for it
                                           .scalingMethod = scalingMethod,
                                           .correctionRegion = OVRA_REGION_USER,
                                           .learnErrorMap = 0,
                                           .learnTable = 0};
  // The order of the checks settles which error is reported: scaling method 2 together with unit
  // 13 is refused for the scaling method.
  CheckCorrectionOptions(options);
  CheckUnit(grid.unit);
  CheckAxis(axis);
  CheckSteps(grid.step);
  const ImageCalibration old = GetCalibrationData(image);
  const bool learnt = old && old->mapping.HasLearntPlane();
  // A learnt plane is kept with its grid, and the caller's steps and scaling method are then
  // checked but not taken over. Otherwise a fresh record is built in the image's own pixels, which
  // is why it is attached without an offset.
  CalibrationData data = learnt ? *old : CalibrationData();
  if (learnt) {
    axis.origin = axis.origin + old.shift();
  } else {
    data.kind = Kind::kSimple;
    data.options = options;
    data.grid = grid;
    // The pixels of a corrected image already have one scale in both directions, so it replaces
    // the caller's steps, and its unit replaces theirs.
    if (const auto corrected = old ? old->mapping.corrected : std::nullopt) {
      data.grid.step = {corrected->scale, corrected->scale};
      data.grid.unit = corrected->unit;
    }
  }
  data.options.learnTable = learnTable;
  PlaceAxes(data, axis);
  // Has to be read before `data` is moved from. A default record has steps of 1, so with steps 2
  // and 3 the header's yStep is 3 at angle 0 but 1 at 90 degrees.
  const CalibrationGridRecord header = HasPlainSteps(data) ? data.grid : CalibrationGridRecord();
  AttachCalibration(image, std::move(data), learnt ? old.offset : std::nullopt);
  SetImageScale(image, header.unit, header.step);
}

void SetCoordinateSystemImpl(GRImage_struct* image, const AxisInfo& axis) {
  // Runs the whole simple calibration again with the settings in force, so that the header follows
  // the new angle too. An image that has only a model is refused here.
  const ImageCalibration old = Required(GetCalibrationData(image));
  CalibrationGridRecord grid = old->grid;
  grid.width = image->width;
  grid.height = image->height;
  SetSimpleCalibrationImpl(image, axis, old->options.scalingMethod, grid, old->options.learnTable);
}

void SetCalibrationInfo(const GRImage_struct* source, GRImage_struct* destination,
                        Point_struct offset) {
  AttachCopy(source, destination, GetCalibrationData(source), offset);
}

CalibrationData ModelWithSettingsOf(const ImageCalibration& old, const GRImage_struct* image) {
  CalibrationData data = CalibrationData::NewModel();
  data.grid.width = image->width;
  data.grid.height = image->height;
  if (!old) return data;
  ThrowUnless(!old->compacted, kCalibrationNoLearningData);
  data.grid.step = old->grid.step;
  data.grid.unit = old->grid.unit;
  data.axis = old->axis;
  // The new model gets no offset, so the origin returns to the image's own pixels: (60, 70) in
  // data shifted by (50, 50) becomes (10, 20).
  data.axis.origin = old->axis.origin - old.shift();
  data.options = old->options;
  data.distortion = old->distortion;
  data.correctionFrame = old->correctionFrame;
  // The region and the views are in pixels of the image they were made for; after a shift or with
  // another size they would lie in the wrong place.
  if (old.IsShifted() || old->grid.width != image->width || old->grid.height != image->height)
    return data;
  data.userRegion = old->userRegion;
  data.views = old->views;
  return data;
}

void AttachModel(GRImage_struct* image, CalibrationData data, std::optional<Point_struct> offset) {
  // Read first, because the move below gives `data` away. The unit reaches the header even where
  // the steps are not plain.
  const uint32_t unit = data.grid.unit;
  const PointDouble step = HasPlainSteps(data) ? data.grid.step : kNoSteps;
  AttachCalibration(image, std::move(data), offset);
  SetImageScale(image, unit, step);
}

void SetSimpleCalibration2Impl(GRImage_struct* image, const CalibrationGridRecord& grid) {
  ThrowUnless(HasPixels(image), kNoPixels);
  CheckUnit(grid.unit);
  CheckSteps(grid.step);
  const ImageCalibration old = GetModelCalibrationData(image);
  const bool keepsLens = old && old->mapping.HasLens();
  CalibrationData data = keepsLens ? *old : ModelWithSettingsOf(old, image);
  // ModelWithSettingsOf refuses compacted data itself; this check is for the copy that was kept
  // for its lens.
  ThrowUnless(!data.compacted, kCalibrationNoLearningData);
  data.kind = Kind::kSimple;
  data.grid = {grid.step,     grid.unit,       grid.rangeMin,
               grid.rangeMax, data.grid.width, data.grid.height};
  // Errors are in real-world units, so the old ones do not fit new steps: going from 25.4 to 1
  // makes their mean 25.4 times smaller.
  data.SetErrors();
  // The axis is already in the pixels of `data`. Placing it again under the new steps lets callers
  // set axes and steps in either order.
  PlaceAxes(data, data.axis);
  AttachModel(image, std::move(data), keepsLens ? old.offset : std::nullopt);
}

void SetModelAxisInfoImpl(GRImage_struct* image, AxisInfo axis) {
  CheckAxis(axis);
  ChangeModel(image, [&](CalibrationData& data, const ImageCalibration& old) {
    axis.origin = axis.origin + old.shift();
    PlaceAxes(data, axis);
  });
}

void SetAxisInfoByPixelPointImpl(GRImage_struct* image, PointDouble origin, PointDouble onXAxis,
                                 uint32_t direction) {
  ThrowUnless(IsFinitePoint(onXAxis), kCalibrationCoordinateNotFinite);
  // The angle follows from the two points later; 0 merely lets CheckAxis judge the origin and the
  // direction.
  CheckAxis({origin, 0, direction});
  ChangeModel(image, [&](CalibrationData& data, const ImageCalibration& old) {
    PlaceAxesByPixels(data, origin + old.shift(), onXAxis + old.shift(), direction);
  });
}

void SetAxisInfoByReferencePointsImpl(GRImage_struct* image, std::span<const PointDouble> pixels,
                                      std::span<const PointDouble> real) {
  const bool finite =
      std::ranges::all_of(pixels, IsFinitePoint) && std::ranges::all_of(real, IsFinitePoint);
  // Unequal counts pass here even with a NaN among the points, which leaves the judgement of the
  // counts to PlaceAxesByReferencePoints.
  ThrowUnless(finite || pixels.size() != real.size(), kCalibrationCoordinateNotFinite);
  ChangeModel(image, [&](CalibrationData& data, const ImageCalibration& old) {
    Points shifted;
    for (const PointDouble& pixel : pixels) shifted.push_back(pixel + old.shift());
    PlaceAxesByReferencePoints(data, shifted, real);
  });
}

void CorrectionLearnSetupImpl(GRImage_struct* image, const CorrectionLearnSetup& setup,
                              const ROI_struct* roi, Frame frame) {
  ChangeModel(image, [&](CalibrationData& data, const ImageCalibration& old) {
    data.options = {.mode = 0,
                    .scalingMethod = setup.scalingMethod,
                    .correctionRegion = setup.correctionRegion,
                    .learnErrorMap = 0,
                    .learnTable = uint32_t(setup.learnTable)};
    CheckCorrectionOptions(data.options);
    // Moved before the check, as both the region and the size it is checked against belong to the
    // data: a contour starting at 5 in a part shifted by 50 is stored from 55.
    const AutoROI shifted = MovedROI(roi, old.corner());
    ValidateCalibrationROI(shifted, data.grid.width, data.grid.height);
    // Without a region the earlier one stays in force.
    if (const Region region = MakeRegion(shifted)) data.userRegion = region;
    data.correctionFrame = frame;
    // Comes last, since the table is built from `data` alone and needs the options, region and
    // frame in place.
    if (data.kind != Kind::kNone && data.kind != Kind::kCorrected) BuildCorrectionTable(data);
  });
}

// Conversions, axes and the user region survive this, but SetSimpleCalibration2Impl refuses the
// model afterwards. The views are dropped from a copy, so other images sharing the data keep
// theirs.
void CompactCalibrationImpl(GRImage_struct* image) {
  ChangeModel(image, [](CalibrationData& data, const ImageCalibration&) {
    data.views = {};
    data.currentView = {};
    data.compacted = true;
    data.SetErrors(data.errors->Peek());
  });
}

}  // namespace Calibration

using namespace Calibration;

Status CopyCalibrationInfoImpl(const GRImage_struct* source, GRImage_struct* destination,
                               Point_struct offset) {
  return StatusOf(
      [&] { AttachCopy(source, destination, Required(GetAnyCalibrationData(source)), offset); });
}

// An uncalibrated source is no failure here and leaves the destination alone. The corner is
// relative to the source, so the source's shift is added: a part at (50, 40), and in it one at (0,
// 10), give the offset (50, 50).
Status CopyCalibrationForSubimage(const GRImage_struct* source, GRImage_struct* destination,
                                  Point_struct corner) {
  return StatusOf([&] {
    const ImageCalibration calibration = GetAnyCalibrationData(source);
    if (!calibration || calibration->kind == Kind::kNone) return;
    const auto [x, y] = PixelCentre(corner) + calibration.shift();
    // The sum may exceed what a Point_struct can hold, so each coordinate is held to the range of
    // int32_t.
    const Point_struct offset = {Saturate<int32_t>(x), Saturate<int32_t>(y)};
    AttachCalibration(destination, {calibration.data, offset});
  });
}
