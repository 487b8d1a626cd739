// The histograms of a window, and the weights that they give its pixels. Failures are thrown.
//
// A grey histogram has `bins` entries over the whole range of its type. A colour histogram has
// bins x bins of hue and saturation, then one for dark and one for light pixels without colour.
#pragma once

#include <span>

#include "platform/services/regions/rectangles.h"
#include "tracking/objects/records.h"

namespace Tracking {

inline uint32_t EffectiveType(const GRImage_struct* image) {
  return image->type == OVRA_IMAGE_RGB32 ? uint32_t{OVRA_IMAGE_HSL32} : image->type;
}
// Throws for a type that has no histogram, and for more bins than it allows; so does the next.
void CheckBins(uint32_t type, int bins);
size_t HistogramSize(uint32_t type, int bins);

// The part of a frame in which an object is looked for. All coordinates are the frame's.
struct SearchArea {
  explicit SearchArea(const GRImage_struct* whole) : frame(whole), bounds(BoundsOf(whole)) {}
  // All of the frame, but for RGB only the window and a margin of over half its longer side.
  SearchArea(const GRImage_struct* whole, Point_struct centre, int width, int height);

  // The visible part of a window of odd sizes.
  RectBounds Window(Point_struct centre, int width, int height) const;
  bool Holds(PointDouble pixel) const {
    return pixel.x >= bounds.left && pixel.x < bounds.right && pixel.y >= bounds.top &&
           pixel.y < bounds.bottom;
  }

  const GRImage_struct* frame;
  RectBounds bounds;
};

inline int WidthOf(const RectBounds& bounds) { return bounds.right - bounds.left; }
inline int HeightOf(const RectBounds& bounds) { return bounds.bottom - bounds.top; }
inline int64_t PixelCount(const RectBounds& bounds) {
  return int64_t{WidthOf(bounds)} * HeightOf(bounds);
}

// Epanechnikov's weights about the middle cell.
TrackedObjectState BuildKernelTable(int width, int height, Point_struct centre);
TrackedObjectState KernelTableFor(const RectBounds& window);

// Sums of weight times distance from some origin.
struct WeightedMoments {
  bool HasWeight() const;
  PointDouble Mean() const { return {x / weight, y / weight}; }

  double weight = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0;
};

// The histogram entry of every pixel of a window.
class BinnedWindow {
 public:
  BinnedWindow(const SearchArea& area, const RectBounds& window, int bins);

  const RectBounds& bounds() const { return window_; }
  std::span<const uint16_t> entries() const { return entries_; }

  // Without the background. The kernel lies at the window's top left corner, also when that was
  // clipped. A mask has the window's size; without one, all pixels are the object's.
  HistogramModel ObjectHistogram(const TrackedObjectState& kernel,
                                 Plane<const uint8_t> mask = {}) const;
  // With the background: the pixels outside the mask, and a ring of half the kernel's width. In U8
  // images without a mask a window that is not sparse adds its own pixels by their weights.
  HistogramModel Histograms(const TrackedObjectState& kernel, Plane<const uint8_t> mask = {}) const;
  WeightedMoments Moments(std::span<const double> entryWeights, Point_struct origin) const;

 private:
  // A window of no more pixels than bins draws their limits a little differently.
  bool IsSparse() const { return PixelCount(window_) <= bins_; }
  std::vector<uint16_t> EntriesOf(const RectBounds& part) const;
  void CountRing(int thickness, std::span<double> counts) const;

  SearchArea area_;
  RectBounds window_;
  int bins_;
  size_t size_;
  std::vector<uint16_t> entries_;
};

// How much each entry speaks for the object and against its background; 0 below 30 % of what its
// commonest entry does.
enum class AtThreshold { kKept, kDropped };
std::vector<double> EntryWeights(const HistogramModel& model, AtThreshold atThreshold);

// Bhattacharyya's coefficient of two object histograms of one size, squared. The two trackers sum
// it in different precisions.
template <class Sum>
float HistogramSimilarity(const HistogramModel& a, const HistogramModel& b) {
  Sum sum = 0;
  for (size_t i = 0; i < a.object.size(); ++i) sum += float(std::sqrt(a.object[i] * b.object[i]));
  return float(sum * sum);
}

// Whether a step blends what it sees into the models: never with a minimum score.
bool UpdatesModels(const MeanShiftOptions& options, int minimumScore);
// Moves the model towards the candidate, unless they have nothing in common.
void UpdateModelHistogram(HistogramModel& model, const HistogramModel& candidate, double rate);

}  // namespace Tracking
