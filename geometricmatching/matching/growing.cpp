// Hypotheses start from single features and take in one template feature in each step.
#include <unordered_map>

#include "frame/parallel.h"
#include "geometricmatching/matching/search.h"

namespace GeometricMatching {
namespace {

// A value that is not a number fails every comparison, which would upset the order of the lists
// and the tests for similar poses.
bool IsFinite(const MatchResult& pose) {
  return std::isfinite(pose.position.x) && std::isfinite(pose.position.y) &&
         std::isfinite(pose.angle) && std::isfinite(pose.scale) && std::isfinite(pose.score);
}

// All three limits must hold: 3 pixels, 1 degree and 5 percent of scale. A shift of 2 pixels with
// a scale agreement of 0.94 is refused.
bool KeepsPose(const MatchHypothesis& before, const MatchHypothesis& after) {
  return PointLength(after.position - before.position) <= 3 &&
         (after.angle == before.angle ||
          DirectedDifference(after.angle, before.angle) <= ToRadians(1)) &&
         1 - ScaleAgreement(after.scale, before.scale) <= 0.05;
}

// Grows a tree of nodes, each with one feature more than its parent. A slot names a leaf and its
// root. Open slots are extended in each step, and their successors gather in `next_`, which then
// becomes the open list. A slot that reaches `completeDepth_` moves to the complete list, where
// Confirm may still add features.
class Growth {
 public:
  // The depth counts the features after the root. One required feature gives 0, so that seeds are
  // complete at once; two give 1; five give 2, and Confirm adds what is still lacking.
  Growth(const MatchState& state, TargetFeatures& target)
      : state_(state),
        target_(target),
        completeDepth_(std::min(state.RequiredFeatureCount() - 1, 2u)),
        next_(state.options.options.hypothesisListSize),
        found_{{}, next_, next_} {}

  // The order within a step matters. Confirm comes before ExtendOpenList, or a hypothesis
  // completed in this step could take the same feature twice. Seed comes last, because it needs to
  // know which candidates were used, and its new roots must not be extended by the feature they
  // stand for. The result is moved out, so this runs once.
  Hypotheses Run() && {
    const double minimumStrength = state_.options.learnOptions.block.minFeatureStrength;
    GenerateCandidates(0);
    Seed();
    for (const size_t feature : SearchedFeatures()) {
      if (state_.model.FeatureAt(feature).strength < minimumStrength) continue;
      GenerateCandidates(feature);
      Confirm();
      ExtendOpenList();
      if (feature < state_.model.verificationLists.size()) Seed();
    }
    return std::move(found_);
  }

 private:
  // The flags hold for one step, as the candidates are made anew for each feature.
  struct Candidate : MatchCandidate {
    bool used = false, confirmed = false;
  };
  struct Extension {
    size_t candidate;  // its place in `candidates_`
    MatchHypothesis hypothesis;
  };
  using Extensions = std::vector<Extension>;
  struct SlotExtensions {
    Extensions own, ofRoot;  // the second for a root's last child
  };
  // How a new hypothesis may treat a weaker rival: leave it, mark it as removed so that a list in
  // use doesn't shift, or take it out of `next_` at once.
  enum class Displace { kNever, kByFlag, kByErasing };

  // With occlusion, the first features may all be hidden, so the search goes on for as many as can
  // be: 40 usable features and up to 50 percent hidden give at least 20. The verification order
  // limits the count.
  std::span<const size_t> SearchedFeatures() const {
    const MatchOptions& options = state_.options;
    size_t count = options.options.searchFeatureCount;
    if (options.OcclusionInvariant()) {
      const double hidden = options.occlusionRange.second / 100.0;
      count = std::max(count, size_t(state_.model.data->usableFeatureCount * hidden));
    }
    const std::span order = state_.model.verificationLists[0].order;
    return order.first(std::min(count, order.size()));
  }

  void GenerateCandidates(size_t feature) {
    feature_ = feature;
    MatchCandidates generated;
    state_.model.FeatureAt(feature).GenerateMatches(target_, state_.options, generated);
    candidates_.clear(), byTarget_.clear();
    for (const MatchCandidate& candidate : generated) {
      // Skipped before either container grows, so that the places in `byTarget_` stay right. One
      // target may have several candidates.
      if (!IsFinite(candidate)) continue;
      byTarget_.emplace(candidate.target, candidates_.size());
      candidates_.push_back({candidate});
    }
  }

  void Seed() {
    const CornerVectors& outline = state_.model.data->sortedFeatures[feature_].cornerVectors;
    HypothesisHeap& list = completeDepth_ == 0 ? found_.complete : found_.open;
    for (const Candidate& candidate : candidates_) {
      // A candidate that already extended a hypothesis starts one of its own only with occlusion.
      // The list is asked before a node is stored, so refused seeds leave none behind.
      if ((candidate.used && !state_.options.OcclusionInvariant()) || !list.Takes(candidate.score))
        continue;
      HypothesisNode* root = Store({{candidate, outline}, feature_, candidate.target});
      list.Push({root, root});
    }
  }

