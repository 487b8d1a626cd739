// From the edges on scan lines to first sides, which are tried on all cores.

#include <deque>
#include <mutex>
#include <thread>

#include "codes/matrix/datamatrix/second/stages.h"
#include "frame/parallel.h"

namespace {

// A piece of a straight edge.
struct SideCandidate {
  LineFloat line;  // from its lower end upwards
  uint32_t strength;
};

// Finds the edges on a scan line, and follows each to parallel lines above and below, and beyond.
class SideCandidateFinder {
 public:
  explicit SideCandidateFinder(const DataMatrixReadState& state)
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

  // The strongest come first. They hold until the next call.
  std::span<const EdgeRecord> FindSeeds(PointFloat start, float length) {
    FindEdgesAlong(scan_, state_.image, start, ScanLines::kDirection, length, state_.roi);
    EdgeSearch::SortEdgesByStrengthFrom(scan_.edges);
    return scan_.edges;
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
  EdgeSearch scan_, along_, across_;
  float reach_, length_;
};

// Lists the first sides in the order of the search: sweep after sweep of the scan lines, and edge
// after edge on each of them. The lines can be read and the edges followed on any thread, also
// ahead of the sweeps.
class FirstSides {
 public:
  struct Seed {
    EdgeRecord edge;
    std::vector<SideCandidate> candidates{};
    bool isFollowed = false;
  };
  struct Line {
    PointFloat start;
    float length;
    bool isRead = false;
    std::vector<Seed> seeds{};
    size_t taken = 0, listed = 0;    // of the seeds
    std::vector<FirstSide> sides{};  // at the seeds listed
  };

  explicit FirstSides(const DataMatrixReadState& state) : wantedPolarity_(state.given.polarity) {
    const ScanLines lines = PlanScanLines(state.image, state.roi, state.minSize);
    for (const PointFloat start : lines.starts) lines_.push_back({start, lines.length});
    for (Line& line : lines_) {
      plan_.push_back({&line, {0, 2}});
      plan_.push_back({&line, {2, 5}});
    }
    for (Line& line : lines_) plan_.push_back({&line, {5, 100}});
  }

  size_t sweeps() const { return sweeps_; }  // begun so far
  bool IsSweepListed() const {
    if (sweeps_ == 0) return true;
    const Line& line = *plan_[sweeps_ - 1].line;
    return line.isRead && line.listed == line.seeds.size();
  }
  bool AtEnd() const { return IsSweepListed() && sweeps_ == plan_.size(); }

  // Seeds that the caller has to follow; none if all on the lines read are taken.
  std::span<Seed> TakeSeeds() {
    constexpr size_t kMost = 16;  // after as many that led to nothing
    for (Line& line : std::span(lines_).first(linesTaken_)) {
      const auto left = std::span(line.seeds).subspan(line.taken);
      if (left.empty()) continue;
      const size_t count = std::min({barrenSeeds_ + 1, kMost, left.size()});
      line.taken += count;
      return left.first(count);
    }
    return {};
  }

  // The next line that the caller has to read, or null.
  Line* TakeLine() { return linesTaken_ < lines_.size() ? &lines_[linesTaken_++] : nullptr; }

  // The sides at the next seeds of this sweep, up to the first that is not yet followed.
  std::vector<FirstSide> SidesAtSeeds() {
    const auto [line, ranks] = plan_[sweeps_ - 1];
    std::vector<FirstSide> sides;
    for (; !IsSweepListed() && line->isRead && line->seeds[line->listed].isFollowed;
         ++line->listed) {
      AddSides(line->seeds[line->listed], ranks, sides);
      barrenSeeds_ = sides.empty() ? barrenSeeds_ + 1 : 0;
    }
    line->sides.insert(line->sides.end(), sides.begin(), sides.end());
    return sides;
  }

  // The first sweep of a line goes from seed to seed, and a later one has all its sides at once.
  std::vector<FirstSide> NextSweep() {
    const auto [line, ranks] = plan_[sweeps_++];
    if (ranks.tried == 0) return SidesAtSeeds();
    for (FirstSide& side : line->sides) side.ranks = ranks, side.number = listed_++;
    return line->sides;
  }

 private:
  struct Sweep {
    Line* line;
    RankWindow ranks;
  };

  void AddSides(const Seed& seed, RankWindow ranks, std::vector<FirstSide>& sides) {
    for (const auto& [line, strength] : seed.candidates) {
      const PointFloat down = UnitDirection(line.end, line.start);
      const PointFloat onwards{down.y, -down.x};
      for (const bool ahead : {true, false}) {
        const int32_t polarity =
            seed.edge.rising == ahead ? OVRA_CODE_LIGHT_ON_DARK : OVRA_CODE_DARK_ON_LIGHT;
        if (wantedPolarity_ != OVRA_CODE_AUTO && wantedPolarity_ != polarity) continue;
        const size_t number = listed_++;
        sides.push_back(
            {line, strength, ahead ? onwards : -onwards, polarity, ranks, number, number});
      }
    }
  }

