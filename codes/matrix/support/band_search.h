// FindEdgesAlong for readers that search one 8-bit image very often.
//
//   const BandImage bands(image);
//   BandSearch search(bands, roi, MakeCodeEdgeSearch(...));
//   for (const BandEdge& edge : search.FindEdges(start, along, distance)) ...
//
// The edges are the same to the last bit, in about a third of the time. FindEdgesAlong itself does
// the search where the image or the region could cut the band, and where the distance is not whole.
// So it does with the nearest pixels of MakeCodeEdgeSearch, except for lines that run to the right
// from a pixel's centre: set `interpolation` to kBilinear for all others.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "codes/code_search.h"
#include "geometry/sampling/pixel_pairs.h"

// An image as any number of searches share it, on any thread. The image outlives it.
class BandImage {
 public:
  explicit BandImage(const GRImage_struct* image) : image_(image) {
    if (PixelPairs::Fit(pixels())) pairs_ = std::make_unique<PixelPairs>(pixels());
  }

  const GRImage_struct* image() const { return image_; }
  Plane<const uint8_t> pixels() const { return PixelsOf<PixelU8>(image_); }
  const PixelPairs* pairs() const { return pairs_.get(); }

 private:
  const GRImage_struct* image_;
  std::unique_ptr<const PixelPairs> pairs_;
};

struct BandEdge {
  PointFloat point;
  double position, strength;  // as in EdgeRecord
  bool rising;
};

// Kernel, width, polarity and threshold may change from search to search. The kernel is 3 or 5, and
// all other settings are those of MakeCodeEdgeSearch, with either interpolation and `noProfile`.
class BandSearch : public EdgeSearchSettings {
 public:
  // `roi` may be null.
  BandSearch(const BandImage& image, const ROI_struct* roi, const EdgeSearchSettings& settings);

  // Searches from `start` along a unit vector. In path order, valid until the next search.
  std::span<const BandEdge> FindEdges(PointFloat start, PointFloat along, float distance);

  // Segments in this rectangle are searched as they stand if nothing of their bands lies more than
  // `reach` pixels beyond their ends. It may be empty.
  ClipRectangle UncutArea(float reach) const;

  const BandImage& image() const { return image_; }

 private:
  void SearchGenerally(PointFloat start, PointFloat along, float distance);
  void SumLines(PointFloat start, PointFloat end, PointFloat along);
  void ListEdges(PointFloat start, PointFloat along, int places);

  const BandImage& image_;
  const ROI_struct* roi_;
  ClipRectangle region_;  // of which nothing is cut off by `roi_`
  EdgeSearch general_;
  std::vector<int32_t> sums_, extrema_;
  std::vector<float> derivative_;
  std::vector<BandEdge> edges_;
};
