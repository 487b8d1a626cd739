/*
 * Finds edges along a line by summing the pixels across a band, taking the derivative of that
 * profile and refining its strong extrema to fractions of a pixel. FindEdges chooses the way:
 * where nothing can cut the band, AddRows or SumLines fills `sums_` and ListEdges turns them into
 * `edges_`; otherwise SearchGenerally leaves the work to FindEdgesAlong. The buffers are reused by
 * each search, so one BandSearch must not serve two threads at once.
 */
#include "codes/matrix/support/band_search.h"

#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/interpolators.h"

namespace {

constexpr int kBlock = 64;
constexpr size_t kMostLines = 4096;  // EdgeSearch adds up the samples of more without rounding

KERNEL void AddRows(Plane<const uint8_t> rows, int32_t* sums) {
  for (int y = 0; y < rows.height; ++y) {
    const uint8_t* const row = rows.row(y);
    LANES for (int x = 0; x < rows.width; ++x) sums[x] += row[x];
  }
}

// d[1] to d[places] become the derivative of the profile, between two zeros. Lists its strong
// extrema, and returns how many. A plateau is judged by its last two samples alone, so of these
// some are none: see IsStepOfSlope.
template <uint32_t kKernel>
KERNEL int ListExtrema(const int32_t* profile, int places, float threshold, float* d,
                       int32_t* extrema) {
  // The zeros give the first and last place a neighbour to be compared with, without a test of
  // bounds.
  d[0] = d[places + 1] = 0;
  LANES_ROLLED for (int k = 0; k < places; ++k) {
    int32_t sum = 0;
    // Place k reads kKernel sums from profile[k] on, so 10 places with a kernel of 5 need 14 sums.
    for (uint32_t i = 0; i < kKernel; ++i) sum += KernelWeight(i, kKernel) * profile[k + int(i)];
    d[k + 1] = float(sum);
  }
  int found = 0;
  for (int first = 1; first <= places; first += kBlock) {
    const int count = std::min(places + 1 - first, kBlock);
    int32_t isExtremum[kBlock];
    LANES_ROLLED for (int i = 0; i < count; ++i) {
      const float before = d[first + i - 1], at = d[first + i], after = d[first + i + 1];
      // One comparison is strict and the other is not, so a plateau is listed once, at its end: of
      // 2, 5, 5, 2 only the second 5 counts.
      isExtremum[i] = (std::abs(at) >= threshold) &
                      (((after < at) & (before <= at)) | ((after > at) & (before >= at)));
    }
    for (int i = 0; i < count; ++i) {  // without a branch, as most are none
      // The index is written in any case, and the next one overwrites it unless `found` moved on.
      extrema[found] = first + i;
      found += isExtremum[i];
    }
  }
  return found;
}

// Whether the slope goes on behind the plateau that ends at `k` as it came.
bool IsStepOfSlope(const float* d, int k) {
  int before = k - 1;
  while (before > 0 && d[before] == d[k]) --before;
  return SlopeBetween(d[before], d[k]) == SlopeBetween(d[k], d[k + 1]);
}

bool IsWhole(float value) { return value == std::trunc(value); }

bool Contains(const ClipRectangle& box, PointFloat p) {
  return p.x >= box.low.x && p.x <= box.high.x && p.y >= box.low.y && p.y <= box.high.y;
}

ClipRectangle UncutRegion(const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return {{-INFINITY, -INFINITY}, {INFINITY, INFINITY}};
  // No point lies in this empty rectangle, so a region of another shape sends every search to
  // SearchGenerally.
  if (roi->first->kind != OVRA_CONTOUR_RECT) return {{0, 0}, {-1, -1}};
  const int32_t* const words = roi->first->words;
  return {{float(words[0]), float(words[1])}, {float(words[2]), float(words[3])}};
}

}  // namespace

BandSearch::BandSearch(const BandImage& image, const ROI_struct* roi,
                       const EdgeSearchSettings& settings)
    : EdgeSearchSettings(settings),
      image_(image),
      roi_(roi),
      region_(UncutRegion(roi)),
      general_(settings) {
  // `general_` was built before this is set; SearchGenerally copies the settings again before it
  // uses them.
  pairs = image.pairs();
}

ClipRectangle BandSearch::UncutArea(float reach) const {
  if (!image_.pairs()) return {{0, 0}, {-1, -1}};
  const Plane<const uint8_t> pixels = image_.pixels();
  // The reach is kept from the image's edges but not from the region's: with a reach of 5 in an
  // image 640 wide, x runs from 5 to 634, and a region from 40 to 250 leaves just 40 to 250.
  return {{std::max(region_.low.x, reach), std::max(region_.low.y, reach)},
          {std::min(region_.high.x, float(pixels.width - 1) - reach),
           std::min(region_.high.y, float(pixels.height - 1) - reach)}};
}

