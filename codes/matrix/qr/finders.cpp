#include "codes/matrix/qr/finders.h"

#include <numbers>
#include <utility>

#include "geometry/lines/lines.h"
#include "ovra/code_sampling.h"

namespace qr {
namespace {

constexpr uint32_t kScanWidth = 5;
constexpr size_t kMostFinders = 64;

using Edges = std::span<const EdgeRecord>;

// Six edges across a finder pattern.
struct Section {
  PointFloat centre;
  float moduleSize;
  int32_t score, contrast;
};

const EdgeRecord* FindNearestEdge(Edges edges, double expected, double tolerance, bool rising) {
  const EdgeRecord* nearest = nullptr;
  for (const EdgeRecord& edge : edges) {
    const double distance = std::abs(edge.position - expected);
    if (bool(edge.rising) == rising && distance < tolerance) nearest = &edge, tolerance = distance;
  }
  return nearest;
}

// The section from the first of `edges` to the last, and how far its inner edges are out of place.
std::optional<Section> MatchSection(Edges edges, double& error) {
  const EdgeRecord &first = edges.front(), &last = edges.back();
  const double module = (last.position - first.position) / kFinderModules;
  Section section{MidpointF32(first.point, last.point), float(module),
                  int32_t(last.strength) + int32_t(first.strength),
                  int32_t(std::min(first.strength, last.strength))};
  constexpr int kInnerPlaces[] = {1, 2, 5, 6};
  error = 0;
  for (int i = 0; i < 4; ++i) {
    const double expected = first.position + kInnerPlaces[i] * module;
    const EdgeRecord* inner = FindNearestEdge(edges.subspan(i + 1, edges.size() - 5), expected,
                                              0.6 * module, (i % 2 == 0) != bool(first.rising));
    if (!inner) return {};
    error += std::abs(inner->position - expected);
    section.score += int32_t(inner->strength);
    section.contrast = std::min(section.contrast, int32_t(inner->strength));
  }
  return section;
}

// The best section that begins at one of the first `starts` edges.
std::optional<Section> FindFinderOnEdges(Edges edges, bool startsRising, size_t starts) {
  std::optional<Section> best;
  double leastError = kTop<double>;
  for (size_t first = 0; first < starts && first + 5 < edges.size(); ++first) {
    if (bool(edges[first].rising) != startsRising) continue;
    for (size_t last = edges.size() - 1; last >= first + 5; --last) {
      if (bool(edges[last].rising) == startsRising) continue;
      double error;
      const auto section = MatchSection(edges.subspan(first, last - first + 1), error);
      if (section && error < leastError) best = section, leastError = error;
    }
  }
  return best;
}

class FinderScan {
 public:
  FinderScan(const GRImage_struct* image, const ROI_struct* roi, const FinderOptions& options)
      : image_(image),
        roi_(roi),
        options_(options),
        search_(MakeFineSearch(OVRA_POLARITY_ALL, options.edgeThreshold)) {}

  std::array<FinderList, 2> ScanForFinderCandidates() {
    const ScanLines lines =
        PlanScanLines(image_, roi_, Saturate<uint32_t>(uint64_t{3} * options_.minModuleSize));
    EdgeSearch scan = MakeCodeEdgeSearch(OVRA_IMAGE_U8, OVRA_POLARITY_ALL, kScanWidth,
                                         float(options_.edgeThreshold));
    std::array<FinderList, 2> lists;
    for (const PointFloat start : lines.starts) {
      const Edges edges = FindEdgesAlong(scan, image_, start, lines.kDirection, lines.length, roi_);
      for (size_t i = 0; i + 2 < edges.size(); ++i) {
        if (options_.polarity == !edges[i].rising) continue;
        if (const auto finder = ConfirmFinderCandidate(edges.subspan(i, 3)))
          lists[finder->polarity].push_back(*finder);
      }
    }
    return lists;
  }

 private:
  // `crossing` may be the outer ring and the gap inside it.
  std::optional<QRFinderCandidate> ConfirmFinderCandidate(Edges crossing) {
    const float ring = crossing[1].point.x - crossing[0].point.x;
    const float gap = crossing[2].point.x - crossing[1].point.x;
    if (!(gap > 0 && ring / gap > 0.3f && ring / gap < 3.1f)) return {};
    const float module = (ring + gap) / 2;
    const auto traced = TraceEdgeAcross(crossing[0], int(module));
    if (!traced) return {};
    auto finder = CrossCheckFinder(crossing[0], traced->point, module);
    if (!finder || !HasPlausibleSize(*finder)) return {};
    finder->contrast = std::min({finder->contrast, int32_t(traced->strength), 255});
    for (const EdgeRecord& edge : crossing)
      finder->contrast = std::min(finder->contrast, int32_t(edge.strength));
    return finder;
  }

