// The strips of an image in which parallel edges crowd, as the bars of a PDF417 symbol do.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "platform/services/runtime/large_lists.h"

namespace pdf417 {

// Angles are whole degrees below this, from the x axis towards the y axis.
inline constexpr int kAngles = 180;
// The image's diagonal has this many bins of distance, and its centre lies in the middle.
inline constexpr int kDistanceBins = 320;

struct EdgePixel {
  int32_t x, y;    // from the centre of the image
  int16_t gx, gy;  // the gradient
};

// The pixels on strong edges, by the direction in which their edge runs. Each part holds some rows
// of the image, in any order.
struct EdgeMap {
  explicit EdgeMap(GreyView image);

  using Part = std::array<LargeVector<EdgePixel>, kAngles>;

  int width, height;
  double diagonal;
  std::vector<Part> parts;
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
// Takes the bars of these bands out of the map.
void RemoveBands(EdgeMap& edges, std::span<const PDF417Band> bands);

}  // namespace pdf417
