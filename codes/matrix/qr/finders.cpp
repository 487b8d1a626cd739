/*
 * Finds finder patterns in an image, from coarse to fine. The constructor scans lines for three
 * edges that could be a ring and the gap inside it, and keeps them as crossings. Find then takes
 * those of one polarity, traces their first edge, confirms a pattern by two sections at right
 * angles, merges repeated finds, fits the four sides and keeps the best by score. The crossings
 * are only read after construction, so LikelyPolarity and Find can be called repeatedly and in
 * either order without another scan.
 */
#include "codes/matrix/qr/finders.h"

#include <numbers>
#include <numeric>
#include <utility>

#include "frame/parallel.h"
#include "geometry/lines/lines.h"
#include "ovra/code_sampling.h"

namespace qr {
namespace {

constexpr uint32_t kScanWidth = 5;
constexpr size_t kMostFinders = 64;

using Edges = std::span<const BandEdge>;

// Six edges across a finder pattern.
struct Section {
  PointFloat centre;
  float moduleSize, growth;  // see QRFinderCandidate
  // The sum of the six edge strengths, and the least of them.
  int32_t score, contrast;
};

// Each nearer edge lowers the tolerance to its own distance, and the comparison is strict, so the
// first of two equally near edges wins. Null if no edge of the wanted direction lies within the
// tolerance.
const BandEdge* FindNearestEdge(Edges edges, double expected, double tolerance, bool rising) {
  const BandEdge* nearest = nullptr;
  for (const BandEdge& edge : edges) {
    const double distance = std::abs(edge.position - expected);
    const bool isNearer = (edge.rising == rising) & (distance < tolerance);
    nearest = isNearer ? &edge : nearest;  // a branch would be guessed wrong too often
    tolerance = isNearer ? distance : tolerance;
  }
  return nearest;
}

// The section from the first of `edges` to the last, if its inner edges are less out of place than
// `leastError`, which is lowered to that.
std::optional<Section> MatchSection(Edges edges, double& leastError) {
  // Needs at least six edges. The window for each inner edge leaves enough edges on both sides for
  // the others: with seven edges, the first inner one is sought among edges 1 and 2, the last
  // among 4 and 5.
  const BandEdge &first = edges.front(), &last = edges.back();
  const double module = (last.position - first.position) / kFinderModules;
  Section section{MidpointF32(first.point, last.point), float(module), 0,
                  int32_t(last.strength) + int32_t(first.strength),
                  int32_t(std::min(first.strength, last.strength))};
  constexpr std::array kInnerPlaces{1, 2, 5, 6};
  std::array<double, kInnerPlaces.size()> places;
  double error = 0;
  for (int i = 0; i < 4; ++i) {
    // For outer edges at 10 and 80 the module is 10, so the inner ones are expected at 20, 30, 60
    // and 70, each less than 6 away, with directions that alternate from the first edge on.
    const double expected = first.position + kInnerPlaces[i] * module;
    const BandEdge* inner = FindNearestEdge(edges.subspan(i + 1, edges.size() - 5), expected,
                                            0.6 * module, (i % 2 == 0) != first.rising);
    if (!inner) return {};
    error += std::abs(inner->position - expected);
    // The bound comes from the best section so far, so most of the work on a worse one is cut
    // short; on a tie the earlier section stays.
    if (error >= leastError) return {};
    places[i] = inner->position;
    section.score += int32_t(inner->strength);
    section.contrast = std::min(section.contrast, int32_t(inner->strength));
  }
  constexpr double kLeastModule = 2.75;  // pixels; in smaller ones the edges lie less exactly
  if (module > kLeastModule) {
    // Edges of one direction lie as far apart however far the ink has spread. But the edges on
    // either side of a thin line measure too far from each other, which lengthens the first of
    // these spans where the light ring is thin, and shortens the second where the dark one is.
    // In a light pattern, light and dark change places.
    constexpr double kThin = 0.95;  // of the dark ring
    const double longer = places[3] - first.position + last.position - places[0];  // 12 modules
    const double shorter = places[2] - places[0] + places[3] - places[1];          // 8 modules
    const double dark = places[0] - first.position + last.position - places[3];
    const double light = places[1] - places[0] + places[3] - places[2];
    // Example: a dark pattern of module 10 whose ink has spread by 1 on each side has edges at -1,
    // 11, 19, 51, 59 and 71. Light is 16 and dark 24, so the shorter spans count: 80 / 8 = 10. The
    // module over the whole width is 72 / 7, which makes the growth 1 - 70 / 72, about 0.028. It
    // is negative where the pattern's own colour has shrunk.
    const double ringModule = light < kThin * dark ? shorter / 8 : longer / 12;
    section.growth = float(1 - ringModule / module);
  }
  // Lowered only on success, so a rejected section leaves the bound as it was.
  leastError = error;
  return section;
}

// The best section that begins at one of the first `starts` edges.
std::optional<Section> FindFinderOnEdges(Edges edges, bool startsRising, size_t starts) {
  std::optional<Section> best;
  double leastError = kTop<double>;
  for (size_t first = 0; first < starts && first + 5 < edges.size(); ++first) {
    if (edges[first].rising != startsRising) continue;
    // The last edge has to run opposite to the first, with at least four between them. As the
    // bound falls with each match, a later match is always the better one.
    for (size_t last = edges.size() - 1; last >= first + 5; --last) {
      if (edges[last].rising == startsRising) continue;
      if (const auto section = MatchSection(edges.subspan(first, last - first + 1), leastError))
        best = section;
    }
  }
  return best;
}

// For a convex outline whose corners go round so that the inside has a positive cross product with
// each side; the other way round, inner points fail. Points on a side count as inside, and an
// empty outline contains nothing.
bool IsInside(std::span<const PointFloat> outline, PointFloat point) {
  for (size_t i = 0; i < outline.size(); ++i) {
    const PointFloat side = outline[(i + 1) % outline.size()] - outline[i];
    if (Cross(ToDouble(side), ToDouble(point - outline[i])) < 0) return false;
  }
  return !outline.empty();
}

// Not symmetric: the tolerances come from the size of `first`. Angles are compared up to quarter
// turns, since a square pattern looks the same after one.
bool IsSameFinder(const QRFinderCandidate& first, const QRFinderCandidate& other) {
  const PointFloat apart = other.centre - first.centre;
  const auto isNear = [](float size, float model) {
    return size >= 0.9f * model && size <= 1.1f * model;
  };
  // The root of twice the width: 5 pixels for a pattern of 14, and 20 for one of 200.
  return apart.x * apart.x + apart.y * apart.y <= 2 * first.width &&
         isNear(other.width, first.width) && isNear(other.height, first.height) &&
         std::abs(WithoutQuarterTurns(other.angle - first.angle)) < kAngleTolerance;
}

// Each with the later ones that are the same.
FinderList MergeFinderCandidates(const FinderList& candidates) {
  const auto heightOf = [&](size_t i) { return candidates[i].centre.y; };
  // Sorted by height, so that each candidate is compared only with those in a narrow band of rows
  // and not with the whole list.
  std::vector<size_t> byHeight(candidates.size()), same;
  std::iota(byHeight.begin(), byHeight.end(), size_t{0});
  std::ranges::sort(byHeight, {}, heightOf);

  FinderList merged;
  std::vector<bool> isMerged(candidates.size());
  for (size_t i = 0; i < candidates.size(); ++i) {
    if (isMerged[i]) continue;
    const QRFinderCandidate& first = candidates[i];
    // One pixel more than the distance allowed, so that rounding at the ends of the range cannot
    // hide a candidate. IsSameFinder still decides.
    const float reach = std::sqrt(2 * first.width) + 1;  // see IsSameFinder
    same.clear();
    for (auto near = std::ranges::lower_bound(byHeight, first.centre.y - reach, {}, heightOf);
         near != byHeight.end() && heightOf(*near) <= first.centre.y + reach; ++near) {
      if (*near > i && !isMerged[*near] && IsSameFinder(first, candidates[*near]))
        same.push_back(*near);
    }
    std::ranges::sort(same);  // the order decides the last bit of the sums

    // Comparisons go to `first` and not to this running mean, so a chain of near neighbours cannot
    // drift away. Score and polarity stay those of the first.
    QRFinderCandidate& mean = merged.emplace_back(first);
    for (const size_t k : same) {
      const QRFinderCandidate& other = candidates[k];
      isMerged[k] = true;
      mean.centre = mean.centre + other.centre;
      mean.width += other.width;
      mean.height += other.height;
      mean.growth += other.growth;
      // Turns the other angle to the nearest equivalent before adding it. With 0.1 and 1.65, the
      // second counts as about 0.079; a plain mean would give 0.875, a direction that neither
      // pattern has.
      mean.angle += first.angle + WithoutQuarterTurns(other.angle - first.angle);
      mean.contrast = std::min(mean.contrast, other.contrast);
    }
    const auto count = float(same.size() + 1);
    mean.centre = mean.centre / count;
    mean.width /= count, mean.height /= count, mean.angle /= count, mean.growth /= count;
  }
  return merged;
}

// Fits the sides of finder patterns.
class FinderFit {
 public:
  FinderFit(const BandImage& image, uint32_t threshold)
      : search_(image, nullptr, MakeFineSearch(OVRA_POLARITY_ALL, threshold)) {}

