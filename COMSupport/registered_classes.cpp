/*
 * Holds the tables of classes that can be made by identifier and passes them on to be registered
 * or revoked. A row pairs an identifier with a function that makes the object, so going through a
 * table creates no attachment. The OCR session class has a table and a function of its own, and so
 * can come and go apart from the others.
 */
#include "COMSupport/class_factory.h"
#include "calibration/storage/extra_info.h"
#include "classification/sessions/extra_info.h"
#include "codes/matrix/grading/grading_data.h"
#include "geometricmatching/contours/contour.h"
#include "geometricmatching/edgepoints/template.h"
#include "geometricmatching/sets/template_set.h"
#include "io/browser/browser.h"
#include "ocr/session/extra_info.h"
#include "patternmatching/golden/golden.h"
#include "patternmatching/store/extra_info.h"
#include "patternmatching/store/parameters.h"
#include "stereo/session/session.h"
#include "threshold/defectmap/score_map.h"
#include "threshold/flatfield/correction_table.h"
#include "tracking/session/storage.h"

// A new class needs a row here even if it is never read from a file: PXExtraInfo makes its objects
// through the registered factory, so Attach and Clone fail without one.
HRESULT RegisterExtraInfoClassFactories(bool registering) {
  using Classification::SessionComponentOf;
  using enum Classification::SessionType;
  // Classes that are read from files or cloned with an image.
  static constexpr ComClass kClasses[] = {
      ClassOf<Inspection::InspectionExtraInfo>(),
      ClassOf<Classification::ClassificationExtraInfo>(),
      ClassOf<SessionComponentOf<kParticle>>(),
      ClassOf<SessionComponentOf<kCustom>>(),
      ClassOf<SessionComponentOf<kColor>>(),
      ClassOf<GeometricMatching::MultipleTemplateExtraInfo>(),
      ClassOf<GeometricMatching::GHT::GHTExtraInfo>(),
      ClassOf<SessionComponentOf<kTextureDefect>>(),
      ClassOf<GeometricMatching::ContourExtraInfo>(),
      ClassOf<Stereo::BinocularStereoExtraInfo>(),
      ClassOf<Stereo::BinocularStereoSession>(),
      ClassOf<Tracking::ObjectTrackingExtraInfo>(),
      ClassOf<FlatFieldCorrectionExtraInfo>(),
      ClassOf<ScoreMapExtraInfo>(),
      ClassOf<PMParameters::PMParametersExtraInfo>(),
      ClassOf<BrowserExtraInfo>(),
      ClassOf<PatternMatching::PatternMatchingExtraInfo>(),
      ClassOf<CalibrationExtraInfo>(),
      ClassOf<CalibrationExtraInfo2>(),
      ClassOf<AIMGradingExtraInfo>(),
      ClassOf<DataMatrixGradingExtraInfo>(),
  };
  // Revoking runs in the same order as registering. After a failure the rows before it have been
  // dealt with and those after it are untouched; nothing is rolled back.
  return RegisterClassFactories(kClasses, registering);
}

HRESULT RegisterOCRSessionClassFactory(bool registering) {
  static constexpr ComClass kClasses[] = {ClassOf<Ocr::COCRSessionExtraInfo>()};
  return RegisterClassFactories(kClasses, registering);
}
