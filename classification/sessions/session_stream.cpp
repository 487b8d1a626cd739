// The stored form of a session, but for what its kind adds.
#include "classification/engines/nearest_neighbor.h"
#include "classification/engines/svm/svm.h"
#include "classification/sessions/session.h"

namespace Classification {
namespace {

using Lumeno::ExchangeCount;

constexpr int32_t kRecordVersion = 0x71000;

// As ExchangeList, with the fields of an element given at the call.
template <class T, class Fields>
void ExchangeRecords(PropertyExchange& exchange, std::vector<T>& list, Fields fields) {
  // On loading, the count comes from the stream and the old elements go first. Each new element is
  // therefore default-made and then filled in place, while on saving the same callback gets the
  // existing elements.
  const size_t count = ExchangeCount(exchange, list.size());
  if (exchange.IsLoading()) list.clear();
  for (size_t i = 0; i < count; ++i) fields(exchange.IsLoading() ? list.emplace_back() : list[i]);
}

// The metric is read as a bare number and passes through DistanceMetricFromCode before it is used
// as an enumerator. A NaN or infinite weight is refused.
void ExchangeRange(PropertyExchange& exchange, FeatureRange& range) {
  const PropertyExchangeVersionScope scope(exchange, kRecordVersion, kClassifierDataTooNew);
  exchange(range.first, range.end, range.weight, range.metric);
  range.metric = DistanceMetricFromCode(int32_t(range.metric));
  ThrowUnless(std::isfinite(range.weight), kBadFileFormat);
}

void ExchangeImage(PropertyExchange& exchange, StoredImage& image) {
  // The flag comes before the pixels, so a missing image takes up nothing but the flag. Loading
  // makes a new array rather than filling the old one, whose pixels another holder of the pointer
  // may share.
  bool present = image != nullptr;
  exchange(present);
  if (exchange.IsLoading()) image = present ? std::make_shared<OwnedArray2D>() : nullptr;
  if (present) exchange(const_cast<OwnedArray2D&>(*image));
}

void ExchangeSample(PropertyExchange& exchange, SampleRecord& sample) {
  exchange(sample.features, sample.classIndex);
  ExchangeImage(exchange, sample.image);
}

}  // namespace

// The classes and their statistics come back with the samples.
void Session::ExchangeSamples(PropertyExchange& exchange) {
  // A stored classIndex is a position in this list. Loading turns it back into a name for
  // AppendSamples, so the index in the loaded session need not be the stored one.
  std::vector<std::string> names;
  for (const ClassRecord& record : classes()) names.push_back(record.name);
  exchange(names);
  const size_t count = ExchangeCount(exchange, samples().size());
  if (!exchange.IsLoading()) {
    for (const SampleRecord& sample : samples())
      ExchangeSample(exchange, const_cast<SampleRecord&>(sample));
    return;
  }
  // This also drops the sample images, so ExchangeBase has to read those after the samples.
  ClearSamples();
  SampleRecord sample;
  for (size_t i = 0; i < count; ++i) {
    ExchangeSample(exchange, sample);
    // The first sample sets the length for the rest: after one of 3 features, one of 2 is refused.
    // The index is tested before names is read with it.
    ThrowUnless(sample.classIndex < names.size() && !sample.features.empty() &&
                    (i == 0 || sample.features.size() == featureCount()) &&
                    AreFinite(sample.features),
                kBadFileFormat);
    AppendSamples(sample.features, sample.features.size(), names[sample.classIndex], sample.image);
  }
}

void Session::ExchangeEngine(PropertyExchange& exchange) {
  bool trained = IsTrained();
  exchange(trained);
  // With the old engine gone, IsTrained tells below whether the stored type matched one of the two
  // known engines. A stream without training also leaves the session without an engine.
  if (exchange.IsLoading()) ReopenForEditing();
  if (!trained) return;
  EngineType stored = engineType();
  exchange(stored);
  if (exchange.IsLoading()) {
    if (stored == KNN::kType) engine_ = std::make_shared<KNN>();
    if (stored == SVM::kType) engine_ = std::make_shared<SVM>();
    ThrowUnless(IsTrained(), kDataEndEarly);
  }
  engine_->Exchange(exchange, *this, compacted_);
}

void Session::ExchangeBase(PropertyExchange& exchange) {
  // The scope's version follows the exchange, so one below kDarkObjectsVersion is not marked with
  // the newer version.
  const int32_t version =
      exchange.IsVersionBelow(kDarkObjectsVersion) ? kFirstVersion : kDarkObjectsVersion;
  const PropertyExchangeVersionScope scope(exchange, version, kClassifierDataTooNew);
  exchange(description);
  ExchangeRecords(exchange, ranges, [&](FeatureRange& range) { ExchangeRange(exchange, range); });
  ExchangeSamples(exchange);
  if (type() == SessionType::kTextureDefect) {
    ExchangeRecords(exchange, sampleImages_, [&](SampleImageEntry& entry) {
      ExchangeImage(exchange, entry.image);
      exchange(entry.first, entry.end, entry.className);
    });
  }
  ExchangeEngine(exchange);
}

// Runs after the kind has read its options, since the prescribed length depends on them.
void Session::CheckLoaded() {
  ThrowUnless(description.size() <= kLongestDescription, kDescriptionTooLong);
  const size_t prescribed = PrescribedFeatureCount();
  ThrowUnless(samples().empty() || prescribed == 0 || featureCount() == prescribed, kBadFileFormat);
  for (const FeatureRange& range : ranges) {
    // Samples decide the length if there are any, otherwise the kind does. With samples of 3
    // features a range that ends at 5 is refused; with no samples and no prescribed length it
    // passes.
    const size_t length = samples().empty() ? prescribed : featureCount();
    ThrowUnless(range.first <= range.end && (length == 0 || range.end <= length), kBadFileFormat);
  }
  // Sample images must follow the order of the samples without overlapping, though gaps may lie
  // between them. Entries 0 to 4 and 4 to 9 pass; 0 to 4 and 3 to 9 do not.
  size_t covered = 0;
  for (const SampleImageEntry& entry : sampleImages_) {
    ThrowUnless(covered <= entry.first && entry.first <= entry.end && entry.end <= samples().size(),
                kBadFileFormat);
    covered = entry.end;
  }
  // Binding comes last, so that the engine meets only samples and ranges that passed the checks
  // above.
  if (engine_) engine_->Bind(*this);
}

void Session::Exchange(PropertyExchange& exchange) {
  ExchangeKind(exchange);
  if (exchange.IsLoading()) CheckLoaded();
}

}  // namespace Classification
