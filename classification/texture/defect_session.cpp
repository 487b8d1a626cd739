/*
 * Keeps each training image beside the feature vectors of its windows, so that the vectors can be
 * made anew for other options. SetOptions does not cut but marks the samples stale; RefreshSamples
 * cuts them later, before a sample is added, sessions are merged or training is prepared. An image
 * passes through CutIntoWindows, which may choose the bands, and then AddWindows, which enters the
 * image, its vectors and the bands together.
 */
#include "classification/texture/defect_session.h"

#include <bitset>
#include <functional>

#include "classification/sessions/image_regions.h"
#include "operators/geometric/scaling.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

constexpr int32_t kVersion = 0x90001;

// In their stored order.
auto FieldsOf(auto& o) {
  // References to the fields, used both to compare options and to exchange them with stored data.
  // A field left out here would neither be stored nor make samples stale.
  return std::tie(o.window.windowWidth, o.window.windowHeight, o.window.stepSize,
                  o.wavelet.waveletType, o.wavelet.energyPercentage, o.cooccurrence.levels,
                  o.cooccurrence.displacementX, o.cooccurrence.displacementY, o.bands);
}

void CheckBands(BandList bands) {
  std::bitset<kBandCount> seen;
  for (const int32_t band : bands) {
    // Comes first, because indexing a bitset past its size is undefined.
    ThrowUnless(IsBand(band), kTextureBadWaveletType);
    ThrowUnless(!seen[band], kTextureDuplicateBand);
    seen.set(band);
  }
}

bool BeginsWith(std::string_view name, std::string_view lowerCaseWord) {
  constexpr char kLowerCaseBit = 'a' - 'A';
  // Sets the bit that turns 'T' (84) into 't' (116), so the word itself has to be in lower case. A
  // shorter name such as "tex" differs in length and fails.
  return std::ranges::equal(name.substr(0, lowerCaseWord.size()), lowerCaseWord,
                            [](char a, char b) { return (a | kLowerCaseBit) == b; });
}

// Options without bands receive the detail bands that the image suggests.
std::vector<double> CutIntoWindows(const StoredImage& stored, TextureOptions& options) {
  const AutoGRImage image(OVRA_IMAGE_U8);
  CopyImageTo(stored, image);
  if (options.bands.empty()) {
    // The choice is handed back through `options`, so the next image cut with them gets the same
    // bands.
    options.bands = ChooseBands(image, BoundsOf(image.get()), options.wavelet);
    std::erase_if(options.bands, std::not_fn(IsDetailBand));
  }
  std::vector<double> features;
  ExtractTextureFeatures(image, nullptr, options, /*sliding=*/true,
                         [&](size_t windows, size_t length) {
                           features.resize(windows * length);
                           return features.data();
                         });
  return features;
}

// A sample that was added as a vector has none.
bool HasAllImages(const Session& session) {
  size_t windows = 0;
  for (const SampleImageEntry& entry : session.sampleImages()) windows += entry.end - entry.first;
  return windows == session.samples().size();
}

}  // namespace

void TextureDefectSession::SetOptions(const TextureOptions& options) {
  // Both checks precede DiscardTraining, so a refused call leaves the training and the options
  // alone.
  CheckNotCompacted();
  CheckBands(options.bands);
  DiscardTraining();
  // Compared before the assignment below. Once set, the mark stays even if the old options return;
  // RefreshSamples clears it.
  stale_ |= !samples().empty() && FieldsOf(options) != FieldsOf(options_);
  options_ = options;
  ranges = {{0, uint32_t(options.FeatureCount())}};
}

void TextureDefectSession::CopyOptionsFrom(const Session& other) {
  SetOptions(As<TextureDefectSession>(other).options_);
}

void TextureDefectSession::AddWindows(Features features, const TextureOptions& cutWith,
                                      const StoredImage& image, std::string_view className) {
  const size_t first = samples().size(), length = cutWith.FeatureCount();
  const size_t end = first + features.size() / length;
  // Copied ahead, since a copy can throw and the move at the end cannot. If adding the vectors
  // fails, the image entry is taken back, so no image is left without its samples.
  std::vector<int32_t> bands = cutWith.bands;
  sampleImages_.push_back({image, uint32_t(first), uint32_t(end), std::string(className)});
  try {
    if (!features.empty()) AddFeatureSamples(features, length, className);
  } catch (...) {
    sampleImages_.pop_back();
    throw;
  }
  options_.bands = std::move(bands);
}

