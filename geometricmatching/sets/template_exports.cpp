/*
 * Exports the learning, searching and feature calls for single feature-based templates, once for C
 * callers and once for the host. Each export names the images it reads or writes to a call wrapper
 * and does its work in a lambda, where helpers may throw. The lambda takes the learnt model from
 * the template image, builds options from the caller's records and runs shared code, so both
 * interfaces get the same results. What differs is the output: C callers get a returned array and
 * a count, the host gets its own arrays filled.
 */
#include "frame/calls/export.h"
#include "geometricmatching/curves/curve_records.h"
#include "geometricmatching/models/templates.h"
#include "geometricmatching/scoring/match_records.h"
#include "geometricmatching/sets/feature_records.h"
#include "gw/curves.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/regions/roi.h"
#include "private/geometric_models.h"

using namespace GeometricMatching;

namespace {

// A search for one template is a search for a set of one: the single state is passed as a span of
// length 1. The model is declared first and so outlives the state built from it.
FeatureMatches MatchGeometricTemplate(const GRImage_struct* image,
                                      const GRImage_struct* templateImage,
                                      const MatchOptions& options, const ROI_struct* roi) {
  const SharedTemplateModel model = LearntTemplateModel(templateImage);
  const MatchState state(*model, options);
  return MatchGeometricTemplates(image, roi, {&state, 1});
}

// The values are given by position, so they must follow the order of the members in the wider
// record. Its last two members have no source in the narrower one and are set to 0.
GPMAdvancedMatchOptions2_struct Widened(const GPMAdvancedMatchOptions_struct& o) {
  return {o.searchFeatureCount,      o.requiredFeatureCount, o.refinementIterations,
          o.refinementConvergence,   o.hypothesisListSize,   float(o.computeEdgeProximityScore),
          o.computeCorrelationScore, o.duplicateDistance,    o.duplicateAngle,
          o.duplicateScale,          o.duplicateOverlap,     o.skipPoseRefinement,
          /*smoothCurves=*/0,        /*useCalibration=*/0};
}

// Where a host search puts its results. The defaults let an export with fewer outputs leave off
// the last ones.
struct HostOutputs {
  uint32_t* count;
  GWHandle matches, calibratedMatches = nullptr, features = nullptr;
};

// The common body of the three host searches. The options come as a function so that they are
// built inside GWCall, where a throw for a bad setup can be reported through the error record. The
// default for name is evaluated where this function is called, and so gives the name of the export
// and not of this helper.
void MatchForHost(uint32_t id, GW_GRImage_struct* image, GW_GRImage_struct* templateImage,
                  FunctionRef<MatchOptions()> options, const GW_ROI* roi, const HostOutputs& out,
                  GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto match = [&](auto* searched, auto* learnt) {
    // The count is 0 until both the matches and the feature lists have been written, so a throw in
    // between does not leave a count without its elements.
    SetIfGiven(out.count, 0);
    const AutoROI region = AutoROI::OrEmpty(roi);
    const FeatureMatches found = MatchGeometricTemplate(searched, learnt, options(), region);
    FillHostMatches(found, out.matches, out.calibratedMatches);
    // A null handle means that the export has no output for features.
    if (out.features) FeatureListsToGWArray(found, out.features);
    SetIfGiven(out.count, found.size());
  };
  GWCall(id, error, {Read(image), Read(templateImage)}, match, name);
}

}  // namespace

extern "C" int ovraLearnGeometricPattern(GRImage_struct* image, PointFloat originOffset,
                                         const CurveOptions* curveOptions,
                                         const GPMAdvancedLearnOptions_struct* o,
                                         const GRImage_struct* mask) {
  // Learning stores the model on the image itself, hence the write access, while the mask is only
  // read.
  return CCall(40289, {Write(image), ReadIfGiven(mask)}, [&] {
    GPMLearnSetup setup(curveOptions);
    // Without the record the defaults stay. The ids are those of the list that FieldsOf makes for
    // GPMLearnOptions, so 14 is its sixth field, maxFeatureCount. Id 16, polylineMinLength, is not
    // among these entries and keeps its value.
    if (o) {
      setup.Apply(OptionList{Entry(9, o->minimumRectangleSize), Entry(10, o->minimumAspectRatio),
                             Entry(11, o->minimumRadius), Entry(12, o->minimumLineLength),
                             Entry(13, o->minFeatureStrength), Entry(14, o->maxFeatureCount),
                             Entry(15, o->polylineTolerance)});
    }
    LearnGeometricTemplate(image, {setup.options}, mask, originOffset);
  });
}

