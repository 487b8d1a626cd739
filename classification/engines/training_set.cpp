/*
 * Keeps the samples in order of arrival beside a table of classes sorted by name, tied together by
 * class index. Appending and moving go through FindOrInsertClass, which renumbers samples when a
 * new class lands before others; erasing and moving then recompute the statistics of the classes
 * they touched. In these three, whatever may run out of memory comes before the first lasting
 * change, so that a failure leaves samples and classes as they were. A change in the order of
 * steps has to keep that.
 */
#include "classification/engines/training_set.h"

#include <algorithm>
#include <utility>

namespace Classification {
namespace {

// Compares bytes as int8_t, so those from 0x80 up sort before ASCII. The searches and the sort in
// RenameClasses share this order; with another in one of them, lower_bound would miss names.
bool NameComesFirst(std::string_view a, std::string_view b) {
  return std::ranges::lexicographical_compare(a, b, std::less<int8_t>());
}

// Weights the old mean by the old count: a mean of 2 over 3 samples and a new 6 give (2 * 3 + 6) /
// 4 = 3. The count is therefore stored after the loop.
void AddToStatistics(ClassRecord& record, Features features) {
  const uint32_t count = record.count + 1;
  record.mean.resize(features.size());
  record.meanOfSquares.resize(features.size());
  for (size_t i = 0; i < features.size(); ++i) {
    const double x = features[i];
    record.mean[i] = (record.mean[i] * record.count + x) / count;
    record.meanOfSquares[i] = (record.meanOfSquares[i] * record.count + x * x) / count;
  }
  record.count = count;
}

}  // namespace

std::optional<uint32_t> TrainingSet::FindClass(std::string_view name) const {
  const auto place = std::ranges::lower_bound(classes_, name, NameComesFirst, &ClassRecord::name);
  if (place == classes_.end() || place->name != name) return std::nullopt;
  return uint32_t(place - classes_.begin());
}

std::vector<uint32_t> TrainingSet::OccupiedClasses() const {
  std::vector<uint32_t> indices;
  for (uint32_t i = 0; i < classes_.size(); ++i) {
    if (classes_[i].count > 0) indices.push_back(i);
  }
  return indices;
}

std::vector<std::vector<uint32_t>> TrainingSet::SamplesByClass() const {
  std::vector<std::vector<uint32_t>> lists(classes_.size());
  for (uint32_t i = 0; i < samples_.size(); ++i) lists[samples_[i].classIndex].push_back(i);
  return lists;
}

float TrainingSet::LargestDeviation(const ClassRecord& record) const {
  if (record.count == 0) return 0;
  // Rounding can make a variance slightly negative; starting at 0 keeps the root real.
  double largest = 0;
  for (const FeatureRange& range : ranges) {
    for (size_t i = range.first; i < range.end; ++i)
      largest = std::max(largest, record.Variance(i));
  }
  return float(std::sqrt(largest));
}

void TrainingSet::CheckRanges() const {
  bool fit = !ranges.empty();
  size_t compared = 0;
  for (const FeatureRange& range : ranges) {
    fit &= range.first < range.end && range.end <= featureCount();
    // The sum refuses overlaps that pass one by one: of 4 features, [0, 3) and [1, 4) add up to 6.
    // Without samples featureCount is 0 and no range fits.
    compared += range.end - range.first;
  }
  ThrowUnless(fit && compared <= featureCount(), kClassifierVectorLengthDiffers);
}

void TrainingSet::AppendSamples(Features features, size_t length, std::string_view className,
                                const StoredImage& image) {
  std::vector<SampleRecord> added;
  for (; !features.empty(); features = features.subspan(length)) {
    const Features sample = features.first(length);
    added.push_back({0, {sample.begin(), sample.end()}, image});
  }
  if (added.empty()) return;
  const size_t count = samples_.size() + added.size();
  // Growing to at least twice the size keeps a series of single appends from reallocating each
  // time. The push_back below then finds its room ready.
  if (count > samples_.capacity()) samples_.reserve(std::max(count, 2 * samples_.size()));
  const uint32_t classIndex = FindOrInsertClass(className, length);
  for (SampleRecord& sample : added) {
    sample.classIndex = classIndex;
    AddToStatistics(classes_[classIndex], sample.features);
    samples_.push_back(std::move(sample));
  }
}

void TrainingSet::EraseSamples(size_t first, size_t end) {
  // Taken before the erase, after which the same positions name other samples.
  const std::set<uint32_t> changed = ClassesOfSamples(first, end);
  samples_.erase(samples_.begin() + first, samples_.begin() + end);
  for (const uint32_t classIndex : changed) RebuildStatistics(classIndex);
}

void TrainingSet::MoveSamples(size_t first, size_t end, std::string_view className) {
  if (first == end) return;
  const uint32_t target = FindOrInsertClass(className, featureCount());
  for (size_t i = first; i < end; ++i) {
    const uint32_t left = std::exchange(samples_[i].classIndex, target);
    // Rebuilds when a run of equal old classes ends, without a set that might fail to allocate now
    // that the target is in the table. For the old classes 0, 0, 1 it rebuilds 0 after the second
    // sample and 1 after the third.
    if (i + 1 == end || samples_[i + 1].classIndex != left) RebuildStatistics(left);
  }
  RebuildStatistics(target);
}

void TrainingSet::ClearTables() {
  samples_.clear();
  classes_.clear();
}

void TrainingSet::DropSampleImages() {
  for (SampleRecord& sample : samples_) sample.image = nullptr;
}

void TrainingSet::RenameClasses(std::span<ClassRenaming> renamings) {
  for (size_t i = 0; i < classes_.size(); ++i) classes_[i].name = renamings[i].to;
  std::ranges::sort(classes_, NameComesFirst, &ClassRecord::name);
  // Entry i belongs to the class that was at i before the sort, so a sample's old index still
  // leads to its new one. Renaming a, b to z, b gives the new indices 1, 0.
  for (ClassRenaming& renaming : renamings) renaming.newIndex = *FindClass(renaming.to);
  for (SampleRecord& sample : samples_) sample.classIndex = renamings[sample.classIndex].newIndex;
}

std::set<uint32_t> TrainingSet::ClassesOfSamples(size_t first, size_t end) const {
  std::set<uint32_t> indices;
  for (size_t i = first; i < end; ++i) indices.insert(samples_[i].classIndex);
  return indices;
}

// As reading a file does it. Taking a wild sample out of a mean would not bring back the digits
// that it had swallowed.
void TrainingSet::RebuildStatistics(uint32_t classIndex) {
  ClassRecord& record = classes_[classIndex];
  record.count = 0;
  // A count of 0 alone would not do: a class without samples would keep its old numbers, and an
  // infinite mean times 0 is NaN.
  record.mean.clear();
  record.meanOfSquares.clear();
  for (const SampleRecord& sample : samples_) {
    if (sample.classIndex == classIndex) AddToStatistics(record, sample.features);
  }
}

// The statistics of the class have room for `length` features, so that nothing fails after this.
uint32_t TrainingSet::FindOrInsertClass(std::string_view name, size_t length) {
  const auto place = std::ranges::lower_bound(classes_, name, NameComesFirst, &ClassRecord::name);
  const uint32_t index = uint32_t(place - classes_.begin());
  const bool isKnown = place != classes_.end() && place->name == name;
  ClassRecord inserted;
  ClassRecord& record = isKnown ? *place : inserted;
  record.mean.reserve(length);
  record.meanOfSquares.reserve(length);
  if (isKnown) return index;
  inserted.name = name;
  classes_.insert(place, std::move(inserted));
  if (index + 1 < classes_.size()) {
    // With a and c in the table, b is inserted at 1 and the samples of c go from 1 to 2.
    for (SampleRecord& sample : samples_) sample.classIndex += sample.classIndex >= index;
  }
  return index;
}

}  // namespace Classification
