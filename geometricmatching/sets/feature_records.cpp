/*
 * Gives features and the matches they support to callers in two forms: C records that own their
 * nested blocks, and host arrays in which a feature is a type and one flat run of doubles. The C
 * form copies each record whole through CopyToCaller, while the host form goes through
 * FillFeatureRecords, where ValueWriter flattens the record. The last two functions work the other
 * way and build MatchOptions from a caller's option records or from a stored entry.
 */
#include "geometricmatching/sets/feature_records.h"

#include "geometricmatching/scoring/match_records.h"

namespace GeometricMatching {
namespace {

// Callers read and write these records by layout, so a changed size has to stop the build.
static_assert(sizeof(ExtendedGeometricMatchRecord) == 384 && sizeof(QBX_FeatureData) == 32);
static_assert(sizeof(GPMAdvancedMatchOptions2_struct) == 88);

// GW_GeometricFeature as the engines see it.
struct FeatureRecord {
  int32_t type;
  TypedArray1D<double> values;

  auto Arrays() { return std::tie(values); }
};

// Flattens a report into doubles. Add sends each field back to the overloads, so points and nested
// records unfold in place: a circle with centre (3, 4) and radius 5 gives 3, 4, 5. The order of
// the arguments is the order that callers read, so it must not change.
struct ValueWriter {
  std::vector<double> values;

  void Add(const auto&... fields) { ((*this)(fields), ...); }

