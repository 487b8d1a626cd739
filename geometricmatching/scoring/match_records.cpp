/*
 * Copies matches into the two layouts that callers receive: a C struct with its four corners in
 * place, and host records whose corners are arrays of their own. One template copies the remaining
 * fields for both, so these need the same names in both. Values go over unchanged, so the scale
 * must already be a percentage.
 */
#include "geometricmatching/scoring/match_records.h"

#include "frame/objects/host_array.h"

namespace GeometricMatching {
namespace {

// GW_GeometricMatch as the engines see it.
struct GeometricMatchRecord {
  PointFloat position;
  float angle, scale, score;
  TypedArray1D<PointFloat> corners;
  uint32_t contrastReversed;
  float occlusion, edgeFitScore, edgeProximityScore, correlationScore;

  auto Arrays() { return std::tie(corners); }
};

// Host memory is accessed through this record, so its fields must keep the order of
// GW_GeometricMatch; equal sizes alone would not reveal two that are swapped.
static_assert(sizeof(GeometricMatchRecord) == 56 && sizeof(GW_GeometricMatch) == 56);

void CopyAllButCorners(const GeometricMatch& match, auto& record) {
  record.position = match.position, record.angle = match.angle, record.scale = match.scale;
  record.score = match.score, record.contrastReversed = match.contrastReversed;
  record.occlusion = match.occlusion, record.edgeFitScore = match.edgeFitScore;
  record.edgeProximityScore = match.edgeProximityScore;
  record.correlationScore = match.correlationScore;
}

}  // namespace

GeometricMatchResult_struct ResultOf(const GeometricMatch& match) {
  GeometricMatchResult_struct result;
  CopyAllButCorners(match, result);
  std::copy_n(match.corners.begin(), 4, result.corners);
  return result;
}

void FillHostMatches(const Matches& matches, GWHandle handle) {
  const CZRGWArray<GeometricMatchRecord> records(handle);
  records->Resize(matches.size());
  for (GeometricMatchRecord* record = records->data(); const GeometricMatch& match : matches) {
    CopyAllButCorners(match, *record);
    record++->corners.Assign(match.corners);
  }
}

}  // namespace GeometricMatching