  // On failure the score, and perhaps some corners, have already changed, so the caller has to
  // drop the finder.
  bool Refine(QRFinderCandidate& finder) {
    constexpr float kMaxDeviation = 20;
    const PointFloat right{std::cos(finder.angle), std::sin(finder.angle)}, down{-right.y, right.x};
    const float wide = finder.width / kFinderModules, high = finder.height / kFinderModules;
    search_.polarity = OutwardEdges(finder.polarity);
    // The sides go left, top, right, bottom, so that each meets the next in a corner and the
    // corners run round from the top left. They are fitted with the old centre and size, which are
    // replaced only afterwards.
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
    // Costs as much as the strongest edge that an 8-bit contrast could add.
    constexpr int32_t kMissingEdgePenalty = 255;
    search_.width = OddWidth(moduleAlong);
    const auto probe = [&](float modules) {
      // Starts 2.5 modules from the centre and runs for 2, so the outer edge, expected at 3.5,
      // lies in the middle. Without an edge, that expected place stands in for it and the score
      // pays.
      const PointFloat start =
          finder.centre + modules * moduleAlong * along + 2.5f * moduleOutward * outward;
      const Edges edges = search_.FindEdges(start, outward, std::trunc(2 * moduleOutward));
      if (edges.empty()) {
        finder.score -= kMissingEdgePenalty;
        return start + moduleOutward * outward;
      }
      const BandEdge& strongest = *std::ranges::max_element(edges, {}, &BandEdge::strength);
      finder.score += int32_t(strongest.strength);
      return strongest.point;
    };
    // Two points, two modules to either side of the middle, define the line of the side.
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
      // Half a module inside the side, at most 2 pixels, and 3 pixels away from both corners, so
      // that the walk stays within the ring and clear of the crossing sides. A pattern 21 pixels
      // high gives 21 / 14 = 1.5 pixels. Whatever edge is met there is a break in the ring and
      // lowers the score by its strength.
      const PointFloat start =
          corners[from] + 3 * along +
          std::min(2.f, extent / 14) * UnitDirection(corners[from], corners[opposite]);
      const float length = std::max(1.f, std::trunc(SegmentLength(corners[from], corners[to]) - 6));
      for (const BandEdge& edge : search_.FindEdges(start, along, length))
        finder.score = int32_t(finder.score - edge.strength);
    };
    walk(0, 1, 3, finder.height);
    walk(3, 2, 0, finder.height);
    walk(2, 1, 3, finder.width);
    walk(3, 0, 2, finder.width);
  }