  const int32_t wantedPolarity_;
  std::vector<Line> lines_;
  std::vector<Sweep> plan_;
  size_t linesTaken_ = 0, sweeps_ = 0, listed_ = 0;
  size_t barrenSeeds_ = 0;  // that were listed since the last side
};

// Tries first sides on all cores, with the outcome of trying one after the other: the first that
// leads to a symbol counts, and so do the attempts up to there.
class ScanSearch {
 public:
  explicit ScanSearch(DataMatrixReadState& state) : state_(state), sides_(state) {}

  void Run() {
    TrySides();
    isAlone_ = false;
    if (MayGoOn()) {
      ThrowIfError(
          ParallelFor(GetNumCores(), WorkClass::kGeneral, [&](size_t, size_t) { TrySides(); }));
    }
    Conclude();
  }

 private:
  struct Trial {
    FirstSide side;
    size_t sweeps;                    // begun before it
    uint32_t attemptsBefore = 0;      // that were known when it began
    std::atomic<uint32_t> limit = 0;  // of the attempts before it and its own
    uint32_t attempts = 0;            // its own: at least 1, once it has ended
    Status status = kSuccess;
    std::optional<DataMatrixAttempt> result{};
  };
  enum class SideStage : uint8_t { kOpen, kAtWork, kSpent };

  // Each thread has a state of its own.
  void TrySides() {
    DataMatrixReadState state(state_);
    SideCandidateFinder finder(state);
    std::unique_lock lock(mutex_);
    while (Trial* const trial = Begin(lock, finder)) {
      constexpr size_t kTriedWithoutPairs = 8;  // half of all clean symbols are found by then
      const bool makesPairs =
          trials_[0].side.number >= kTriedWithoutPairs && !std::exchange(pairsBegun_, true);
      state.pairs = pairs_.get();
      lock.unlock();
      // Without them the search only takes longer.
      if (makesPairs) (void)StatusOf([&] { state.pairs = MakePairs(); });
      bool isSpent = false;
      state.attempts = trial->attemptsBefore;
      trial->status =
          StatusOf([&] { isSpent = LocateDataMatrixFromSide(state, trial->side, trial->limit); });
      if (state.found) trial->result = std::move(state.result);
      lock.lock();
      ++tried_;
      End(*trial, state.attempts - trial->attemptsBefore, isSpent);
    }
  }

  const PixelPairs* MakePairs() {
    const GRImage_struct* const image = state_.image;
    if (image->type != OVRA_IMAGE_U8 || !PixelPairs::Fit(PixelsOf<PixelU8>(image))) return nullptr;
    auto pairs = std::make_unique<PixelPairs>(PixelsOf<PixelU8>(image));
    const std::lock_guard lock(mutex_);
    pairs_ = std::move(pairs);
    return pairs_.get();
  }

  // The attempts that are known to go before the next trial.
  uint64_t CountedAttempts() const { return state_.attempts + sides_.sweeps() + counted_; }
  bool MayGoOn() const {
    return last_ == kHighest<size_t> && CountedAttempts() < state_.search.maxIterations &&
           (begun_ < trials_.size() || !sides_.AtEnd()) && !(isAlone_ && IsHelpWorthwhile());
  }

  // Most clean symbols lie on the first line. A few sides of a small image are tried before other
  // cores could help.
  bool IsHelpWorthwhile() const {
    constexpr size_t kSweepsOfFirstLine = 2;
    const GRImage_struct* const image = state_.image;
    const size_t triedAlone = IsWorthSpreading(image->height, image->width) ? 1 : 4;
    return tried_ >= triedAlone || sides_.sweeps() > kSweepsOfFirstLine;
  }

  Trial* Begin(std::unique_lock<std::mutex>& lock, SideCandidateFinder& finder) {
    for (;;) {
      if (Trial* const trial = TakeWaiting()) {
        SideStage& stage = stages_[trial->side.firstNumber];
        if (stage == SideStage::kOpen) {
          stage = SideStage::kAtWork;
          return trial;
        }
        End(*trial, 1, true);
      } else if (!MayGoOn()) {
        return nullptr;
      } else if (begun_ < trials_.size()) {
        Trial& next = trials_[begun_++];
        next.attemptsBefore = uint32_t(CountedAttempts());
        next.limit = state_.search.maxIterations;
        ++counted_;
        waiting_.push_back(&next);
      } else {
        ListNext(lock, finder);
      }
    }
  }