  void operator()(double value) { values.push_back(value); }
  void operator()(PointFloat p) { Add(p.x, p.y); }
  void operator()(std::span<const PointFloat> points) {
    for (const PointFloat p : points) Add(p);
  }
  // A report without a record adds no values of its own.
  void operator()(std::monostate) {}
  void operator()(const CircleReportData& r) { Add(r.centre, r.radius); }
  void operator()(const EllipseReportData& r) {
    Add(r.centre, r.rotation, r.semiMajor, r.semiMinor);
  }
  void operator()(const ArcReportData& r) { Add(r.centre, r.startAngle, r.endAngle, r.radius); }
  void operator()(const RectangleReportData& r) {
    Add(r.centre, r.corners, r.rotation, r.longSide, r.shortSide);
  }
  void operator()(const LegReportData& r) {
    Add(r.position, r.points, r.rotation, r.length, r.width);
  }
  void operator()(const CornerReportData& r) {
    Add(r.position, r.rotation, r.enclosedAngle, r.isVirtual);
  }
  void operator()(const ParallelLinesReportData& r) {
    Add(r.firstStart, r.firstEnd, r.secondStart, r.secondEnd, r.rotation, r.distance);
  }
  void operator()(const PairOfParallelLinesReportData& r) {
    Add(r.first, r.second, r.rotation, r.distance);
  }
  void operator()(const LineReportData& r) { Add(r.start, r.end, r.length, r.rotation); }
  void operator()(const ClosedCurveReportData& r) { Add(r.position, r.length); }
};

// The contour follows the record's values with no count or separator between them, so a reader
// must know from the type where it starts. A circle with a contour of two points gives 3 + 4 = 7
// values.
void FillFeatureRecords(const FeatureReports& reports, TypedArray1D<FeatureRecord>& records) {
  records.Resize(reports.size());
  for (FeatureRecord* record = records.data(); const FeatureReport& report : reports) {
    ValueWriter writer;
    // visit takes the writer by reference, so the values stay in it and the contour can be added
    // behind them.
    std::visit(writer, report.record);
    writer.Add(report.contour);
    record->type = report.Type();
    record++->values.Assign(writer.values);
  }
}

}  // namespace

FeatureReports TemplateFeatureReports(const TemplateModel& model) {
  FeatureReports reports;
  for (const size_t feature : model.ReportOrder())
    reports.push_back(model.FeatureAt(feature).Report());
  return reports;
}

// Each release() hands a copied block over to a raw pointer in the record. These two pointer
// members are the ones named to NewResult.
CallerResult<QBX_FeatureData> ConvertFeaturesToC(const FeatureReports& reports) {
  using Data = QBX_FeatureData;
  auto features = NewResult<Data, &Data::contourPoints, &Data::feature>(reports.size());
  for (size_t i = 0; i < reports.size(); ++i) {
    Data& data = features.get()[i];
    data.type = reports[i].Type();
    // A feature without a record gets no contour here either, whereas the host form still appends
    // one.
    if (data.type == OVRA_FEATURE_NONE) continue;
    // The lambda is compiled for each kind of record, so the copy has the right size. All kinds
    // must return one type, hence the void pointer; data.type tells the reader what it points to.
    data.feature = std::visit(
        []<class Record>(const Record& record) -> void* {
          return CopyToCaller<Record>({&record, 1}).release();
        },
        reports[i].record);
    if (reports[i].contour.empty()) continue;
    data.contourPoints = CopyToCaller<PointFloat>(reports[i].contour).release();
    data.contourPointCount = int32_t(reports[i].contour.size());
  }
  return features;
}

CallerResult<ExtendedGeometricMatchRecord> ConvertToExtendedMatchRecords(
    const FeatureMatches& matches) {
  using Record = ExtendedGeometricMatchRecord;
  auto records = NewResult<Record, &Record::features>(matches.size());
  for (Record* record = records.get(); const FeatureMatch& match : matches) {
    record->pixel = ResultOf(match.pixel);
    AddCalibratedMatchFields(match.calibrated, *record);
    // The nested array passes to the record, and its length has to go beside it in featureCount.
    record->features = ConvertFeaturesToC(match.features).release();
    record++->featureCount = int32_t(match.features.size());
  }
  return records;
}

void FeaturesToGWArray(const FeatureReports& reports, GWHandle handle) {
  FillFeatureRecords(reports, *CZRGWArray<FeatureRecord>(handle));
}

void FeatureListsToGWArray(const FeatureMatches& matches, GWHandle handle) {
  const CZRGWArray<TypedArray1D<FeatureRecord>> lists(handle);
  lists->Resize(matches.size());
  for (size_t i = 0; i < matches.size(); ++i) FillFeatureRecords(matches[i].features, (*lists)[i]);
}

// One scratch list serves both arrays in turn, so element i of each describes the same match.
void FillHostMatches(const FeatureMatches& matches, GWHandle pixel, GWHandle calibrated) {
  Matches list(matches.size());
  std::ranges::transform(matches, list.begin(), &FeatureMatch::pixel);
  FillHostMatches(list, pixel);
  std::ranges::transform(matches, list.begin(), &FeatureMatch::calibrated);
  FillHostMatches(list, calibrated);
}

MatchOptions ConvertMatchOptions(const CurveOptions* curves,
                                 const GeometricMatchOptions_struct* options,
                                 const GPMAdvancedMatchOptions2_struct* o) {
  auto setup = GPM_MatchSetupData::FromRecords(options, curves);
  // The advanced entries are applied to a setup already made from the other two records, so this
  // step must come second.
  if (o) {
    setup.Apply(OptionList{Entry(11, o->computeCorrelationScore), Entry(15, o->hypothesisListSize),
                           Entry(10, o->requiredFeatureCount), Entry(9, o->searchFeatureCount),
                           Entry(13, o->refinementIterations), Entry(14, o->refinementConvergence),
                           Entry(16, std::trunc(o->computeEdgeProximityScore)),
                           Entry(17, o->duplicateDistance), Entry(18, o->duplicateAngle),
                           Entry(19, o->duplicateScale), Entry(20, o->duplicateOverlap),
                           Entry(21, o->skipPoseRefinement), Entry(23, o->useCalibration),
                           Entry(22, o->smoothCurves)});
  }
  // Without match options, one match with a score of at least 800 is asked for.
  return {setup, options ? int32_t(options->matchCount) : 1, options ? options->minimumScore : 800};
}

MatchOptions BuildMatchOptions(const TemplateMatchOptionsEntry& entry) {
  return {LoadSetup<GPM_MatchSetupData>(HostElements<uint8_t>(entry.setup)), entry.matchCount,
          entry.minimumScore};
}

}  // namespace GeometricMatching