  BandSearch search_;
};

// Those whose sides fit, in the same order.
FinderList RefineFinders(const BandImage& image, uint32_t threshold, FinderList finders) {
  constexpr size_t kCost = 30'000;  // of a small pattern: as many bytes could be moved meanwhile
  const int count = int(finders.size());
  // Not vector<bool>, which packs its elements into shared words: the parts below write their
  // entries at the same time.
  std::vector<char> fits(count);
  FinderFit fit(image, threshold);
  // The first that fits changes the search for all after it.
  int next = 0;
  for (bool anyFits = false; next < count && !anyFits; ++next)
    fits[next] = anyFits = fit.Refine(finders[next]);
  // Each part copies the fit after it has settled into its later state, so the results do not
  // depend on how the candidates are divided. Indices count from `next`, where the serial loop
  // stopped.
  ParallelRowsIn([&] { return fit; }, count - next, kCost,
                 [&](FinderFit& own, int begin, int end) {
                   for (int i = next + begin; i < next + end; ++i) fits[i] = own.Refine(finders[i]);
                 });
  FinderList fitting;
  for (int i = 0; i < count; ++i) {
    if (fits[i]) fitting.push_back(finders[i]);
  }
  return fitting;
}

void KeepBestInOrder(FinderList& finders) {
  // A selection sort that stops after the places to be kept: each pass brings the highest
  // remaining score forward, so the result is in falling order of score.
  const size_t count = std::min(finders.size(), kMostFinders);
  for (size_t place = 0; place < count; ++place) {
    for (QRFinderCandidate& later : std::span(finders).subspan(place + 1)) {
      if (later.score > finders[place].score) std::swap(later, finders[place]);
    }
  }
  finders.resize(count);
}

}  // namespace