  // Follows an edge upwards, or failing that downwards, by steps of two pixels.
  std::optional<EdgeRecord> TraceEdgeAcross(const EdgeRecord& start, int steps) {
    if (steps < 1) return {};
    search_.width = 1;
    search_.polarity = start.rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
    for (const float down : {-2.f, 2.f}) {
      PointFloat point = start.point;
      for (int step = 1;; ++step) {
        const Edges edges = Search(point + PointFloat{-2, down}, ScanLines::kDirection, 4);
        if (edges.empty()) break;
        if (step == steps) return edges[0];
        point = edges[0].point;
      }
    }
    return {};
  }

  // Looks for a section at right angles to the traced edge, and for another one along it.
  std::optional<QRFinderCandidate> CrossCheckFinder(const EdgeRecord& edge, PointFloat traced,
                                                    float module) {
    const PointFloat along = UnitDirection(edge.point, traced);
    const PointFloat inward = std::copysign(1.f, along.y) * PointFloat{along.y, -along.x};
    search_.polarity = OVRA_POLARITY_ALL;
    const PointFloat outside = MidpointF32(edge.point, traced) - std::min(2.f, module / 2) * inward;
    search_.width = OddWidth(SegmentLength(edge.point, traced));
    const auto first = FindFinderOnEdges(Search(outside, inward, 6 + std::trunc(7 * module)),
                                         edge.rising, /*starts=*/1);
    if (!first) return {};

    const PointFloat across{inward.y, -inward.x};
    search_.width = OddWidth(first->moduleSize);
    const Edges edges = Search(first->centre - 5.5f * first->moduleSize * across, across,
                               std::trunc(12 * first->moduleSize));
    const auto second = FindFinderOnEdges(edges, edge.rising, edges.size());
    if (!second) return {};
    return QRFinderCandidate{second->centre,
                             kFinderModules * first->moduleSize,
                             kFinderModules * second->moduleSize,
                             std::atan2(inward.y, inward.x),
                             edge.rising != 0,
                             std::min(first->contrast, second->contrast),
                             first->score + second->score};
  }

  bool HasPlausibleSize(const QRFinderCandidate& finder) const {
    const float aspect = finder.width / finder.height;
    return std::min(finder.width, finder.height) >= 2 * float(options_.minModuleSize) &&
           std::max(finder.width, finder.height) <= 14 * float(options_.maxModuleSize) &&
           aspect >= 0.6f && aspect <= 1.33f;
  }

  Edges Search(PointFloat start, PointFloat direction, float length) {
    return FindEdgesAlong(search_, image_, start, direction, length, roi_);
  }

  const GRImage_struct* image_;
  const ROI_struct* roi_;
  const FinderOptions& options_;
  EdgeSearch search_;
};

bool IsSameFinder(const QRFinderCandidate& first, const QRFinderCandidate& other) {
  const PointFloat apart = other.centre - first.centre;
  const auto isNear = [](float size, float model) {
    return size >= 0.9f * model && size <= 1.1f * model;
  };
  return apart.x * apart.x + apart.y * apart.y <= 2 * first.width &&
         isNear(other.width, first.width) && isNear(other.height, first.height) &&
         std::abs(WithoutQuarterTurns(other.angle - first.angle)) < kAngleTolerance;
}

FinderList MergeFinderCandidates(FinderList rest) {
  FinderList merged;
  while (!rest.empty()) {
    const QRFinderCandidate first = rest.front();
    QRFinderCandidate& mean = merged.emplace_back(first);
    float count = 1;
    size_t kept = 0;
    for (const QRFinderCandidate& other : std::span(rest).subspan(1)) {
      if (!IsSameFinder(first, other)) {
        rest[kept++] = other;
        continue;
      }
      ++count;
      mean.centre = mean.centre + other.centre;
      mean.width += other.width;
      mean.height += other.height;
      mean.angle += first.angle + WithoutQuarterTurns(other.angle - first.angle);
      mean.contrast = std::min(mean.contrast, other.contrast);
    }
    rest.resize(kept);
    mean.centre = mean.centre / count;
    mean.width /= count, mean.height /= count, mean.angle /= count;
  }
  return merged;
}

// Fits the sides of finder patterns of one polarity.
class FinderFit {
 public:
  FinderFit(const GRImage_struct* image, uint32_t threshold)
      : image_(image), search_(MakeFineSearch(OVRA_POLARITY_ALL, threshold)) {}

