/*
 * Trains a model from a set of samples. The options are checked first, then the samples are
 * normalised and grouped by class, and one decision function is solved for a single class or for
 * each pair. Pairs are solved in parallel, but their results are gathered afterwards on one
 * thread, in pair order, since the layout of the model depends on it. Vectors that support no
 * function are dropped at the end.
 */
#include <atomic>
#include <cfloat>
#include <numeric>

#include "classification/engines/svm/model.h"
#include "classification/engines/svm/solver.h"
#include "frame/parallel.h"

namespace Classification {
namespace {

constexpr double kCacheSizeLimit = 4095;

bool IsInRange(const SVMKernelOptions& kernel) {
  // Written as a negated condition so that NaN is refused too.
  if (!(kernel.cacheSize >= 0 && kernel.cacheSize < kCacheSizeLimit)) return false;
  switch (kernel.kernelType) {
    case OVRA_KERNEL_POLYNOMIAL:
      return kernel.degree >= 1 && kernel.gamma > 0;
    case OVRA_KERNEL_GAUSSIAN:
      return kernel.sigma > 0;
    case OVRA_KERNEL_RADIAL_BASIS:
      return kernel.gamma > 0;
    // Unknown types also get here, so CheckOptions tests the type before it calls this.
    default:
      return true;
  }
}

void CheckOptions(const TrainingSet& set, const SVMOptions& options,
                  const SVMKernelOptions& kernel) {
  ThrowUnless(!set.samples().empty(), kClassifierNoSamples);
  ThrowUnless(options.svmType <= OVRA_SVM_ONE_CLASS, kSvmBadModelType);
  ThrowUnless(kernel.kernelType <= OVRA_KERNEL_RADIAL_BASIS, kSvmBadKernelType);
  // One-class training needs exactly one class with samples, and the other types need more than
  // one.
  ThrowUnless((options.svmType == OVRA_SVM_ONE_CLASS) == (set.OccupiedClasses().size() == 1),
              kCountMismatch);
  // For OVRA_SVM_C any nu is accepted.
  const bool nuFits = options.svmType == OVRA_SVM_C || (options.nu >= 0 && options.nu <= 1);
  ThrowUnless(nuFits && options.shrinking <= 1 && IsInRange(kernel), kSvmBadOption);
  set.CheckRanges();
}

struct TrainingClass {
  std::vector<std::vector<double>> vectors;  // normalised
  double cost;
};

std::vector<TrainingClass> ClassesOf(const TrainingSet& set, const SVMOptions& options) {
  std::vector<TrainingClass> classes(set.classes().size(), {{}, options.cost});
  const FeatureNormaliser normaliser(set);
  for (const SampleRecord& sample : set.samples()) {
    auto& vector = classes[sample.classIndex].vectors.emplace_back(sample.features.size());
    normaliser.Apply(sample.features, vector.data());
  }
  if (options.svmType != OVRA_SVM_ONE_CLASS) {
    // Entries for the same class multiply: a cost of 2 with weights 3 and 0.5 becomes 3.
    for (const SVMClassWeight& entry : options.classWeights) {
      const std::optional<uint32_t> index = set.FindClass(entry.className);
      ThrowUnless(index.has_value(), kSvmUnknownWeightClass);
      classes[*index].cost *= entry.weight;
    }
  }
  // This must come after the weights, as FindClass gives indices into the full class table. From
  // here on, positions count only classes with samples.
  std::erase_if(classes, [](const TrainingClass& c) { return c.vectors.empty(); });
  return classes;
}

// Each core takes the next task that is left. Of several failures the first task's is thrown.
void RunTasks(size_t count, FunctionRef<void(size_t)> task) {
  std::vector<Status> statuses(count, kSuccess);
  std::atomic<size_t> next = 0;
  ThrowIfError(ParallelFor(count, [&](size_t, size_t) {
    for (size_t i; (i = next++) < count;) {
      statuses[i] = StatusOf([&] { task(i); });
      // Stops further tasks from being taken. Tasks are taken in rising order, so all those before
      // the failed one have already begun, and the first failure is the same however the threads
      // run.
      if (statuses[i] != kSuccess) next = count;
    }
  }));
  for (const Status status : statuses) ThrowIfError(status);
}

bool Supports(double coefficient) { return std::abs(coefficient) > DBL_EPSILON; }

class Trainer {
 public:
  Trainer(const TrainingSet& set, const SVMOptions& options, const SVMKernelOptions& kernel)
      : ranges_(set.ranges), options_(options), kernel_(kernel), classes_(ClassesOf(set, options)) {
    model_.supportVectors.resize(classes_.size());
    // One class has a single row, while n classes have n - 1, one for each opponent.
    model_.coefficients.resize(std::max<size_t>(classes_.size() - 1, 1));
  }

