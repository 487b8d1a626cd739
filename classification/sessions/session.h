// A classifier session: samples, options and, after training, an engine. Failures are thrown.
//
// Training, reading and writing work on a copy that replaces the session when they succeed, so the
// hooks that they call need not undo anything. A kind derives from SessionOfKind and joins
// NewSession in session_kinds.cpp.
#pragma once

#include <memory>

#include "classification/engines/engine.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"
#include "platform/services/runtime/encoding.h"

namespace Classification {

// A training image of a texture-defect session, and the samples that were cut from it.
struct SampleImageEntry {
  StoredImage image;
  uint32_t first = 0, end = 0;
  std::string className;
};

class Session : public TrainingSet {
 public:
  virtual ~Session() = default;

  // With the samples and the engine.
  virtual std::unique_ptr<Session> Clone() const = 0;
  // `other` is of the same kind.
  virtual void CopyOptionsFrom(const Session& other) = 0;
  // The length that the kind and its options prescribe for a vector; 0 for any.
  virtual size_t PrescribedFeatureCount() const = 0;
  // Empty when a particle session finds nothing to classify in the region, which may be null.
  // By default kClassifierWrongSessionType.
  virtual std::vector<double> ExtractFeatures(const GRImage_struct* image,
                                              const ROI_struct* roi) const;
  // By default one sample of the extracted features, with a thumbnail.
  virtual void AddSample(const GRImage_struct* image, const ROI_struct* roi,
                         std::string_view className);
  // Brings the samples up to date with the options, before a vector is added or a file is written.
  // Adding works on the session itself, not on a copy, so a failure must change nothing.
  virtual void RefreshSamples() {}
  // Sets ranges and statistics for an engine. The metric is kNone for a support-vector machine.
  virtual void PrepareTraining(DistanceMetric /*metric*/) {}
  // `other` is of the same kind. By default its samples, their images, and its sample images.
  virtual void AddSamplesOf(const Session& other);

  // Discards the training, unless the sample is refused. Vectors that are not finite are
  // kInternalError, here and in Classify.
  void AddFeatureSample(Features features, std::string_view className,
                        const StoredImage& image = {}) {
    AddFeatureSamples(features, features.size(), className, image);
  }
  // One for each `length` features: all of them or none.
  void AddFeatureSamples(Features features, size_t length, std::string_view className,
                         const StoredImage& image = {});
  // In a texture-defect session these take the index of a sample image.
  void DeleteSample(uint32_t index);
  void RelabelSample(uint32_t index, std::string_view className);
  // Samples, classes and sample images go; the engine stays.
  void ClearSamples();
  const std::vector<SampleImageEntry>& sampleImages() const { return sampleImages_; }

  // Throws kClassifierNotTrained.
  const Engine& engine() const;
  EngineType engineType() const { return engine_ ? engine_->type() : EngineType::kNone; }
  bool IsTrained() const { return engine_ != nullptr; }
  // These three throw kClassifierNotEditable in a classify-only session.
  void CheckNotCompacted() const { ThrowUnless(!compacted_, kClassifierNotEditable); }
  void SetEngine(std::shared_ptr<Engine> engine);
  void DiscardTraining() { SetEngine(nullptr); }
  bool IsCompacted() const { return compacted_; }

  // Any number of threads may classify at once, each with a result of its own.
  void Classify(Features features, ClassificationResult& result, bool wantNeighbours = false) const;
  // Also for kOutlierClass.
  std::string_view ClassName(uint32_t classIndex) const;

  // Keeps only what classifying needs, for good. The session is trained.
  void Compact();
  // Drops the engine, even that of a classify-only session.
  void ReopenForEditing();
  // Of a session that has just been loaded. A text that cannot be converted stays.
  void ConvertStrings(StringEncoding from, StringEncoding to);

  // The stored form; a load checks it.
  void Exchange(PropertyExchange& exchange);

  static constexpr size_t kLongestDescription = 255;
  std::string description;

 protected:
  static constexpr int32_t kFirstVersion = 0x71000, kDarkObjectsVersion = 0x90000;

  using TrainingSet::TrainingSet;
  Session(const Session&) = default;
  Session& operator=(Session&&) = default;

  // The kind's version scope with kClassifierDataTooNew, then ExchangeBase, then its options.
  virtual void ExchangeKind(PropertyExchange& exchange) = 0;
  void ExchangeBase(PropertyExchange& exchange);

  std::vector<SampleImageEntry> sampleImages_;

 private:
  void CheckFeatures(Features features) const;
  void StoreSamples(Features features, size_t length, std::string_view className,
                    const StoredImage& image);
  std::pair<size_t, size_t> SamplesToEdit(uint32_t index);
  void ExchangeSamples(PropertyExchange& exchange);
  void ExchangeEngine(PropertyExchange& exchange);
  void CheckLoaded();

  std::shared_ptr<Engine> engine_;  // shared with copies of the session
  bool compacted_ = false;
};

template <class Kind, SessionType kKindType>
class SessionOfKind : public Session {
 public:
  static constexpr SessionType kType = kKindType;

  SessionOfKind() : Session(kType) {}
  std::unique_ptr<Session> Clone() const final {
    return std::make_unique<Kind>(static_cast<const Kind&>(*this));
  }
};

// With the kind's default options. Throws kClassifierBadSessionType.
std::unique_ptr<Session> NewSession(SessionType type);

template <class Kind>
const Kind& As(const Session& session) {
  ThrowUnless(session.type() == Kind::kType, kClassifierWrongSessionType);
  return static_cast<const Kind&>(session);
}
template <class Kind>
Kind& As(Session& session) {
  return const_cast<Kind&>(As<Kind>(std::as_const(session)));
}

}  // namespace Classification
