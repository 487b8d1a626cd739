/*
 * Turns a trained or loaded model into class decisions. Bind checks the model against the training
 * set and derives the packed support vectors and coefficient rows; it has to run after training or
 * loading and before Classify. Classify normalises the features, evaluates the kernel against each
 * support vector and weighs the values with the coefficients. The sums then go to a test against
 * one class or to a vote of all pairs of classes.
 */
#include "classification/engines/svm/svm.h"

#include <numeric>

#include "classification/engines/svm/kernel_matrix.h"

namespace Classification {
namespace {

constexpr int32_t kVersion = 0x90001;

}  // namespace

SVM::SVM(const TrainingSet& set, const SVMOptions& options, const SVMKernelOptions& kernel)
    : options_(options), kernel_(kernel), model_(TrainModel(set, options, kernel)) {
  Bind(set);
}

// A set without samples leaves the derived members as they were. Otherwise the checks come first,
// because the model may have been loaded and the code below indexes by its sizes.
void SVM::Bind(const TrainingSet& set) {
  if (set.samples().empty()) return;
  set.CheckRanges();
  // A class's position here is its number in the model, and the value is its index in the table.
  // With {0, 2} the model's class 1 is the table's class 2.
  classIndices_ = set.OccupiedClasses();
  ThrowUnless(options_.svmType <= OVRA_SVM_ONE_CLASS && IsOneClass() == (classIndices_.size() == 1),
              kBadFileFormat);
  ThrowUnless(model_.Fits(classIndices_.size(), set.featureCount()) && model_.IsFinite(),
              kBadFileFormat);
  normaliser_ = FeatureNormaliser(set);

  std::vector<Features> vectors;
  // These are the rows of coefficients, with a column for each support vector; each class below
  // takes only its own columns.
  const std::vector<Features> rows(model_.coefficients.begin(), model_.coefficients.end());
  classRows_.clear();
  for (const auto& group : model_.supportVectors) {
    // The vectors gathered so far give the first column: groups of 3 and 2 get the ranges 0 to 3
    // and 3 to 5. The order has to be that of supportVectors_, so that kernel values and
    // coefficients meet.
    const FeatureRange own{uint32_t(vectors.size()), uint32_t(vectors.size() + group.size())};
    classRows_.emplace_back(rows, FeatureRanges(&own, 1));
    vectors.insert(vectors.end(), group.begin(), group.end());
  }
  supportVectors_ = FeatureBlocks(vectors, set.ranges);
}

// Changes the model and the weights; what Bind derived stays as it was until Bind runs again.
void SVM::RenameClasses(std::span<const ClassRenaming> renamings) {
  if (renamings.empty()) return;
  model_ = model_.Renumbered(renamings);
  // Each entry is looked up once by its old name, so a swap of two names works: an entry renamed
  // from a to b is not renamed back.
  for (SVMClassWeight& entry : options_.classWeights) {
    const auto renaming = std::ranges::find(renamings, entry.className, &ClassRenaming::from);
    if (renaming != renamings.end()) entry.className = renaming->to;
  }
}

std::vector<float> SVM::PairScoreTable(const TrainingSet& set) const {
  const size_t side = IsOneClass() ? 0 : set.classes().size();
  std::vector<float> table(side * side);
  for (size_t i = 0; i < classIndices_.size(); ++i) {
    for (size_t j = i + 1; j < classIndices_.size(); ++j) {
      const size_t a = classIndices_[i], b = classIndices_[j];
      // The table is symmetric, and cells without a trained pair stay 0. With three classes in the
      // table and classIndices_ {0, 2}, the one pair fills cells 2 and 6.
      table[a * side + b] = table[b * side + a] =
          SVMModel::PairScore(model_.pairWidth[model_.PairIndex(i, j)]);
    }
  }
  return table;
}

std::vector<uint32_t> SVM::SupportVectorCounts(const TrainingSet& set) const {
  std::vector<uint32_t> counts(set.classes().size());
  for (size_t i = 0; i < classIndices_.size(); ++i)
    counts[classIndices_[i]] = uint32_t(model_.supportVectors[i].size());
  return counts;
}

// The norm turns a decision value into a distance: -3 with a norm of 2 gives 1.5. A norm of 0
// cannot divide, so the value then stands for itself.
double SVM::DistanceToBoundary(size_t pair, double decision) const {
  return std::abs(model_.pairNorm[pair] > 0 ? decision / model_.pairNorm[pair] : decision);
}

void SVM::DecideOneClass(double sum, ClassificationResult& result) const {
  const double decision = sum - model_.pairRho[0], width = model_.pairWidth[0];
  // Written as a negation so that NaN, too, counts as an outlier.
  const bool outlier = !(decision >= 0);
  const double distance = outlier ? DistanceToBoundary(0, decision) : 0;
  result.classIndex = outlier ? kOutlierClass : classIndices_[0];
  result.classDistances.assign(1, {classIndices_[0], outlier ? distance * kFullScore / width : 0});
  result.classificationScore = kFullScore;
  // That of an outlier grows with its distance from the class.
  result.identificationScore =
      Score(outlier ? std::max(width - distance, 0.0) : 0, model_.scoreScale);
}

// A class's distance sums up a value that is small where it wins a pair clearly, and is divided by
// the number of classes, not of its pairs.
void SVM::DecideByVotes(const double* sums, ClassificationResult& result) const {
  const size_t count = classIndices_.size();
  std::vector<DistanceRecord>& records = result.classDistances;
  records.assign(count, {});
  // pair counts in step with the loops, the order in which the model stores its pairs: for three
  // classes 0-1, 0-2, 1-2.
  for (size_t i = 0, pair = 0; i < count; ++i) {
    for (size_t j = i + 1; j < count; ++j, ++pair) {
      const double decision = sums[i * RowStep() + SVMModel::RowOf(i, j)] +
                              sums[j * RowStep() + SVMModel::RowOf(j, i)] - model_.pairRho[pair];
      const double half = model_.pairWidth[pair] * 0.5;
      const double distance = DistanceToBoundary(pair, decision);
      // A decision of exactly 0 goes to the later class.
      DistanceRecord &winner = records[decision > 0 ? i : j],
                     &loser = records[decision > 0 ? j : i];
      ++winner.votes;
      // With a full score of 1000 and a width of 2, a point 0.5 from the boundary adds 250 to the
      // winner and 750 to the loser. From half the width onwards the winner adds nothing.
      winner.distance += std::clamp((half - distance) * kFullScore * 0.5, 0.0, kFullScore);
      loser.distance += std::min((half + distance) * kFullScore * 0.5, kFullScore);
    }
  }
  for (size_t i = 0; i < count; ++i) {
    records[i].classIndex = classIndices_[i];
    records[i].distance /= double(count);
  }
  // Most votes first, then the least distance; the first record wins a full tie.
  const DistanceRecord best = *std::ranges::min_element(
      records, {}, [](const DistanceRecord& r) { return std::pair(-r.votes, r.distance); });
  const double opponents = double(count - 1);
  result.classIndex = best.classIndex;
  // The best of two or more classes has at least half of its possible votes, so this neither
  // divides by 0 nor turns negative. Of three classes, 2 votes give the full score, and a circle
  // with 1 vote each gives 0.
  result.classificationScore = (2 * best.votes - opponents) / best.votes * kFullScore;
  result.identificationScore = Score(best.distance, model_.scoreScale);
}

void SVM::Classify(Features features, bool /*wantNeighbours*/, ClassificationResult& result) const {
  const size_t padded = FeatureBlocks::Padded(supportVectors_.size());
  // One buffer holds the normalised features, the kernel values padded to whole blocks, and a row
  // of sums for each class. The pointers are taken after the resize, which may move it.
  result.values.resize(features.size() + padded + classRows_.size() * RowStep());
  double* normalised = result.values.data();
  double* kernelValues = normalised + features.size();
  double* sums = kernelValues + padded;
  normaliser_.Apply(features, normalised);
  EvaluateKernel(kernel_, supportVectors_, {normalised, features.size()}, 0, padded, kernelValues);
  result.sampleDistances.clear();
  if (IsOneClass()) {
    // The row ends at the last support vector, so the padding behind the kernel values stays out
    // of the sum.
    const std::vector<double>& row = model_.coefficients[0];
    return DecideOneClass(std::inner_product(row.begin(), row.end(), kernelValues, 0.0), result);
  }
  for (size_t c = 0; c < classRows_.size(); ++c)
    classRows_[c].DotProducts({kernelValues, padded}, 0, RowStep(), sums + c * RowStep());
  DecideByVotes(sums, result);
}

// The same calls save and load, so their order is the stored layout and must not change. After
// loading, Bind still has to run.
void SVM::Exchange(PropertyExchange& exchange, TrainingSet&, bool& compacted) {
  const PropertyExchangeVersionScope scope(exchange, kVersion, kClassifierDataTooNew);
  ExchangeBase(exchange, compacted);
  exchange(options_.svmType, options_.tolerance, options_.maxIterations, options_.cost, options_.nu,
           options_.shrinking);
  exchange(kernel_.kernelType, kernel_.degree, kernel_.gamma, kernel_.coefficient, kernel_.sigma,
           kernel_.cacheSize);
  const size_t vectorCount = Lumeno::ExchangeCount(exchange, model_.ClassStarts().back());
  const size_t weightCount = Lumeno::ExchangeCount(exchange, options_.classWeights.size());
  exchange(model_.supportVectors, model_.coefficients);
  if (exchange.IsLoading()) {
    // Can be compared only now, since ClassStarts depends on the support vectors just read.
    ThrowUnless(vectorCount == model_.ClassStarts().back(), kBadFileFormat);
    // Asks for at least 12 bytes an entry before the resize, so that a damaged count does not
    // decide alone how much is allocated.
    exchange.Require(weightCount, sizeof(uint32_t) + sizeof(double));
    options_.classWeights.resize(weightCount);
  }
  for (SVMClassWeight& entry : options_.classWeights) exchange(entry.className, entry.weight);
  exchange(model_.pairRho, model_.pairWidth, model_.pairNorm, model_.scoreScale);
}

}  // namespace Classification
