/*
 * Tells the host what a template holds: its curves and features, the relations between features,
 * and the inputs it was learnt with. The exports at the end get a model, either built from an
 * image on the spot or already learnt, and pass it to WriteModelInformation or to LearnInputsOut.
 * The feature arrays are rewritten by Refill, which disposes the old nested arrays, converts each
 * item and stores the new record. ModelRecords does the conversion for the feature kinds, and
 * NestedArrays owns the handles made on the way until the record is in place.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/list_results.h"
#include "geometricmatching/curves/curve_records.h"
#include "geometricmatching/edgepoints/template.h"
#include "geometricmatching/matching/template_model.h"
#include "geometricmatching/models/templates.h"
#include "private/geometric_models.h"

using namespace GeometricMatching;

// The host reads these records by layout, so a changed size has to stop the build.
static_assert(sizeof(GW_CornerModel) == 64 && sizeof(GW_LineModel) == 104);
static_assert(sizeof(GW_CircleModel) == 56 && sizeof(GW_ParallelLinesModel) == 80);
static_assert(sizeof(GW_PairOfParallelLinesModel) == 48 && sizeof(GW_RectangleModel) == 56);
static_assert(sizeof(GW_LegModel) == 64 && sizeof(GW_ArcModel) == 64);
static_assert(sizeof(GW_ClosedCurveModel) == 56 && sizeof(FeatureRelationRecord) == 72);
static_assert(sizeof(TemplateFeatureRecord) == 40);

namespace {

// Makes nested arrays. They belong to it until their record stands in its array.
class NestedArrays {
 public:
  NestedArrays() = default;
  // A copy would dispose the same handles a second time.
  NestedArrays(const NestedArrays&) = delete;
  // Finds handles only if something threw before Release, as the list is empty after it.
  ~NestedArrays() { std::ranges::for_each(handles_, DisposeHandle); }

  template <class T>
  GWHandle Of(std::span<const T> elements) {
    // The slot is in the list before the array is made, so the handle already has an owner if
    // Assign throws. The handle is returned by value because the next emplace_back may move the
    // slots.
    GWHandle& handle = handles_.emplace_back();
    CZRGWArray<T>(&handle)->Assign(elements);
    return handle;
  }
  GWHandle Points(std::initializer_list<PointDouble> points) { return Of<PointDouble>(points); }
  // Start and end of the first segment, then start and end of the second.
  GWHandle Ends(const PolylineSegmentData& a, const PolylineSegmentData& b) {
    return Points({*a.start, *a.end, *b.start, *b.end});
  }
  // Each point carries a length and an angle in place of coordinates: a segment of length 5 at
  // angle 90 goes out as (5, 90).
  GWHandle Vectors(const PolylineSegmentData& a, const PolylineSegmentData& b) {
    return Points({{a.length, a.angle}, {b.length, b.angle}});
  }
  // Forgets the handles without disposing them, since the stored record owns them from here on.
  void Release() { handles_.clear(); }

 private:
  std::vector<GWHandle> handles_;
};

// Replaces the records of a host array, and with them their `nested` arrays, by one for each item.
template <class Items, class Convert, class... Members>
void Refill(GWHandle* array, const Items& items, Convert convert, Members... nested) {
  using Record = std::invoke_result_t<Convert, const typename Items::value_type&, NestedArrays&>;
  const CZRGWArray<Record> records(array);
  // The old nested handles are known only to the old records, so they must be disposed before
  // Reset. For a record without nested arrays the fold is empty and `old` goes unused.
  for ([[maybe_unused]] const Record& old : *records) (DisposeHandle(old.*nested), ...);
  records->Reset();
  records->Resize(items.size());
  for (Record* record = records->data(); const auto& item : items) {
    // A new holder for each item limits a failure to that item: if convert throws, its half-made
    // arrays are disposed, while those of earlier items already belong to stored records. Release
    // has to come after the assignment for the same reason.
    NestedArrays arrays;
    *record++ = convert(item, arrays);
    arrays.Release();
  }
}

// Converts a feature of each kind to its host record. Pointers to curves and other features mean
// nothing to the host, so they become positions in `all`, which must therefore be the containers
// that the features point into. The records are filled by position, and neighbouring fields often
// share a type, so two swapped values may still compile.
struct ModelRecords {
  const FeatureContainers& all;

  GW_CornerModel operator()(const Corner& f, NestedArrays& make) const {
    const PolylineSegmentData &a = *f.segment1, &b = *f.segment2;
    // The points run from the start of the first arm through the corner to the end of the second.
    // The corner's place on the curve is the index at which the first arm ends: if a.end points at
    // points[12], it is 12. A virtual corner gives -1 instead. The curve index is that of the
    // first arm.
    return {make.Points({*a.start, f.location, *b.end}),
            make.Vectors(a, b),
            uint32_t(f.cornerType),
            f.orientation,
            f.openingAngle,
            f.strength,
            all.IndexOf(a.curve),
            f.isVirtual ? -1 : int32_t(a.end - a.curve->points.data()),
            make.Ends(a, b)};
  }
  GW_LineModel operator()(const Line& f, NestedArrays& make) const {
    // These are the ends of the segment on its curve; the line's own start and end go out
    // separately.
    const GWHandle ends = make.Points({*f.segment->start, *f.segment->end});
    return {ends,          f.location, f.angle,
            f.start,       f.end,      f.centre,
            f.fittedAngle, f.strength, all.IndexOf(f.segment->curve)};
  }
  GW_CircleModel operator()(const Circle& f, NestedArrays&) const {
    // The semi-minor axis goes before the semi-major one.
    return {f.location, f.semiMinor, f.semiMajor, f.isEllipse, f.strength, all.IndexOf(f.source)};
  }
  // Ends, vectors and curve indices all keep the order first, second, so that a reader can match
  // them up.
  GW_ParallelLinesModel operator()(const ParallelLines& f, NestedArrays& make) const {
    return {make.Ends(*f.first, *f.second),
            make.Vectors(*f.first, *f.second),
            f.location,
            f.separation,
            f.angle,
            f.overlaps,
            f.overlapRatio,
            f.strength,
            all.IndexOf(f.first->curve),
            all.IndexOf(f.second->curve)};
  }
  GW_PairOfParallelLinesModel operator()(const PairOfParallelLines& f, NestedArrays&) const {
    const auto indexOf = [&](const ParallelLines* member) {
      // Compares addresses, not values, so two lines with equal contents stay apart. A pointer
      // from outside the list would give the list's size, for example 3 for a list of three.
      const auto isMember = [&](const ParallelLines& lines) { return &lines == member; };
      return int32_t(std::ranges::find_if(all.parallelLines, isMember) - all.parallelLines.begin());
    };
    return {indexOf(f.first), indexOf(f.second), f.location, f.separation, f.angle, f.strength};
  }
  GW_RectangleModel operator()(const Rectangle& f, NestedArrays& make) const {
    const GWHandle corners = make.Of<PointDouble>(f.corners);
    return {corners, f.location, f.shortSide, f.longSide, f.orientation, f.strength};
  }
  GW_LegModel operator()(const Leg& f, NestedArrays& make) const {
    // The points run in a path from one far end over both crossings to the other far end.
    const GWHandle points = make.Points({f.farEnd1, f.crossing1, f.crossing2, f.farEnd2});
    return {points, f.location, f.width, f.length, f.angle, f.strength, /*reserved=*/0};
  }
  GW_ArcModel operator()(const ConstCurve& f, NestedArrays&) const {
    return {f.location,  f.startAngle, f.endAngle,           f.radius,
            f.arcLength, f.strength,   all.IndexOf(f.source)};
  }
  GW_ClosedCurveModel operator()(const ClosedCurveFeature& f, NestedArrays& make) const {
    const GWHandle samples = make.Of<PointDouble>(f.curve.Lap());
    return {samples,
            f.location,
            f.curve.norm,
            f.length,
            f.strength,
            uint32_t(f.symmetryOrder),
            all.IndexOf(f.source)};
  }
};

