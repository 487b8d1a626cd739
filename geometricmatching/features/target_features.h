// The features of a searched image, and the ways in which a template's features look for them.
#pragma once

#include <atomic>
#include <mutex>

#include "geometricmatching/features/angle_index.h"
#include "geometricmatching/features/feature_extraction.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// What was found in the image, shared by the searches for all templates and complete before they
// begin. Whichever thread first asks for an index makes it.
class IndexedFeatures {
 public:
  struct LocatedFeature {
    PointDouble at;
    const Feature* feature;
  };

  explicit IndexedFeatures(TemplateSize size) : imageSize(size) {}

  FeatureContainers features;
  TemplateSize imageSize;  // of the image in whose pixels they count

  const PositionIndex<LocatedFeature>& ByPosition(FeatureKind kind) const;
  // Of lines, parallel lines or their pairs.
  const AngleIndex<Feature>& ByAngle(FeatureKind kind) const;
  // In the order of the lines' padded index.
  std::span<const EndlessLine> EndlessLines() const;

 private:
  // Unlike std::call_once, it makes no system call, which a small search would feel. `make` may run
  // parallel loops, since a thread that waits in one takes up no other work.
  template <class Index>
  class Lazy {
   public:
    const Index& Get(auto make) {
      if (!isMade_.load(std::memory_order_acquire)) {
        const std::lock_guard lock(mutex_);
        if (!isMade_.load(std::memory_order_relaxed)) {
          make(index_);
          isMade_.store(true, std::memory_order_release);
        }
      }
      return *index_;
    }

   private:
    std::mutex mutex_;
    std::atomic<bool> isMade_ = false;
    std::optional<Index> index_;
  };
  template <class Index>
  using IndexPerKind = std::array<Lazy<Index>, size_t(FeatureKind::kClosedCurve) + 1>;

  mutable IndexPerKind<PositionIndex<LocatedFeature>> byPosition_;
  mutable IndexPerKind<AngleIndex<Feature>> byAngle_;
  mutable Lazy<std::vector<EndlessLine>> endlessLines_;
};

// Where a pose expects the nearest point of a line, as seen from another feature.
struct ExpectedFoot {
  PointDouble from;
  double direction, angleTolerance;  // the second is less than a quarter turn
  double distance, distanceTolerance;
};

// The same as the search for one template sees it, with lines of its own. Several threads may
// search as long as none refines a line.
class TargetFeatures {
 public:
  // `found` must outlive it.
  explicit TargetFeatures(const IndexedFeatures& found)
      : features(found.features), lines(features.lines), found_(found) {}

  const FeatureContainers& features;
  // Use these, not those of `features`. A fit changes the length of a line, which decides what it
  // is paired with: matches would depend on the templates before.
  std::vector<Line> lines;

  // Appends the features of that kind whose location lies in the box; not for lines.
  void CollectInBox(FeatureKind kind, const SearchBox& box, FeatureList& found) const;
  // Appends the lines within 11 degrees, or the parallel lines or their pairs within 22, of `angle`
  // turned as the region is; all of them if it has no angle.
  void CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region, double angle,
                               FeatureList& found) const;
  // Appends the lines within 11 degrees of `angle` whose nearest point lies there, and some that
  // miss it by a little.
  void CollectLinesByFoot(double angle, const ExpectedFoot& foot, FeatureList& found) const;

  // Fits one of the lines to its curve points. That is done for those that a search scores: few of
  // them, and a fit is slow.
  void RefineLine(const Line& line);

 private:
  const Line* OwnLine(const Feature* line) const {
    return &lines[static_cast<const Line*>(line) - features.lines.data()];
  }

  const IndexedFeatures& found_;
};

}  // namespace GeometricMatching
