// Features, and the matches that they support, as callers receive them.
#pragma once

#include "frame/objects/host_array.h"
#include "geometricmatching/matching/search.h"
#include "gw/feature_match.h"

namespace GeometricMatching {

FeatureReports TemplateFeatureReports(const TemplateModel& model);

CallerResult<QBX_FeatureData> ConvertFeaturesToC(const FeatureReports& reports);
// With empty labels.
CallerResult<ExtendedGeometricMatchRecord> ConvertToExtendedMatchRecords(
    const FeatureMatches& matches);

// Into an array of GW_GeometricFeature, and into an array of such arrays.
void FeaturesToGWArray(const FeatureReports& reports, GWHandle handle);
void FeatureListsToGWArray(const FeatureMatches& matches, GWHandle handle);
void FillHostMatches(const FeatureMatches& matches, GWHandle pixel, GWHandle calibrated);

// Each record may be null.
MatchOptions ConvertMatchOptions(const CurveOptions* curves,
                                 const GeometricMatchOptions_struct* options,
                                 const GPMAdvancedMatchOptions2_struct* advanced);
MatchOptions BuildMatchOptions(const TemplateMatchOptionsEntry& entry);

}  // namespace GeometricMatching