void TextureDefectSession::AddSample(const GRImage_struct* image, const ROI_struct* roi,
                                     std::string_view className) {
  const RectBounds area = TextureArea(image, roi);
  ThrowUnless(BeginsWith(className, "texture") || BeginsWith(className, "defect"),
              kTextureBadClass);
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  ThrowUnless(!IsEmpty(area), kNoPixels);
  const AutoGRImage part(image->type);
  ThrowIfError(ExtractImageWithOverlays(image, part, area));
  const StoredImage stored = StoreImage(part);
  // Old samples first, so that the new vectors join others cut with the same options. The cutting
  // works on a copy of the options, and the new image enters the session only in AddWindows.
  RefreshSamples();
  TextureOptions options = options_;
  const std::vector<double> features = CutIntoWindows(stored, options);
  AddWindows(features, options, stored, className);
}

void TextureDefectSession::RefreshSamples() {
  if (!stale_) return;
  TextureDefectSession refreshed = *this;  // a failure must not cost the samples
  refreshed.ClearSamples();
  // Shared by the whole loop: bands chosen for the first image serve the others too. A throw
  // leaves this session with its images, still stale.
  TextureOptions options = options_;
  for (const SampleImageEntry& entry : sampleImages_) {
    ThrowUnless(!entry.className.empty(), kBadLabel);
    const std::vector<double> features = CutIntoWindows(entry.image, options);
    refreshed.AddWindows(features, options, entry.image, entry.className);
  }
  refreshed.stale_ = false;
  *this = std::move(refreshed);
}

void TextureDefectSession::PrepareTraining(DistanceMetric) {
  RefreshSamples();
  const size_t length =
      options_.bands.empty() ? kFeaturesOfBand * kBandCount : options_.FeatureCount();
  featureMeans.assign(length, 0);
  featureDeviations.assign(length, 0);
  const double count = double(samples().size());
  for (size_t i = 0; i < std::min(length, featureCount()); ++i) {
    double sum = 0, squares = 0;
    for (const SampleRecord& sample : samples()) {
      sum += sample.features[i];
      squares += sample.features[i] * sample.features[i];
    }
    const double mean = featureMeans[i] = sum / count;
    // Rounding can push the difference slightly below 0, whose root would be NaN. Values 2 and 4
    // give 20 / 2 - 9 = 1, a deviation of 1.
    featureDeviations[i] = std::sqrt(std::max(squares / count - mean * mean, 0.0));
  }
}

void TextureDefectSession::AddSamplesOf(const Session& other) {
  const TextureOptions& theirs = As<TextureDefectSession>(other).options_;
  // Has to come first: the last line overwrites the mark, and an old one would be lost.
  RefreshSamples();
  const bool lengthsDiffer =
      !options_.bands.empty() && options_.FeatureCount() != theirs.FeatureCount();
  if (lengthsDiffer && HasAllImages(other)) {
    // Vectors of another length cannot wait for the next training to be cut anew.
    auto recut = As<TextureDefectSession>(other);
    // Differing options mark the copy stale, so the refresh really cuts; `other` itself is left
    // alone.
    recut.SetOptions(options_);
    recut.RefreshSamples();
    Session::AddSamplesOf(recut);
    return;
  }
  Session::AddSamplesOf(other);
  if (other.samples().empty()) return;
  if (options_.bands.empty() && featureCount() == theirs.FeatureCount())
    options_.bands = theirs.bands;
  // Vectors of equal length can still come from other options; such samples are cut anew at the
  // next refresh.
  stale_ = FieldsOf(theirs) != FieldsOf(options_);
}

void TextureDefectSession::ExchangeKind(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kVersion, kClassifierDataTooNew);
  ExchangeBase(exchange);
  std::apply([&](auto&... fields) { exchange(fields...); }, FieldsOf(options_));
  exchange(featureMeans, featureDeviations);
}

}  // namespace Classification