// Refill keeps the order of the items, so the indices in a pair's record also fit
// out.parallelLines. Each call names the members that hold nested arrays; a record that gains such
// a member must have it named here, or its old arrays leak at the next refill. Circles, pairs and
// arcs have none.
void ExportTemplateModelInfo(const FeatureContainers& all, GW_TemplateModelData& out) {
  const CZRGWArray<CurveData> contours(&out.contours);
  contours->Reset();
  GetEdgeContourResults(all.curves, *contours);
  const ModelRecords records{all};
  Refill(&out.corners, all.corners, records, &GW_CornerModel::armPoints, &GW_CornerModel::arms,
         &GW_CornerModel::armEnds);
  Refill(&out.lines, all.lines, records, &GW_LineModel::ends);
  Refill(&out.circles, all.circles, records);
  Refill(&out.parallelLines, all.parallelLines, records, &GW_ParallelLinesModel::ends,
         &GW_ParallelLinesModel::segments);
  Refill(&out.pairs, all.pairs, records);
  Refill(&out.rectangles, all.rectangles, records, &GW_RectangleModel::corners);
  Refill(&out.legs, all.legs, records, &GW_LegModel::points);
  Refill(&out.arcs, all.arcs, records);
  Refill(&out.closedCurves, all.closedCurves, records, &GW_ClosedCurveModel::samples);
}