extern "C" void GW_LearnGeometricPattern(GW_GRImage_struct* image, GWHandle setup,
                                         GW_GRImage_struct* mask, const PointFloat* originOffset,
                                         GW_Error_struct* error) {
  // The NotNull check must stay, as originOffset is dereferenced in the lambda. The mask record
  // must exist too, but may hold no image. The lambda gets one pointer for each image entry of the
  // list, in that order, and none for NotNull.
  GWCall(40268, error, {Write(image), NotNull(mask, originOffset), ReadIfGiven(mask)},
         [&](auto* learnt, auto* edits) {
           const auto loaded = LoadSetup<GPMLearnSetup>(HostElements<uint8_t>(setup));
           LearnGeometricTemplate(learnt, {loaded.options}, edits, *originOffset);
         });
}

extern "C" GeometricMatchResult_struct* ovraMatchGeometricPattern(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GPMAdvancedMatchOptions_struct* advanced, const ROI_struct* roi, int32_t* count) {
  // Set outside the wrapped call, so that the count is 0 even when an image is refused before the
  // lambda runs.
  SetIfGiven(count, 0);
  return CCallReturning(40292, {Read(image), Read(templateImage)}, [&] {
    // The widened copy is made in any case, because its address must stay valid during the
    // conversion. A null advanced is still passed on as null, so that the conversion can tell
    // missing options from options of zero.
    const auto wide = Widened(advanced ? *advanced : GPMAdvancedMatchOptions_struct{});
    const FeatureMatches matches = MatchGeometricTemplate(
        image, templateImage,
        ConvertMatchOptions(curveOptions, options, advanced ? &wide : nullptr), roi);
    auto results = NewResult<GeometricMatchResult_struct>(matches.size());
    // Each match is reduced to its pixel part before ResultOf converts it.
    std::ranges::transform(matches, results.get(), ResultOf, &FeatureMatch::pixel);
    SetIfGiven(count, matches.size());
    return results;
  });
}

extern "C" ExtendedGeometricMatchRecord* ovraMatchGeometricPattern2(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GPMAdvancedMatchOptions2_struct* advanced, const ROI_struct* roi, int32_t* count) {
  SetIfGiven(count, 0);
  // This call takes the wide record directly, so smoothCurves and useCalibration can be chosen
  // here, and the records returned are the extended ones.
  return CCallReturning(40290, {Read(image), Read(templateImage)}, [&] {
    const FeatureMatches matches = MatchGeometricTemplate(
        image, templateImage, ConvertMatchOptions(curveOptions, options, advanced), roi);
    auto records = ConvertToExtendedMatchRecords(matches);
    SetIfGiven(count, matches.size());
    return records;
  });
}

extern "C" void GW_MatchGeometricPattern(GW_GRImage_struct* image, GW_GRImage_struct* templateImage,
                                         GWHandle setup, int32_t matchCount, float minimumScore,
                                         const GW_ROI* roi, uint32_t* count, GWHandle matches,
                                         GW_Error_struct* error) {
  // An empty setup gets a scale range of 0.75 to 1.25 and occlusion of 0 to 25 percent here, which
  // the two other host searches do not add. Calibration is off whatever the setup says, since this
  // call has no output for calibrated matches.
  const auto options = [&] {
    MatchOptions built = BuildMatchOptions({setup, matchCount, minimumScore});
    if (HostCount(setup) == 0) built.scaleRange = {0.75f, 1.25f}, built.occlusionRange = {0, 25};
    built.options.useCalibration = false;
    return built;
  };
  MatchForHost(40257, image, templateImage, options, roi, {count, matches}, error);
}

extern "C" void GW_MatchGeometricPattern_v2(GW_GRImage_struct* image,
                                            GW_GRImage_struct* templateImage, GWHandle setup,
                                            int32_t matchCount, float minimumScore,
                                            const GW_ROI* roi, uint32_t* count, GWHandle matches,
                                            GWHandle calibratedMatches, GW_Error_struct* error) {
  // The setup is taken as it is, including its choice of calibration, as there is an array for
  // calibrated matches.
  const auto options = [&] { return BuildMatchOptions({setup, matchCount, minimumScore}); };
  MatchForHost(40257, image, templateImage, options, roi, {count, matches, calibratedMatches},
               error);
}