// The coarse pass. Each part of the parallel loop owns one, as its search keeps state between
// calls.
class FinderSearch::LineScan {
 public:
  explicit LineScan(const FinderSearch& owner)
      : polarity_(owner.options_.polarity),
        search_(owner.image_, owner.roi_,
                MakeCodeEdgeSearch(OVRA_IMAGE_U8, OVRA_POLARITY_ALL, kScanWidth,
                                   float(owner.options_.edgeThreshold))) {}

  std::vector<Crossing> Scan(PointFloat start, float length) {
    std::vector<Crossing> crossings;
    const Edges edges = search_.FindEdges(start, ScanLines::kDirection, length);
    for (size_t i = 0; i + 2 < edges.size(); ++i) {
      // Nothing lies before the first edge of a line, which counts as unlimited free space.
      const float space = i > 0 ? edges[i].point.x - edges[i - 1].point.x : INFINITY;
      // Dark patterns (0) begin with a fall, light ones (1) with a rise; OVRA_CODE_AUTO is neither.
      if (polarity_ != !edges[i].rising) AddCrossing(edges.subspan(i), space, crossings);
    }
    return crossings;
  }

 private:
  // The first three may be the sides of the outer ring and of the gap inside it.
  static void AddCrossing(Edges edges, float spaceBefore, std::vector<Crossing>& crossings) {
    const float ring = edges[1].point.x - edges[0].point.x;
    const float gap = edges[2].point.x - edges[1].point.x;
    // A ring of 6 and a gap of 4 pass with a ratio of 1.5 and give a module of 5. The wide range
    // allows for spread ink and slanted crossings; the gap is tested first, as it divides.
    if (!(gap > 0 && ring / gap > 0.3f && ring / gap < 3.1f)) return;
    const float module = (ring + gap) / 2;
    const double contrast = std::min({edges[0].strength, edges[1].strength, edges[2].strength});
    // The trace gets as many steps of two rows as the module has whole pixels, so it covers about
    // two modules of the side. A module below one pixel gives 0 steps, which TraceEdges does not
    // follow.
    crossings.push_back({{edges[0].point, edges[0].rising, int(module)},
                         module,
                         int32_t(contrast),
                         spaceBefore > 3 * module && IsLikely(edges, module)});
  }

  // Widths of 1, 1, 3, 1, 1 modules, each within 0.4. This only feeds LikelyPolarity; Find also
  // tries crossings that fail here.
  static bool IsLikely(Edges edges, float module) {
    constexpr int kModules[] = {1, 1, 3, 1, 1};
    if (edges.size() <= std::size(kModules)) return false;
    for (size_t i = 0; i < std::size(kModules); ++i) {
      const float width = (edges[i + 1].point.x - edges[i].point.x) / module;
      if (std::abs(width - float(kModules[i])) > 0.4f) return false;
    }
    return true;
  }

  int32_t polarity_;
  BandSearch search_;
};