void BandSearch::SumLines(PointFloat start, PointFloat end, PointFloat along) {
  const auto margin = float(kernelSize / 2), side = float(width / 2);
  const PointFloat left{along.y, -along.x};
  const auto corner = [&](PointFloat from, float toTheLeft, float onwards) {
    return MovedAlong(MovedAlong(from, left, toTheLeft), along, onwards);
  };
  // For a line from (10, 10) to (20, 10) with width 5 and kernel 5, the corners are (8, 8), (22,
  // 8), (22, 12) and (8, 12).
  const PointFloat corners[] = {corner(start, side, -margin), corner(end, side, margin),
                                corner(end, -side, margin), corner(start, -side, -margin)};
  image_.pairs()->SumQuadrilateral(corners, int(width), sums_);
}

void BandSearch::ListEdges(PointFloat start, PointFloat along, int places) {
  // Derivatives stay unscaled: the threshold is multiplied by this once, and only the strengths of
  // edges found are divided by it.
  const double scale = double(kernelNormaliser()) * double(width);
  extrema_.resize(places + 1);
  derivative_.resize(places + 2);
  float* const d = derivative_.data();
  const auto list = kernelSize == 3 ? ListExtrema<3> : ListExtrema<5>;
  const int found = list(sums_.data(), places, minThreshold * float(scale), d, extrema_.data());
  for (const int k : std::span(extrema_).first(found)) {
    // A maximum is followed by a smaller value and a minimum by a greater one, which the strict
    // comparison in ListExtrema ensures.
    const bool rising = d[k + 1] < d[k];
    if (polarity != OVRA_POLARITY_ALL && rising != (polarity == OVRA_POLARITY_RISING)) continue;
    if (d[k - 1] == d[k] && IsStepOfSlope(d, k)) continue;
    // At either end one neighbour is a zero that was put there, not a measurement, so the position
    // stays whole.
    const bool isInner = k > 1 && k < places;
    const double position = float(k - 1) + (isInner ? VertexOffset(d[k - 1], d[k], d[k + 1]) : 0.f);
    edges_.push_back({ToFloat(ToDouble(start) + position * ToDouble(along)), position,
                      std::abs(d[k]) / scale, rising});
  }
}

std::span<const BandEdge> BandSearch::FindEdges(PointFloat start, PointFloat along,
                                                float distance) {
  edges_.clear();
  const PointFloat end = MovedAlong(start, along, distance);
  const uint64_t margin = kernelSize / 2, side = width / 2;
  const ClipRectangle area = UncutArea(float(margin + side + 2));
  // Of a level line through pixel centres, both interpolations give the pixels themselves.
  const bool isOnPixels = along == PointFloat{1, 0} && IsWhole(start.x) && IsWhole(start.y);
  // Written as a negation, so that a distance or start that is not a number also goes to the
  // general search.
  if (!(distance >= 1 && IsWhole(distance) && Contains(area, start) && Contains(area, end)) ||
      !(isOnPixels || interpolation == kBilinear) || width > kMostLines) {
    SearchGenerally(start, along, distance);
    return edges_;
  }

  // Both ends count: a distance of 10 has 11 places, and a kernel of 5 needs 2 more samples on
  // either side.
  const int places = int(distance) + 1, samples = places + int(2 * margin);
  // Clearing first makes resize() set every sum to zero, which AddRows needs, as it adds to what
  // is there.
  sums_.clear();
  sums_.resize(samples);
  // Taken from the end point after its rounding to float, this may differ from `along` in the last
  // bits. Sums and positions both use it.
  const PointFloat rounded{(end.x - start.x) / distance, (end.y - start.y) / distance};
  if (isOnPixels) {
    AddRows(image_.pixels().part(int(start.x) - int(margin), int(start.y) - int(side), samples,
                                 int(width)),
            sums_.data());
  } else {
    SumLines(start, end, rounded);
  }
  ListEdges(start, rounded, places);
  return edges_;
}

void BandSearch::SearchGenerally(PointFloat start, PointFloat along, float distance) {
  // The settings are open to change between searches, so the copy is brought up to date each time.
  static_cast<EdgeSearchSettings&>(general_) = *this;
  for (const EdgeRecord& edge :
       FindEdgesAlong(general_, image_.image(), start, along, distance, roi_))
    edges_.push_back({edge.point, edge.position, edge.strength, edge.rising != 0});
}