  bool Refine(QRFinderCandidate& finder) {
    constexpr float kMaxDeviation = 20;
    const PointFloat right{std::cos(finder.angle), std::sin(finder.angle)}, down{-right.y, right.x};
    const float wide = finder.width / kFinderModules, high = finder.height / kFinderModules;
    search_.polarity = OutwardEdges(finder.polarity);
    const LineFloat sides[] = {FitFinderSide(finder, -right, wide, down, high),
                               FitFinderSide(finder, -down, high, right, wide),
                               FitFinderSide(finder, right, wide, down, high),
                               FitFinderSide(finder, down, high, right, wide)};
    for (int i = 0; i < 4; ++i) {
      const auto corner = SquareCorner(sides[i], sides[(i + 1) % 4], kMaxDeviation);
      if (!corner) return false;
      finder.corners[i] = *corner;
    }
    const auto [a, b, c, d] = finder.corners;
    finder.width = SegmentLength(MidpointF32(a, d), MidpointF32(b, c));
    finder.height = SegmentLength(MidpointF32(a, b), MidpointF32(c, d));
    finder.centre = (a + b + c + d) / 4;
    PenalizeBorderEdges(finder);
    return true;
  }

 private:
  LineFloat FitFinderSide(QRFinderCandidate& finder, PointFloat outward, float moduleOutward,
                          PointFloat along, float moduleAlong) {
    constexpr int32_t kMissingEdgePenalty = 255;
    search_.width = OddWidth(moduleAlong);
    const auto probe = [&](float modules) {
      const PointFloat start =
          finder.centre + modules * moduleAlong * along + 2.5f * moduleOutward * outward;
      const Edges edges =
          FindEdgesAlong(search_, image_, start, outward, std::trunc(2 * moduleOutward));
      if (edges.empty()) {
        finder.score -= kMissingEdgePenalty;
        return start + moduleOutward * outward;
      }
      const EdgeRecord& strongest = *std::ranges::max_element(edges, {}, &EdgeRecord::strength);
      finder.score += int32_t(strongest.strength);
      return strongest.point;
    };
    return {probe(2), probe(-2)};
  }

  // The outer ring should be unbroken.
  void PenalizeBorderEdges(QRFinderCandidate& finder) {
    search_.kernelSize = 3;  // also for the sides of all further candidates
    search_.width = 1;
    search_.polarity = OVRA_POLARITY_ALL;
    const auto walk = [&](int from, int to, int opposite, float extent) {
      const SymbolCorners& corners = finder.corners;
      const PointFloat along = UnitDirection(corners[from], corners[to]);
      const PointFloat start =
          corners[from] + 3 * along +
          std::min(2.f, extent / 14) * UnitDirection(corners[from], corners[opposite]);
      const float length = std::max(1.f, std::trunc(SegmentLength(corners[from], corners[to]) - 6));
      for (const EdgeRecord& edge : FindEdgesAlong(search_, image_, start, along, length))
        finder.score = int32_t(finder.score - edge.strength);
    };
    walk(0, 1, 3, finder.height);
    walk(3, 2, 0, finder.height);
    walk(2, 1, 3, finder.width);
    walk(3, 0, 2, finder.width);
  }

  const GRImage_struct* image_;
  EdgeSearch search_;
};

void KeepBestInOrder(FinderList& finders) {
  const size_t count = std::min(finders.size(), kMostFinders);
  for (size_t place = 0; place < count; ++place) {
    for (QRFinderCandidate& later : std::span(finders).subspan(place + 1)) {
      if (later.score > finders[place].score) std::swap(later, finders[place]);
    }
  }
  finders.resize(count);
}

}  // namespace

std::array<FinderList, 2> FindFinderPatterns(const GRImage_struct* image, const ROI_struct* roi,
                                             const FinderOptions& options) {
  std::array<FinderList, 2> lists = FinderScan(image, roi, options).ScanForFinderCandidates();
  for (FinderList& list : lists) {
    FinderFit fit(image, options.edgeThreshold);
    for (QRFinderCandidate& finder : MergeFinderCandidates(std::exchange(list, {}))) {
      if (fit.Refine(finder)) list.push_back(finder);
    }
    KeepBestInOrder(list);
  }
  return lists;
}

EdgeSearch MakeFineSearch(uint32_t edgePolarity, uint32_t threshold) {
  EdgeSearch search = MakeCodeEdgeSearch(OVRA_IMAGE_U8, edgePolarity, 1, float(threshold));
  search.interpolation = kBilinear;
  search.noProfile = true;
  return search;
}

float WithoutQuarterTurns(float angle) {
  return std::remainder(angle, std::numbers::pi_v<float> / 2);
}

std::optional<PointFloat> SquareCorner(const LineFloat& first, const LineFloat& second,
                                       float maxDeviation) {
  const auto [point, angle] = IntersectLines(first, second);
  if (std::abs(std::abs(angle) - 90) <= maxDeviation && IsFinitePoint(point)) return point;
  return {};
}

}  // namespace qr
