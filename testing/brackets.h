// Scenes of a bracket with two holes, and edge-point searches in them.
#pragma once

#include "geometricmatching/scoring/match.h"
#include "ovra.h"
#include "testing/outlines.h"
#include "testing/owned.h"

// A bracket placed in an image, callable as the signed distance of a pixel from its outline.
// Shapes are given in the template's units around the bracket's centre.
struct BracketPose {
  PointDouble at;
  double angle = 0, scale = 1;
  // Along its x: 50 hides a quarter of the template, and 25 nearly a quarter of the part.
  double hiddenFrom = 999;

  // From the outline; negative inside.
  double operator()(PointDouble pixel) const {
    // Skips the work for distant pixels. The farthest corners, at (±80, 63), are about 102 from
    // the centre, so 130 leaves room for the soft outline.
    if (SquaredLength(pixel - at) > 130 * 130 * scale * scale) return 99;
    // Undoes the pose, so that the shapes below can stay upright and at scale 1.
    const PointDouble p = GeometricMatching::Placement({}, -angle, 1 / scale)(pixel - at);
    // Negative inside. Box {0, 35} with half sides 80 and 28 gives max(10, -28) = 10 at (90, 35).
    // Beyond a corner the value is less than the true distance.
    const auto box = [&](PointDouble centre, double a, double b) {
      return std::max(std::abs(p.x - centre.x) - a, std::abs(p.y - centre.y) - b);
    };
    // The minimum joins the two boxes to an L. The maximum below then cuts away the two holes and
    // all that lies right of `hiddenFrom`; the factor `scale` turns the result back into pixels.
    const double body = std::min(box({0, 35}, 80, 28), box({-50, 0}, 30, 63));
    return scale * std::max({body, -DiscOutline{{-50, -32}, 14}(p), -DiscOutline{{48, 35}, 11}(p),
                             p.x - hiddenFrom});
  }
};

inline TestImage BracketScene(int width, int height, const std::vector<BracketPose>& poses,
                              uint32_t seed = 1) {
  // The minimum unites the parts. Without poses the distance is 99 everywhere, which leaves only
  // background.
  const auto nearest = [&](PointDouble pixel) {
    double distance = 99;
    for (const BracketPose& pose : poses) distance = std::min(distance, pose(pixel));
    return distance;
  };
  return PartImage(width, height, nearest, /*noise=*/4, seed);
}

// Upright, at scale 1 and in the middle of the image. Its seed differs from the default of
// BracketScene, so a scene doesn't repeat the template's noise.
inline TestImage BracketTemplate() { return BracketScene(200, 170, {{{100, 85}}}, 99); }

struct EdgePointSearch {
  GeometricMatchOptions_struct options{.mode = OVRA_GEOMETRIC_ROTATION,
                                       .subpixel = 0,
                                       .angleRanges = nullptr,
                                       .angleRangeCount = 0,
                                       .minimumScale = 80,
                                       .maximumScale = 120,
                                       .minimumOcclusion = 0,
                                       .maximumOcclusion = 40,
                                       .matchCount = 1,
                                       .minimumScore = 800};
  std::vector<AdvancedSetupDataOption_struct> entries = {};
  const ROI_struct* roi = nullptr;

  std::vector<CalibratedGeometricMatchResult_struct> operator()(
      const GRImage_struct* image, const GRImage_struct* learnt) const {
    // Set by the call, so it may be read only afterwards.
    uint64_t count;
    const auto found = Owned(ovraMatchGeometricPattern5(image, learnt, &options, entries.data(),
                                                        int(entries.size()), roi, &count));
    // Copies the results out before `found` goes out of scope.
    return {found.get(), found.get() + count};
  }
};

// Searches with all edge points, and drops no candidate for being near another.
inline const std::vector<AdvancedSetupDataOption_struct> kRefineEveryCandidate{
    {22, 0}, {15, 0}, {18, -1}};

struct PoseError {
  PoseError(const GeometricMatchResult_struct& match, const BracketPose& truth)
      : pixels(PointLength(ToDouble(match.position) - truth.at)),
        degrees(std::abs(GeometricMatching::SignedAngle(match.angle - truth.angle))),
        percent(std::abs(match.scale - 100 * truth.scale)) {}
  // Leaves out `percent`: a test that cares about the scale must check it itself.
  bool IsRight() const { return pixels < 1 && degrees < 1; }

  double pixels, degrees, percent;
};
