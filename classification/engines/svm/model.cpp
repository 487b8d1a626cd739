/*
 * Checks, measures and renumbers a trained model, and normalises features for it. Coefficient rows
 * run class after class, so ClassStarts supplies the offsets for Renumbered and the row length for
 * Fits. FeatureNormaliser copies the statistics of the training set and so works without the set
 * afterwards.
 */
#include "classification/engines/svm/model.h"

#include "classification/engines/colour_features.h"

namespace Classification {
namespace {

KERNEL void NormaliseColours(Features features, double* out) {
  for (size_t i = 0; i < features.size(); ++i) out[i] = features[i] / kFullColourBin;
}

}  // namespace

std::vector<size_t> SVMModel::ClassStarts() const {
  // Groups of 2, 3 and 1 vectors give 0, 2, 5, 6.
  std::vector<size_t> starts{0};
  for (const auto& group : supportVectors) starts.push_back(starts.back() + group.size());
  return starts;
}

// The norms are left out: those of OVRA_SVM_C may be NaN.
bool SVMModel::IsFinite() const {
  const auto allFinite = [](const auto& rows) { return std::ranges::all_of(rows, AreFinite); };
  return std::ranges::all_of(supportVectors, allFinite) && allFinite(coefficients) &&
         AreFinite(pairRho) && AreFinite(pairWidth) && std::isfinite(scoreScale);
}

bool SVMModel::Fits(size_t classes, size_t features) const {
  const auto allHaveLength = [](const auto& rows, size_t length) {
    return std::ranges::all_of(rows, [&](const auto& row) { return row.size() == length; });
  };
  // One class still has one function and one row; four classes have 6 functions and 3 rows.
  const size_t functions = std::max<size_t>(classes * (classes - 1) / 2, 1);
  return classCount() == classes && coefficients.size() == std::max<size_t>(classes - 1, 1) &&
         allHaveLength(coefficients, ClassStarts().back()) &&
         std::ranges::all_of(supportVectors, [&](auto& g) { return allHaveLength(g, features); }) &&
         pairRho.size() == functions && pairWidth.size() == functions &&
         pairNorm.size() == functions;
}

SVMModel SVMModel::Renumbered(std::span<const ClassRenaming> renamings) const {
  SVMModel model = *this;
  // The groups must move first, as the new starts are read from their new sizes. The new indices
  // must be a permutation of the old ones.
  for (size_t i = 0; i < classCount(); ++i)
    model.supportVectors[renamings[i].newIndex] = supportVectors[i];
  const std::vector<size_t> starts = ClassStarts(), newStarts = model.ClassStarts();
  for (size_t i = 0; i < classCount(); ++i) {
    for (size_t j = 0; j < classCount(); ++j) {
      if (i == j) continue;
      const size_t newI = renamings[i].newIndex, newJ = renamings[j].newIndex;
      // If 0, 1, 2 become 2, 0, 1, the pair (0, 1) turns into (2, 0) and is stored as (0, 2). Its
      // order is reversed, so its coefficients and rho change sign, while width and norm do not.
      const double sign = (i < j) == (newI < newJ) ? 1 : -1;  // the first of a pair is positive
      for (size_t s = 0; s < supportVectors[i].size(); ++s) {
        model.coefficients[RowOf(newI, newJ)][newStarts[newI] + s] =
            sign * coefficients[RowOf(i, j)][starts[i] + s];
      }
      // Both classes of a pair have coefficients to move, but the values of the function itself
      // are moved once.
      if (i > j) continue;
      const size_t from = PairIndex(i, j);
      const size_t to = PairIndex(std::min(newI, newJ), std::max(newI, newJ));
      model.pairRho[to] = sign * pairRho[from];
      model.pairWidth[to] = pairWidth[from];
      model.pairNorm[to] = pairNorm[from];
    }
  }
  return model;
}

FeatureNormaliser::FeatureNormaliser(const TrainingSet& set)
    : type_(set.type()), means_(set.featureMeans), deviations_(set.featureDeviations) {
  // Apply reads a mean and a deviation for each texture feature; the other types do not use them.
  ThrowUnless(type_ != SessionType::kTextureDefect ||
                  std::min(means_.size(), deviations_.size()) >= set.featureCount(),
              kClassifierVectorLengthDiffers);
}

void FeatureNormaliser::Apply(Features features, double* out) const {
  if (type_ == SessionType::kColor) {
    NormaliseColours(features, out);
  } else if (type_ == SessionType::kTextureDefect) {
    // Three deviations to either side of the mean become 0 to 1.
    for (size_t i = 0; i < features.size(); ++i) {
      // With mean 10 and deviation 2 the spread is 6, so 4 becomes 0, 13 becomes 0.75 and 16
      // becomes 1. Values farther out are not clamped, and a feature without deviation becomes
      // 0.5.
      const double spread = 3 * deviations_[i];
      out[i] = spread > 0 ? ((features[i] - means_[i]) / spread + 1) * 0.5 : 0.5;
    }
  } else {
    std::ranges::copy(features, out);
  }
}

}  // namespace Classification
