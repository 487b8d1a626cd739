/*
 * Writes a calibration to a property stream and reads it back through one set of routines, which
 * visit the values in the same order in both directions. ExchangeCalibration picks one of two
 * layouts: a flat one, and a model made of nested parts with version scopes of their own. Flags
 * and counts come ahead of the parts they govern, so what was read first decides what is read
 * next. Checks on the loaded values follow the reading, and a loaded model is then completed with
 * what its record does not hold in usable form, such as the lens centre and the correction table.
 */
#include "calibration/storage/stream.h"

#include "calibration/data/axes.h"
#include "calibration/data/correction_table.h"
#include "calibration/lens/pose.h"
#include "calibration/storage/fields.h"

namespace Calibration {
namespace {

// A model without `pixelUnits` has the later version.
constexpr int32_t kPixelVersion = 0x110000, kCameraVersion = 0x120000;

// ---- Checks of what was loaded ----

// Either matrix must keep the axes perpendicular, but for rounding.
bool IsSound(const AxisTransform& transform) {
  constexpr double kRounding = 1e-8;
  const auto [sx, sy] = transform.scale;
  const auto &f = transform.forward, &i = transform.inverse;
  // The products of the forward matrix carry both scales, so their bound does too: with scales 2
  // and 3 it is 6e-8. The inverse is multiplied by the squared scales first, so its bound is the
  // plain 1e-8. A NaN fails these comparisons, and scales of opposite sign make the first bound
  // negative, so both are refused.
  return std::abs(f[0] * f[2] + f[1] * f[3]) <= sx * sy * kRounding &&
         std::abs(sx * sx * i[0] * i[2] + sy * sy * i[1] * i[3]) <= kRounding &&
         transform.axis.direction <= 1;
}

// For a mapping without a lens.
void CheckMapping(const Mapping& mapping, Kind kind) {
  const bool sound = IsSound(mapping.transform);
  // Holds in both directions: the part that belongs to the kind must be there, and a part of
  // another kind must not. A microplane mapping that also has a perspective throws at the second
  // call. The result lets the caller look into the part only where it exists.
  const auto require = [&](Kind owner, bool present) {
    ThrowUnless(present == (kind == owner), kCalibrationBadStoredKind);
    return present;
  };
  if (require(Kind::kMicroplane, mapping.microplane != nullptr))
    ThrowUnless(sound, kCalibrationBadMicroplane);
  if (require(Kind::kPerspective, mapping.perspective.has_value())) {
    const auto& [g, h] = *mapping.perspective;
    ThrowUnless(sound && g != ProjectiveMatrix{} && h != ProjectiveMatrix{},
                kCalibrationBadPerspective);
  }
  require(Kind::kCorrected, mapping.corrected.has_value());
  if (kind == Kind::kSimple) ThrowUnless(sound, kCalibrationBadAxisTransform);
}

void CheckGrid(const CalibrationGridRecord& grid, int shortestSide) {
  // The smaller side is compared as a signed number, so negative sizes fail as well. The product
  // needs 64 bits: 50000 by 50000 is 2500000000, above INT32_MAX, but would wrap to a negative
  // number in 32 bits and pass.
  ThrowUnless(grid.unit <= kLastUnit && std::min(grid.width, grid.height) >= shortestSide &&
                  int64_t{grid.width} * grid.height <= INT32_MAX,
              kCalibrationBadGridRecord);
}

void CheckTable(const CalibrationData& data) {
  ThrowUnless(data.table.columns > 0, kNullPointer);
  // A table may have a size without sources; then there are no points to check.
  if (!data.table.sources) return;
  // A source with a negative coordinate passes as it is; the others must lie in the image, which
  // takes the grid's size, so the grid is checked before the table.
  for (const PointDouble& p : *data.table.sources)
    ThrowUnless(p.x < 0 || p.y < 0 || data.IsInImage(p), kCalibrationBadErrorMap);
}

// A model holds its size twice, and no stored bytes bound the error map that the grid's size asks
// for. The second size may be 0 for a corrected image.
void CheckModelSize(const CalibrationGridRecord& grid, Point_struct size) {
  const bool unset = size.x == 0 && size.y == 0;
  // For a grid of 640 by 480 a second size of 0 by 0 passes, as does 640 by 480 or more, but 0 by
  // 480 does not.
  ThrowUnless(unset || (grid.width <= size.x && grid.height <= size.y), kCalibrationBadGridRecord);
}

// The two regions between their flags and their masks.
class StoredRegions {
 public:
  // The flags are kept in members because the contours may come much later in the stream, as they
  // do in the first generation.
  void ExchangeFlags(PropertyExchange& exchange, const CalibrationData& data) {
    hasCalibration_ = ExchangeFlag(exchange, data.calibrationRegion != nullptr);
    hasUser_ = ExchangeFlag(exchange, data.userRegion != nullptr);
  }
  void ExchangeContours(PropertyExchange& exchange, const CalibrationData& data) {
    if (hasCalibration_) calibration_ = ExchangeRegion(exchange, data.calibrationRegion);
    if (hasUser_) user_ = ExchangeRegion(exchange, data.userRegion);
  }
  // For loading only, once the grid has been read and checked, since LoadedRegion is given the
  // data as well as the contour.
  void GiveTo(CalibrationData& data) const {
    data.calibrationRegion = LoadedRegion(calibration_, data);
    data.userRegion = LoadedRegion(user_, data);
  }

