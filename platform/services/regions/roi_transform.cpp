// Moving, turning and mirroring contours.
#include <cmath>
#include <vector>

#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// From one coordinate system to another: a mirror about the x axis, if any, and then a turn.
class RigidMap {
 public:
  RigidMap(const CoordinateSystem& from, const CoordinateSystem& to)
      : from_(from.origin),
        to_(to.origin),
        sense_(from.axisOrientation == to.axisOrientation ? 1 : -1),
        turn_(double(to.angle) - sense_ * double(from.angle)),
        xAxis_(ScreenDirection(turn_)) {}

  bool Mirrors() const { return sense_ < 0; }
  bool OnlyShifts() const { return !Mirrors() && std::fmod(turn_, 360) == 0; }
  bool KeepsUpright() const { return AngleWord(turn_) % (kAngleWordsPerTurn / 4) == 0; }
  bool ExchangesAxes() const { return std::abs(xAxis_.y) > std::abs(xAxis_.x); }

  PointDouble operator()(double x, double y) const {
    const double dx = x - from_.x, dy = sense_ * (y - from_.y);
    return {to_.x + dx * xAxis_.x - dy * xAxis_.y, to_.y + dx * xAxis_.y + dy * xAxis_.x};
  }
  int32_t Angle(int32_t word) const {
    const int64_t sum = int64_t{word} * sense_ + AngleWord(turn_);
    return int32_t(sum == int32_t(sum) ? sum : sum % kAngleWordsPerTurn);
  }

 private:
  PointFloat from_, to_;
  int sense_;
  double turn_;
  PointDouble xAxis_;
};

// The leading pairs of words that are positions.
std::span<Point_struct> PositionsOf(ROIContour_struct* contour) {
  const auto points = ContourPoints(contour);
  if (contour->kind == OVRA_CONTOUR_ANNULUS) return points.first(1);
  return contour->kind == OVRA_CONTOUR_ROTATED_RECT ? points.first(2) : points;
}

// Moves the centre of a box; its sides keep their lengths, whatever the rounding.
void MoveBox(int32_t* words, const RigidMap& map, bool exchangeSides) {
  double width = double(words[2]) - words[0], height = double(words[3]) - words[1];
  const PointDouble centre = map(words[0] + (width - 1) / 2, words[1] + (height - 1) / 2);
  if (exchangeSides) std::swap(width, height);
  const auto [left, top] = NearestPixel({centre.x - (width - 1) / 2, centre.y - (height - 1) / 2});
  words[0] = left;
  words[1] = top;
  words[2] = Saturate<int32_t>(left + width);
  words[3] = Saturate<int32_t>(top + height);
}

void TurnOvalIntoPolygon(ROIContour_struct* contour, const RigidMap& map) {
  const int32_t* box = contour->words;
  std::vector<Point_struct> corners;
  if (box[0] < box[2] && box[1] < box[3]) {
    for (const auto [x, y] : GetOvalCoordinatesFloat(box[0], box[1], box[2] - 1, box[3] - 1))
      corners.push_back(NearestPixel(map(x, y)));
    corners.push_back(corners.front());
    corners.erase(std::unique(corners.begin(), corners.end(), SamePixel), corners.end());
  }
  ThrowIfError(SetROIContourPoints(contour, OVRA_CONTOUR_POLYGON, corners));
}

void Transform(ROIContour_struct* contour, const RigidMap& map) {
  int32_t* words = contour->words;
  switch (contour->kind) {
    case OVRA_CONTOUR_RECT:
      if (map.KeepsUpright()) return MoveBox(words, map, map.ExchangesAxes());
      ThrowIfError(MakeRotatedRect(contour));
      return Transform(contour, map);
    case OVRA_CONTOUR_OVAL:
      if (map.KeepsUpright() || int64_t{words[2]} - words[0] == int64_t{words[3]} - words[1])
        return MoveBox(words, map, map.ExchangesAxes());
      return TurnOvalIntoPolygon(contour, map);
    case OVRA_CONTOUR_ROTATED_RECT:
      words[4] = map.Angle(words[4]);
      return MoveBox(words, map, /*exchangeSides=*/false);
    case OVRA_CONTOUR_ANNULUS:
      words[4] = map.Angle(words[4]);
      words[5] = map.Angle(words[5]);
      if (map.Mirrors()) std::swap(words[4], words[5]);
      [[fallthrough]];
    default:
      for (Point_struct& point : PositionsOf(contour)) point = NearestPixel(map(point.x, point.y));
  }
}

}  // namespace

Status MoveROIContour(ROIContour_struct* contour, int32_t dx, int32_t dy) {
  if (contour && MinimumWordCount(contour->kind) < 0) return kSuccess;
  if (const Status status = ValidateROIContour(contour)) return status;
  for (auto& [x, y] : PositionsOf(contour)) {
    x = Saturate<int32_t>(int64_t{x} + dx);
    y = Saturate<int32_t>(int64_t{y} + dy);
  }
  return kSuccess;
}

Status TransformROIContour(ROIContour_struct* contour, const CoordinateSystem& from,
                           const CoordinateSystem& to) {
  if (contour && MinimumWordCount(contour->kind) < 0) return kSuccess;
  if (const Status status = ValidateROIContour(contour)) return status;
  const RigidMap map(from, to);
  const PointDouble origin = map(0, 0);
  if (!std::isfinite(origin.x + origin.y)) return kBadRegion;
  if (!map.OnlyShifts()) return StatusOf([&] { Transform(contour, map); });
  const Point_struct shift = NearestPixel(origin);
  return MoveROIContour(contour, shift.x, shift.y);
}

Status MakeRotatedRect(ROIContour_struct* contour) {
  if (contour->kind != OVRA_CONTOUR_RECT) return kSuccess;
  if (const Status status = ValidateROIContour(contour)) return status;
  const auto corners = ContourPoints(contour);
  const Point_struct withAngle[] = {corners[0], corners[1], {0, 0}};
  if (const Status status = SetROIContourPoints(contour, OVRA_CONTOUR_ROTATED_RECT, withAngle))
    return status;
  contour->wordCount = MinimumWordCount(contour->kind);
  return kSuccess;
}
