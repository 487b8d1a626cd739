/*
 * Names the class of a feature vector by its distance to stored samples or class means. Bind
 * copies those vectors class by class into one or more parts, each with its own metric and weight,
 * and must have run before Classify. Classify searches each part, adds up the weighted distances
 * of the classes, and with several parts decides anew by the best sum or by a vote. Working memory
 * lives in the caller's result, so threads can share the object if each brings its own.
 */
#include "classification/engines/nearest_neighbor.h"

#include <cfloat>
#include <tuple>

namespace Classification {
namespace {

constexpr int32_t kFewestVoters = 3;
// The most neighbours listed when there is no vote; with a vote the list starts from the k voters.
constexpr size_t kListedNeighbours = 10;

// Unlike a search, this takes each range on its own in a colour session too.
double ClassDistance(const TrainingSet& set, const ClassRecord& a, const ClassRecord& b) {
  if (a.count == 0 || b.count == 0) return 0;
  double sum = 0;
  for (const FeatureRange& range : set.ranges) {
    const double distance = DistanceOverRanges(range.metric, {&range, 1}, a.mean, b.mean);
    // A single range counts in full whatever its weight, as in Classify. Among several, a weight
    // of 250 counts a quarter.
    sum += set.ranges.size() == 1 ? distance : distance * range.weight / kFullScore;
  }
  return sum;
}

// Takes the roots, if they are squares, and keeps all finite.
KERNEL void FinishDistances(std::span<double> distances, bool squares) {
  if (squares) {
    for (double& distance : distances) distance = std::sqrt(distance);
  }
  // The comparison is false for NaN as well as for infinity, so both become DBL_MAX and the order
  // of distances stays total.
  for (double& distance : distances) distance = distance < DBL_MAX ? distance : DBL_MAX;
}

// Distances are not negative, so their bits have their order, and integers make vector code.
KERNEL double Least(std::span<const double> distances) {
  int64_t least = INT64_MAX;
  for (const double distance : distances) least = std::min(least, std::bit_cast<int64_t>(distance));
  return std::bit_cast<double>(least);
}

// Equal distances go to the lower index, so the outcome does not depend on the order of the
// search.
bool IsNearer(const DistanceRecord& a, const DistanceRecord& b) {
  return std::tie(a.distance, a.sampleIndex) < std::tie(b.distance, b.sampleIndex);
}

// `nearest` is a heap of at most `count` records.
void Offer(const DistanceRecord& record, size_t count, std::vector<DistanceRecord>& nearest) {
  if (nearest.size() == count) {
    // The front is the farthest record kept, since the heap is ordered by IsNearer. A newcomer
    // must beat it to take its place.
    if (!IsNearer(record, nearest.front())) return;
    std::ranges::pop_heap(nearest, IsNearer);
    nearest.pop_back();
  }
  nearest.push_back(record);
  std::ranges::push_heap(nearest, IsNearer);
}

double Lead(double best, double runnerUp) {
  // Distances 2 and 8 give 750 and equal ones 0. A runner-up at 0 means that the best is at 0 too,
  // so there is no lead.
  return runnerUp > 0 ? kFullScore * (1 - best / runnerUp) : 0;
}

struct Choice {
  uint32_t group;
  double score;
};

// `winner` is a position in `groups`, not a class index. With a single group the runner-up stays
// at DBL_MAX, and the score is practically full.
Choice ChooseNearest(uint32_t winner, std::span<const DistanceRecord> groups) {
  double runnerUp = DBL_MAX;
  for (size_t i = 0; i < groups.size(); ++i) {
    if (i != winner) runnerUp = std::min(runnerUp, groups[i].distance);
  }
  return {winner, Lead(groups[winner].distance, runnerUp)};
}

// Leaves the votes in the groups. Among classes with equal votes the one of the nearest voter wins.
Choice ChooseByVote(std::span<const DistanceRecord> voters, std::span<DistanceRecord> groups) {
  const auto votes = [&](size_t group) -> double& { return groups[group].votes; };
  for (DistanceRecord& group : groups) group.votes = 0;
  // The classIndex of a voter is the position of its group, as FindNearest leaves it.
  for (const DistanceRecord& voter : voters) ++votes(voter.classIndex);
  uint32_t winner = voters[0].classIndex;
  for (const DistanceRecord& voter : voters) {
    // The voters come nearest first, and only more votes replace the winner, so a tie stays with
    // the nearer voter.
    if (votes(voter.classIndex) > votes(winner)) winner = voter.classIndex;
  }
  const double top = votes(winner), k = voters.size();
  double second = 0;
  for (size_t i = 0; i < groups.size(); ++i) {
    if (i != winner) second = std::max(second, votes(i));
  }
  // Five voters split 3, 1, 1 give 1000 * (3 - 1) / (5 - 1) = 500, and a unanimous vote gives
  // 1000. The second has at most half of the votes, so the divisor is above 0.
  return {winner, kFullScore * (top - second) / (k - second)};
}

}  // namespace

KNN::KNN(TrainingSet& set, const KNNOptions& options) : options_(options) {
  ThrowUnless(options.method <= OVRA_NEAREST_CLASS_MEAN, kClassifierBadNeighborMethod);
  ThrowUnless(options.metric <= OVRA_METRIC_EUCLIDEAN, kClassifierBadMetric);
  ThrowUnless(!set.samples().empty(), kClassifierNoSamples);
  set.CheckRanges();
  // The metric of the options goes to the first range; further ranges keep their own. CheckRanges
  // comes first, as this line needs a range to exist.
  set.ranges[0].metric = DistanceMetricFromCode(options.metric);
  if (Votes()) {
    ThrowUnless(options.k >= kFewestVoters, kClassifierTooFewNeighbors);
    for (const ClassRecord& record : set.classes())
      ThrowUnless(record.count >= uint32_t(options.k), kClassifierTooFewSamples);
  }
  Bind(set);
}

void KNN::Bind(const TrainingSet& set) {
  if (set.samples().empty()) return;
  set.CheckRanges();
  // ListNeighbours and the vote read k entries of `nearest`, so there must be at least k vectors
  // to search. This is looser than the constructor, which asks for k samples in each class.
  ThrowUnless(!Votes() || (options_.k > 0 && size_t(options_.k) <= set.samples().size()),
              kClassifierTooFewSamples);

  std::vector<Features> vectors;
  groups_.clear();
  indices_.clear();
  const std::vector<std::vector<uint32_t>> members = set.SamplesByClass();
  // Each class forms an unbroken run of vectors, and `indices_` names the sample behind each, or
  // the class for a mean. Classes with 4 and 6 samples get the ends 4 and 10, and each run begins
  // where the one before ends.
  for (const uint32_t c : set.OccupiedClasses()) {
    if (options_.method == OVRA_NEAREST_CLASS_MEAN) {
      vectors.push_back(set.classes()[c].mean);
      indices_.push_back(c);
    } else {
      for (const uint32_t i : members[c]) vectors.push_back(set.samples()[i].features);
      indices_.insert(indices_.end(), members[c].begin(), members[c].end());
    }
    groups_.push_back({c, uint32_t(vectors.size())});
  }

  parts_.clear();
  if (set.type() == SessionType::kColor) {
    // In a colour session all ranges form one distance under the metric of the first. Otherwise
    // each range becomes a part that is searched on its own.
    parts_.push_back({{vectors, set.ranges}, set.ranges[0].metric, kFullScore});
    colourNormaliser_ = ColourNormaliser(set.ranges[0].metric);
  } else {
    for (const FeatureRange& range : set.ranges)
      parts_.push_back({{vectors, {&range, 1}}, range.metric, range.weight});
  }

  // The largest distance between two class means is the scale of the identification score. With
  // one class it stays 0, which Score takes as 1.
  maximumClassDistance_ = 0;
  for (size_t i = 0; i < set.classes().size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      const double distance = ClassDistance(set, set.classes()[i], set.classes()[j]);
      maximumClassDistance_ = std::max(maximumClassDistance_, distance);
    }
  }
}