 private:
  bool hasCalibration_ = false, hasUser_ = false;
  AutoROI calibration_, user_;
};

// Each exchange from here on measures, saves and loads: it leaves a value as it is, or replaces it
// by the stored one. What is checked at the end is what was loaded.

// ---- The first generation ----

void ExchangeFirstGeneration(PropertyExchange& exchange, CalibrationData& data) {
  Mapping& mapping = data.mapping;
  Reserved(exchange);
  exchange(data.kind);
  const bool microplane = ExchangeFlag(exchange, mapping.microplane != nullptr);
  const bool perspective = ExchangeFlag(exchange, mapping.perspective.has_value());
  // Repeats what the kind already tells; after loading, the two must agree.
  const bool simple = ExchangeFlag(exchange, data.kind == Kind::kSimple);
  const bool corrected = ExchangeFlag(exchange, mapping.corrected.has_value());
  ExchangeGrid(exchange, data.grid);
  StoredRegions regions;
  regions.ExchangeFlags(exchange, data);
  const bool hasTable = ExchangeFlag(exchange, true);
  Reserved(exchange);
  // Works on a copy of the report. Only a load that passes the checks below puts it into the data.
  ErrorReport errors = data.errors->Peek();
  const bool hasMap = ExchangeFlag(exchange, errors.map != nullptr);
  // Without a map both counts are saved as 0, and the check after loading expects just that.
  const size_t mapColumns = ExchangeCount(exchange, hasMap ? data.grid.width : 0);
  const size_t mapRows = ExchangeCount(exchange, hasMap ? data.grid.height : 0);
  Reserved(exchange);
  exchange(errors.quality);
  ExchangeTransform(exchange, mapping.transform);
  if (microplane)
    ExchangeShared(exchange, mapping.microplane,
                   [&](auto& m) { ExchangeMicroplanes(exchange, m); });
  if (perspective) ExchangePerspective(exchange, mapping.perspective);
  if (corrected) ExchangeCorrected(exchange, mapping.corrected);
  regions.ExchangeContours(exchange, data);
  if (hasTable) ExchangeTable(exchange, data);
  if (hasMap) {
    ExchangeShared(exchange, errors.map,
                   [&](auto& map) { ExchangeElements(exchange, map, mapColumns * mapRows); });
  }
  // Saving and measuring end here; the rest judges and completes loaded values.
  if (!exchange.IsLoading()) return;

  // The cast turns a negative kind into a huge one, so a single comparison refuses both ends.
  // kNone is refused too, unlike in a model.
  ThrowUnless(uint32_t(data.kind) < uint32_t(Kind::kNone), kCalibrationBadStoredKind);
  ThrowUnless(simple == (data.kind == Kind::kSimple), kCalibrationBadStoredKind);
  CheckMapping(mapping, data.kind);
  // An image may have been calibrated before it had pixels.
  CheckGrid(data.grid, /*shortestSide=*/simple ? 0 : 1);
  CheckTable(data);
  // The map must have one element for each pixel of the grid, or both counts must be 0.
  ThrowUnless(mapColumns == size_t(hasMap ? data.grid.width : 0) &&
                  mapRows == size_t(hasMap ? data.grid.height : 0) && errors.quality >= 0 &&
                  errors.quality <= 1000,
              kCalibrationBadStoredQuality);
  regions.GiveTo(data);
  if (data.kind != Kind::kCorrected) BoundLoadedTable(data);
  // This layout has no axis of its own, so the one inside the transform is taken over.
  data.axis = mapping.transform.axis;
  data.SetErrors(errors);
}

// ---- Models ----

// What a record with both versions is written in, or may have at most.
int32_t VersionLimit(const PropertyExchange& exchange, const CalibrationData& data) {
  // While loading, the record's version is not known yet, so the later one is the ceiling. When
  // saving, it depends on the units of the data.
  return exchange.IsLoading() || !data.pixelUnits ? kCameraVersion : kPixelVersion;
}

void ExchangeFits(PropertyExchange& exchange, MicroplaneMapping& mapping) {
  constexpr size_t kStoredFitSize = 116;
  const size_t count = ExchangeCount(exchange, mapping.fits.size());
  // Comes before the resize, so that the count is held against the stored size, 1160 bytes for 10
  // fits, before memory is taken for it.
  exchange.Require(count, kStoredFitSize);
  // There must be at least one fit for each forward point; more are accepted.
  ThrowUnless(count >= mapping.forward.points.size(), kCalibrationBadMicroplane);
  if (exchange.IsLoading()) mapping.fits.resize(count);
  for (LocalPlaneFit& fit : mapping.fits)
    exchange(fit.variance, fit.normalInverse, fit.goodness, fit.t, fit.rows);
}

void ExchangeOptionalPerspective(PropertyExchange& exchange, Mapping& mapping) {
  if (ExchangeFlag(exchange, mapping.perspective.has_value()))
    ExchangePerspective(exchange, mapping.perspective);
}

void ExchangeLensPart(PropertyExchange& exchange, CalibrationData& data) {
  Lens& lens = data.mapping.lens;
  const bool polynomial = lens.form == LensForm::kPolynomial;
  const int32_t limit = polynomial ? VersionLimit(exchange, data) : kPixelVersion;
  const PropertyExchangeVersionScope scope(exchange, limit, kDataTooNew);
  if (polynomial) {
    auto& [k1, k2, k3, p1, p2] = lens.polynomial;
    // These hold places in the layout: seven numbers before k1 and two between k3 and p1. They are
    // saved as zeros, and what is loaded into them is dropped, so removing them would shift the
    // coefficients.
    double spareSet[7] = {}, unusedRadial[2] = {};
    exchange(spareSet, k1, k2, k3, unusedRadial, p1, p2);
  } else {
    exchange(lens.k);
  }
  ExchangeOptionalPerspective(exchange, data.mapping);
  bool hasAxes = data.kind != Kind::kNone;
  exchange(hasAxes);
  if (!exchange.IsLoading()) return;
  // Behind a lens the kind follows from the parts that were read. With a perspective, kSimple
  // stays and any other kind becomes kPerspective. Without one, only kSimple with axes stays, and
  // the rest becomes kNone. ExchangeModel therefore does not compare the two stored kinds for a
  // model with a lens.
  if (data.mapping.perspective) {
    if (data.kind != Kind::kSimple) data.kind = Kind::kPerspective;
  } else if (!hasAxes || data.kind != Kind::kSimple) {
    data.kind = Kind::kNone;
  }
}

// `kind` is the one that the model was made for.
void ExchangePlainPart(PropertyExchange& exchange, Mapping& mapping, Kind kind) {
  const PropertyExchangeVersionScope scope(exchange, kPixelVersion, kDataTooNew);
  switch (kind) {
    case Kind::kSimple:
      return ExchangeTransform(exchange, mapping.transform);
    case Kind::kCorrected:
      return ExchangeCorrected(exchange, mapping.corrected);
    case Kind::kPerspective:
      // A missing perspective gets through here, but CheckMapping refuses it once the whole model
      // is loaded.
      return ExchangeOptionalPerspective(exchange, mapping);
    case Kind::kMicroplane:
      ThrowUnless(ExchangeFlag(exchange, true), kCalibrationBadStoredKind);
      return ExchangeShared(exchange, mapping.microplane, [&](MicroplaneMapping& planes) {
        ExchangeMicroplanes(exchange, planes);
        ExchangeFits(exchange, planes);
      });
    default:
      // Reached for kNone as well: without a lens and without a kind there is nothing to store, so
      // saving such a model throws too.
      throw kCalibrationTypeNotAvailable;
  }
}

void ExchangeCommonPart(PropertyExchange& exchange, CalibrationData& data) {
  const PropertyExchangeVersionScope scope(exchange, VersionLimit(exchange, data), kDataTooNew);
  StoredRegions regions;
  regions.ExchangeFlags(exchange, data);
  regions.ExchangeContours(exchange, data);
  if (ExchangeFlag(exchange, data.table.columns > 0)) ExchangeTable(exchange, data);
  ExchangeTransform(exchange, data.mapping.transform);
  CalibrationLearnOptions& options = data.options;
  // Stored once more to keep the layout. The loaded number is ignored, as the kind is settled by
  // now.
  ExchangeCount(exchange, uint32_t(data.kind));
  exchange(options.scalingMethod, options.correctionRegion, options.learnErrorMap,
           options.learnTable);
  ExchangeGrid(exchange, data.grid);
  ExchangeAxis(exchange, data.axis);
  // Older records lack this point; CompleteLoadedModel has it worked out for them.
  if (exchange.IsVersionAtLeast(kCameraVersion)) exchange(data.axisReference);
  // A model stores the statistics without the map, so a loaded one starts with a null map.
  ErrorStatistics errors = data.errors->Peek().statistics;
  exchange(errors.mean, errors.maximum, errors.standardDeviation, errors.distortionPercentage);
  exchange(data.distortion.form, data.distortion.radial, data.distortion.tangential);
  Camera& camera = data.camera;
  exchange(camera.estimate, camera.centreFixed, camera.focalLength, camera.centre);
  Point_struct size = {data.grid.width, data.grid.height};
  exchange(size, camera.valid);
  if (!exchange.IsLoading()) return;

  // The units are not stored as such: a version below kCameraVersion means pixels.
  // CompleteLoadedLens relies on this.
  data.pixelUnits = exchange.IsVersionBelow(kCameraVersion);
  CheckGrid(data.grid, /*shortestSide=*/1);
  CheckModelSize(data.grid, size);
  // A model of kind kNone may lack a table, which CheckTable would refuse.
  if (data.kind != Kind::kNone) CheckTable(data);
  regions.GiveTo(data);
  data.SetErrors({.map = nullptr, .statistics = errors});
}

// A file holds the centre and the scale of a lens as those of the camera.
void CompleteLoadedLens(CalibrationData& data) {
  Lens& lens = data.mapping.lens;
  const Camera& camera = data.camera;
  const bool polynomial = lens.form == LensForm::kPolynomial;
  // Only then are the coefficients taken in units of the focal length, which becomes the scale of
  // the lens below.
  const bool normalised = polynomial && !data.pixelUnits && camera.focalLength.x != 0;
  // The camera's centre counts if the lens is normalised, if a valid camera did not have it fixed,
  // or if both coordinates are set. Otherwise a centre of (0, 240) is taken as unset, and one from
  // the grid's size replaces it.
  const bool hasCentre = normalised || (camera.valid && !camera.centreFixed) ||
                         (camera.centre.x != 0 && camera.centre.y != 0);
  lens.centre = hasCentre ? camera.centre : PixelCentre({data.grid.width, data.grid.height}) / 2;
  if (normalised) lens.scale = camera.focalLength;
  if (!polynomial) return;
  ThrowUnless(uint32_t(data.distortion.radial) <= 1, kCalibrationBadPolynomialOrder);
  // Order 0 keeps only k1, whatever the record holds for the higher terms; order 1 keeps all
  // three.
  if (data.distortion.radial == 0) lens.polynomial.k2 = lens.polynomial.k3 = 0;
  if (data.distortion.tangential != 1) lens.polynomial.p1 = lens.polynomial.p2 = 0;
}

bool ShowTheSame(const CorrectionTable& a, const CorrectionTable& b) {
  // The tolerance follows the step: with a step of 0.5 it is 5e-7. The difference in step is
  // multiplied by the columns because it adds up across the table, so a wide table needs a closer
  // match.
  const double step = a.mapping.scale.x, rounding = 1e-6 * step;
  return a.columns == b.columns && a.rows == b.rows &&
         PointLength(a.mapping.origin - b.mapping.origin) < rounding &&
         std::abs(step - b.mapping.scale.x) * a.columns < rounding;
}

// Whether an earlier release built the table. Regions and nominal places in corrected images rest
// on its size and place, so these stay.
bool EndedAtCorners(CalibrationData data) {
  // The data is a copy that each trial overwrites, so the stored table is set aside for
  // comparison.
  const CorrectionTable stored = data.table;
  // Tries up to four geometries and takes the first that matches. As false comes first, it wins
  // where both ways match, and it is also the answer where none does.
  for (const bool endsAtCorners : {false, true}) {
    for (const Frame frame : {Frame::kRealWorld, Frame::kPlane}) {
      data.endsAtCorners = endsAtCorners;
      data.correctionFrame = frame;
      // A trial that throws becomes a status, so the search goes on with the next one.
      const Status status = StatusOf([&] { ComputeCorrectionGeometry(data, kAutomaticStep); });
      if (status == kSuccess && ShowTheSame(data.table, stored)) return endsAtCorners;
    }
  }
  return false;
}

// The stored table may be one of the plane's frame, which a file does not tell.
void RebuildLoadedTable(CalibrationData& data) {
  constexpr size_t kMostGrowth = 64;
  // Taken before the geometry is computed anew, which replaces the table. The same goes for the
  // call of EndedAtCorners.
  const size_t stored = data.table.sources ? data.table.sources->size() : 0;
  data.endsAtCorners = data.mapping.HasLens() && EndedAtCorners(data);
  ComputeCorrectionGeometry(data, kAutomaticStep);
  const size_t wanted = size_t(data.table.columns) * size_t(data.table.rows);
  // Limits the work that a small record can ask for: 1000 stored entries allow up to 64000 new
  // ones. Without stored sources, no entries are filled in.
  if (data.options.learnTable && wanted <= kMostGrowth * stored) FillCorrectionTable(data);
}

void CompleteLoadedModel(CalibrationData& data, bool hasPoses) {
  ThrowUnless(data.options.scalingMethod <= OVRA_SCALE_TO_FIT, kCalibrationBadScalingMethod);
  ThrowUnless(data.options.correctionRegion <= OVRA_REGION_EITHER, kCalibrationBadCorrectionRegion);
  // The lens or the mapping must be settled before the table is rebuilt from it.
  if (data.mapping.HasLens()) {
    CompleteLoadedLens(data);
  } else {
    CheckMapping(data.mapping, data.kind);
  }
  if (data.kind == Kind::kNone) return;
  if (data.kind != Kind::kCorrected) RebuildLoadedTable(data);
  if (hasPoses) return;
  UpdateAxisReferencePoint(data);
  if (data.camera.valid) ComputeViewPoses(data);
}

void ExchangeModel(PropertyExchange& exchange, CalibrationData& data) {
  const int32_t limit = VersionLimit(exchange, data);
  const PropertyExchangeVersionScope scope(exchange, limit, kDataTooNew);
  LensForm& form = data.mapping.lens.form;
  Reserved(exchange);
  bool hasModel = true;
  exchange(data.kind, form, hasModel);
  ThrowUnless(hasModel && uint32_t(data.kind) <= uint32_t(Kind::kNone), kCalibrationBadStoredKind);

  Kind madeFor = data.kind;
  LensForm madeWith = form;
  // Saving writes the same pair twice. The forms must agree for every model, the kinds only for
  // one without a lens.
  exchange(madeFor, madeWith);
  ThrowUnless(madeWith >= LensForm::kNone && madeWith <= LensForm::kRational,
              kCalibrationBadDistortionModel);
  ThrowUnless(madeWith == form, kCalibrationBadStoredKind);
  if (data.mapping.HasLens()) {
    ExchangeLensPart(exchange, data);
  } else {
    ExchangePlainPart(exchange, data.mapping, madeFor);
    ThrowUnless(madeFor == data.kind, kCalibrationBadStoredKind);
  }
  ExchangeCommonPart(exchange, data);

  const size_t viewCount = ExchangeCount(exchange, data.views.size());
  // Views are added one at a time as they are read, instead of being sized from the stored count.
  for (size_t i = 0; i < viewCount; ++i)
    ExchangeView(exchange, exchange.IsLoading() ? data.views.emplace_back() : data.views[i], limit);
  bool hasCurrent = data.currentView.has_value();
  exchange(hasCurrent);
  if (hasCurrent && exchange.IsLoading()) data.currentView.emplace();
  if (hasCurrent) ExchangeView(exchange, *data.currentView, limit);
  exchange(data.compacted);
  // Waits for the views, because poses may have to be computed for them.
  if (exchange.IsLoading()) CompleteLoadedModel(data, exchange.IsVersionAtLeast(kCameraVersion));
}

void ExchangeCalibration(PropertyExchange& exchange, CalibrationData& data) {
  if (data.modelBased) {
    ExchangeModel(exchange, data);
  } else {
    ExchangeFirstGeneration(exchange, data);
  }
}

}  // namespace

void SaveCalibration(PropertyExchange& exchange, const CalibrationData& data) {
  // The cast holds only while the exchange is not loading, as it then leaves the values as they
  // are.
  ExchangeCalibration(exchange, const_cast<CalibrationData&>(data));
}

CalibrationData LoadCalibration(PropertyExchange& exchange, bool modelBased,
                                const GRImage_struct* image) {
  // Enough for the image itself, and for the large one of which it may be a small part.
  constexpr double kBytesPerPixel = 256, kBytesForAnyImage = 256 << 20;
  CalibrationData data = modelBased ? CalibrationData::NewModel() : CalibrationData();
  // Set before the exchange, so that the limit is in place while parts are loaded. An image of
  // 1000 by 1000 pixels gets 268435456 + 256000000 bytes. The image must not be null.
  data.mostBytes = kBytesForAnyImage + kBytesPerPixel * image->width * image->height;
  ExchangeCalibration(exchange, data);
  return data;
}

}  // namespace Calibration
