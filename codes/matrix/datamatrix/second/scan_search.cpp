// From the edges on scan lines to first sides, which are tried on all cores.

#include <immintrin.h>

#include <map>
#include <memory>
#include <mutex>
#include <variant>

#include "codes/matrix/datamatrix/second/stages.h"
#include "frame/parallel.h"

namespace {

// A piece of a straight edge.
struct SideCandidate {
  LineFloat line;  // from its lower end upwards
  uint32_t strength;
};

class FirstSideFinder {
 public:
  explicit FirstSideFinder(const DataMatrixReadState& state)
      : state_(state),
        scan_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL,
                                 state.search.searchVectorWidth,
                                 float(state.search.edgeThreshold))),
        along_(scan_.settings()),
        across_(scan_.settings()) {
    across_.interpolation = kBilinear;
    reach_ = float(std::max(7, state.minSize / 4));
    if (!state.square && IsStanding(state))
      reach_ = std::trunc(reach_ * Elongation(state, kLeastElongation));
    length_ = state.search.rotationMode == 0 ? 2 * reach_ : std::trunc(0.2f * reach_ + 20);
  }

  // Those on a scan line, the strongest first.
  std::vector<EdgeRecord> FindEdges(PointFloat start, float length) {
    FindEdgesAlong(scan_, state_.image, start, ScanLines::kDirection, length, state_.roi);
    EdgeSearch::SortEdgesByStrengthFrom(scan_.edges);
    return scan_.edges;
  }

  // Follows such an edge to parallel lines above and below it, and beyond.
  std::vector<FirstSide> FindSidesAt(const EdgeRecord& seed) {
    std::vector<FirstSide> sides;
    for (const auto& [line, strength] : FindSideCandidates(seed)) {
      const PointFloat down = UnitDirection(line.end, line.start);
      const PointFloat onwards{down.y, -down.x};
      for (const bool ahead : {true, false}) {
        const int32_t polarity =
            seed.rising == ahead ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
        const int32_t wanted = state_.given.polarity;
        if (wanted == OVRA_CODE_AUTO || wanted == polarity)
          sides.push_back({line, strength, ahead ? onwards : -onwards, polarity});
      }
    }
    return sides;
  }

 private:
  std::vector<SideCandidate> FindSideCandidates(const EdgeRecord& seed) {
    along_.polarity = across_.polarity = seed.rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
    std::vector<SideCandidate> candidates;
    for (const bool below : {true, false}) {
      const PointFloat start =
          seed.point + PointFloat{-std::trunc(length_ / 2), below ? reach_ : -reach_};
      for (const EdgeRecord& edge : FindEdgesAlong(along_, state_.image, start,
                                                   ScanLines::kDirection, length_, state_.roi)) {
        AddCandidates(seed, edge, below, candidates);
      }
    }
    return candidates;
  }

  void AddCandidates(const EdgeRecord& seed, const EdgeRecord& edge, bool alsoBack,
                     std::vector<SideCandidate>& candidates) {
    const float distance = SegmentLength(seed.point, edge.point);
    const PointFloat forward = UnitDirection(seed.point, edge.point);
    const PointFloat normal =
        forward.y < 0 ? PointFloat{-forward.y, forward.x} : PointFloat{forward.y, -forward.x};
    across_.width = Saturate<uint32_t>(distance) | 1;
    const auto firstEdgeAt = [&](PointFloat point) {
      const auto& edges =
          FindEdgesAlong(across_, state_.image, point - 5 * normal, normal, 10, state_.roi);
      return edges.empty() ? std::nullopt : std::optional(edges.front());
    };
    const auto add = [&](PointFloat from, float lengths) {
      const auto a = firstEdgeAt(from);
      const auto b = a ? firstEdgeAt(from + lengths * distance * forward) : a;
      if (!b) return;
      candidates.push_back(
          {a->point.y > b->point.y ? LineFloat{a->point, b->point} : LineFloat{b->point, a->point},
           std::min(
               {WholeStrength(seed), WholeStrength(edge), WholeStrength(*a), WholeStrength(*b)})});
    };
    add(MidpointF32(seed.point, edge.point), 1.5f);
    if (alsoBack) add(edge.point, -2);
  }

  const DataMatrixReadState& state_;
  EdgeSearch scan_, along_, across_;
  float reach_, length_;
};