// The fine pass over one line at a time, since TraceEdges needs starts that share a row. Traces
// and crossings correspond by index.
class FinderSearch::PatternCheck {
 public:
  explicit PatternCheck(const FinderSearch& owner)
      : options_(owner.options_),
        search_(owner.image_, owner.roi_,
                MakeFineSearch(OVRA_POLARITY_ALL, options_.edgeThreshold)) {}

  // The patterns at these edges of a line, in its order.
  FinderList Check(std::span<const Crossing> crossings) {
    traces_.clear();
    for (const Crossing& crossing : crossings) traces_.push_back(crossing.trace);
    // Set for each line, because the cross checks of the line before leave another width behind,
    // and TraceEdges needs 1.
    search_.width = 1;
    TraceEdges(search_, traces_);

    FinderList finders;
    for (size_t i = 0; i < traces_.size(); ++i) {
      if (!traces_[i].isComplete) continue;
      if (const auto finder = ConfirmFinderCandidate(crossings[i], traces_[i]))
        finders.push_back(*finder);
    }
    return finders;
  }

 private:
  std::optional<QRFinderCandidate> ConfirmFinderCandidate(const Crossing& crossing,
                                                          const EdgeTrace& trace) {
    auto finder = CrossCheckFinder(trace, crossing.module);
    if (!finder || !HasPlausibleSize(*finder)) return {};
    // The weakest edge on the whole way counts: both sections, the end of the trace and the three
    // edges of the scan line.
    finder->contrast =
        std::min({finder->contrast, int32_t(trace.strength), crossing.contrast, 255});
    return finder;
  }

  // Looks for a section at right angles to the traced edge, and for another one along it.
  std::optional<QRFinderCandidate> CrossCheckFinder(const EdgeTrace& trace, float module) {
    const PointFloat along = UnitDirection(trace.start, trace.end);
    // The sign makes x positive whether the trace went up or down: along (0, -1) and (0, 1) both
    // give (1, 0). The traced edge is thus taken as the left side of the pattern.
    const PointFloat inward = std::copysign(1.f, along.y) * PointFloat{along.y, -along.x};
    search_.polarity = OVRA_POLARITY_ALL;
    // Steps back from the edge by half a module, at most 2 pixels, so that the search meets the
    // edge itself first. With one start allowed, a section must begin at that first edge.
    const PointFloat outside =
        MidpointF32(trace.start, trace.end) - std::min(2.f, module / 2) * inward;
    search_.width = OddWidth(SegmentLength(trace.start, trace.end));
    const auto first = FindFinderOnEdges(
        search_.FindEdges(outside, inward, 6 + std::trunc(7 * module)), trace.rising, /*starts=*/1);
    if (!first) return {};

    const PointFloat across{inward.y, -inward.x};
    search_.width = OddWidth(first->moduleSize);
    // From 5.5 modules before the centre over 12 modules, which leaves 2 before the pattern and 3
    // after it. Neighbouring modules may add edges there, so each edge is tried as a start.
    const Edges edges = search_.FindEdges(first->centre - 5.5f * first->moduleSize * across, across,
                                          std::trunc(12 * first->moduleSize));
    const auto second = FindFinderOnEdges(edges, trace.rising, edges.size());
    if (!second) return {};
    // The second section runs through the centre of the first, so its own centre is right in both
    // directions.
    return QRFinderCandidate{second->centre,
                             kFinderModules * first->moduleSize,
                             kFinderModules * second->moduleSize,
                             std::atan2(inward.y, inward.x),
                             trace.rising,
                             std::min(first->contrast, second->contrast),
                             first->score + second->score,
                             (first->growth + second->growth) / 2};
  }

  // Loose limits: least and greatest module sizes of 3 and 10 admit sides from 6 to 140 pixels.
  bool HasPlausibleSize(const QRFinderCandidate& finder) const {
    const float aspect = finder.width / finder.height;
    return std::min(finder.width, finder.height) >= 2 * float(options_.minModuleSize) &&
           std::max(finder.width, finder.height) <= 14 * float(options_.maxModuleSize) &&
           aspect >= 0.6f && aspect <= 1.33f;
  }

  // Has to stay before search_, whose initialiser reads it; members are initialised in the order
  // of declaration.
  const FinderOptions& options_;
  BandSearch search_;
  std::vector<EdgeTrace> traces_;
};

