// A trained classifier. It keeps its own copy of what it needs of the samples, and any number of
// threads may classify with it at once. Failures are thrown.
#pragma once

#include <memory>
#include <vector>

#include "classification/engines/training_set.h"
#include "frame/objects/property_exchange.h"

namespace Classification {

enum class EngineType : uint32_t { kNone, kNearestNeighbor, kSupportVectorMachine };

// The class index of what a one-class machine rejects; its name is "Unknown".
inline constexpr uint32_t kOutlierClass = UINT32_MAX;

struct DistanceRecord {
  uint32_t classIndex = 0;
  double distance = 0;
  uint32_t sampleIndex = 0;  // that of the class where class means are searched
  double votes = 0;          // the engines count here
};

// Using one again saves allocations: a loop keeps one for each thread.
struct ClassificationResult {
  uint32_t classIndex = 0;
  double classificationScore = 0;               // 0 to 1000: how clearly the class has won
  double identificationScore = 0;               // 0 to 1000: the likeness to the class
  std::vector<DistanceRecord> classDistances;   // of the classes with samples, in their order
  std::vector<DistanceRecord> sampleDistances;  // nearest first; only of KNN, when asked for

  // The engine's working memory.
  std::vector<double> values;
  std::vector<DistanceRecord> records, nearest;
};

class Engine {
 public:
  virtual ~Engine() = default;

  virtual EngineType type() const = 0;
  virtual std::shared_ptr<Engine> Clone() const = 0;
  // The features are finite and as many as those of the samples, of which there are some.
  virtual void Classify(Features features, bool wantNeighbours,
                        ClassificationResult& result) const = 0;

  // The stored form, which includes whether the session is classify-only.
  virtual void Exchange(PropertyExchange& exchange, TrainingSet& set, bool& compacted) = 0;
  // After loading, or when the set has changed its form: checks that the two fit each other and
  // makes the engine ready to classify.
  virtual void Bind(const TrainingSet& set) = 0;
  // With an entry for each class of the table, all of which have samples. Bind must follow.
  virtual void RenameClasses(std::span<const ClassRenaming>) {}

 protected:
  static constexpr int32_t kFirstVersion = 0x71000;

  static void ExchangeBase(PropertyExchange& exchange, bool& compacted) {
    const PropertyExchangeVersionScope scope(exchange, kFirstVersion, kClassifierDataTooNew);
    exchange(compacted);
  }
};

}  // namespace Classification
