#include "gauging/clamp/stages.h"
#include "platform/function_ref.h"

namespace Clamp {
namespace {

// The pairs of vertices that parallel jaws can touch, found by rolling the jaws round the hull:
// Shamos's rotating calipers. They have been round once `q` is back at the start. A side that is
// parallel to another gives one more pair.
void ForEachAntipodalPair(std::span<const HullVertex> hull,
                          FunctionRef<void(const HullVertex&, const HullVertex&)> visit) {
  const size_t count = hull.size();
  const auto at = [&](size_t i) { return hull[i % count].point; };
  const auto area = [&](size_t side, size_t apex) {
    return Cross(at(apex) - at(side + 1), at(side + 1) - at(side)) / 2;
  };
  const auto grows = [&](size_t side, size_t apex) {
    return area(side, apex) + kTiny < area(side, apex + 1);
  };
  size_t q = 1;
  while (grows(count - 1, q)) q = (q + 1) % count;
  const size_t firstApex = q;
  for (size_t p = 0; p < count && (p == 0 || q != 0); ++p) {
    visit(hull[p], hull[q]);
    while (grows(p, q)) {
      q = (q + 1) % count;
      if (p == firstApex && q == 0) return;
      visit(hull[p], hull[q]);
    }
    if (std::abs(area(p, q + 1) - area(p, q)) < kTiny) {
      if (p == firstApex && q == count - 1) return;
      visit(hull[p], hull[(q + 1) % count]);
    }
  }
}

// Counter-clockwise, and at most half a turn.
struct AngleSpan {
  double from, to;

  AngleSpan Turned(double by) const { return {WrappedOnce(from + by), WrappedOnce(to + by)}; }
};

std::optional<AngleSpan> Overlap(AngleSpan a, AngleSpan b) {
  if (!CircularLE(a.from, b.to) || !CircularLE(b.from, a.to)) return {};
  return AngleSpan{CircularLE(a.from, b.from) ? b.from : a.from,
                   CircularLE(b.to, a.to) ? b.to : a.to};
}

// The directions in which jaws can close on both vertices.
std::optional<AngleSpan> ClosingAngles(const HullVertex& first, const HullVertex& second) {
  if (!(first.inIsReal || first.outIsReal) || !(second.inIsReal || second.outIsReal)) return {};
  const auto jaws = Overlap(AngleSpan{first.in, first.out}.Turned(180), {second.in, second.out});
  return jaws ? std::optional(jaws->Turned(90)) : std::nullopt;
}

// What lies of these within the angle range about the region's direction, or about the opposite
// one.
std::optional<AngleSpan> WithinRange(const Scene& scene, AngleSpan angles) {
  const double range = scene.settings.angleRange, low = scene.angle - range;
  if (!(range >= 0)) return {};
  const AngleSpan window{low < 0 ? low + 360 : low, WrappedOnce(scene.angle + range)};
  const auto forwards = Overlap(angles, window);
  return forwards ? forwards : Overlap(angles, window.Turned(180));
}

ClampCandidate CandidateAt(double angle, double regionAngle, PointDouble first,
                           PointDouble second) {
  double relative = regionAngle - angle;
  if (std::abs(relative) >= 270) {
    relative -= std::copysign(360., relative);
  } else if (std::abs(relative) >= 90) {
    relative -= std::copysign(180., relative);
    angle -= 180;
    std::swap(first, second);
  }
  if (angle >= 270) angle -= 360;
  return {relative, angle, std::abs(Dot(second - first, DirectionAt(angle))), first, second};
}

enum class Prefer { kWider, kNarrower };

// Among equal distances the one nearest to the region's direction stays, and then the earliest.
void KeepBetter(std::optional<ClampCandidate>& best, const ClampCandidate& other, Prefer prefer) {
  if (best) {
    double gain = other.distance - best->distance;
    if (prefer == Prefer::kNarrower) gain = -gain;
    if (std::abs(gain) < kTiny)
      gain = std::abs(best->relativeAngle) - std::abs(other.relativeAngle);
    if (gain < kTiny) return;
  }
  best = other;
}

}  // namespace

ClampCandidate SearchClampAngles(const Scene& scene, std::span<const HullVertex> hull) {
  constexpr double kAngleStep = 0.5, kThinnest = 5;  // degrees, pixels
  std::optional<ClampCandidate> narrowest;
  bool canClose = false;
  ForEachAntipodalPair(hull, [&](const HullVertex& a, const HullVertex& b) {
    const PointDouble first = scene.plane.ToPixels(a.point), second = scene.plane.ToPixels(b.point);
    ThrowUnless(PointLength(first - second) >= kThinnest, kClampNoEdges);
    const auto closing = ClosingAngles(a, b);
    canClose |= closing.has_value();
    const auto angles = closing ? WithinRange(scene, *closing) : std::nullopt;
    if (!angles) return;

    std::optional<ClampCandidate> widest;
    for (double angle = angles->from; CircularLE(angle, angles->to);
         angle = WrappedOnce(angle + kAngleStep)) {
      const ClampCandidate candidate = CandidateAt(angle, scene.angle, first, second);
      if (candidate.distance <= kTiny) continue;
      ThrowUnless(candidate.distance >= kThinnest, kClampNoEdges);
      KeepBetter(widest, candidate, Prefer::kWider);
    }
    if (widest) KeepBetter(narrowest, *widest, Prefer::kNarrower);
  });
  ThrowUnless(narrowest.has_value(), canClose ? kClampNoEdgesWithinAngle : kClampNoEdges);
  return *narrowest;
}

}  // namespace Clamp
