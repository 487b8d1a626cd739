/*
 * Learns a perspective or microplane calibration from one image, using either the dots found in it
 * or points given by the caller. Both sources end in one list of pairs, from which the mapping,
 * its errors and the axes are derived in that order. The work is done on a local CalibrationData
 * that is attached to the image at the end, so a failure on the way leaves the calibration the
 * image had.
 */
#include "calibration/learning/template.h"

#include <map>

#include "calibration/data/axes.h"
#include "calibration/errors.h"
#include "calibration/learning/dots.h"
#include "calibration/learning/microplanes.h"
#include "calibration/lens/perspective.h"
#include "calibration/setters.h"

namespace Calibration {
namespace {

// A perspective has eight unknowns and a pair gives two equations, hence 4 pairs. For dots this
// runs twice, on the dots and on their pairs.
void CheckEnough(const CalibrationData& data, size_t count) {
  constexpr size_t kFewestForPerspective = 4;
  constexpr size_t kFewestForMicroplanes = 9;  // a point and the eight around it
  const bool perspective = data.kind == Kind::kPerspective;
  ThrowUnless(count >= (perspective ? kFewestForPerspective : kFewestForMicroplanes),
              kCalibrationTooFewPoints);
}

PointPairList PairsOfDots(const GRImage_struct* image, const ROI_struct* roi,
                          const CalibrationData& data) {
  // The steps are checked only for dots, since given points bring their own positions.
  CheckSteps(data.grid.step);
  const DotRange range = {float(data.grid.rangeMin), float(data.grid.rangeMax)};
  const std::vector<GridDot> dots = ExtractGridDots(image, roi, range, /*onlyWholeDots=*/true);
  CheckEnough(data, dots.size());
  return AssignGridPositions(dots, data.grid.step);
}

// The points in the image and the user region, each once.
PointPairList BuildCalibrationPointPairs(const ReferencePoints& points,
                                         const CalibrationData& data) {
  ThrowUnless(points.pixels.size() == points.real.size(), kCalibrationPointCountsDiffer);
  const Box image = {{0, 0}, PixelCentre({data.grid.width - 1, data.grid.height - 1})};
  std::map<std::pair<float, float>, PointFloat> seen;
  PointPairList pairs;
  for (size_t i = 0; i < points.pixels.size(); ++i) {
    const PointDouble pixel = ToDouble(points.pixels[i]);
    // Points outside the image are dropped before the comparison with earlier ones, so they cannot
    // cause a conflict.
    if (!image.Contains(pixel)) continue;
    const auto [earlier, isNew] = seen.try_emplace({pixel.x, pixel.y}, points.real[i]);
    // Repeating a pixel with the same real position is harmless, with another one it fails: (5, 5)
    // at (1, 1) twice gives one pair, but (5, 5) at (1, 1) and (2, 1) throws. This also holds
    // outside the user region, which is tested afterwards.
    ThrowUnless(isNew || earlier->second == points.real[i], kCalibrationConflictingPoints);
    if (isNew && IsIn(data.userRegion, pixel)) pairs.Add(pixel, ToDouble(points.real[i]));
  }
  return pairs;
}

}  // namespace

double LearnCalibrationTemplateImpl(GRImage_struct* image, const ROI_struct* roi,
                                    const ReferencePoints& points, const AxisInfo& axis,
                                    const CalibrationLearnOptions& options,
                                    const CalibrationGridRecord& grid) {
  ThrowUnless(HasPixels(image), kNoPixels);
  ValidateCalibrationROI(roi, image->width, image->height);
  ThrowUnless(options.mode <= OVRA_CALIBRATION_MICROPLANE, kCalibrationBadMode);
  CheckCorrectionOptions(options);
  CheckUnit(grid.unit);
  CheckAxis(axis);
  const bool fromDots = points.pixels.empty();
  if (!fromDots) CheckUnit(points.unit);
  CalibrationData data;
  data.kind = Kind(options.mode);
  data.options = options;
  data.grid = grid;
  // The unit of given points replaces that of the grid.
  if (!fromDots) data.grid.unit = points.unit;
  data.userRegion = MakeRegion(roi);

  // Where the target's points lie in the image and on the target.
  PointPairList pairs =
      fromDots ? PairsOfDots(image, roi, data) : BuildCalibrationPointPairs(points, data);
  // Needed for given points, as the image and the region may have removed some of them.
  CheckEnough(data, pairs.size());
  CheckSpread(pairs);
  NormalizeRealOrigin(pairs);

  // The way from the image to the target's plane, how far it can be trusted, and the coordinate
  // system on it.
  if (data.kind == Kind::kPerspective) {
    data.mapping.perspective = EstimateProjection(pairs.pixels, pairs.real);
  } else {
    // Dots have grid positions by which neighbours can be found; given points may lie anywhere, so
    // the nearest ones are used.
    LearnMicroplanes(data, pairs, fromDots ? PlaneNeighbours::kOnGrid : PlaneNeighbours::kNearest);
  }
  const ErrorReport errors = ErrorsOfLearning(data, pairs);
  data.SetErrors(errors);
  PlaceLearntAxes(data, axis);

  // `data` is moved away here, so the quality is returned from `errors`.
  AttachCalibration(image, std::move(data));
  SetImageScale(image, 0, {1, 1});  // each pixel has a size of its own
  return errors.quality;
}

}  // namespace Calibration
