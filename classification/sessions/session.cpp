/*
 * Holds what the kinds of session share: adding, editing and merging samples, guarding the trained
 * engine, and shrinking a session to what classifying needs. Samples live in tables reached
 * through calls such as AppendSamples, while sampleImages_ records which run of samples each
 * texture image produced. The two must change together, or the runs point at the wrong samples.
 * Edits to samples discard the training. A compacted session refuses edits until ReopenForEditing.
 */
#include "classification/sessions/session.h"

#include <set>

#include "classification/engines/nearest_neighbor.h"
#include "classification/sessions/image_regions.h"

namespace Classification {

// The fallback for kinds of session that have no way to get features from an image.
std::vector<double> Session::ExtractFeatures(const GRImage_struct*, const ROI_struct*) const {
  throw kClassifierWrongSessionType;
}

// Features and thumbnail are both made before anything is stored, so a failure in either adds
// nothing.
void Session::AddSample(const GRImage_struct* image, const ROI_struct* roi,
                        std::string_view className) {
  const std::vector<double> features = ExtractFeatures(image, roi);
  ThrowUnless(!features.empty(), kClassifierNoParticle);
  AddFeatureSample(features, className, Thumbnail(image, roi));
}

void Session::CheckFeatures(Features features) const {
  // The first sample sets the length for later ones, unless the kind of session prescribes it. A
  // prescribed count of 0 accepts any length.
  const size_t expected = samples().empty() ? PrescribedFeatureCount() : featureCount();
  ThrowUnless(!features.empty() && (expected == 0 || features.size() == expected),
              kClassifierVectorLengthDiffers);
  ThrowUnless(AreFinite(features), kInternalError);
}

void Session::StoreSamples(Features features, size_t length, std::string_view className,
                           const StoredImage& image) {
  // One call can bring many vectors end to end: 12 numbers with a length of 4 are 3 samples.
  ThrowUnless(samples().size() + features.size() / length <= INT32_MAX, kSignedCountTooLarge);
  const bool comparesAll = type() == SessionType::kCustom || type() == SessionType::kTextureDefect;
  std::vector<FeatureRange> firstRanges;
  // These two kinds compare all features, but know how many only once the first sample arrives.
  // The range is built before the samples are stored and moved in after, so a failure to store
  // leaves the old ranges.
  if (samples().empty() && comparesAll) firstRanges = {{0, uint32_t(length)}};
  AppendSamples(features, length, className, image);
  if (!firstRanges.empty()) ranges = std::move(firstRanges);
}

void Session::AddFeatureSamples(Features features, size_t length, std::string_view className,
                                const StoredImage& image) {
  ThrowUnless(length > 0, kClassifierVectorLengthDiffers);
  // All vectors are checked before the first is stored, so a bad one in the middle adds nothing.
  for (size_t i = 0; i < features.size(); i += length) CheckFeatures(features.subspan(i, length));
  ThrowUnless(!className.empty(), kBadLabel);
  CheckNotCompacted();
  StoreSamples(features, length, className, image);
  DiscardTraining();
}

void Session::AddSamplesOf(const Session& other) {
  // Goes first here, as a failure partway can leave some of the samples added, and the old
  // training would no longer match them.
  DiscardTraining();
  // Taken before samples are added, as the copied runs start there: with 5 samples present, a run
  // of 0 to 3 becomes 5 to 8.
  const uint32_t offset = uint32_t(samples().size());
  for (const SampleRecord& sample : other.samples()) {
    CheckFeatures(sample.features);
    StoreSamples(sample.features, sample.features.size(), other.ClassNameOf(sample), sample.image);
  }
  for (const SampleImageEntry& entry : other.sampleImages_)
    sampleImages_.push_back(
        {entry.image, entry.first + offset, entry.end + offset, entry.className});
}

// The first sample that a caller's index stands for, and the end.
std::pair<size_t, size_t> Session::SamplesToEdit(uint32_t index) {
  CheckNotCompacted();
  const bool byImage = type() == SessionType::kTextureDefect;
  ThrowUnless(index < (byImage ? sampleImages_.size() : samples().size()), kIndexOutOfRange);
  if (byImage) return {sampleImages_[index].first, sampleImages_[index].end};
  return {index, index + 1};
}

// Deleting the second of the runs 0-4, 4-7 and 7-9 erases samples 4 to 6, and the last run becomes
// 4-6. The end of a run is not part of it.
void Session::DeleteSample(uint32_t index) {
  const auto [first, end] = SamplesToEdit(index);
  EraseSamples(first, end);
  DiscardTraining();
  if (sampleImages_.empty()) return;
  sampleImages_.erase(sampleImages_.begin() + index);
  // The entry itself is gone, so index now names the one that followed it. Earlier runs keep their
  // place.
  for (SampleImageEntry& entry : std::span(sampleImages_).subspan(index)) {
    entry.first -= uint32_t(end - first);
    entry.end -= uint32_t(end - first);
  }
}

void Session::RelabelSample(uint32_t index, std::string_view className) {
  const auto [first, end] = SamplesToEdit(index);
  // Copied before any sample moves, so the last step is a plain move and cannot fail with the two
  // records disagreeing.
  std::string newName(className);
  MoveSamples(first, end, className);
  DiscardTraining();
  if (!sampleImages_.empty()) sampleImages_[index].className = std::move(newName);
}

void Session::ClearSamples() {
  ClearTables();
  sampleImages_.clear();
}

const Engine& Session::engine() const {
  ThrowUnless(IsTrained(), kClassifierNotTrained);
  return *engine_;
}

void Session::SetEngine(std::shared_ptr<Engine> engine) {
  CheckNotCompacted();
  engine_ = std::move(engine);
}

// Samples that Compact replaced by class means do not come back; editing goes on with the means as
// samples.
void Session::ReopenForEditing() {
  compacted_ = false;
  DiscardTraining();
}

void Session::Classify(Features features, ClassificationResult& result, bool wantNeighbours) const {
  const Engine& trained = engine();
  ThrowUnless(!samples().empty(), kClassifierNoSamples);
  CheckFeatures(features);
  trained.Classify(features, wantNeighbours, result);
}

std::string_view Session::ClassName(uint32_t classIndex) const {
  // The outlier class is not an index into classes(), so it must be caught before the lookup.
  if (classIndex == kOutlierClass) return "Unknown";
  return classes()[classIndex].name;
}

void Session::Compact() {
  DropSampleImages();
  sampleImages_.clear();
  // Unless it searches the samples, an engine only needs one for each class, and gets the mean.
  const auto* neighbours = dynamic_cast<const KNN*>(&engine());
  // An engine that searches the samples keeps them all. For others, three classes of ten samples
  // shrink to three samples, one mean each.
  if (!neighbours || neighbours->options().method == OVRA_NEAREST_CLASS_MEAN) {
    ThrowUnless(!neighbours || !samples().empty(), kClassifierNoSamples);
    // A copy, because ClearTables empties the classes that the loop still needs.
    const std::vector<ClassRecord> records = classes();
    ClearTables();
    for (const ClassRecord& record : records) {
      if (record.count > 0) AppendSamples(record.mean, record.mean.size(), record.name, nullptr);
    }
    // The engine is held by a shared pointer, so a clone is bound to the new tables and other
    // holders keep theirs unchanged.
    engine_ = engine_->Clone();
    engine_->Bind(*this);
  }
  compacted_ = true;
}

void Session::ConvertStrings(StringEncoding from, StringEncoding to) {
  const auto converted = [&](std::string text) {
    // Text that cannot be converted stays as it was; only running out of memory stops the work.
    const Status status = StatusOf([&] { text = ConvertEncoding(text, from, to); });
    ThrowUnless(status != kOutOfMemory, status);
    return text;
  };
  // A converted text can be longer than before, and one over the limit leaves the old description
  // in place.
  if (std::string text = converted(description); text.size() <= kLongestDescription)
    description = std::move(text);

  std::vector<ClassRenaming> renamings;
  std::set<std::string> newNames;
  // All new names are collected first, so a clash leaves every class name as it was. The
  // description may already be converted by then.
  for (const ClassRecord& record : classes()) {
    renamings.push_back({record.name, converted(record.name)});
    if (!newNames.insert(renamings.back().to).second) return;  // two classes must not become one
  }
  RenameClasses(renamings);
  for (SampleImageEntry& entry : sampleImages_) entry.className = converted(entry.className);
  if (!engine_) return;
  // The engine has names of its own, which must follow those of the session before it is bound
  // again.
  engine_->RenameClasses(renamings);
  engine_->Bind(*this);
}

}  // namespace Classification
