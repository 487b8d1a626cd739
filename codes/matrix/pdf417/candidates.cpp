/*
 * Turns a band of parallel edges into the corners of possible symbols, and such a candidate into a
 * rectified strip. ExamineBand converts the band to pixels, projects its edges onto a line across
 * the bars and cuts the resulting profile where it stays quiet for too long; each stretch that is
 * long enough becomes four corners. The projection and the corners rely on the same choice of
 * direction by angle, so the two have to change together. RectifyCandidate works separately on one
 * candidate and widens it, as far as the image allows, before sampling.
 */
#include "codes/matrix/pdf417/candidates.h"

#include <utility>

#include "codes/matrix/support/line_filter.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/regions/angles.h"

namespace pdf417 {
namespace {

// A band in pixels.
struct Strip {
  Strip(const EdgeMap& edges, const PDF417Band& band)
      : angle(band.angle),
        diagonal(int(edges.diagonal() + 0.5)),
        near((band.firstBin - kDistanceBins / 2) * diagonal / kDistanceBins),
        far((band.lastBin - kDistanceBins / 2) * diagonal / kDistanceBins),
        cosine(std::cos(ToRadians(angle))),
        sine(std::sin(ToRadians(angle))) {}

  // Declared before the rest because members are initialised in this order, and the others are
  // computed from these.
  int angle, diagonal;
  int near, far;  // from the centre of the image
  double cosine, sine;
};

// By position across the bars; the centre of the image lies at half the diagonal.
struct Profile {
  std::vector<int> counts;
  std::vector<int> polarities;  // the edges into light less those into dark
};

Profile ProjectEdges(const EdgeMap& edges, const Strip& strip) {
  constexpr int kMostDeviation = 3;
  const bool steep = strip.angle >= kAngles / 4 && strip.angle < 3 * kAngles / 4;
  // The strip covers a run of each column if it is steep, and otherwise of each row.
  const double along = steep ? strip.sine : strip.cosine;
  const double across = steep ? strip.cosine : strip.sine;
  const int centre = (steep ? edges.height() : edges.width()) / 2;
  const int thickness = int((strip.far - strip.near) / along + 0.5);
  const double slope = across / along, origin = strip.near / along + slope + centre + 0.5;

  const auto [cosine, sine] = DirectionOf((strip.angle + kAngles / 2) % kAngles);
  // Half of the diagonal plus one both centres and rounds: with a diagonal of 1000, an edge
  // through the centre gets 1001 / 2, cut to position 500.
  const int64_t middle = int64_t{strip.diagonal + 1} << 15;
  Profile profile{std::vector<int>(strip.diagonal + 2), std::vector<int>(strip.diagonal + 2)};
  const auto add = [&](int x, int y, EdgePixel pixel) {
    const int depth = (steep ? y : x) + centre - int(origin - slope * (steep ? x : y));
    // From three quarters of kAngles on the cosine is negative, and the thickness with it. The run
    // then lies on the other side of its origin, so both signs are covered.
    if (depth < std::min(thickness, 0) || depth > std::max(thickness, 0)) return;
    const auto position = (int64_t{cosine} * x + int64_t{sine} * y + middle) >> 16;
    const bool intoLight =
        steep ? pixel.isRightLighter() == (strip.angle >= kAngles / 2) : pixel.isBelowLighter();
    ++profile.counts[position];
    profile.polarities[position] += intoLight ? 1 : -1;
  };
  for (int turn = -kMostDeviation; turn <= kMostDeviation; ++turn)
    edges.ForEachEdge((strip.angle + turn + kAngles) % kAngles, add);
  return profile;
}

// Twelve times a pixel more than the commonest distance between peaks: no space within a symbol is
// as wide.
int QuietGap(std::span<const int> counts, int threshold, int imageWidth) {
  constexpr int32_t kSmoothing[] = {1, 4, 1};
  const int diagonal = int(counts.size()) - 2;
  std::vector<int32_t> distances(diagonal), smoothed(diagonal);
  // As `previous` starts at 0, the first peak adds its distance from the start of the profile.
  // Equal neighbours are both peaks, one pixel apart.
  for (int i = 1, previous = 0; i < diagonal - 1; ++i) {
    if (counts[i] >= std::max({threshold, counts[i - 1], counts[i + 1]}))
      ++distances[i - std::exchange(previous, i)];
  }
  FilterLine<int32_t>(distances, kSmoothing, smoothed);

  const int count = std::min(diagonal, imageWidth);
  const int first = int(std::max_element(&smoothed[0], smoothed.data() + count) - &smoothed[0]);
  // Equal maxima in a row are one peak, in their middle.
  int last = first;
  while (last + 1 < count && smoothed[last + 1] == smoothed[first]) ++last;
  const int peak = (first + last) / 2;
  int64_t moment = 0, weight = 0;
  for (int i = std::max(peak - 1, 0); i <= std::min(peak + 1, diagonal - 1); ++i) {
    moment += i * smoothed[i];
    weight += smoothed[i];
  }
  // The centre of mass about the peak refines it below a pixel: 3.5 pixels give 256 + 896 = 1152,
  // and 12 * 1152 >> 8 is a gap of 54. Without any weight the gap is the least one, 15.
  const int64_t spacing = 256 + (weight > 0 ? 256 * moment / weight : 0);  // 1/256 pixel
  return std::max(15, int(12 * spacing >> 8));
}

PDF417Candidate CandidateBetween(const EdgeMap& edges, const Strip& strip, int first, int last) {
  first -= strip.diagonal / 2, last -= strip.diagonal / 2;
  const auto corner = [&](int down, int right) {
    const auto place = [](double offset, int size) {
      // A corner that falls outside the image is pulled onto its border.
      return std::clamp(int(offset + 0.5) + size / 2, 0, size - 1);
    };
    return Point_struct{place(down * strip.cosine + right * strip.sine, edges.width()),
                        place(down * strip.sine - right * strip.cosine, edges.height())};
  };
  // ProjectEdges measures along angle + kAngles / 2, which wraps round once the angle reaches half
  // of kAngles. Below that, positions grow to the left, so the ends change places and signs.
  const bool leftwards = strip.angle < kAngles / 2;
  const int left = leftwards ? -last : first, right = leftwards ? -first : last;
  return {corner(strip.near, left), corner(strip.near, right), corner(strip.far, right),
          corner(strip.far, left)};
}

// A side of a candidate as a direction in which to move its corners.
class Stride {
 public:
  Stride(Point_struct from, Point_struct to, GreyView image)
      : dx_(to.x - from.x),
        dy_(to.y - from.y),
        length_(int(std::hypot(dx_, dy_) + 0.5)),
        image_(image) {}