// A square table, row by row, of all classes in the table's order. Classes without samples keep
// their row and column, filled with 0.
std::vector<float> KNN::ClassDistanceTable(const TrainingSet& set) const {
  std::vector<float> table;
  for (const ClassRecord& a : set.classes()) {
    for (const ClassRecord& b : set.classes())
      table.push_back(float(Reported(ClassDistance(set, a, b))));
  }
  return table;
}

double KNN::Reported(double distance) const {
  // In a colour session the normaliser itself reads as 1000: under kLInfinity, 32767.5 of 65535 is
  // reported as 500.
  return colourNormaliser_ ? distance * kFullScore / *colourNormaliser_ : distance;
}

// To all searched vectors, in their order.
std::span<const double> KNN::ComputeDistances(const Part& part, Features features,
                                              ClassificationResult& result) const {
  std::vector<double>& distances = result.values;
  // Distances writes whole blocks, so 20 vectors need room for 32; the span returned leaves out
  // the padding. It lies in result.values and is overwritten by the next call.
  distances.resize(FeatureBlocks::Padded(indices_.size()));
  part.vectors.Distances(part.metric, features, 0, distances.size(), distances.data());
  FinishDistances(distances, /*squares=*/part.metric == DistanceMetric::kL2);
  return std::span(distances).first(indices_.size());
}

