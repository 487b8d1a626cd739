// What an engine learns from: samples, their classes, and the features that are compared.
// Failures are thrown.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "classification/engines/distance_metrics.h"
#include "frame/objects/owned_array.h"

namespace Classification {

enum class SessionType : uint32_t { kCustom, kParticle, kColor, kTextureDefect };

using StoredImage = std::shared_ptr<const OwnedArray2D>;  // may be null

struct SampleRecord {
  uint32_t classIndex = 0;
  std::vector<double> features;
  StoredImage image;
};

// A class that has lost its last sample stays in the table, without statistics. It keeps its row
// in reports.
struct ClassRecord {
  std::string name;
  uint32_t count = 0;
  std::vector<double> mean, meanOfSquares;

  double Variance(size_t i) const { return meanOfSquares[i] - mean[i] * mean[i]; }
};

struct ClassRenaming {
  std::string from, to;
  uint32_t newIndex = 0;
};

class TrainingSet {
 public:
  explicit TrainingSet(SessionType type) : type_(type) {}

  SessionType type() const { return type_; }
  // In the order of their arrival; all have the same number of features.
  const std::vector<SampleRecord>& samples() const { return samples_; }
  // Ordered by their names as signed bytes, so a new class renumbers those after it.
  const std::vector<ClassRecord>& classes() const { return classes_; }

  size_t featureCount() const { return samples_.empty() ? 0 : samples_[0].features.size(); }
  const std::string& ClassNameOf(const SampleRecord& sample) const {
    return classes_[sample.classIndex].name;
  }
  std::optional<uint32_t> FindClass(std::string_view name) const;
  // The indices of the classes that have samples.
  std::vector<uint32_t> OccupiedClasses() const;
  // For each class of the table, the indices of its samples.
  std::vector<std::vector<uint32_t>> SamplesByClass() const;
  // Over the features of the ranges; 0 for a class without samples.
  float LargestDeviation(const ClassRecord& record) const;
  // Throws kClassifierVectorLengthDiffers unless there are ranges and they fit the samples.
  void CheckRanges() const;

  std::vector<FeatureRange> ranges;
  // Of a texture-defect session, one for each feature: a support-vector machine sees the mean as
  // 0.5 and three deviations as another 0.5.
  std::vector<double> featureMeans, featureDeviations;

 protected:
  // These three change nothing when they fail. One sample for each `length` features.
  void AppendSamples(Features features, size_t length, std::string_view className,
                     const StoredImage& image);
  void EraseSamples(size_t first, size_t end);
  void MoveSamples(size_t first, size_t end, std::string_view className);
  void ClearTables();
  void DropSampleImages();
  // Takes an entry for each class, with new names that all differ, and fills in the new indices.
  void RenameClasses(std::span<ClassRenaming> renamings);

 private:
  std::set<uint32_t> ClassesOfSamples(size_t first, size_t end) const;
  void RebuildStatistics(uint32_t classIndex);
  uint32_t FindOrInsertClass(std::string_view name, size_t length);

  SessionType type_;
  std::vector<SampleRecord> samples_;
  std::vector<ClassRecord> classes_;
};

}  // namespace Classification