  // Slots and child nodes keep this address, so the container must not move its nodes as it grows.
  HypothesisNode* Store(HypothesisNode node) { return &found_.nodes.emplace_back(std::move(node)); }

  // Their places in `candidates_`, rising.
  std::vector<size_t> CandidatesInRegion(const HypothesisSlot& slot) const {
    FeatureList region;
    region.reserve(64);  // mostly enough
    state_.Between(*slot.root, feature_)
        .CollectCandidates(slot.leaf->hypothesis, target_, state_.options, region);
    std::vector<size_t> places;
    for (const Feature* target : region) {
      for (auto [at, end] = byTarget_.equal_range(target); at != end; ++at)
        places.push_back(at->second);
    }
    // The region comes in the order of its index. Sorting restores the order of the candidates,
    // which decides which one Confirm takes first.
    std::ranges::sort(places);
    return places;
  }

  // Starts from the pose of the leaf, but relates the new feature to the root's target. `Extend`
  // receives the target's features writable even though this method is const, which matters for
  // lines.
  std::optional<MatchHypothesis> Extended(const HypothesisSlot& slot, const Candidate& by) const {
    auto extended =
        state_.Between(*slot.root, feature_)
            .Extend(slot.leaf->hypothesis, *slot.root->target, by, target_, state_.options);
    return extended && IsFinite(*extended) ? extended : std::nullopt;
  }

  // With each candidate that agrees with it.
  Extensions ExtensionsOf(const HypothesisSlot& slot) const {
    Extensions extensions;
    for (const size_t place : CandidatesInRegion(slot)) {
      if (auto extended = Extended(slot, candidates_[place]))
        extensions.push_back({place, std::move(*extended)});
    }
    return extensions;
  }

  SlotExtensions ExtensionsInStep(const HypothesisSlot& slot) const {
    return {ExtensionsOf(slot), IsLastChild(slot) ? ExtensionsOf(RootOf(slot)) : Extensions{}};
  }

  // Of each hypothesis, on all cores; that is the larger part of a step. Nothing for a line, whose
  // matches depend on the target's lines that have been fitted before.
  std::vector<SlotExtensions> ExtensionsAhead(std::span<const HypothesisSlot> open) const {
    constexpr size_t kWorkOfACandidate = 64;
    // An empty result tells ExtendOpenList to compute each slot in its turn, so that lines are
    // fitted in a fixed order.
    if (open.empty() || state_.model.FeatureAt(feature_).kind == FeatureKind::kLine) return {};
    std::vector<SlotExtensions> extensions(open.size());
    const auto extend = [&](int begin, int end) {
      for (int i = begin; i < end; ++i) {
        // Each index writes only its own element, so the threads need no lock. Removed slots keep
        // an empty one and are passed over later.
        if (!open[i].removed) extensions[i] = ExtensionsInStep(open[i]);
      }
    };
    ParallelRows(int(open.size()), kWorkOfACandidate * candidates_.size(), extend,
                 WorkClass::kMatching);
    return extensions;
  }

  static bool IsLastChild(const HypothesisSlot& slot) { return slot.root->lastChild == slot.leaf; }
  static HypothesisSlot RootOf(const HypothesisSlot& slot) { return {slot.root, slot.root}; }

  HypothesisSlot Child(const HypothesisSlot& slot, const MatchHypothesis& hypothesis,
                       const Candidate& candidate) {
    return {Store({hypothesis, feature_, candidate.target, slot.leaf}), slot.root, slot.depth + 1};
  }

  // Complete hypotheses only take features that hardly change their pose.
  void Confirm() {
    for (HypothesisSlot& slot : found_.complete.slots()) {
      // A depth of d means d + 1 features, so a slot stops once it has the required number.
      if (slot.depth >= state_.RequiredFeatureCount() - 1) continue;
      for (const size_t place : CandidatesInRegion(slot)) {
        Candidate& candidate = candidates_[place];
        if (candidate.confirmed) continue;
        const auto extended = Extended(slot, candidate);
        if (!extended || !KeepsPose(slot.leaf->hypothesis, *extended)) continue;
        // Replaces the slot within the list, whose order may then no longer hold; hence Reorder
        // after the loop. A slot takes one candidate in a step, and a candidate confirms one slot.
        slot = Child(slot, *extended, candidate);
        candidate.confirmed = true;
        break;
      }
    }
    found_.complete.Reorder();
  }