  SVMModel TrainOneClass() {
    const DecisionFunction function = SolveFor(classes_[0], {});
    KeepSupportVectors(0, {{Features(function.coefficients)}});
    const double norm = std::sqrt(2 * function.objective);
    // An objective of 2 gives a norm of 2, so a rho of 1 is scaled to 0.5. A norm of 0 leaves rho
    // undivided. A negative objective makes the scale NaN, which TrainModel refuses through
    // IsFinite.
    model_.scoreScale = norm == 0 ? function.rho : function.rho / norm;
    AddFunction(function.rho, model_.scoreScale, norm);
    return std::move(model_);
  }

  SVMModel TrainPairs() {
    std::vector<std::pair<size_t, size_t>> pairs;
    for (size_t i = 0; i < classes_.size(); ++i) {
      // This order must match SVMModel::PairIndex, as the functions are stored in it.
      for (size_t j = i + 1; j < classes_.size(); ++j) pairs.emplace_back(i, j);
    }
    std::vector<DecisionFunction> functions(pairs.size());
    RunTasks(pairs.size(), [&](size_t p) {
      // Each task writes only its own element and only reads the classes, so no lock is needed.
      functions[p] = SolveFor(classes_[pairs[p].first], classes_[pairs[p].second]);
    });

    std::vector<std::vector<Features>> rows(classes_.size());
    for (size_t p = 0; p < pairs.size(); ++p) {
      const auto [i, j] = pairs[p];
      const Features coefficients = functions[p].coefficients;
      // The positive class's coefficients come first, as SolveFor laid out the vectors. The rows
      // of a class end up ordered by opponent, as RowOf expects: class 1 of three gets its row
      // against 0, then that against 2. They are views into `functions`, which must stay as it is
      // until they are copied.
      rows[i].push_back(coefficients.first(classes_[i].vectors.size()));
      rows[j].push_back(coefficients.last(classes_[j].vectors.size()));
      // NaN where the objective is negative, as it mostly is for OVRA_SVM_C.
      const double sum = std::accumulate(coefficients.begin(), coefficients.end(), 0.0);
      const double norm = std::sqrt(2 * (sum + functions[p].objective));
      // The comparison is false for NaN too, which then gives a width of 2. If the sum and the
      // objective add up to 8, the norm is 4 and the width 0.5.
      const double width = norm > 0 ? 2 / norm : 2;
      AddFunction(functions[p].rho, width, norm);
      model_.scoreScale = std::max<double>(model_.scoreScale, SVMModel::PairScore(width));
    }
    // Classes must go in rising order, as each call appends to the same rows. It also moves the
    // vectors away, so all pairs must be solved by now.
    for (size_t c = 0; c < classes_.size(); ++c) KeepSupportVectors(c, rows[c]);
    return std::move(model_);
  }

 private:
  DecisionFunction SolveFor(const TrainingClass& positive, const TrainingClass& negative) const {
    std::vector<Features> vectors(positive.vectors.begin(), positive.vectors.end());
    vectors.insert(vectors.end(), negative.vectors.begin(), negative.vectors.end());
    // With one or two classes there is a single problem, so its columns may use all cores; with
    // more, the cores are busy with pairs. Each problem has its own matrix and thus its own cache.
    KernelMatrix matrix(std::move(vectors), ranges_, kernel_,
                        /*spreadColumns=*/classes_.size() <= 2);
    return Solve(matrix, positive.vectors.size(), options_, positive.cost, negative.cost);
  }

  void AddFunction(double rho, double width, double norm) {
    model_.pairRho.push_back(rho);
    model_.pairWidth.push_back(width);
    model_.pairNorm.push_back(norm);
  }

  // `rows` holds the coefficients of all the class's vectors in each of its decision functions.
  void KeepSupportVectors(size_t c, std::span<const Features> rows) {
    for (size_t s = 0; s < classes_[c].vectors.size(); ++s) {
      // One function that needs the vector is enough to keep it, and then its coefficients in all
      // rows are stored. With 0 against one class and 0.4 against another, both are kept, so the
      // rows stay equally long.
      if (std::ranges::none_of(rows, [&](Features row) { return Supports(row[s]); })) continue;
      model_.supportVectors[c].push_back(std::move(classes_[c].vectors[s]));
      for (size_t r = 0; r < rows.size(); ++r) model_.coefficients[r].push_back(rows[r][s]);
    }
  }

  FeatureRanges ranges_;
  const SVMOptions& options_;
  const SVMKernelOptions& kernel_;
  std::vector<TrainingClass> classes_;
  SVMModel model_;
};

}  // namespace

SVMModel TrainModel(const TrainingSet& set, const SVMOptions& options,
                    const SVMKernelOptions& kernel) {
  CheckOptions(set, options, kernel);
  Trainer trainer(set, options, kernel);
  SVMModel model =
      options.svmType == OVRA_SVM_ONE_CLASS ? trainer.TrainOneClass() : trainer.TrainPairs();
  // All rows have the same length, so the first one tells whether any vector was kept.
  ThrowUnless(!model.coefficients[0].empty(), kSvmNoSupportVectors);
  ThrowUnless(model.IsFinite(), kSvmBadOption);
  return model;
}

}  // namespace Classification