// Leaves the nearest vector of each group in `records`, and the `count` nearest of all, in order,
// in `nearest`, where the class index is that of the group. `distances` are those of all vectors.
void KNN::FindNearest(std::span<const double> distances, size_t count,
                      ClassificationResult& result) const {
  std::vector<DistanceRecord>& nearest = result.nearest;
  nearest.clear();
  result.records.clear();
  // The step reads the end of the current group as the next beginning before it moves on.
  for (uint32_t group = 0, begin = 0; group < groups_.size(); begin = groups_[group++].end) {
    const std::span own = distances.subspan(begin, groups_[group].end - begin);
    const double least = Least(own);
    const uint32_t index = indices_[begin + (std::ranges::find(own, least) - own.begin())];
    result.records.push_back({groups_[group].classIndex, least, index});
    // For a single neighbour the nearest of each group is enough, and the scan below can be
    // skipped.
    if (count == 1) {
      Offer({group, least, index}, count, nearest);
      continue;
    }
    // Until `nearest` is full everything may enter; after that its farthest record sets the limit.
    // A group whose nearest vector lies beyond the limit is passed over. Equal distances still go
    // to Offer, where the index decides.
    const auto limit = [&] { return nearest.size() == count ? nearest[0].distance : DBL_MAX; };
    for (size_t i = 0; i < own.size() && least <= limit(); ++i) {
      if (own[i] <= limit()) Offer({group, own[i], indices_[begin + i]}, count, nearest);
    }
  }
  // Turns the heap into a list with the nearest first, which the vote and ListNeighbours rely on.
  std::ranges::sort_heap(nearest, IsNearer);
}

// The `count` nearest vectors, and the nearest one of each class that has none among them.
void KNN::ListNeighbours(size_t count, ClassificationResult& result) const {
  const auto list = [&](uint32_t classIndex, const DistanceRecord& record) {
    result.sampleDistances.push_back({classIndex, Reported(record.distance), record.sampleIndex});
  };
  for (size_t i = 0; i < count; ++i)
    list(groups_[result.nearest[i].classIndex].classIndex, result.nearest[i]);
  for (const DistanceRecord& record : result.records) {
    // If the nearest vector of a class lies behind the last one listed, the class has none in the
    // list.
    if (IsNearer(result.nearest[count - 1], record)) list(record.classIndex, record);
  }
  // Classify clears the list once for all parts, so those of several parts gather here and are
  // sorted together.
  std::ranges::sort(result.sampleDistances, IsNearer);
}