std::vector<FeatureRelationRecord> RelationsOf(const TemplateModel& model, size_t feature) {
  std::vector<FeatureRelationRecord> relations;
  // A feature beyond the verification lists has no relations, which gives an empty array and no
  // error.
  if (feature >= model.verificationLists.size()) return relations;
  const VerificationList& list = model.verificationLists[feature];
  // The records follow list.order, and each carries the index of the related feature. An order of
  // 2, 0 gives relationships[2] and then relationships[0], marked 2 and 0.
  for (const size_t related : list.order) {
    const Relationship& r = list.relationships[related];
    relations.push_back({int32_t(related), r.span, r.bearing, /*reserved=*/0, r.nested,
                         r.firstInside, r.endDistances.first, r.endDistances.second,
                         r.endBearings.first, r.endBearings.second});
  }
  return relations;
}

// Either output may be null and is then skipped.
void WriteModelInformation(const TemplateModel& model, GW_TemplateModelData* data,
                           GWHandle features) {
  const std::vector<SortedFeature>& sorted = model.data->sortedFeatures;
  const auto record = [&](const SortedFeature& entry, NestedArrays& make) {
    const Feature& f = *entry.feature;
    // The kind decides whether the cast to Corner is valid; for other kinds the corner type is 0.
    const bool corner = f.kind == FeatureKind::kCorner;
    // The feature's index is the distance of `entry` from the start of `sorted`, so `entry` must
    // be a reference into that vector. A copy would give a meaningless index.
    return TemplateFeatureRecord{
        make.Of<FeatureRelationRecord>(RelationsOf(model, &entry - sorted.data())),
        int32_t(f.kind),
        corner ? uint32_t(static_cast<const Corner&>(f).cornerType) : 0,
        f.strength,
        entry.kindIndex,
        make.Of<PolarPoint>(entry.cornerVectors)};
  };
  if (features) {
    Refill(&features, sorted, record, &TemplateFeatureRecord::relations,
           &TemplateFeatureRecord::extentVectors);
  }
  if (data) ExportTemplateModelInfo(model.data->features, *data);
}

// The places where a caller wants the learning inputs. SetIfGiven passes over null ones, and the
// last two default to null for the export that has no such parameters.
struct LearnInputsOut {
  GWHandle edgePoints;
  CurveOptions* curveOptions;
  PointFloat* origin;
  double *angleOffset, *minimumScale, *maximumScale, *minimumAngle, *maximumAngle;
  int32_t *useAllEdgePoints = nullptr, *subsamplingFactor = nullptr;

