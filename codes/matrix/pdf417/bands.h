// The strips of an image in which parallel edges crowd, as the bars of a PDF417 symbol do.
#pragma once

#include <array>
#include <vector>

#include "codes/matrix/support/grey_picture.h"

namespace pdf417 {

// Angles are whole degrees below this, from the x axis towards the y axis.
inline constexpr int kAngles = 180;
// The image's diagonal has this many bins of distance, and its centre lies in the middle.
inline constexpr int kDistanceBins = 320;

struct EdgePixel {
  int32_t x, y;    // from the centre of the image
  int16_t gx, gy;  // the gradient
};

// The pixels on strong edges, by the direction in which their edge runs.
struct EdgeMap {
  explicit EdgeMap(GreyView image);

  int width, height;
  double diagonal;
  std::array<std::vector<EdgePixel>, kAngles> pixels;
};

// Cosine and sine times 65536.
struct FixedDirection {
  int cosine, sine;
};
FixedDirection DirectionOf(int angle);

// The bars run at `angle`, between two distances in that direction.
struct PDF417Band {
  int firstBin, lastBin, angle;
};
std::vector<PDF417Band> FindBands(const EdgeMap& edges);
// Takes the bars of a band out of the map.
void RemoveBand(EdgeMap& edges, const PDF417Band& band);

}  // namespace pdf417