// The ranks are tried in three windows: the first two line after line, the last once all lines have
// been through both.
constexpr RankWindow kWindows[] = {{0, 2}, {2, 5}, {5, 100}};

// A place in the order of the search.
struct Place {
  bool isLastWindow = false;
  size_t line = 0, window = 0;
  size_t edge = 0, side = 0;  // from 1; 0 stands before the first

  Place InWindow(size_t other) const {
    return {other + 1 == std::size(kWindows), line, other, edge, side};
  }
  auto operator<=>(const Place&) const = default;
};

// Tries first sides on all cores, with the outcome of trying one after the other: the first that
// leads to a symbol counts, and so do the attempts up to there.
//
// The search is a list of steps in order. Each thread takes the first that is left, and what
// follows from it comes into the list at a later place. A thread that finds none left leaves: those
// at work go on with what follows from their own.
class ScanSearch {
 public:
  explicit ScanSearch(DataMatrixReadState& state)
      : state_(state),
        lines_(PlanScanLines(state.image, state.roi, state.minSize)),
        attemptsLeft_(state.search.maxIterations - state.attempts) {
    for (size_t line = 0; line < lines_.starts.size(); ++line)
      steps_.try_emplace({.line = line}, ScanLine{lines_.starts[line]});
    // Half of all clean symbols are found at the strongest edge of the first line.
    steps_.try_emplace({.edge = 1, .side = kHighest<size_t>}, PairPixels{});
  }

  void Run() {
    // Most symbols that are found at once are found by then, before other cores could help.
    const GRImage_struct* const image = state_.image;
    const size_t stepsAlone = IsWorthSpreading(image->height, image->width) ? 4 : 6;
    if (TakeSteps(stepsAlone)) {
      ThrowIfError(
          ParallelFor(GetNumCores(), [&](size_t, size_t) { TakeSteps(kHighest<size_t>); }));
    }
    Conclude();
  }

 private:
  // What there is to do in a step.
  struct PairPixels {};
  struct ScanLine {
    PointFloat start;
  };
  using Edges = std::vector<EdgeRecord>;  // on a scan line

  struct Outcome {
    bool EndsSearch() const { return result || status != kSuccess; }

    uint32_t attempts = 0;
    Status status = kSuccess;
    std::unique_ptr<DataMatrixAttempt> result{};
  };
  struct Step {
    std::variant<PairPixels, ScanLine, Edges, FirstSide> work;
    std::optional<Outcome> outcome{};  // once it has ended
    bool isTaken = false;
    std::atomic<uint32_t> limit = 0;  // of its attempts; falls as those before it become known
  };
  using Steps = std::map<Place, Step>;

  // A step may take a few microseconds, and others hold the lock for less than one. To sleep at
  // once would take longer than both.
  static void LockSoon(std::unique_lock<std::mutex>& lock) {
    constexpr int kMostTries = 100;  // some 3 microseconds
    for (int i = 0; i < kMostTries && !lock.try_lock(); ++i) _mm_pause();
    if (!lock.owns_lock()) lock.lock();
  }

  // Returns whether any are left.
  bool TakeSteps(size_t most) {
    FirstSideFinder finder(state_);
    std::unique_lock lock(mutex_);
    while (Steps::value_type* const next = NextStep()) {
      if (most-- == 0) return true;
      auto& [place, step] = *next;
      step.isTaken = true;
      lock.unlock();
      Outcome outcome;
      Steps following;
      outcome.status = StatusOf([&] {
        if (const auto* line = std::get_if<ScanLine>(&step.work)) {
          outcome.attempts = 1;
          following = StepsAt(finder.FindEdges(line->start, lines_.length), place);
        } else if (const auto* edges = std::get_if<Edges>(&step.work)) {
          following = SidesAt(finder, *edges, place);
        } else if (const auto* side = std::get_if<FirstSide>(&step.work)) {
          following = Try(*side, place, step.limit, outcome);
        } else {
          (void)StatusOf([&] { MakePairs(); });  // without them the search only takes longer
        }
      });
      LockSoon(lock);
      step.outcome = std::move(outcome);
      steps_.merge(following);
    }
    return false;
  }

