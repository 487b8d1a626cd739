// From the edges on scan lines to first sides, which are tried on all cores.

#include <deque>
#include <mutex>

#include "codes/matrix/datamatrix/second/stages.h"
#include "frame/parallel.h"

namespace {

// A piece of a straight edge.
struct SideCandidate {
  LineFloat line;  // from its lower end upwards
  uint32_t strength;
};

// Follows the edge at a seed to parallel lines above and below it, and beyond.
class SideCandidateFinder {
 public:
  SideCandidateFinder(const DataMatrixReadState& state, const EdgeSearchSettings& scan)
      : state_(state), along_(scan), across_(scan) {
    across_.interpolation = kBilinear;
    reach_ = float(std::max(7, state.minSize / 4));
    if (!state.square && IsStanding(state))
      reach_ = std::trunc(reach_ * Elongation(state, kLeastElongation));
    length_ = state.search.rotationMode == 0 ? 2 * reach_ : std::trunc(0.2f * reach_ + 20);
  }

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

 private:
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
  EdgeSearch along_, across_;
  float reach_, length_;
};

// Lists the first sides in the order of the search: sweep after sweep of the scan lines, and edge
// after edge on each of them.
class FirstSides {
 public:
  explicit FirstSides(const DataMatrixReadState& state)
      : state_(state),
        lines_(PlanScanLines(state.image, state.roi, state.minSize)),
        sides_(lines_.starts.size()),
        scan_(MakeCodeEdgeSearch(state.image->type, OVRA_POLARITY_ALL,
                                 state.search.searchVectorWidth,
                                 float(state.search.edgeThreshold))),
        finder_(state, scan_.settings()) {
    for (size_t line = 0; line < sides_.size(); ++line) {
      plan_.push_back({line, {0, 2}});
      plan_.push_back({line, {2, 5}});
    }
    for (size_t line = 0; line < sides_.size(); ++line) plan_.push_back({line, {5, 100}});
  }

  size_t sweeps() const { return sweeps_; }  // begun so far
  bool AtEnd() const { return edge_ == scan_.edges.size() && sweeps_ == plan_.size(); }

  // The sides at the next edge in the first sweep of a line, and all at once in later ones. There
  // may be none.
  std::vector<FirstSide> Next() {
    if (edge_ < scan_.edges.size()) return SidesAt(scan_.edges[edge_++]);
    const auto [line, ranks] = plan_[sweeps_++];
    if (ranks.tried == 0) {
      FindEdgesAlong(scan_, state_.image, lines_.starts[line], ScanLines::kDirection, lines_.length,
                     state_.roi);
      EdgeSearch::SortEdgesByStrengthFrom(scan_.edges);
      edge_ = 0;
      return {};
    }
    for (FirstSide& side : sides_[line]) side.ranks = ranks, side.number = listed_++;
    return sides_[line];
  }

 private:
  struct Sweep {
    size_t line;
    RankWindow ranks;
  };

  std::vector<FirstSide> SidesAt(const EdgeRecord& seed) {
    const auto [scanLine, ranks] = plan_[sweeps_ - 1];
    std::vector<FirstSide> sides;
    for (const auto& [line, strength] : finder_.FindSideCandidates(seed)) {
      const PointFloat down = UnitDirection(line.end, line.start);
      const PointFloat onwards{down.y, -down.x};
      for (const bool ahead : {true, false}) {
        const int32_t polarity =
            seed.rising == ahead ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
        const int32_t wanted = state_.given.polarity;
        if (wanted != OVRA_CODE_AUTO && wanted != polarity) continue;
        const size_t number = listed_++;
        sides.push_back(
            {line, strength, ahead ? onwards : -onwards, polarity, ranks, number, number});
      }
    }
    sides_[scanLine].insert(sides_[scanLine].end(), sides.begin(), sides.end());
    return sides;
  }

  const DataMatrixReadState& state_;
  const ScanLines lines_;
  std::vector<std::vector<FirstSide>> sides_;  // of each line, as far as they are listed
  std::vector<Sweep> plan_;
  EdgeSearch scan_;
  SideCandidateFinder finder_;
  size_t sweeps_ = 0, edge_ = 0, listed_ = 0;
};

// Tries first sides on all cores, with the outcome of trying one after the other: the first that
// leads to a symbol counts, and so do the attempts up to there.
class ScanSearch {
 public:
  explicit ScanSearch(DataMatrixReadState& state) : state_(state), sides_(state) {}

  void Run() {
    // Half of all clean symbols are found by then, before other cores could help.
    constexpr size_t kTriedAlone = 8;
    TrySides(kTriedAlone);
    if (MayGoOn()) {
      const GRImage_struct* const image = state_.image;
      if (image->type == OVRA_IMAGE_U8 && PixelPairs::Fit(PixelsOf<PixelU8>(image)))
        state_.pairs = std::make_shared<PixelPairs>(PixelsOf<PixelU8>(image));
      ThrowIfError(ParallelFor(GetNumCores(), WorkClass::kGeneral,
                               [&](size_t, size_t) { TrySides(kHighest<size_t>); }));
    }
    Conclude();
  }

