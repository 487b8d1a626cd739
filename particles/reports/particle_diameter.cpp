#include "particles/reports/particle_diameter.h"

#include <array>
#include <numbers>
#include <optional>
#include <utility>
#include <vector>

#include "geometry/convex_hull.h"
#include "geometry/points.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace {

// A contour pixel within the box, and the direction to the next: 0 is right, 2 up.
struct ChainLink {
  int x, y, direction;
};
using Chain = std::vector<ChainLink>;

class ContourTracer {
 public:
  ContourTracer(const_image_matrix<PixelU8> pixels, const RectBounds& box, bool connectivity8)
      : pixels_(pixels), box_(box), turn_(connectivity8 ? 1 : 2) {}

  int width() const { return box_.right - box_.left; }
  int height() const { return box_.bottom - box_.top; }

  // Other particles may reach into the box: takes the first contour that starts in the top row and
  // spans its width, give or take a pixel, or else the last.
  Chain OuterContour() const {
    Chain chain;
    for (int x = 0; x < width(); ++x) {
      if (!IsSet(x, 0) || IsSet(x - 1, 0)) continue;
      chain = TraceFrom(x);
      if (chain.empty()) continue;
      const auto [left, right] = std::ranges::minmax(chain, {}, &ChainLink::x);
      if (left.x <= 1 && right.x >= width() - 2) break;
    }
    return chain;
  }

 private:
  static constexpr int kDx[] = {1, 1, 0, -1, -1, -1, 0, 1}, kDy[] = {0, -1, -1, -1, 0, 1, 1, 1};

  bool IsSet(int x, int y) const {
    return x >= 0 && y >= 0 && x < width() && y < height() && pixels_(box_.left + x, box_.top + y);
  }

  std::optional<ChainLink> Leave(int x, int y, int back) const {
    for (int turned = turn_; turned <= 8; turned += turn_) {
      const int direction = (back + turned) % 8;
      if (IsSet(x + kDx[direction], y + kDy[direction])) return ChainLink{x, y, direction};
    }
    return {};
  }

  // A contour may pass through its start, so it is closed only when its first link comes again.
  Chain TraceFrom(int startX) const {
    Chain chain;
    for (auto link = Leave(startX, 0, /*back=*/4); link;) {
      const auto [x, y, direction] = *link;
      if (!chain.empty() && x == startX && y == 0 && direction == chain[0].direction) break;
      chain.push_back(*link);
      link = Leave(x + kDx[direction], y + kDy[direction], direction + 4);
    }
    return chain;
  }

  const_image_matrix<PixelU8> pixels_;
  RectBounds box_;
  int turn_;
};

// Where the contour first and last touches each side of the box: left, bottom, right, top. For a
// side that it misses, a guess.
struct SideContact {
  size_t first, last;
};
std::array<SideContact, 4> SideContacts(const Chain& chain, int width, int height) {
  const size_t n = chain.size();
  std::array<SideContact, 4> contacts;
  for (int side = 0; side < 4; ++side) {
    const size_t guess = (side + 1) % 4 * n / 4;
    contacts[side] = {guess, guess};
    int least = INT32_MAX, most = INT32_MIN;
    for (size_t i = 0; i < n; ++i) {
      const int x = chain[i].x, y = chain[i].y;
      if (!std::array{x == 0, y == height - 1, x == width - 1, y == 0}[side]) continue;
      const int along = std::array{y, x, -y, -x}[side];
      if (along <= least) least = along, contacts[side].first = i;
      if (along >= most) most = along, contacts[side].last = i;
    }
  }
  return contacts;
}

constexpr size_t kMedianWindow = 7;

int MedianDirection(const Chain& chain, size_t centre) {
  std::array<int, kMedianWindow> window;
  for (size_t i = 0; i < kMedianWindow; ++i)
    window[i] = chain[(centre + chain.size() - kMedianWindow / 2 + i) % chain.size()].direction;
  std::ranges::nth_element(window, window.begin() + kMedianWindow / 2);
  return window[kMedianWindow / 2];
}

// The ends of the four arcs between the sides of the box, and the places where those bend.
std::vector<PointDouble> ContourCorners(const Chain& chain, int width, int height) {
  std::vector<PointDouble> corners;
  const auto add = [&](size_t i) { corners.push_back({double(chain[i].x), double(chain[i].y)}); };
  if (chain.size() < kMedianWindow) {
    for (size_t i = 0; i < chain.size(); ++i) add(i);
    return corners;
  }
  const auto contacts = SideContacts(chain, width, height);
  for (int side = 0; side < 4; ++side) {
    const size_t first = contacts[side].last, last = contacts[(side + 1) % 4].first;
    add(first);
    for (size_t i = first; i != last;) {
      const size_t previous = std::exchange(i, (i + 1) % chain.size());
      if (i == last || MedianDirection(chain, i) != MedianDirection(chain, previous)) add(i);
    }
  }
  return corners;
}

}  // namespace

DiameterAndHull MaxDiameterAndHullArea(const GRImage_struct* image, const RectBounds& bounds,
                                       bool connectivity8) {
  if (!Covers(BoundsOf(image), bounds)) return {};
  const ContourTracer tracer(PixelsOf<PixelU8>(image), bounds, connectivity8);
  const Chain chain = tracer.OuterContour();
  if (chain.empty()) return {std::numbers::sqrt2_v<float>, 1};  // a single pixel

  const auto hull = ConvexHull(ContourCorners(chain, tracer.width(), tracer.height()));
  double longest = 0;
  for (size_t i = 1; i < hull.size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      const PointDouble step = hull[i] - hull[j];
      longest = std::max(longest, SquaredLength({std::abs(step.x) + 1, std::abs(step.y) + 1}));
    }
  }
  return {float(std::sqrt(longest)), float(SignedPolygonArea(hull))};
}
