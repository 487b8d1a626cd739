#include "particles/reports/particle_perimeter.h"

#include <bit>
#include <cmath>

#include "geometry/compass.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr bool IsDiagonal(Heading heading) { return heading % 2 != 0; }

// The object pixels around a pixel, a bit for each heading.
struct Neighbours {
  uint8_t bits = 0;

  bool Has(Heading heading) const { return bits >> heading & 1; }
  // There must be one.
  Heading FirstAfter(Heading heading) const {
    return Turned(heading, 1 + std::countr_zero(std::rotr(bits, heading + 1)));
  }
  // Without those that touch only at a corner.
  Neighbours FourConnected() const {
    const uint8_t straight = bits & 0b0101'0101;
    return {uint8_t(bits & (straight | std::rotl(straight, 1) | std::rotr(straight, 1)))};
  }
  // A diagonal move that passes the only two background pixels cuts a square inner corner.
  bool CutsInnerCorner(Heading move) const {
    return IsDiagonal(move) && std::rotr(bits, move) == 0b0011'1111;
  }
};

// Walks along a boundary with the background on its left, and counts moves and turns.
class BoundaryWalk {
 public:
  BoundaryWalk(const GRImage_struct* image, Point_struct start, bool eightConnected)
      : image_(image), start_(start), at_(start), eightConnected_(eightConnected) {}

  Heading heading() const { return heading_; }

  Neighbours Around() const {
    const auto pixels = PixelsOf<PixelU8>(image_);
    const bool inner =
        at_.x > 0 && at_.y > 0 && at_.x < pixels.width - 1 && at_.y < pixels.height - 1;
    Neighbours around;
#pragma GCC unroll 8
    for (Heading heading = 0; heading < kHeadings; ++heading) {
      const int x = at_.x + kCompass[heading].x, y = at_.y + kCompass[heading].y;
      if (inner || IsInside(pixels, x, y)) around.bits |= (pixels(x, y) != 0) << heading;
    }
    return around;
  }
  Neighbours Connected(Neighbours around) const {
    return eightConnected_ ? around : around.FourConnected();
  }

  void CountTurn(Heading from, Heading to) {
    const int eighths = std::abs(to - from);
    ++turns_[std::min(eighths, kHeadings - eighths)];
  }
  void CountMove(Heading move) {
    if (IsDiagonal(move)) {
      ++diagonal_;
    } else {
      ++(kCompass[move].y ? upright_ : level_);
    }
  }
  void Move(Heading move) {
    at_ = {at_.x + kCompass[move].x, at_.y + kCompass[move].y};
    heading_ = move;
  }

  // Until the start is next entered. Every move has just one move before it, so that will happen.
  void FollowBoundary() {
    do {
      const Neighbours around = Around();
      const Heading move = Connected(around).FirstAfter(Turned(heading_, 4));
      if (around.CutsInnerCorner(move)) {
        ++level_;
        ++upright_;
        ++turns_[2];
      } else {
        CountMove(move);
        CountTurn(heading_, move);
      }
      Move(move);
    } while (at_.x != start_.x || at_.y != start_.y);
  }

  // The chain joins pixel centres; `outwards` is 1 when the true boundary lies outside it, else -1.
  float Length(int outwards) const {
    const double width = image_->xStep, height = image_->yStep;
    return float(double(diagonal_) * std::sqrt(width * width + height * height) +
                 double(level_ + 2 * outwards) * width + double(upright_ + 2 * outwards) * height -
                 StaircaseExcess() * (width + height) / 2);
  }

 private:
  // In pixels, by which the steps of a slanted or curved boundary lengthen the chain. The one full
  // turn that closes any boundary is no staircase, and is taken from the sharpest turns first.
  // Square turns that are too few for the rest go too, but the slight ones still give all of it.
  double StaircaseExcess() const {
    int64_t slight = turns_[1], square = turns_[2];
    const int64_t eighthsLeft = kHeadings - 4 * turns_[4] - 3 * turns_[3];
    if (eighthsLeft > 2 * square) {
      square = 0;
      slight = std::max<int64_t>(0, slight - eighthsLeft);
    } else if (eighthsLeft > 0) {
      square -= (eighthsLeft + 1) / 2;
    }
    return 0.275 * std::pow(double(slight), 0.97) + 0.5 * std::pow(double(square), 0.97);
  }

  const GRImage_struct* image_;
  Point_struct start_, at_;
  bool eightConnected_;
  Heading heading_ = kEast;
  int64_t level_ = 0, upright_ = 0, diagonal_ = 0;
  int64_t turns_[5] = {};  // by their size in eighths of a full turn
};

// How the walk comes back to a particle's first pixel, which has none above it or to its left.
Heading LastMoveOf(Neighbours around) {
  if (around.Has(kSouthWest)) return kNorthEast;
  if (around.Has(kSouth)) return kNorth;
  return around.Has(kSouthEast) ? kNorthWest : kWest;
}

}  // namespace

float TraceParticlePerimeter(const GRImage_struct* image, Point_struct first, bool eightConnected) {
  BoundaryWalk walk(image, first, eightConnected);
  const Neighbours around = walk.Around(), connected = walk.Connected(around);
  if (connected.bits == 0) return 0;

  const Heading move = connected.FirstAfter(kNorthEast);
  walk.CountTurn(LastMoveOf(around), move);
  walk.CountMove(move);
  walk.Move(move);
  walk.FollowBoundary();
  if (connected.Has(kSouthWest) && walk.heading() != kNorthEast) {  // a second branch hangs here
    walk.Move(kSouthWest);
    walk.FollowBoundary();
  }
  return walk.Length(/*outwards=*/1);
}

float TraceHolePerimeter(const GRImage_struct* image, Point_struct first) {
  BoundaryWalk walk(image, {first.x - 1, first.y}, /*eightConnected=*/true);
  const Heading move = walk.Around().FirstAfter(kEast);
  walk.CountMove(move);
  walk.Move(move);
  // A spur may lead back to the start; the way round ends from the pixel above `first`.
  do walk.FollowBoundary();
  while (walk.heading() != kSouthWest);
  return walk.Length(/*outwards=*/-1);
}