extern "C" void GW_AdvancedMatchGeometricPattern(GW_GRImage_struct* image,
                                                 GW_GRImage_struct* templateImage, GWHandle setup,
                                                 int32_t matchCount, float minimumScore,
                                                 const GW_ROI* roi, uint32_t* count,
                                                 GWHandle matches, GWHandle calibratedMatches,
                                                 GWHandle features, GW_Error_struct* error) {
  // The options are built as in the search above. What this call adds is the features handle,
  // which makes MatchForHost write a list of features for each match.
  const auto options = [&] { return BuildMatchOptions({setup, matchCount, minimumScore}); };
  MatchForHost(40258, image, templateImage, options, roi,
               {count, matches, calibratedMatches, features}, error);
}

extern "C" QBX_FeatureData* ovraGetGeometricTemplateFeatureInfo(const GRImage_struct* templateImage,
                                                                int32_t* count) {
  SetIfGiven(count, 0);
  // The template image is only read: the features are worked out from the stored model and not
  // learnt anew.
  return CCallReturning(40291, {Read(templateImage)}, [&] {
    const FeatureReports reports = TemplateFeatureReports(*LearntTemplateModel(templateImage));
    auto features = ConvertFeaturesToC(reports);
    SetIfGiven(count, reports.size());
    return features;
  });
}

extern "C" void GW_GetGeometricTemplateFeatures(GW_GRImage_struct* templateImage, GWHandle features,
                                                GW_Error_struct* error) {
  // Shares its source with the C call above, so both report the same features in the same order.
  GWCall(40260, error, {Read(templateImage)}, [&](auto* learnt) {
    FeaturesToGWArray(TemplateFeatureReports(*LearntTemplateModel(learnt)), features);
  });
}

extern "C" QBX_FeatureData* ovraGetGeometricFeaturesFromCurves(const ExtractedCurve_struct* curves,
                                                               uint32_t curveCount,
                                                               const int32_t* types,
                                                               uint32_t typeCount, int32_t* count) {
  SetIfGiven(count, 0);
  // No image takes part, so the access list is empty. The two arrays belong to the caller and are
  // taken with their counts.
  return CCallReturning(40354, {}, [&] {
    const FeatureReports reports = GetFeaturesFromCurves(
        CurvesFromCRecords(CallerElements(curves, curveCount)), CallerElements(types, typeCount));
    // Finding nothing is not a failure: the caller then gets null with a count of 0, and the
    // status tells this from an error.
    auto features = reports.empty() ? nullptr : ConvertFeaturesToC(reports);
    SetIfGiven(count, reports.size());
    return features;
  });
}

extern "C" void GW_GetGeometricFeaturesFromCurves(GWHandle curves, GWHandle types,
                                                  GWHandle features, GW_Error_struct* error) {
  GWCall(40261, error, {}, [&] {
    // The points are copied out of the host's arrays, because the curves are handed over by move
    // and must own their points.
    std::vector<ModelCurve> given;
    for (const GW_ExtractedCurve& curve : HostElements<GW_ExtractedCurve>(curves)) {
      const auto points = HostElements<PointDouble>(curve.points);
      // Only the value 1 means a closed curve; any other value gives an open one.
      given.push_back({{points.begin(), points.end()}, curve.closed == 1});
    }
    FeaturesToGWArray(GetFeaturesFromCurves(std::move(given), HostElements<int32_t>(types)),
                      features);
  });
}

extern "C" void Priv_GW_GetGeometricTemplateAndTargetFeatures(
    GW_GRImage_struct* templateImage, GW_GRImage_struct* image, GWHandle setup, const GW_ROI* roi,
    GWHandle types, GWHandle templateFeatures, GWHandle targetFeatures, GW_Error_struct* error) {
  // The order of the access list sets the order of the lambda's arguments: the template first,
  // then the image.
  GWCall(40181, error, {Read(templateImage), Read(image)}, [&](auto* learnt, auto* searched) {
    const AutoROI region = AutoROI::OrEmpty(roi);
    const SharedTemplateModel model = LearntTemplateModel(learnt);
    // No matches are returned here. The count and score only complete the options, and the state
    // goes to MakeTargetModel to extract features from the image.
    const MatchState state(*model,
                           BuildMatchOptions({setup, /*matchCount=*/1, /*minimumScore=*/800}));
    const TargetModelData target = MakeTargetModel(searched, region, {&state, 1});
    FeaturesToGWArray(TemplateFeatureReports(*model), templateFeatures);
    // The types choose among the target features alone; the template's features are all written.
    FeaturesToGWArray(WriteTargetFeatures(target.features, HostElements<int32_t>(types)),
                      targetFeatures);
  });
}
