// What a search found, as the edge tools report it. Failures are thrown, but for those
// of EdgeToolImpl.
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"
#include "gauging/edgesearch/edge_search.h"

// The record of search.edges[index].
EdgeInfo EdgeInfoOf(const EdgeSearch& search, size_t index);

// `process` is an EdgeProcessType.
void ReportEdges(const EdgeSearch& search, uint32_t process, TypedArray1D<EdgeInfo>& edges);

// The derivative, after a zero for each pixel by which the start was cut.
void ReportProfile(const EdgeSearch& search, TypedArray1D<double>& profile);

// The results of one path, laid out as in the host's records.
struct PathReport {
  TypedArray1D<EdgeInfo> edges;
  TypedArray1D<double> profile;
  uint32_t conversionOk = 0;

  // The profile is emptied if the search has `noProfile`.
  void Fill(const EdgeSearch& search, uint32_t process);
  // Hands both lists over to a record of zeros; those without elements stay null.
  void MoveTo(PathEdgeList& list);
  auto Arrays() { return std::tie(edges, profile); }
};

// Searches along the first contour. Null options are the defaults; without `profile` none is made.
Status EdgeToolImpl(const GRImage_struct* image, const ROI_struct* roi, const EdgeOptions* options,
                    uint32_t process, bool reverse, TypedArray1D<EdgeInfo>& edges,
                    uint32_t* conversionOk, TypedArray1D<double>* profile);

// 20 log10(strength / noise), with a tiny noise in the place of none.
double SignalToNoise(double strength, double noise);
inline double EdgeSignalToNoise(const EdgeInfo& edge) {
  return SignalToNoise(edge.strength, edge.noise);
}
double MeanSignalToNoise(std::span<const EdgeInfo> edges);
inline constexpr double kLeastNoise = 2.220446049250313e-13;

// Of at least one edge: the first of the strongest, with the next strongest, if any, as its noise.
EdgeInfo StrongestEdge(std::span<const EdgeInfo> edges);
