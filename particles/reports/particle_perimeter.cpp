#include "particles/reports/particle_perimeter.h"

#include <bit>
#include <cmath>

#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Clockwise on the screen.
enum Direction { kUpLeft, kUp, kUpRight, kRight, kDownRight, kDown, kDownLeft, kLeft, kDirections };
constexpr int kDx[] = {-1, 0, 1, 1, 1, 0, -1, -1}, kDy[] = {-1, -1, -1, 0, 1, 1, 1, 0};

constexpr Direction Turned(Direction direction, int eighths) {
  return Direction((direction + eighths) & 7);
}

// The object pixels around a pixel, a bit for each direction.
struct Neighbours {
  uint8_t bits = 0;

  bool Has(Direction direction) const { return bits >> direction & 1; }
  // There must be one.
  Direction FirstAfter(Direction direction) const {
    return Turned(direction, 1 + std::countr_zero(std::rotr(bits, direction + 1)));
  }
  // Without those that touch only at a corner.
  Neighbours FourConnected() const {
    const uint8_t straight = bits & 0b1010'1010;
    return {uint8_t(bits & (straight | std::rotl(straight, 1) | std::rotr(straight, 1)))};
  }
  // A diagonal move that passes the only two background pixels cuts a square inner corner.
  bool CutsInnerCorner(Direction move) const {
    return move % 2 == 0 && std::rotr(bits, move) == 0b0011'1111;
  }
};

// Walks along a boundary with the background on its left, and counts moves and turns.
class BoundaryWalk {
 public:
  BoundaryWalk(const GRImage_struct* image, Point_struct start, bool eightConnected)
      : image_(image), start_(start), at_(start), eightConnected_(eightConnected) {}

  Direction heading() const { return heading_; }

  Neighbours Around() const {
    const auto pixels = PixelsOf<PixelU8>(image_);
    const bool inner =
        at_.x > 0 && at_.y > 0 && at_.x < pixels.width - 1 && at_.y < pixels.height - 1;
    Neighbours around;
#pragma GCC unroll 8
    for (int direction = 0; direction < kDirections; ++direction) {
      const int x = at_.x + kDx[direction], y = at_.y + kDy[direction];
      if (inner || IsInside(pixels, x, y)) around.bits |= (pixels(x, y) != 0) << direction;
    }
    return around;
  }
  Neighbours Connected(Neighbours around) const {
    return eightConnected_ ? around : around.FourConnected();
  }

  void CountTurn(Direction from, Direction to) {
    const int eighths = std::abs(to - from);
    ++turns_[std::min(eighths, kDirections - eighths)];
  }
  void CountMove(Direction move) {
    const bool isDiagonal = move % 2 == 0, isLevel = kDy[move] == 0;
    diagonal_ += isDiagonal;
    level_ += isLevel;
    upright_ += !isDiagonal && !isLevel;
  }
  void Move(Direction move) {
    at_ = {at_.x + kDx[move], at_.y + kDy[move]};
    heading_ = move;
  }

  // Until the start is next entered. Every move has just one move before it, so that will happen.
  void FollowBoundary() {
    do {
      const Neighbours around = Around();
      const Direction move = Connected(around).FirstAfter(Turned(heading_, 4));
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
  double StaircaseExcess() const {
    int64_t slight = turns_[1], square = turns_[2];
    const int64_t eighthsLeft = kDirections - 4 * turns_[4] - 3 * turns_[3];
    if (eighthsLeft > 2 * square) {
      square = 0;
      slight = std::max<int64_t>(0, slight - eighthsLeft);
    } else if (eighthsLeft > 0) {
      square -= (eighthsLeft + 1) / 2;
    }
    // Results depend on these numbers.
    return 0.275 * std::pow(double(slight), 0.97) + 0.5 * std::pow(double(square), 0.97);
  }

  const GRImage_struct* image_;
  Point_struct start_, at_;
  bool eightConnected_;
  Direction heading_ = kRight;
  int64_t level_ = 0, upright_ = 0, diagonal_ = 0;
  int64_t turns_[5] = {};  // by their size in eighths of a full turn
};

// How the walk comes back to a particle's first pixel, which has none above it or to its left.
Direction LastMoveOf(Neighbours around) {
  if (around.Has(kDownLeft)) return kUpRight;
  if (around.Has(kDown)) return kUp;
  return around.Has(kDownRight) ? kUpLeft : kLeft;
}

}  // namespace

float TraceParticlePerimeter(const GRImage_struct* image, Point_struct first, bool eightConnected) {
  BoundaryWalk walk(image, first, eightConnected);
  const Neighbours around = walk.Around(), connected = walk.Connected(around);
  if (connected.bits == 0) return 0;

  const Direction move = connected.FirstAfter(kUpRight);
  walk.CountTurn(LastMoveOf(around), move);
  walk.CountMove(move);
  walk.Move(move);
  walk.FollowBoundary();
  if (connected.Has(kDownLeft) && walk.heading() != kUpRight) {  // a second branch hangs here
    walk.Move(kDownLeft);
    walk.FollowBoundary();
  }
  return walk.Length(/*outwards=*/1);
}

float TraceHolePerimeter(const GRImage_struct* image, Point_struct first) {
  BoundaryWalk walk(image, {first.x - 1, first.y}, /*eightConnected=*/true);
  const Direction move = walk.Around().FirstAfter(kRight);
  walk.CountMove(move);
  walk.Move(move);
  // A spur may lead back to the start; the way round ends from the pixel above `first`.
  do walk.FollowBoundary();
  while (walk.heading() != kDownLeft);
  return walk.Length(/*outwards=*/-1);
}
