/*
 * Learns a perspective, a microplane or a lens calibration from a view of a target and attaches it
 * to an image. Each entry point reads the image's earlier model and builds a `Lesson`, which
 * checks the view and holds a working copy of the model. The mapping is then learnt into that
 * copy, and kind, unit and axes follow from it. Attaching comes last, so a failure on the way
 * leaves the image with the model it had.
 */
#include "calibration/learning/model.h"

#include "calibration/data/axes.h"
#include "calibration/learning/microplanes.h"
#include "calibration/lens/learning.h"
#include "calibration/lens/perspective.h"
#include "calibration/queries.h"
#include "calibration/setters.h"
#include "calibration/views.h"

namespace Calibration {
namespace {

// `shift` is added to the pixels.
ImageSampleRecord CheckedRecord(const GRImage_struct* image, const TargetView& view,
                                PointDouble shift) {
  ThrowUnless(HasPixels(image), kNoPixels);
  ThrowUnless(view.width == uint32_t(image->width) && view.height == uint32_t(image->height),
              kSizesDiffer);
  ThrowUnless(view.pixels.size() == view.real.size(), kCalibrationPointCountsDiffer);
  // A projection has eight unknowns and each pair settles two of them.
  ThrowUnless(view.pixels.size() >= 4, kCalibrationTooFewPoints);
  CheckUnit(view.unit);
  const auto pairs = std::make_shared<PointPairList>();
  for (size_t i = 0; i < view.pixels.size(); ++i) pairs->Add(view.pixels[i] + shift, view.real[i]);
  CheckSpread(*pairs);
  return {.pairs = pairs, .unit = view.unit, .thumbnail = MakeThumbnail(view.picture)};
}

// A model in the making, and the view that it is about to learn from.
struct Lesson {
  // With `keepsLens` it goes on from the image's model, else it takes only settings and views.
  Lesson(const GRImage_struct* image, const TargetView& target, const ImageCalibration& old,
         bool keepsLens)
      : view(CheckedRecord(image, target, keepsLens ? old.shift() : PointDouble{0, 0})),
        data(keepsLens ? *old : ModelWithSettingsOf(old, image)),
        offset(keepsLens && old.IsShifted() ? old.offset : std::nullopt) {
    ThrowUnless(!data.compacted, kCalibrationNoLearningData);
    data.SetErrors();
    data.endsAtCorners = false;
    // With an offset the grid is that of the image the model was learnt on, and the view's pixels
    // have been shifted into it, so a different size is expected. Otherwise a new size makes the
    // old region and table meaningless, and they are dropped.
    if (offset || (data.grid.width == image->width && data.grid.height == image->height)) return;
    data.grid.width = image->width;
    data.grid.height = image->height;
    data.userRegion = nullptr;
    data.table.sources = nullptr;
  }

  // Without a lens the projection comes straight from the point pairs. With one, the view's
  // mapping is estimated behind the lens. It is stored in `view` first, because the current view
  // is a copy that should include it.
  void LearnPlane() {
    const Lens& lens = data.mapping.lens;
    if (data.mapping.HasLens()) {
      EstimateViewMapping(lens, view);
      data.grid.step = {1, 1};
    } else {
      view.mapping = EstimateProjection(view.pairs->pixels, view.pairs->real);
    }
    data.mapping.perspective = view.mapping;
    data.currentView = view;
    Adopt(Kind::kPerspective);
  }

  // The mapping has to be in `data` by now, as it is at both calls.
  void Adopt(Kind kind) {
    data.kind = kind;
    data.grid.unit = view.unit;
    AdoptTargetAxes(data);
  }

