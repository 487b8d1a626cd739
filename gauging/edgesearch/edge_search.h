// The search for edges along one segment; ovra/edge_tool.h describes the method.
//
//   EdgeSearch search(image, options);
//   search.FindEdges(image, SearchSegment::Between(start, end));
//   for (const EdgeRecord& edge : search.edges) ...
//
// An object serves one thread, for any number of searches; once its lists have grown, FindEdges
// allocates nothing. Failures are thrown. path_search.h follows contours, edge_report.h makes the
// records that callers get.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "calibration/view/view.h"
#include "gauging/edgesearch/band.h"
#include "geometry/sampling/pixel_pairs.h"
#include "ovra/edge_tool.h"

inline constexpr EdgeOptions kDefaultEdgeOptions{
    .polarity = OVRA_POLARITY_ALL,
    .kernelSize = 3,
    .width = 3,
    .minThreshold = 10,
    .interpolationType = 4,
    .columnProcessingMode = OVRA_COLUMNS_MEDIAN,
};

// Where a search runs. Without a length it finds nothing.
struct SearchSegment {
  PointFloat start{}, end{};
  PointFloat direction{1, 0};  // a unit vector
  float length = 0;

  static SearchSegment Between(PointFloat start, PointFloat end);
  static SearchSegment From(PointFloat start, PointFloat direction, float length);
};

struct EdgeRecord {
  PointFloat point;
  double position;  // along the path, from the start that was asked for
  double strength, noise;
  uint32_t rising;        // a maximum of the derivative, whatever its sign
  double signedStrength;  // with the sign of the derivative
  uint32_t profileIndex;  // of the sample, counted from the start of the kernel's margin
  float subPixelOffset;   // from that sample
};

inline constexpr uint32_t kStopAtFirstEdge = 0, kFindAllEdges = 2;

// A new search with the settings of another is EdgeSearch(other.settings()).
struct EdgeSearchSettings {
  uint32_t imageType = OVRA_IMAGE_U8;
  uint32_t polarity = OVRA_POLARITY_ALL;
  uint32_t kernelSize = 3;  // the weights are ... -2 -2 -1 0 1 2 2 ...
  float minThreshold = 10;
  // Above 0, neighbouring extrema beside an edge merge if they differ by less, the ends of the path
  // cannot be edges, and a first edge stands once the derivative has moved this far from it.
  float hysteresis = 0;
  uint64_t width = 3;          // lines; fewer are taken where the image ends
  uint32_t lineGap = 0;        // pixels left out between two lines
  uint32_t interpolation = 1;  // as EdgeOptions::interpolationType
  uint32_t lineCombination = OVRA_COLUMNS_AVERAGE;
  uint32_t searchMode = kFindAllEdges;
  bool subPixel = true;
  // Above 0, edges (where extrema merge, all extrema) weaker than this percentage of their mean
  // strength are dropped, if the strengths spread by more than minStrengthSpread before they are
  // normalised.
  float relativeThreshold = 0, minStrengthSpread = 10;
  // `derivative` is of no interest and is not normalised. A first edge in a sum of integers then
  // counts only if the hysteresis confirms it.
  bool noProfile = false;
  // A faster walk over nearest pixels, which may break ties otherwise.
  bool allowDirectSampling = true;
  // Noise on the way from the last edge to this path, which the first edge inherits.
  double earlierNoise = 0;
  // Of the image that is searched; they speed up bilinear sums.
  const PixelPairs* pairs = nullptr;
  ImageCalibrationView calibration{};

  // These check kernel size, width and polarity.
  void SetKernelSize(uint32_t size);
  void SetWidth(uint64_t lines);
  void SetPolarity(uint32_t value);
  // Also derives the hysteresis from the threshold.
  void Apply(const EdgeOptions& options);

  uint32_t kernelNormaliser() const { return kernelSize - 2; }
};

struct EdgeSearchFlags {
  const ROI_struct* clipRegion = nullptr;  // as for ClipSegmentToROI
  bool measureNoise = false;               // counts only where extrema are merged
};

// What the last search found.
struct EdgeSearchResult {
  std::vector<EdgeRecord> edges;            // in path order
  std::vector<EdgeRecord> calibratedEdges;  // the same in the real world, under a calibration
  std::vector<float> derivative;            // a value for each sample, between two zeros
  // The part of the segment that was searched, or what was left of it when nothing could be. Under
  // a calibration that is not linear, and with a derivative, it lies in the corrected image.
  SearchSegment covered;
  float startOffset = 0;     // from the start asked for to the first sample
  float step = 1;            // between samples
  uint32_t lineCount = 0;    // the lines that were sampled
  double noise = 0;          // the strongest weak extremum after the last edge
  bool conversionOk = true;  // false where the calibration does not hold

  // The lists keep their memory.
  void ClearResults();
};

class EdgeSearch : public EdgeSearchSettings, public EdgeSearchResult {
 public:
  explicit EdgeSearch(uint32_t type) { imageType = type; }
  explicit EdgeSearch(const EdgeSearchSettings& model) : EdgeSearchSettings(model) {}
  // For the image's type and calibration.
  EdgeSearch(const GRImage_struct* image, const EdgeOptions& options);

  const EdgeSearchSettings& settings() const { return *this; }

  // Searches what lies of the segment in the image, less the kernel's reach; that may be nothing.
  // kTypeNotSupported for a complex image or one of another type than the search.
  void FindEdges(const GRImage_struct* image, const SearchSegment& segment,
                 const EdgeSearchFlags& flags = {});

  // Searches along points about a pixel apart, of which half a kernel at either end is margin, and
  // measures noise. Where the band leaves the image there are no edges. `points` are used up. Those
  // of a ring overlap: they repeat after `ringSize` points.
  void FindEdgesAlongPointPath(const GRImage_struct* image, std::span<PointFloat> points,
                               size_t ringSize = 0);

  // How strong an edge runs *along* the line: the mean derivative across it. `edgePolarity` is that
  // seen by the lines of a rake in `rakeDirection`, and the line runs from the rake's first line to
  // its last. 0 unless the kernel fits along half of what lies of the line in the image. The
  // results are used up.
  float MeasureLineScore(const GRImage_struct* image, const LineFloat& line,
                         uint32_t edgePolarity = OVRA_POLARITY_ALL, uint32_t rakeDirection = 0);

  // Puts the strongest first, from the edge `first` on.
  static void SortEdgesByStrengthFrom(std::vector<EdgeRecord>& edges, size_t first = 0);

 private:
  struct Extremum {
    float value;
    uint32_t index;  // into `derivative`
  };
  class Detector;

  bool SumsInIntegers() const { return imageType != OVRA_IMAGE_FLOAT && lineCount <= 4096; }
  void CheckType(const GRImage_struct* image) const;
  bool LayBand(const GRImage_struct* image, const SearchSegment& segment,
               const ROI_struct* clipRegion, const ClipRectangle& bounds, BandShape shape,
               Band& band);
  bool MoveToCorrectedImage(PointFloat requestedStart, const ClipRectangle& bounds, Band& band);
  bool SampleProfile(const GRImage_struct* image, const Band& band, uint32_t samples);
  void SampleLevels(const GRImage_struct* image, const Band& band, uint32_t samples);
  void DetectEdges(bool measureNoise, bool mustConfirm);
  void PlaceEdgesOnSegment(PointFloat requestedStart);
  void PlaceEdgesOnPoints(std::span<PointFloat> points);

  // Working memory.
  std::vector<int32_t> profileSums_;
  std::vector<float> profileValues_;
  std::vector<Extremum> extrema_;
};
