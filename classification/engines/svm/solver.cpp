// The solver keeps each variable's pull, -label x gradient, in place of the gradient: labels then
// drop out of the matrix and of the loops. A step lets label x alpha rise in one variable and fall
// in another; the optimum is reached when nothing that can rise pulls more than what can fall.
// A nu machine takes both variables from the same label, so it has two such groups.
#include "classification/engines/svm/solver.h"

#include <optional>
#include <tuple>

#include "platform/services/runtime/status.h"

namespace Classification {
namespace {

constexpr size_t kLanes = 8;
static_assert(FeatureBlocks::kLanes % kLanes == 0);
constexpr double kInfinity = INFINITY;
constexpr double kLeastCurvature = 1e-12;
constexpr size_t kShrinkingPeriod = 1000;
constexpr int64_t kNoGroup = -1, kNone = -1;

// The largest value, and the last position that has it.
struct Best {
  double value = -kInfinity;
  int64_t position = kNone;
};

// A Best for each lane. Nothing here branches: the outcomes cannot be foreseen.
class BestInLanes {
 public:
  KERNEL_INLINE BestInLanes() {
    std::fill_n(values_, kLanes, -kInfinity);
    std::fill_n(positions_, kLanes, kNone);
  }

  KERNEL_INLINE void Offer(size_t lane, int64_t position, double value, bool eligible) {
    const bool better = eligible & (value >= values_[lane]);
    values_[lane] = better ? value : values_[lane];
    positions_[lane] = better ? position : positions_[lane];
  }

  KERNEL_INLINE Best Result() const {
    Best best;
    for (const double value : values_) best.value = value > best.value ? value : best.value;
    for (size_t i = 0; i < kLanes; ++i)
      best.position = std::max(best.position, positions_[i] | -int64_t{values_[i] < best.value});
    return best;
  }

 private:
  double values_[kLanes];
  int64_t positions_[kLanes];
};

// Of a group: the largest pull of what can rise, and the least of what can fall.
struct PullRange {
  Best highest;
  double lowest = kInfinity;
};

// Like BestPartner it reads whole blocks, whose further positions are in no group.
KERNEL PullRange FindPullRange(const double* pull, const int64_t* risers, const int64_t* fallers,
                               int64_t group, size_t count) {
  BestInLanes highest, lowest;
  for (size_t first = 0; first < count; first += kLanes) {
    LANES_ROLLED for (size_t i = 0; i < kLanes; ++i) {
      const size_t t = first + i;
      highest.Offer(i, t, pull[t], risers[t] == group);
      lowest.Offer(i, t, -pull[t], fallers[t] == group);
    }
  }
  return {highest.Result(), -lowest.Result().value};
}

KERNEL_INLINE double Curvature(double first, double second, double between) {
  const double curvature = first + second - 2 * between;
  return curvature <= 0 ? kLeastCurvature : curvature;
}

// The partner of `rising`, whose column is given, with which a step gains most.
KERNEL Best BestPartner(Best rising, const double* column, const double* diagonal,
                        const double* pull, const int64_t* fallers, int64_t group, size_t count) {
  const double own = diagonal[rising.position];
  BestInLanes best;
  for (size_t first = 0; first < count; first += kLanes) {
    LANES_ROLLED for (size_t i = 0; i < kLanes; ++i) {
      const size_t t = first + i;
      const double slope = rising.value - pull[t];
      const double gain = slope * slope / Curvature(own, diagonal[t], column[t]);
      best.Offer(i, t, gain, (fallers[t] == group) & (slope > 0));
    }
  }
  return best.Result();
}

KERNEL void Subtract(double* pull, size_t begin, size_t end, const double* column, double factor) {
  LANES for (size_t k = begin; k < end; ++k) pull[k] -= column[k] * factor;
}

KERNEL void SubtractTwo(double* pull, size_t count, const double* first, double firstFactor,
                        const double* second, double secondFactor) {
  LANES for (size_t k = 0; k < count; ++k) pull[k] -=
      first[k] * firstFactor + second[k] * secondFactor;
}

struct Variable {
  double label, alpha, bound;
  size_t index;  // the caller's

