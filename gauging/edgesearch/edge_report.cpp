/*
 * Turns the state that a finished EdgeSearch holds into the records and arrays that callers
 * receive. EdgeToolImpl runs the whole way, from options through the search to the reports, and
 * turns failures into a status, while PathReport gathers the same results for one path and later
 * gives up its arrays. Edges pass through EdgeInfoOf, which pairs image and real-world values by
 * index, so both lists of the search must keep the same order.
 */
#include "gauging/edgesearch/edge_report.h"

#include <array>
#include <cmath>

#include "gauging/edgesearch/path_search.h"

static_assert(sizeof(EdgeInfo) == 56 && sizeof(PathEdgeList) == 32);

EdgeInfo EdgeInfoOf(const EdgeSearch& search, size_t index) {
  const EdgeRecord& edge = search.edges[index];
  // Without a calibration the image values stand in for the real ones.
  const EdgeRecord& real = search.calibratedEdges.empty() ? edge : search.calibratedEdges[index];
  return {edge.point,    real.point, edge.position, real.position,
          edge.strength, edge.noise, edge.rising};
}

void ReportEdges(const EdgeSearch& search, uint32_t process, TypedArray1D<EdgeInfo>& edges) {
  const size_t count = search.edges.size();
  if (count == 0) return edges.Reset();
  if (process == OVRA_PROCESS_FIRST) return edges.Assign(std::array{EdgeInfoOf(search, 0)});
  if (process == OVRA_PROCESS_FIRST_AND_LAST) {
    // A single edge is reported twice; the second copy gets the noise that follows it.
    std::array both{EdgeInfoOf(search, 0), EdgeInfoOf(search, count - 1)};
    both[1].noise = search.noise;
    return edges.Assign(both);
  }
  edges.Resize(count);
  const std::span all(edges.data(), count);
  for (size_t i = 0; i < count; ++i) all[i] = EdgeInfoOf(search, i);
  // StrongestEdge returns a copy, so the list it was chosen from can be overwritten.
  if (process == OVRA_PROCESS_STRONGEST) edges.Assign(std::array{StrongestEdge(all)});
}

void ReportProfile(const EdgeSearch& search, TypedArray1D<double>& profile) {
  constexpr float kFarthestStart = 1 << 17;
  const std::vector<float>& values = search.derivative;
  if (values.size() <= 2) return profile.Reset();
  ThrowUnless(search.startOffset <= kFarthestStart, kBadRegion);
  // Rounds to whole pixels: an offset of 2.6 gives 3 zeros, and 12 stored values then make a
  // profile of 3 + 10 = 13.
  const auto zeros = size_t(search.startOffset + 0.5);
  profile.Resize(zeros + values.size() - 2);
  std::copy(values.begin() + 1, values.end() - 1, std::fill_n(profile.data(), zeros, 0.0));
}

void PathReport::Fill(const EdgeSearch& search, uint32_t process) {
  ReportEdges(search, process, edges);
  if (search.noProfile) {
    profile.Reset();
  } else {
    ReportProfile(search, profile);
  }
  conversionOk = search.conversionOk;
}

void PathReport::MoveTo(PathEdgeList& list) {
  if (!edges.empty()) list.edges = edges.DetachToCaller(&list.edgeCount).release();
  if (!profile.empty()) list.profile = profile.DetachToCaller(&list.profileCount).release();
  list.conversionOk = conversionOk != 0;
}

Status EdgeToolImpl(const GRImage_struct* image, const ROI_struct* roi, const EdgeOptions* options,
                    uint32_t process, bool reverse, TypedArray1D<EdgeInfo>& edges,
                    uint32_t* conversionOk, TypedArray1D<double>* profile) {
  return StatusOf([&] {
    EdgeSearch search(image, options ? *options : kDefaultEdgeOptions);
    // Has to be set before the search, which normalises the derivative by it.
    search.noProfile = !profile;
    EdgeSearchAlongPath(search, image, roi, reverse);
    ThrowUnless(process <= OVRA_PROCESS_STRONGEST, kBadEdgeProcess);
    ReportEdges(search, process, edges);
    SetIfGiven(conversionOk, search.conversionOk);
    if (profile) ReportProfile(search, *profile);
  });
}

double SignalToNoise(double strength, double noise) {
  return 20 * std::log10(strength / (noise == 0 ? kLeastNoise : noise));
}

double MeanSignalToNoise(std::span<const EdgeInfo> edges) {
  double sum = 0;
  for (const EdgeInfo& edge : edges) sum += EdgeSignalToNoise(edge);
  return sum / double(edges.size());
}

EdgeInfo StrongestEdge(std::span<const EdgeInfo> edges) {
  const EdgeInfo& strongest = *std::ranges::max_element(edges, {}, &EdgeInfo::strength);
  EdgeInfo result = strongest;
  if (edges.size() > 1) result.noise = 0;
  // Strongest is excluded by address, not by value: 40, 40 and 12 give a noise of 40.
  for (const EdgeInfo& edge : edges) {
    if (&edge != &strongest) result.noise = std::max(result.noise, edge.strength);
  }
  return result;
}