  // A side waits for the end of its last sweep, which may have left nothing to try. The thread that
  // is at it comes here afterwards.
  Trial* TakeWaiting() {
    const auto next = std::ranges::find_if(waiting_, [&](const Trial* trial) {
      return trial->side.number <= last_ && stages_[trial->side.firstNumber] != SideStage::kAtWork;
    });
    if (next == waiting_.end()) return nullptr;
    Trial* const trial = *next;
    waiting_.erase(next);
    return trial;
  }

  void ListNext(std::unique_lock<std::mutex>& lock, SideCandidateFinder& finder) {
    const auto unlocked = [&](const auto& work) {
      lock.unlock();
      work();
      lock.lock();
    };
    const Status status = StatusOf([&] {
      if (const std::span<FirstSides::Seed> seeds = sides_.TakeSeeds(); !seeds.empty()) {
        unlocked([&] {
          for (auto& seed : seeds) seed.candidates = finder.FindSideCandidates(seed.edge);
        });
        for (auto& seed : seeds) seed.isFollowed = true;
        AddTrials(sides_.SidesAtSeeds());
      } else if (sides_.IsSweepListed()) {
        AddTrials(sides_.NextSweep());
      } else if (FirstSides::Line* const line = sides_.TakeLine()) {
        std::vector<FirstSides::Seed> found;
        unlocked([&] {
          for (const EdgeRecord& edge : finder.FindSeeds(line->start, line->length))
            found.push_back({edge});
        });
        line->seeds = std::move(found);
        line->isRead = true;
      } else {  // other threads are at the last seeds
        unlocked([] { std::this_thread::yield(); });
      }
    });
    // The list has a gap then, so the other threads must not go on with it.
    if (status != kSuccess) last_ = 0;
    ThrowIfError(status);
  }

  void AddTrials(const std::vector<FirstSide>& sides) {
    for (const FirstSide& side : sides) {
      trials_.emplace_back(side, sides_.sweeps());
      stages_.resize(side.number + 1);
    }
  }

  void End(Trial& trial, uint32_t attempts, bool isSpent) {
    trial.attempts = attempts;
    counted_ += attempts - 1;
    stages_[trial.side.firstNumber] = isSpent ? SideStage::kSpent : SideStage::kOpen;
    for (; begun_ > 0 && trials_[0].attempts > 0 && !EndsSearch(trials_[0], SettledAttempts());
         --begun_) {
      settled_ += trials_[0].attempts;
      trials_.pop_front();
    }
    LimitTrials();
  }

  // Ends the trials after the one that ends the search, and those that would go on for too long.
  void LimitTrials() {
    const uint64_t most = state_.search.maxIterations;
    uint64_t before = state_.attempts + settled_;
    for (size_t i = 0; i < begun_; ++i) {
      Trial& trial = trials_[i];
      const uint64_t known = before + trial.sweeps;
      const bool counts = trial.side.number <= last_ && known < most;
      trial.limit = counts ? uint32_t(trial.attemptsBefore + most - known) : 0;
      if (counts && trial.attempts > 0 && EndsSearch(trial, known)) last_ = trial.side.number;
      before += std::max(trial.attempts, 1u);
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
    const uint64_t attempts =
        trials_.empty() ? CountedAttempts() : SettledAttempts() + trials_[0].attempts;
    state_.attempts = uint32_t(std::min(attempts, most));
    // A trial that knew of too few attempts before it may have gone on for too long.
    if (trials_.empty() || attempts > most) return;
    ThrowIfError(trials_[0].status);
    state_.found = trials_[0].result.has_value();
    if (state_.found) state_.result = std::move(*trials_[0].result);
  }

  DataMatrixReadState& state_;
  std::atomic<size_t> last_ = kHighest<size_t>;  // the side after which none counts
  bool isAlone_ = true;                          // no other thread is at work yet

  std::mutex mutex_;  // for all that follows
  FirstSides sides_;
  std::unique_ptr<const PixelPairs> pairs_;
  std::deque<Trial> trials_;       // from the first that may end the search
  size_t begun_ = 0;               // of these
  std::vector<Trial*> waiting_;    // begun, but no thread is at them
  std::vector<SideStage> stages_;  // by the first number of a side
  size_t tried_ = 0;               // sides, in any order
  bool pairsBegun_ = false;
  uint64_t counted_ = 0;  // attempts of all trials begun, as far as they are known
  uint64_t settled_ = 0;  // attempts of the trials that are gone
};

}  // namespace

void LocateByScanLines(DataMatrixReadState& state) {
  if (state.MayGoOn()) ScanSearch(state).Run();
}