  bool AtUpperBound() const { return alpha >= bound; }
  bool AtLowerBound() const { return !AtUpperBound() && alpha <= 0; }
  bool IsFree() const { return !AtUpperBound() && !AtLowerBound(); }
  bool CanRise() const { return label > 0 ? !AtUpperBound() : !AtLowerBound(); }
  bool CanFall() const { return label > 0 ? !AtLowerBound() : !AtUpperBound(); }
};

// Moves both along their constraint, and back into their bounds. `step` is that of the second.
void MoveAgainstEachOther(Variable& a, Variable& b, double step) {
  const double sum = a.alpha + b.alpha;
  a.alpha -= step, b.alpha += step;
  if (sum > a.bound && a.alpha > a.bound) a.alpha = a.bound, b.alpha = sum - a.bound;
  if (sum <= a.bound && b.alpha < 0) b.alpha = 0, a.alpha = sum;
  if (sum > b.bound && b.alpha > b.bound) b.alpha = b.bound, a.alpha = sum - b.bound;
  if (sum <= b.bound && a.alpha < 0) a.alpha = 0, b.alpha = sum;
}

void MoveTogether(Variable& a, Variable& b, double step) {
  const double gap = a.alpha - b.alpha, boundsGap = a.bound - b.bound;
  a.alpha += step, b.alpha += step;
  if (gap > 0 && b.alpha < 0) b.alpha = 0, a.alpha = gap;
  if (gap <= 0 && a.alpha < 0) a.alpha = 0, b.alpha = -gap;
  if (gap > boundsGap && a.alpha > a.bound) a.alpha = a.bound, b.alpha = a.bound - gap;
  if (gap <= boundsGap && b.alpha > b.bound) b.alpha = b.bound, a.alpha = b.bound + gap;
}

class Solver {
 public:
  // `linearTerm` is that of every variable.
  Solver(KernelMatrix& matrix, std::vector<Variable> variables, double linearTerm,
         const SVMOptions& options)
      : matrix_(matrix),
        options_(options),
        groupCount_(options.svmType == OVRA_SVM_NU ? 2 : 1),
        linearTerm_(linearTerm),
        variables_(std::move(variables)),
        pull_(FeatureBlocks::Padded(size())),
        boundedPull_(size()),
        risers_(pull_.size(), kNoGroup),
        fallers_(pull_.size(), kNoGroup) {
    Activate(size());
    for (size_t t = 0; t < size(); ++t) pull_[t] = LinearPull(t);
    for (size_t t = 0; t < size(); ++t) {
      const Variable& v = variables_[t];
      if (v.AtLowerBound()) continue;
      Subtract(pull_.data(), 0, size(), matrix_.Column(t, size()), v.label * v.alpha);
      if (v.AtUpperBound()) CountBounded(t, 1);
    }
  }

  DecisionFunction Run() {
    const size_t period = std::min(size(), kShrinkingPeriod);
    size_t countdown = period + 1;
    for (int32_t iteration = 0; iteration < options_.maxIterations; ++iteration) {
      if (--countdown == 0) {
        countdown = period;
        if (options_.shrinking == 1) Shrink();
      }
      std::optional<Pair> pair = SelectWorkingSet();
      if (!pair) {
        Unshrink();
        pair = SelectWorkingSet();
        if (!pair) return Result();
        countdown = 1;
      }
      Step(pair->first, pair->second);
    }
    throw kSvmNotConverged;
  }

 private:
  using Pair = std::pair<size_t, size_t>;

  struct Extremes {
    PullRange groups[2];
    double violation = -kInfinity;
  };

  size_t size() const { return variables_.size(); }
  int64_t GroupOf(const Variable& v) const { return groupCount_ == 2 && v.label < 0; }
  double LinearPull(size_t t) const { return -variables_[t].label * linearTerm_; }
  double Gradient(size_t t) const { return -variables_[t].label * pull_[t]; }

  void NoteFreedom(size_t t) {
    const Variable& v = variables_[t];
    risers_[t] = t < active_ && v.CanRise() ? GroupOf(v) : kNoGroup;
    fallers_[t] = t < active_ && v.CanFall() ? GroupOf(v) : kNoGroup;
  }

