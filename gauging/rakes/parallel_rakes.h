// The rake, the spoke and the concentric rake of ovra/rakes.h.
#pragma once

#include <vector>

#include "gauging/edgesearch/edge_report.h"
#include "ovra/rakes.h"

struct RakeSettings {
  EdgeOptions edgeOptions = kDefaultEdgeOptions;
  uint32_t process = OVRA_PROCESS_ALL;
  uint32_t direction = 0;
  bool noProfile = true;
  double step = 1;           // whole pixels, or degrees between spokes
  bool measureNoise = true;  // only the rake can do without
};

// A path and what was found on it, laid out as the host's record.
template <class Path>
struct SearchPathReport {
  Path path{};
  PathReport found;

  auto Arrays() { return found.Arrays(); }
};
using SearchLineReport = SearchPathReport<SearchLine>;
using SearchArcReport = SearchPathReport<SearchArc>;

// One report for each path, with or without edges; none after a failure.
Status ParallelRake(const GRImage_struct* image, const ROI_struct* roi,
                    const RakeSettings& settings, TypedArray1D<SearchLineReport>& lines);
Status ParallelSpoke(const GRImage_struct* image, const ROI_struct* roi,
                     const RakeSettings& settings, TypedArray1D<SearchLineReport>& lines);
Status ParallelConcentricRake(const GRImage_struct* image, const ROI_struct* roi,
                              const RakeSettings& settings, TypedArray1D<SearchArcReport>& arcs);

// One edge from each path that has any, in path order: pick(span of its edges).
template <class Path, class Pick>
std::vector<EdgeInfo> OneEdgeOfEachPath(const TypedArray1D<SearchPathReport<Path>>& reports,
                                        Pick pick) {
  std::vector<EdgeInfo> picked;
  picked.reserve(reports.size());
  for (const SearchPathReport<Path>& report : reports) {
    const std::span<const EdgeInfo> edges = report.found.edges;
    if (!edges.empty()) picked.push_back(pick(edges));
  }
  return picked;
}
template <class Path>
std::vector<EdgeInfo> FirstEdgesOf(const TypedArray1D<SearchPathReport<Path>>& reports) {
  return OneEdgeOfEachPath(reports, [](auto edges) { return edges.front(); });
}
template <class Path>
std::vector<EdgeInfo> LastEdgesOf(const TypedArray1D<SearchPathReport<Path>>& reports) {
  return OneEdgeOfEachPath(reports, [](auto edges) { return edges.back(); });
}

// Hands the reports over as LineSearchResult or ArcSearchResult records; never null.
template <class Result, class Path>
CallerResult<Result> MovePathsToCaller(TypedArray1D<SearchPathReport<Path>>& reports,
                                       uint32_t& count) {
  CallerResult<Result> results = NewResult<Result>(reports.size());
  const DisposeProc dispose = [](void* list, void* length) {
    for (Result& path : std::span(static_cast<Result*>(list), reinterpret_cast<size_t>(length))) {
      (void)DisposeMemory(path.result.edges);
      (void)DisposeMemory(path.result.profile);
    }
    return DisposeMemory(list);
  };
  ThrowIfError(
      RegisterDisposeProc(results.get(), reinterpret_cast<void*>(reports.size()), dispose));
  count = uint32_t(reports.size());
  for (uint32_t i = 0; i < count; ++i) {
    auto& [path, list] = results.get()[i];
    path = reports[i].path;
    reports[i].found.MoveTo(list);
  }
  return results;
}