// On all cores. Each part gets its own Scan(*this), and calls run(scan, line).
template <class Scan>
void FinderSearch::ForEachLine(auto run) const {
  constexpr size_t kCostPerPixel = 100;  // as many bytes could be moved meanwhile
  // Lines across finder patterns take several times as long as others, and lie together.
  constexpr size_t kPartsPerCore = 16;
  const size_t count = lines_.starts.size();
  // Each call of `run` writes only the entry of its own line, so the parts need no lock.
  const auto runPart = [&](size_t begin, size_t end) {
    Scan scan(*this);
    for (size_t line = begin; line < end; ++line) run(scan, line);
  };
  // A negative length must not reach the conversion, which is undefined for it.
  const size_t cost = kCostPerPixel * size_t(std::max(lines_.length, 0.f));
  if (IsWorthSpreading(int(count), cost)) {
    ThrowIfError(ParallelFor(count, runPart, kPartsPerCore));
  } else {
    runPart(0, count);
  }
}

// Three times the least module is computed in 64 bits and saturated, as it can exceed 32 bits.
FinderSearch::FinderSearch(const BandImage& image, const ROI_struct* roi,
                           const FinderOptions& options)
    : image_(image),
      roi_(roi),
      options_(options),
      lines_(PlanScanLines(image.image(), roi,
                           Saturate<uint32_t>(uint64_t{3} * options.minModuleSize))),
      crossings_(lines_.starts.size()) {
  ForEachLine<LineScan>([&](LineScan& scan, size_t line) {
    crossings_[line] = scan.Scan(lines_.starts[line], lines_.length);
  });
}

// A dark pattern weighs twice as much as a light one, and a tie means dark: 5 light against 2 dark
// gives 5 - 4 = 1 and so light, but 4 against 2 gives 0 and so dark.
int32_t FinderSearch::LikelyPolarity() const {
  int balance = 0;
  for (const std::vector<Crossing>& onLine : crossings_) {
    for (const Crossing& crossing : onLine)
      balance += crossing.isLikely ? (crossing.trace.rising ? 1 : -2) : 0;
  }
  return balance > 0 ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
}

FinderList FinderSearch::Find(int32_t polarity, std::span<const PointFloat> covered) const {
  // One list for each line, joined in line order below, so that the outcome of merging does not
  // depend on which part finishes first.
  std::vector<FinderList> found(crossings_.size());
  ForEachLine<PatternCheck>([&](PatternCheck& check, size_t line) {
    std::vector<Crossing> crossings;
    std::ranges::copy_if(crossings_[line], std::back_inserter(crossings), [&](const Crossing& it) {
      return it.trace.rising == (polarity != 0) && !IsInside(covered, it.trace.start);
    });
    if (!crossings.empty()) found[line] = check.Check(crossings);
  });
  FinderList finders;
  for (const FinderList& onLine : found)
    finders.insert(finders.end(), onLine.begin(), onLine.end());
  // Merging comes first, so that a pattern crossed by several lines is fitted only once.
  finders = RefineFinders(image_, options_.edgeThreshold, MergeFinderCandidates(finders));
  KeepBestInOrder(finders);
  return finders;
}

EdgeSearch MakeFineSearch(uint32_t edgePolarity, uint32_t threshold) {
  EdgeSearch search = MakeCodeEdgeSearch(OVRA_IMAGE_U8, edgePolarity, 1, float(threshold));
  search.interpolation = kBilinear;
  search.noProfile = true;
  return search;
}

// The remainder is taken to the nearest multiple, so the result lies within an eighth of a turn of
// 0: 1.6 becomes about 0.029.
float WithoutQuarterTurns(float angle) {
  return std::remainder(angle, std::numbers::pi_v<float> / 2);
}

std::optional<PointFloat> SquareCorner(const LineFloat& first, const LineFloat& second,
                                       float maxDeviation) {
  const auto [point, angle] = IntersectLines(first, second);
  // The angle is in degrees, and its sign does not matter: a deviation of 20 admits 70 to 110.
  // Lines that meet in no finite point give nothing.
  if (std::abs(std::abs(angle) - 90) <= maxDeviation && IsFinitePoint(point)) return point;
  return {};
}

}  // namespace qr