  void Activate(size_t count) {
    const size_t touched = std::max(active_, count);
    active_ = count;
    for (size_t t = 0; t < touched; ++t) NoteFreedom(t);
  }

  // `sign` is 1 when the variable reaches its upper bound and -1 when it leaves it.
  void CountBounded(size_t t, double sign) {
    const double factor = sign * variables_[t].label * variables_[t].bound;
    Subtract(boundedPull_.data(), 0, size(), matrix_.Column(t, size()), factor);
  }

  Extremes FindExtremes() const {
    Extremes found;
    for (int g = 0; g < groupCount_; ++g) {
      const PullRange range =
          FindPullRange(pull_.data(), risers_.data(), fallers_.data(), g, active_);
      found.groups[g] = range;
      found.violation = std::max(found.violation, range.highest.value - range.lowest);
    }
    return found;
  }

  // Nothing at the optimum of the active variables.
  std::optional<Pair> SelectWorkingSet() {
    const Extremes extremes = FindExtremes();
    if (extremes.violation < options_.tolerance) return std::nullopt;
    Best partner;
    for (int g = 0; g < groupCount_; ++g) {
      const Best rising = extremes.groups[g].highest;
      if (rising.position == kNone) continue;
      const Best found = BestPartner(rising, matrix_.Column(rising.position, active_),
                                     matrix_.diagonal(), pull_.data(), fallers_.data(), g, active_);
      if (std::tie(found.value, found.position) > std::tie(partner.value, partner.position))
        partner = found;
    }
    // With a tolerance of 0 or less there may be no partner left; the first variable stands in.
    const size_t j = std::max<int64_t>(partner.position, 0);
    return Pair{std::max<int64_t>(extremes.groups[GroupOf(variables_[j])].highest.position, 0), j};
  }

  void Step(size_t i, size_t j) {
    const double* first = matrix_.Column(i, active_);
    const double* second = matrix_.Column(j, active_);
    Variable &a = variables_[i], &b = variables_[j];
    const Variable oldA = a, oldB = b;
    const double step = a.label * (pull_[i] - pull_[j]) / Curvature(first[i], second[j], first[j]);
    if (a.label == b.label) {
      MoveAgainstEachOther(a, b, -step);
    } else {
      MoveTogether(a, b, step);
    }
    SubtractTwo(pull_.data(), active_, first, a.label * (a.alpha - oldA.alpha), second,
                b.label * (b.alpha - oldB.alpha));
    NoteFreedom(i);
    NoteFreedom(j);
    if (a.AtUpperBound() != oldA.AtUpperBound()) CountBounded(i, a.AtUpperBound() ? 1 : -1);
    if (b.AtUpperBound() != oldB.AtUpperBound()) CountBounded(j, b.AtUpperBound() ? 1 : -1);
  }

  // Sets aside the variables that are pulled firmly against their bound.
  void Shrink() {
    const Extremes extremes = FindExtremes();
    if (!unshrunk_ && extremes.violation <= 10 * options_.tolerance) {
      unshrunk_ = true;
      Unshrink();
    }
    const auto isSettled = [&](size_t t) {
      const Variable& v = variables_[t];
      if (v.IsFree()) return false;
      const PullRange& range = extremes.groups[GroupOf(v)];
      return v.CanFall() ? pull_[t] > range.highest.value : pull_[t] < range.lowest;
    };
    std::vector<KernelMatrix::Swap> swaps;
    size_t count = active_;
    for (size_t t = 0; t < count; ++t) {
      if (!isSettled(t)) continue;
      while (--count > t && isSettled(count)) {
      }
      if (count > t) swaps.emplace_back(t, count);
    }
    for (const auto& [low, high] : swaps) {
      std::swap(variables_[low], variables_[high]);
      std::swap(pull_[low], pull_[high]);
      std::swap(boundedPull_[low], boundedPull_[high]);
    }
    matrix_.SwapPositions(swaps);
    Activate(count);
  }

