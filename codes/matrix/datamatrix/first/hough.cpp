/*
 * Lets each strong edge pixel vote for the lines that run along its gradient, and finds where two
 * such lines cross. Gradients are packed into codes that index tables of magnitude and angle, so
 * the voting loop needs no roots or arctangents. Accumulate and Intersect share the same scale,
 * reach and centre, so bins from one can be passed to the other.
 */
#include "codes/matrix/datamatrix/first/hough.h"

#include <cmath>
#include <numbers>

#include "codes/matrix/datamatrix/first/scatter_threshold.h"

namespace {

constexpr int kAngles = HoughLines::kAngles;
constexpr int kAngleSpread = 4;
// Gradients are a sixteenth of Sobel's, so each component lies within this.
constexpr int kGradientLimit = 64;

// By the code of a gradient: its x, which is made positive, and its y.
constexpr int GradientCode(int x, int y) { return x * 2 * kGradientLimit + y + kGradientLimit; }
constexpr int kGradientCodes = 2 * kGradientLimit * kGradientLimit;

struct Tables {
  std::array<PointDouble, kAngles> normals;
  std::array<uint8_t, kGradientCodes> magnitudes, angles;

  Tables() {
    using std::numbers::pi;
    for (int k = 0; k < kAngles; ++k)
      normals[k] = {std::cos(k * pi / kAngles), std::sin(k * pi / kAngles)};
    for (int x = 0; x < kGradientLimit; ++x) {
      for (int y = -kGradientLimit; y < kGradientLimit; ++y) {
        magnitudes[GradientCode(x, y)] = uint8_t(std::sqrt(x * x + y * y) + 0.5);
        // The half turn is halved and added so that the index names the normal of the line along
        // the gradient: for a level gradient it is 32, a normal straight down. Rounding can give
        // 64, which Accumulate wraps to 0, the same line as for x = 0.
        angles[GradientCode(x, y)] =
            x == 0 ? 0 : uint8_t((std::atan2(y, x) / pi + 0.5) * kAngles + 0.5);
      }
    }
  }
};

const Tables& TheTables() {
  static const Tables tables;
  return tables;
}

// Of `count` pixels from the second of the middle row on.
KERNEL void GradientCodes(const uint8_t* above, const uint8_t* row, const uint8_t* below, int count,
                          uint16_t* codes) {
  LANES for (int i = 0; i < count; ++i) {
    const int falling = below[i + 2] - above[i], rising = above[i + 2] - below[i];
    const int x = (falling + rising + 2 * (row[i + 2] - row[i])) / 16;
    const int y = (falling - rising + 2 * (below[i + 1] - above[i + 1])) / 16;
    // A line has no direction, so a gradient and its opposite share a code once x is positive.
    codes[i] = uint16_t(GradientCode(std::abs(x), x < 0 ? -y : y));
  }
}

}  // namespace

Point_struct HoughLines::Intersect(int bin, int angle, int otherBin, int otherAngle) const {
  const PointDouble a = TheTables().normals[angle], b = TheTables().normals[otherAngle];
  const auto fromOrigin = [&](int at, PointDouble normal) {
    // Turns a bin into a distance from the image's origin. In a 320 x 320 image, bin 100 at angle
    // 0 and bin 200 at angle 32 cross at (100, 200).
    return at * (1 / scale_) - reach_ + centre_.x * normal.x + centre_.y * normal.y;
  };
  const double ra = fromOrigin(bin, a), rb = fromOrigin(otherBin, b), sine = a.x * b.y - a.y * b.x;
  return {int((ra * b.y - rb * a.y) / sine), int((rb * a.x - ra * b.x) / sine)};
}

std::vector<HoughLines::Votes> HoughLines::Accumulate(GreyView image) const {
  std::vector<Votes> votes(kAngles);
  const int width = image.width - 2, height = image.height - 2;
  if (width <= 0 || height <= 0) return votes;
  const Tables& tables = TheTables();
  std::vector<uint16_t> storage(size_t(width) * height);
  const Plane<uint16_t> codes{storage.data(), width, width, height};
  for (int y = 0; y < height; ++y) {
    GradientCodes(image.row(y), image.row(y + 1), image.row(y + 2), width, codes.row(y));
  }
  GreyCounts counts{};
  // The threshold depends on the magnitudes of the whole image, so all codes are stored before any
  // pixel votes.
  for (const uint16_t code : storage) ++counts[tables.magnitudes[code]];
  const int threshold = MinScatterThreshold(counts);

  std::array<double, kAngles> binsPerColumn, binAtCentre;
  for (int k = 0; k < kAngles; ++k) binsPerColumn[k] = tables.normals[k].x * scale_;
  for (int y = 0; y < height; ++y) {
    for (int k = 0; k < kAngles; ++k) {
      binAtCentre[k] = ((y + 1 - centre_.y) * tables.normals[k].y + reach_) * scale_ + 0.5;
    }
    for (int x = 0; x < width; ++x) {
      const int code = codes(x, y);
      if (tables.magnitudes[code] < threshold) continue;
      for (int turn = -kAngleSpread; turn <= kAngleSpread; ++turn) {
        // The mask wraps the index, -4 becoming 60, and needs kAngles to be a power of two. Four
        // steps are 11.25 degrees either way.
        const int k = (tables.angles[code] + turn) & (kAngles - 1);
        const double bin = binAtCentre[k] + (x + 1 - centre_.x) * binsPerColumn[k];
        // Near the image's corners the distance can exceed the reach; such votes are dropped.
        if (bin >= 0 && bin < kBins) ++votes[k][int(bin)];
      }
    }
  }
  return votes;
}