  // Must be asked before Move, which divides by the length.
  bool empty() const { return length_ == 0; }

  // Moves both corners by as many of the `pixels` as keep them in the image, and returns how many.
  int Move(Point_struct& first, Point_struct& second, int pixels) const {
    const auto moved = [&](Point_struct corner) {
      return Point_struct{corner.x + pixels * dx_ / length_, corner.y + pixels * dy_ / length_};
    };
    // Both corners have to fit, so that they are moved by the same amount. At 0 they stay where
    // they are.
    while (pixels != 0 && !(IsInside(image_, moved(first)) && IsInside(image_, moved(second))))
      pixels -= pixels > 0 ? 1 : -1;
    first = moved(first), second = moved(second);
    return std::abs(pixels);
  }

 private:
  int dx_, dy_, length_;
  GreyView image_;
};

}  // namespace

std::vector<PDF417Candidate> ExamineBand(const EdgeMap& edges, const PDF417Band& band) {
  const Strip strip(edges, band);
  const auto [counts, polarities] = ProjectEdges(edges, strip);
  const int end = strip.diagonal - 1;
  const int dense = 17 * *std::max_element(&counts[1], &counts[end]) / 100;
  const int gap = QuietGap(counts, dense, edges.width());
  // Half the thickness of the band: a shorter stretch is dropped.
  const int shortest = (band.lastBin - band.firstBin) * strip.diagonal / kDistanceBins / 2;

  // A stretch runs from an edge into dark to the last edge into light before a gap.
  std::vector<PDF417Candidate> candidates;
  // 0 means none yet, which is possible because the scan starts at 1.
  int first = 0, last = 0, quiet = 0;
  for (int i = 1; i < end; ++i) {
    if (counts[i] > dense) {
      if (first == 0 && polarities[i] < -(dense / 2)) first = i;
      quiet = 0;
    } else if (first != 0) {
      // Only the first quiet place after a dense one can set the end, and a later one moves it on.
      if (quiet == 0 && polarities[i - 1] > dense / 2) last = i;
      // At the last place a stretch is closed without waiting for the whole gap.
      if (++quiet < gap && i + 1 < end) continue;
      if (last != 0 && last - first >= shortest)
        candidates.push_back(CandidateBetween(edges, strip, first, last));
      first = last = 0;
    }
  }
  return candidates;
}

RectifiedCandidate RectifyCandidate(PDF417Candidate candidate, GreyView image, int acrossMargin) {
  auto& [topLeft, topRight, bottomRight, bottomLeft] = candidate;
  // Both directions are fixed here, before any corner moves, so the order of the moves below does
  // not bend them.
  const Stride right(bottomLeft, bottomRight, image), down(topLeft, bottomLeft, image);
  if (right.empty() || down.empty()) return {};
  const int leftMargin = right.Move(topLeft, bottomLeft, -kAlongMargin);
  right.Move(topRight, bottomRight, kAlongMargin);
  down.Move(bottomLeft, bottomRight, acrossMargin);
  const int topMargin = down.Move(topLeft, topRight, -acrossMargin);
  return {{image, bottomLeft, bottomRight, topLeft}, leftMargin, topMargin};
}

}  // namespace pdf417