  // Brings the pulls of the variables that were set aside up to date, by the cheaper of two ways.
  void Unshrink() {
    if (active_ == size()) return;
    for (size_t k = active_; k < size(); ++k) pull_[k] = boundedPull_[k] + LinearPull(k);
    std::vector<size_t> free;
    for (size_t t = 0; t < active_; ++t) {
      if (variables_[t].IsFree()) free.push_back(t);
    }
    const auto factor = [&](size_t t) { return variables_[t].label * variables_[t].alpha; };
    if (size() * free.size() > 2 * active_ * (size() - active_)) {
      for (size_t k = active_; k < size(); ++k) {
        const double* column = matrix_.Column(k, active_);
        for (const size_t t : free) pull_[k] -= column[t] * factor(t);
      }
    } else {
      for (const size_t t : free)
        Subtract(pull_.data(), active_, size(), matrix_.Column(t, size()), factor(t));
    }
    Activate(size());
  }

  // The mean of -pull over the group's free variables, or else the middle of what its others and
  // the given limits leave open.
  double Bias(int64_t group, double lower, double upper) const {
    double sum = 0;
    size_t freeCount = 0;
    for (size_t t = 0; t < size(); ++t) {
      const Variable& v = variables_[t];
      if (GroupOf(v) != group) continue;
      if (v.IsFree()) {
        sum -= pull_[t];
        ++freeCount;
      } else if (v.CanRise()) {
        upper = std::min(upper, -pull_[t]);
      } else {
        lower = std::max(lower, -pull_[t]);
      }
    }
    return freeCount > 0 ? sum / double(freeCount) : (upper + lower) / 2;
  }

  DecisionFunction Result() const {
    DecisionFunction result{std::vector<double>(size())};
    double least = kInfinity, largest = -kInfinity;
    for (size_t t = 0; t < size(); ++t) {
      result.objective += variables_[t].alpha * (Gradient(t) + linearTerm_);
      least = std::min(least, Gradient(t));
      largest = std::max(largest, Gradient(t));
    }
    double scale = 1;  // takes a nu machine's margin to 1
    if (groupCount_ == 1) {
      result.rho = Bias(0, -kInfinity, kInfinity);
    } else {
      const double positive = Bias(0, least, largest), negative = -Bias(1, -largest, -least);
      scale = (positive + negative) / 2;
      result.rho = (positive - negative) / 2 / scale;
    }
    result.objective = result.objective / 2 / (scale * scale);
    for (const Variable& v : variables_) result.coefficients[v.index] = v.label / scale * v.alpha;
    return result;
  }

  KernelMatrix& matrix_;
  const SVMOptions& options_;
  int groupCount_;
  double linearTerm_;
  // By position; the active ones come first.
  std::vector<Variable> variables_;
  std::vector<double> pull_;
  std::vector<double> boundedPull_;        // the share of the variables at their upper bound
  std::vector<int64_t> risers_, fallers_;  // the group, if active and able to move that way
  size_t active_ = 0;
  bool unshrunk_ = false;
};

// Fills the variables one after the other, each up to 1.
void Distribute(double total, std::span<Variable> variables) {
  for (Variable& v : variables) {
    v.alpha = std::min(1.0, total);
    total -= v.alpha;
  }
}

}  // namespace

DecisionFunction Solve(KernelMatrix& matrix, size_t positiveCount, const SVMOptions& options,
                       double positiveCost, double negativeCost) {
  const bool byCost = options.svmType == OVRA_SVM_C;
  std::vector<Variable> variables;
  for (size_t i = 0; i < matrix.size(); ++i) {
    const bool positive = i < positiveCount;
    const double cost = positive ? positiveCost : negativeCost;
    variables.push_back({positive ? 1.0 : -1.0, 0, byCost ? cost : 1, i});
  }
  const double total = options.nu * double(matrix.size());
  if (options.svmType == OVRA_SVM_ONE_CLASS) Distribute(total, variables);
  if (options.svmType == OVRA_SVM_NU) {
    Distribute(total / 2, std::span(variables).first(positiveCount));
    Distribute(total / 2, std::span(variables).subspan(positiveCount));
  }
  return Solver(matrix, std::move(variables), byCost ? -1 : 0, options).Run();
}

}  // namespace Classification
