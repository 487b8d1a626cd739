// One search for an edge-point template, and its stages. Failures are thrown.
#pragma once

#include "geometricmatching/edgepoints/level_image.h"
#include "geometricmatching/edgepoints/template.h"
#include "geometricmatching/scoring/position_index.h"
#include "geometricmatching/setup/setups.h"
#include "platform/services/regions/roi.h"

namespace GeometricMatching::GHT {

enum ContrastMode : uint32_t { kLearntContrast, kReversedContrast, kEitherContrast };
enum SearchMode : uint32_t { kThoroughSearch, kBalancedSearch, kQuickSearch };

struct Search {
  const ImageTemplateModelGHTData& model;
  const GHT_MatchSetupData& setup;  // with at least one angle range
  const GRImage_struct* image;      // U8
  const ROI_struct* roi;
  ImageCalibrationView view;
  size_t matchCount;
  float minimumScore;

  uint32_t Mode() const { return setup.options.searchMode; }
  int TableCount() const { return kTableCount - int(Mode()); }
  int ScaleStride() const { return Mode() == kQuickSearch ? 2 : 1; }
  int AngleStep() const {
    constexpr int kByMode[] = {3, 5, 6};
    return setup.options.angleStepOverride ? int(setup.options.angleStepOverride) : kByMode[Mode()];
  }
  size_t CandidateCount(uint32_t factor) const { return matchCount * (factor ? factor : 2); }
  double DuplicateDistance() const { return (model.size.width + model.size.height) / 14.0; }
  // Whether both may be one part, which looks much the same in two turns. Votes do not tell which.
  bool AreRivals(const GeometricMatch& better, const GeometricMatch& other) const {
    constexpr double kNearlyAsGood = 0.6;
    return other.score >= kNearlyAsGood * better.score && LieTogether(better, other);
  }
  bool LieTogether(const GeometricMatch& a, const GeometricMatch& b) const {
    return PointLength(ToDouble(a.position) - ToDouble(b.position)) < model.size.Reach();
  }
  // In pixels: edge points that lie this near a candidate vote in its refinement.
  int VoterReach() const { return 3 * std::max(model.size.width, model.size.height) / 4; }
  // Of the image in which poses count: under a non-linear calibration, the corrected one.
  Point_struct Extent() const {
    return SearchesCorrectedImage(view) ? Point_struct{view.GetImageWidth(), view.GetImageHeight()}
                                        : Point_struct{image->width, image->height};
  }
};

// The curves of the searched region at one level of the pyramid.
class SearchLevel {
 public:
  SearchLevel(const Search& search, uint32_t factor);

  // Saves the work on points that lie farther from every candidate than its reach, in pixels of the
  // full image. Some of them stay.
  void DropPointsFarFrom(const Matches& candidates, FunctionRef<double(float scale)> reachAt);
  // From whole pixels of the level, or from places between them.
  std::vector<DirectedPoint> EdgePoints(bool subpixel) const;
  EdgePointIndex Index() const;

 private:
  const Search& search_;
  uint32_t factor_;
  LevelImage image_;
  std::vector<ModelCurve> curves_;
};

// KeepLeading with `factor` candidates for each match wanted, or 2 if that is 0. Where the turns of
// some parts take up these places, the best candidates elsewhere are appended.
void KeepBestOfEachPart(const Search& search, uint32_t factor, double share, Matches& candidates);
// Keeps those that may show the part of a leading one in a better turn.
void KeepRivals(const Search& search, const Matches& leading, Matches& candidates);
// Candidates from the votes, best first, with their corners.
Matches SearchGHTCandidates(const Search& search, const GHTTemplateLevel& level,
                            const EdgePointIndex& edges);
// Moves each to the best place, angle and scale near it, and sorts them anew.
void RefineGHTCandidatesOnLevel(const Search& search, const GHTTemplateLevel& level,
                                const EdgePointIndex& edges, Matches& candidates);
// The matches among the candidates, with their scores. `edges` are those of the full image.
Matches RefineGHTMatches(const Search& search, const std::vector<DirectedPoint>& edges,
                         Matches candidates);
// `image` is the caller's, of any depth.
void PrepareGHTScoreMap(const Search& search, const GRImage_struct* image,
                        const GRImage_struct* templateImage, const Matches& matches);

struct GHTMatches {
  Matches pixel, calibrated;
};
// Callers hold read locks.
GHTMatches MatchGHTTemplate(const GRImage_struct* image, const GRImage_struct* templateImage,
                            GHT_MatchSetupData setup, int32_t matchCount, float minimumScore,
                            const ROI_struct* roi);

}  // namespace GeometricMatching::GHT