  // They follow the edges on a scan line.
  static Steps StepsAt(const Edges& edges, Place place) {
    Steps steps;
    for (size_t window = 1; window < std::size(kWindows); ++window)
      AddAttempt(place.InWindow(window), steps);
    // In a cluttered image most edges lead to nothing, within a few microseconds.
    constexpr size_t kMostTogether = 16;
    for (size_t first = 0, count; first < edges.size(); first += count) {
      count = std::min({first + 1, kMostTogether, edges.size() - first});
      place.edge = first + 1;
      steps.try_emplace(place, Edges(&edges[first], &edges[first] + count));
    }
    return steps;
  }

  static Steps SidesAt(FirstSideFinder& finder, const Edges& edges, Place place) {
    Steps steps;
    for (const EdgeRecord& edge : edges) {
      place.side = 0;
      for (const FirstSide& side : finder.FindSidesAt(edge)) {
        ++place.side;
        steps.try_emplace(place, side);
      }
      ++place.edge;
    }
    return steps;
  }

  // Returns what is left for the later windows.
  Steps Try(const FirstSide& side, const Place& place, const std::atomic<uint32_t>& limit,
            Outcome& outcome) const {
    DataMatrixReadState state(state_);
    state.attempts = 0;
    state.pairs = readyPairs_;
    const bool isSpent = LocateDataMatrixFromSide(state, side, kWindows[place.window], limit);
    outcome.attempts = state.attempts;
    if (state.found) outcome.result = std::make_unique<DataMatrixAttempt>(std::move(state.result));

    Steps steps;
    for (size_t window = place.window + 1; window < std::size(kWindows); ++window) {
      if (!isSpent) {
        steps.try_emplace(place.InWindow(window), side);
        break;
      }
      AddAttempt(place.InWindow(window), steps);
    }
    return steps;
  }

  // A scan line and a side count in each window, even where nothing is left to do.
  static void AddAttempt(const Place& place, Steps& steps) {
    steps.try_emplace(place, PairPixels{}, Outcome{.attempts = 1});
  }

  void MakePairs() {
    const GRImage_struct* const image = state_.image;
    if (image->type == OVRA_IMAGE_U8 && PixelPairs::Fit(PixelsOf<PixelU8>(image)))
      readyPairs_ = &pairs_.emplace(PixelsOf<PixelU8>(image));
  }

  // The first that nobody has taken, or null.
  Steps::value_type* NextStep() {
    for (auto first = steps_.begin();
         first != steps_.end() && first->second.outcome && !first->second.outcome->EndsSearch();
         first = steps_.erase(first)) {
      attemptsLeft_ -= std::min(attemptsLeft_, first->second.outcome->attempts);
    }
    uint32_t left = attemptsLeft_;
    for (auto& entry : steps_) {
      Step& step = entry.second;
      step.limit.store(left, std::memory_order_relaxed);
      if (step.outcome) {
        left = step.outcome->EndsSearch() ? 0 : left - std::min(left, step.outcome->attempts);
      } else if (!step.isTaken && left > 0) {
        return &entry;
      }
    }
    return nullptr;
  }

  void Conclude() {
    if (attemptsLeft_ > 0 && !steps_.empty()) {
      Outcome& last = *steps_.begin()->second.outcome;
      // It may have gone on for too long while the attempts before it were not known.
      if (last.attempts <= attemptsLeft_) {
        ThrowIfError(last.status);
        state_.found = true;
        state_.result = std::move(*last.result);
      }
      attemptsLeft_ -= std::min(attemptsLeft_, last.attempts);
    }
    state_.attempts = state_.search.maxIterations - attemptsLeft_;
  }

  DataMatrixReadState& state_;
  const ScanLines lines_;
  std::optional<PixelPairs> pairs_;
  std::atomic<const PixelPairs*> readyPairs_ = nullptr;

  std::mutex mutex_;       // for all that follows
  Steps steps_;            // from the first that has not ended, or ends the search
  uint32_t attemptsLeft_;  // for these
};

}  // namespace

void LocateByScanLines(DataMatrixReadState& state) {
  if (state.MayGoOn()) ScanSearch(state).Run();
}