  void Write(const GRImage_struct* image, GRImage_struct* mask) const {
    uint32_t kinds;
    ThrowIfError(GetAllLumenoInfoTypes(image, &kinds));
    // The kinds are bits, so an image may have several. An edge point template is taken first, and
    // only this branch fills the list of edge points.
    if (kinds & kInfoEdgePointTemplate) {
      const auto model = GHT::GetGHTTemplate(image);
      FillHostList(model->learnEdgePoints, edgePoints);
      Write(model->learnOptions, model->originOffset, model->angleOffset);
      if (mask) ThrowIfError(DuplicateImage(model->maskImage, mask));
    } else {
      const SharedTemplateModel model = LearntTemplateModel(image);
      // A feature-based template limits neither the scale nor the turn.
      Write({.curveOptions = model->data->learnOptions.block.curveOptions,
             .minimumScale = 10,
             .maximumScale = 1000,
             .minimumAngle = 0,
             .maximumAngle = 360,
             .subsamplingFactor = 0,
             .useAllEdgePoints = 0},
            model->data->originOffset, 0);
      if (mask) ThrowIfError(DuplicateImage(model->data->mask, mask));
    }
  }
  // Both branches above end here, so the two kinds of template fill the same outputs.
  void Write(const GHTLearnOptions& o, PointFloat offset, double turn) const {
    SetIfGiven(curveOptions, o.curveOptions);
    SetIfGiven(origin, offset), SetIfGiven(angleOffset, turn);
    SetIfGiven(minimumScale, o.minimumScale), SetIfGiven(maximumScale, o.maximumScale);
    SetIfGiven(minimumAngle, o.minimumAngle), SetIfGiven(maximumAngle, o.maximumAngle);
    SetIfGiven(useAllEdgePoints, o.useAllEdgePoints);
    SetIfGiven(subsamplingFactor, o.subsamplingFactor);
  }
};

}  // namespace

// Builds the model from the image on the spot. The mask is an input here, unlike in the exports
// below, which write it. The two unnamed parameters are ignored.
extern "C" void Priv_GW_ExtractModelData(GW_GRImage_struct* image, GW_TemplateModelData* model,
                                         GWHandle features, void*, void*, GW_GRImage_struct* mask,
                                         GW_Error_struct* error) {
  GWCall(40181, error, {Read(image), ReadIfGiven(mask)}, [&](auto* source, auto* edits) {
    WriteModelInformation(TemplateModel(CreateImageTemplate(source, {}, edits, {})), model,
                          features);
  });
}

// Reads the model already learnt into the template image instead of building one.
extern "C" void Priv_GW_GetTemplateModelInfo(GW_GRImage_struct* templateImage,
                                             GW_TemplateModelData* model, GWHandle features, void*,
                                             CurveOptions* curveOptions, PointFloat* origin,
                                             GW_GRImage_struct* mask, GW_Error_struct* error) {
  GWCall(40181, error, {Read(templateImage), WriteIfGiven(mask)}, [&](auto* image, auto* edits) {
    const SharedTemplateModel learnt = LearntTemplateModel(image);
    WriteModelInformation(*learnt, model, features);
    SetIfGiven(curveOptions, learnt->data->learnOptions.block.curveOptions);
    SetIfGiven(origin, learnt->data->originOffset);
    // `edits` is null if the caller gave no mask image.
    if (edits) ThrowIfError(DuplicateImage(learnt->data->mask, edits));
  });
}

extern "C" void Priv_GW_GetTemplateModelInfo_v2(GW_GRImage_struct* templateImage,
                                                GWHandle edgePoints, CurveOptions* curveOptions,
                                                PointFloat* origin, double* angleOffset,
                                                double* minimumScale, double* maximumScale,
                                                double* minimumAngle, double* maximumAngle,
                                                GW_GRImage_struct* mask, GW_Error_struct* error) {
  // Only gathers pointers, so it can stand before the call's checks. The two integer outputs stay
  // null and are skipped.
  const LearnInputsOut out{edgePoints,   curveOptions, origin,       angleOffset,
                           minimumScale, maximumScale, minimumAngle, maximumAngle};
  GWCall(40181, error, {Read(templateImage), WriteIfGiven(mask)},
         [&](auto* image, auto* edits) { out.Write(image, edits); });
}

extern "C" void Priv_GW_GetTemplateModelInfo_v3(
    GW_GRImage_struct* templateImage, GWHandle edgePoints, CurveOptions* curveOptions,
    PointFloat* origin, double* angleOffset, double* minimumScale, double* maximumScale,
    double* minimumAngle, double* maximumAngle, int32_t* useAllEdgePoints,
    int32_t* subsamplingFactor, GW_GRImage_struct* mask, GW_Error_struct* error) {
  // Filled by position: the five doubles in a row have one type, so their order must follow the
  // declaration in LearnInputsOut.
  const LearnInputsOut out{edgePoints,       curveOptions,     origin,       angleOffset,
                           minimumScale,     maximumScale,     minimumAngle, maximumAngle,
                           useAllEdgePoints, subsamplingFactor};
  GWCall(40181, error, {Read(templateImage), WriteIfGiven(mask)},
         [&](auto* image, auto* edits) { out.Write(image, edits); });
}