  // Members are set up in this order, so a bad view is refused before the earlier model is copied.
  ImageSampleRecord view;
  CalibrationData data;
  std::optional<Point_struct> offset;
};

void BeginLens(CalibrationData& data, const ImageCalibration& old, DistortionOptions options) {
  // Compared as unsigned, so that a negative value is refused too, and before the cast to
  // `LensForm`.
  ThrowUnless(uint32_t(options.form) <= 1, kCalibrationBadDistortionModel);
  data.mapping.lens.form = LensForm(options.form);
  ThrowUnless(data.mapping.lens.form == LensForm::kRational || uint32_t(options.radial) <= 1,
              kCalibrationBadPolynomialOrder);
  data.distortion = options;
  // Remembers whether the model was simple before the lens. While nothing has been computed the
  // kind is `kNone` and says nothing of this, so the earlier answer is passed on.
  data.simpleBehindLens =
      old && (old->kind == Kind::kNone ? old->simpleBehindLens : old->kind == Kind::kSimple);
}

void ComputeLens(Lesson& lesson) {
  CalibrationData& data = lesson.data;
  if (data.mapping.lens.form == LensForm::kPolynomial) {
    ComputePolynomialLens(data);
  } else {
    ComputeRationalLens(data);
  }
  if (data.kind == Kind::kNone ? data.simpleBehindLens : data.kind == Kind::kSimple) {
    data.kind = Kind::kSimple;
    data.mapping.perspective.reset();
    PlaceAxes(data, data.axis);
  } else {
    // The lens was computed on the records in `data.views`, so the newest one there replaces the
    // copy made beforehand.
    lesson.view = data.views.back();
    lesson.LearnPlane();
  }
}

}  // namespace

void LearnPerspectiveCalibrationImpl(GRImage_struct* image, const TargetView& view) {
  const ImageCalibration old = GetModelCalibrationData(image);
  Lesson lesson(image, view, old, old && old->mapping.HasLens());
  // The views collected so far serve a lens only, and without one they go.
  if (!lesson.data.mapping.HasLens()) lesson.data.views.clear();
  lesson.LearnPlane();
  AttachModel(image, std::move(lesson.data), lesson.offset);
}

void LearnMicroPlaneCalibrationImpl(GRImage_struct* image, const TargetView& view) {
  ImageCalibration old = GetModelCalibrationData(image);
  // A model that other images hold too, beside this one and this call, passes nothing on.
  if (old.data.use_count() > 2) old = {};
  Lesson lesson(image, view, old, /*keepsLens=*/false);
  // Earlier views are replaced, since the planes come from this one alone.
  lesson.data.views = {lesson.view};
  LearnMicroplanes(lesson.data, *lesson.view.pairs, PlaneNeighbours::kNearest);
  lesson.Adopt(Kind::kMicroplane);
  AttachModel(image, std::move(lesson.data));
}

CameraParameters_struct LearnCameraModelImpl(GRImage_struct* image, const TargetView& view,
                                             const LensRequest& request) {
  const ImageCalibration old = GetModelCalibrationData(image);
  // A lens of the other form cannot be continued, so the lesson then starts anew and `BeginLens`
  // sets the options.
  const bool keepsLens =
      old && old->mapping.HasLens() && old->mapping.lens.form == LensForm(request.options.form);
  Lesson lesson(image, view, old, keepsLens);
  CalibrationData& data = lesson.data;
  if (!keepsLens) BeginLens(data, old, request.options);
  data.camera.estimate = request.estimateCamera;
  // Views add up from call to call, and the lens is computed from them only when the request says
  // so.
  data.views.push_back(lesson.view);
  // Once a model has been computed, its pixel units stay until the next computation, so that
  // merely adding a view does not alter it.
  if (request.computeNow || data.kind == Kind::kNone) data.pixelUnits = request.pixelUnits;
  if (data.kind == Kind::kNone && !data.simpleBehindLens) data.grid.unit = data.views[0].unit;
  if (request.computeNow) ComputeLens(lesson);
  // Read before the next line moves `data` away.
  const CameraParameters_struct camera = CameraToInterface(data.camera);
  AttachModel(image, std::move(data), lesson.offset);
  return camera;
}

}  // namespace Calibration