  // Against the first of `rivals` that has a similar pose. One that ends in another feature is
  // displaced only by a score that was higher before this step.
  bool Survives(const MatchHypothesis& hypothesis, std::span<HypothesisSlot> rivals,
                Displace displace) {
    const auto rival = std::ranges::find_if(rivals, [&](const HypothesisSlot& slot) {
      // The distance of the centres is tested first, which spares most comparisons of whole poses.
      return AreWithinReach(slot.centre, hypothesis.centre) && !slot.removed &&
             HaveSimilarPoses(slot.leaf->hypothesis, hypothesis);
    });
    if (rival == rivals.end()) return true;
    // Say the rival has 0.7. If it ends in the same feature, a new 0.75 displaces it and a new 0.6
    // is dropped. If it ends in another, a new 0.75 that carried 0.65 into this step leaves both
    // alive, and only one that carried more than 0.7 displaces it.
    const bool sameFeature = rival->leaf->feature == feature_;
    if (displace == Displace::kNever ||
        (sameFeature ? hypothesis.score : hypothesis.carriedScore) <= rival->Score())
      return !sameFeature && hypothesis.score >= rival->Score();
    displace == Displace::kByErasing ? next_.Erase(*rival) : void(rival->removed = true);
    return true;
  }

  // Returns the candidates that gave a child. A root leaves out those that its children took.
  std::vector<size_t> AddChildren(const HypothesisSlot& slot, const Extensions& extensions,
                                  std::span<HypothesisSlot> later, Displace displace) {
    std::vector<size_t> taken;
    for (const auto& [place, extended] : extensions) {
      if (slot.depth == 0 && std::ranges::count(slot.root->tried, place)) continue;
      if (!Survives(extended, later, Displace::kByFlag) ||
          !Survives(extended, next_.slots(), displace) ||
          !Survives(extended, found_.complete.slots(), Displace::kNever))
        continue;
      // With a complete depth of 2, a root's child goes on to the next open list, and a child of
      // that is complete.
      const HypothesisSlot child = Child(slot, extended, candidates_[place]);
      (child.depth < completeDepth_ ? next_ : found_.complete).Push(child);
      candidates_[place].used = true;
      taken.push_back(place);
    }
    return taken;
  }

  // An open hypothesis is a root or a root's child. After its last child, a root tries the
  // candidates that none of them took.
  void ExtendOpenList() {
    constexpr size_t kBlock = 256;  // hypotheses whose extensions are in memory at a time
    const std::span open = found_.open.slots();
    std::vector<SlotExtensions> ahead;
    for (const HypothesisSlot& slot : open) {
      // The last child in the list wins, as later ones overwrite it. The tried places are cleared
      // because they count in this step's candidates and mean nothing in the next.
      if (slot.depth > 0) slot.root->lastChild = slot.leaf, slot.root->tried.clear();
    }
    for (size_t i = 0; i < open.size(); ++i) {
      const HypothesisSlot& slot = open[i];
      if (i % kBlock == 0)
        ahead = ExtensionsAhead(open.subspan(i, std::min(kBlock, open.size() - i)));
      if (slot.removed) continue;
      // Slot 300 finds its extensions at 44 of the block that began at 256. They are moved out, as
      // each slot is visited once.
      const auto [own, ofRoot] =
          ahead.empty() ? ExtensionsInStep(slot) : std::move(ahead[i % kBlock]);
      const auto later = open.subspan(i + 1);
      const auto taken = AddChildren(slot, own, later, Displace::kByFlag);
      // A hypothesis stays open if nothing extended it, or if its children are complete, so that
      // other features may complete it differently. Otherwise its children stand for it.
      if (taken.empty() || slot.depth + 1 >= completeDepth_) next_.Push(slot);
      std::vector<size_t>& tried = slot.root->tried;
      if (slot.depth > 0) tried.insert(tried.end(), taken.begin(), taken.end());
      // By now all children of the root that come earlier in the list have entered what they took,
      // so the root adds only what is left.
      if (IsLastChild(slot)) AddChildren(RootOf(slot), ofRoot, later, Displace::kByErasing);
    }
    // The swap hands the old list's memory to `next_`, which is emptied for the following step.
    std::swap(found_.open, next_);
    next_.slots().clear();
  }

  const MatchState& state_;
  TargetFeatures& target_;
  const uint32_t completeDepth_;
  // Must be declared before `found_`, whose lists are initialised as copies of it while it is
  // empty.
  HypothesisHeap next_;
  Hypotheses found_;

  size_t feature_ = 0;  // of this step
  std::vector<Candidate> candidates_;
  std::unordered_multimap<const Feature*, size_t> byTarget_;
};

}  // namespace

Hypotheses GrowHypotheses(const MatchState& state, TargetFeatures& target) {
  return Growth(state, target).Run();
}

}  // namespace GeometricMatching
