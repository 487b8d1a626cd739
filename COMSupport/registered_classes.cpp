#include <initializer_list>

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

HRESULT RegisterExtraInfoClassFactories(bool registering) {
  // A line `ClassOf<T>(),` for each class that is read from files or cloned with an image.
  const std::initializer_list<ComClass> classes = {
      ClassOf<CalibrationExtraInfo>(),
      ClassOf<CalibrationExtraInfo2>(),
      ClassOf<FlatFieldCorrectionExtraInfo>(),
      ClassOf<ScoreMapExtraInfo>(),
      ClassOf<Classification::ClassificationExtraInfo>(),
      ClassOf<Classification::SessionComponentOf<Classification::SessionType::kParticle>>(),
      ClassOf<Classification::SessionComponentOf<Classification::SessionType::kColor>>(),
      ClassOf<Classification::SessionComponentOf<Classification::SessionType::kCustom>>(),
      ClassOf<Classification::SessionComponentOf<Classification::SessionType::kTextureDefect>>(),
      ClassOf<AIMGradingExtraInfo>(),
      ClassOf<DataMatrixGradingExtraInfo>(),
      ClassOf<PatternMatching::PatternMatchingExtraInfo>(),
      ClassOf<PMParameters::PMParametersExtraInfo>(),
      ClassOf<Inspection::InspectionExtraInfo>(),
      ClassOf<GeometricMatching::ContourExtraInfo>(),
      ClassOf<GeometricMatching::GHT::GHTExtraInfo>(),
      ClassOf<GeometricMatching::MultipleTemplateExtraInfo>(),
      ClassOf<BrowserExtraInfo>(),
      ClassOf<Ocr::COCRSessionExtraInfo>(),
      ClassOf<Stereo::BinocularStereoExtraInfo>(),
      ClassOf<Stereo::BinocularStereoSession>(),
      ClassOf<Tracking::ObjectTrackingExtraInfo>(),
      ClassOf<FlatFieldCorrectionExtraInfo>(),
      ClassOf<ScoreMapExtraInfo>(),
      ClassOf<AIMGradingExtraInfo>(),
      ClassOf<DataMatrixGradingExtraInfo>(),
      ClassOf<GeometricMatching::ContourExtraInfo>(),
  };
  return RegisterClassFactories(classes, registering);
}