// Sets the class and both scores, and leaves the distances of the classes in `records`.
void KNN::Search(const Part& part, Features features, bool wantNeighbours,
                 ClassificationResult& result) const {
  // A vote needs its k neighbours whether or not the caller wants to see them.
  const size_t count = Votes()          ? options_.k
                       : wantNeighbours ? std::min(indices_.size(), kListedNeighbours)
                                        : 1;
  FindNearest(ComputeDistances(part, features, result), count, result);
  if (wantNeighbours) ListNeighbours(count, result);
  const Choice choice = Votes() && count > 1
                            ? ChooseByVote(result.nearest, result.records)
                            : ChooseNearest(result.nearest[0].classIndex, result.records);
  // `records` has one entry for each group in the same order, so the chosen group is also its
  // position there.
  const DistanceRecord& winner = result.records[choice.group];
  result.classIndex = winner.classIndex;
  result.classificationScore = choice.score;
  // Without a metric every distance is 0, which Score would turn into 1000.
  result.identificationScore =
      part.metric == DistanceMetric::kNone ? 0 : Score(winner.distance, maximumClassDistance_);
}

void KNN::PickBestOfSums(ClassificationResult& result) const {
  double best = DBL_MAX, runnerUp = DBL_MAX;
  for (const DistanceRecord& record : result.classDistances) {
    // The smaller value lands in runnerUp and is swapped if it beats the best, which then becomes
    // the runner-up. The sums 5, 3, 4 end with 3 and 4, a lead of 250.
    runnerUp = std::min(runnerUp, record.distance);
    if (runnerUp < best) {
      std::swap(best, runnerUp);
      result.classIndex = record.classIndex;
    }
  }
  result.classificationScore = Lead(best, runnerUp);
}

// The voters are the nearest by the weighted sum of all parts. If each part had its own vote, one
// in which the classes are alike would cast it by chance.
void KNN::VoteOverParts(Features features, ClassificationResult& result) const {
  // A vector of its own, because ComputeDistances overwrites result.values for each part.
  std::vector<double> sums(indices_.size());
  for (const Part& part : parts_) {
    const std::span distances = ComputeDistances(part, features, result);
    for (size_t i = 0; i < sums.size(); ++i) sums[i] += distances[i] * part.weight / kFullScore;
  }
  // The sums of very large distances can overflow to infinity, so they are capped once more before
  // the search.
  FinishDistances(sums, /*squares=*/false);
  FindNearest(sums, options_.k, result);
  const Choice choice = ChooseByVote(result.nearest, result.records);
  result.classIndex = result.records[choice.group].classIndex;
  result.classificationScore = choice.score;
}

void KNN::Classify(Features features, bool wantNeighbours, ClassificationResult& result) const {
  std::vector<DistanceRecord>& sums = result.classDistances;
  sums.assign(groups_.size(), {});
  result.sampleDistances.clear();
  double identification = 0;
  for (const Part& part : parts_) {
    Search(part, features, wantNeighbours, result);
    // With one part its weight has no effect, so distances and scores come out unscaled.
    const double share = parts_.size() == 1 ? 1 : part.weight / kFullScore;
    for (size_t i = 0; i < sums.size(); ++i) {
      sums[i].classIndex = result.records[i].classIndex;
      sums[i].distance += Reported(result.records[i].distance) * share;
    }
    identification += result.identificationScore * share;
  }
  result.identificationScore = identification;
  // The search of the only part has already set the class and its score. With several parts these
  // are still those of the last one, and the decision over all replaces them.
  if (parts_.size() == 1) return;
  if (Votes()) {
    VoteOverParts(features, result);
  } else {
    PickBestOfSums(result);
  }
}

void KNN::Exchange(PropertyExchange& exchange, TrainingSet& set, bool& compacted) {
  const PropertyExchangeVersionScope scope(exchange, kFirstVersion, kClassifierDataTooNew);
  ExchangeBase(exchange, compacted);
  // The order of these fields is part of the stored form, with those of the base before them.
  exchange(options_.k, options_.metric, options_.method);
  if (!exchange.IsLoading()) return;
  ThrowUnless(!set.ranges.empty(), kBadFileFormat);
  // Loading restores the metric only in the set. The parts are built from it by Bind, which has to
  // follow.
  set.ranges[0].metric = DistanceMetricFromCode(int32_t(options_.metric));
  ThrowUnless(options_.method <= OVRA_NEAREST_CLASS_MEAN, kClassifierBadNeighborMethod);
}

}  // namespace Classification