 private:
  struct Trial {
    FirstSide side;
    size_t sweeps;                // begun before it
    uint32_t attemptsBefore = 0;  // no more than there truly are
    uint32_t attempts = 0;        // its own: at least 1, once it has ended
    bool isSpent = false;         // later sweeps would try nothing from this side
    Status status = kSuccess;
    std::optional<DataMatrixAttempt> result{};
  };

  // Each thread has a state of its own.
  void TrySides(size_t most) {
    DataMatrixReadState state(state_);
    std::unique_lock lock(mutex_);
    for (size_t i = 0; i < most; ++i) {
      Trial* const trial = Begin();
      if (!trial) return;
      lock.unlock();
      state.attempts = trial->attemptsBefore;
      trial->status =
          StatusOf([&] { trial->isSpent = LocateDataMatrixFromSide(state, trial->side, last_); });
      if (state.found) trial->result = std::move(state.result);
      lock.lock();
      End(*trial, state.attempts - trial->attemptsBefore);
    }
  }

  // The attempts that are known to go before the next trial.
  uint64_t CountedAttempts() const { return state_.attempts + sides_.sweeps() + counted_; }
  bool MayGoOn() const {
    return last_ == kHighest<size_t> && CountedAttempts() < state_.search.maxIterations &&
           (begun_ < trials_.size() || !sides_.AtEnd());
  }

  Trial* Begin() {
    while (MayGoOn()) {
      if (begun_ < trials_.size()) {
        Trial& trial = trials_[begun_++];
        trial.attemptsBefore = uint32_t(CountedAttempts());
        ++counted_;
        trial.isSpent = isSpent_[trial.side.firstNumber];
        if (!trial.isSpent) return &trial;
        End(trial, 1);
      } else {
        ListNext();
      }
    }
    return nullptr;
  }

  void ListNext() {
    const Status status = StatusOf([&] {
      for (const FirstSide& side : sides_.Next()) {
        trials_.push_back({side, sides_.sweeps()});
        isSpent_.resize(side.number + 1);
      }
    });
    // The list has a gap then, so the other threads must not go on with it.
    if (status != kSuccess) last_ = 0;
    ThrowIfError(status);
  }

  void End(Trial& trial, uint32_t attempts) {
    trial.attempts = attempts;
    counted_ += attempts - 1;
    isSpent_[trial.side.firstNumber] = trial.isSpent;
    if (EndsSearch(trial, trial.attemptsBefore)) last_ = std::min(last_.load(), trial.side.number);
    for (; begun_ > 0 && trials_[0].attempts > 0 && !EndsSearch(trials_[0], SettledAttempts());
         --begun_) {
      settled_ += trials_[0].attempts;
      trials_.pop_front();
    }
  }

  bool EndsSearch(const Trial& trial, uint64_t attemptsBefore) const {
    return trial.result || trial.status != kSuccess ||
           attemptsBefore + trial.attempts >= state_.search.maxIterations;
  }
  // The attempts that truly go before the first of `trials_`.
  uint64_t SettledAttempts() const { return state_.attempts + trials_[0].sweeps + settled_; }

  void Conclude() {
    const uint64_t most = state_.search.maxIterations;
    if (trials_.empty() || SettledAttempts() >= most) {
      state_.attempts = uint32_t(std::min(CountedAttempts(), most));
      return;
    }
    Trial& trial = trials_[0];
    state_.attempts = uint32_t(SettledAttempts());
    const bool countedRight = state_.attempts == trial.attemptsBefore;
    if (!countedRight && state_.attempts + uint64_t{trial.attempts} >= most) {
      // It may have gone on for too long.
      LocateDataMatrixFromSide(state_, trial.side, last_);
      return;
    }
    ThrowIfError(trial.status);
    state_.attempts += trial.attempts;
    state_.found = trial.result.has_value();
    if (state_.found) state_.result = std::move(*trial.result);
  }

  DataMatrixReadState& state_;
  std::atomic<size_t> last_ = kHighest<size_t>;  // the side after which none counts

  std::mutex mutex_;  // for all that follows
  FirstSides sides_;
  std::deque<Trial> trials_;   // from the first that may end the search
  size_t begun_ = 0;           // of these
  std::vector<bool> isSpent_;  // by the first number of a side
  uint64_t counted_ = 0;       // attempts of all trials begun, as far as they are known
  uint64_t settled_ = 0;       // attempts of the trials that are gone
};

}  // namespace

void LocateByScanLines(DataMatrixReadState& state) {
  if (state.MayGoOn()) ScanSearch(state).Run();
}
