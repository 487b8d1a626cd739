/*
 * Collects mouse points for one contour and turns them into the words of its kind. The points
 * begin as two copies of the start: the first stays as the anchor, and Move replaces the last or,
 * for freehand paths, appends to it. Region builds the contour through Words, which hands over to
 * GrippedWords when the sketch began from an existing contour.
 */
#include "platform/host/windows/sketch.h"

#include "platform/services/drawing/shapes.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace zrlumwnd {
namespace {

double Distance(Point_struct a, double x, double y) { return std::hypot(a.x - x, a.y - y); }

int32_t Radius(Point_struct centre, Point_struct rim) {
  return Saturate<int32_t>(std::round(Distance(rim, centre.x, centre.y)));
}

}  // namespace

bool IsTool(uint32_t code) { return code == 0 || MinimumWordCount(code) >= 0; }

std::vector<uint32_t> DefaultTools() {
  std::vector<uint32_t> tools;
  for (uint32_t code = 0; code <= OVRA_CONTOUR_ROTATED_RECT; ++code) {
    if (IsTool(code)) tools.push_back(code);
  }
  return tools;
}

Sketch::Sketch(uint32_t tool, Point_struct start) : tool_(tool), points_{start, start} {}

Sketch::Sketch(const ROIContour_struct& gripped, Point_struct start) : Sketch(gripped.kind, start) {
  gripped_.assign(gripped.words, gripped.words + gripped.wordCount);
}

bool Sketch::IsGrip(const ROIContour_struct& contour, Point_struct point, double tolerance) {
  const int32_t* words = contour.words;
  // Validation comes first because the tests below index the words without looking at their count.
  if (ValidateROIContour(&contour) != kSuccess) return false;
  if (contour.kind == OVRA_CONTOUR_ANNULUS)
    return std::abs(Distance(point, words[0], words[1]) - words[2]) <= tolerance;
  return contour.kind == OVRA_CONTOUR_ROTATED_RECT &&
         std::ranges::any_of(ComputeInclusiveRotatedRectangle(words).corners,
                             [&](PointDouble c) { return Distance(point, c.x, c.y) <= tolerance; });
}

void Sketch::Move(Point_struct to) {
  constexpr uint64_t kLongestStep = 1 << 16;  // of a path, at one move
  const RasterLine step{points_.back(), to};
  if (tool_ == OVRA_CONTOUR_CLOSED_PATH || tool_ == OVRA_CONTOUR_OPEN_PATH) {
    // Starts at 1 because the path already ends on the line's first pixel. A step cut off at the
    // limit resumes from there at the next move.
    for (uint64_t k = 1; k < std::min(step.size(), kLongestStep); ++k) points_.push_back(step[k]);
  } else {
    points_.back() = to;
  }
}

// A second click on the latest corner is the last.
bool Sketch::Press(Point_struct at) {
  Move(at);
  // After corners A and B the points are A, B, B; a press on B again matches the one before the
  // last and ends the contour.
  if (SamePixel(at, points_.end()[-2])) return true;
  points_.push_back(at);
  return false;
}

bool Sketch::Release(Point_struct at) {
  Move(at);
  return !HasClickedCorners();
}

std::vector<int32_t> Sketch::GrippedWords() const {
  std::vector<int32_t> words = gripped_;
  if (tool_ == OVRA_CONTOUR_ANNULUS) {
    // The drag sets the inner radius, which may not exceed the outer one in words[3].
    words[2] = std::min(Radius({words[0], words[1]}, points_.back()), words[3]);
    return words;
  }
  const PointDouble centre = ComputeInclusiveRotatedRectangle(words.data()).centre;
  const auto direction = [&](Point_struct p) {
    // Image y grows downwards, so its difference is reversed to make angles grow anticlockwise.
    return ToDegrees(std::atan2(centre.y - p.y, p.x - centre.x));
  };
  // Adds the turn since the grip, so the rectangle doesn't jump to the mouse: at 10 degrees,
  // gripped at 30 and dragged to 75, it ends at 55.
  words[4] = AngleWord(
      WithinOneTurn(AngleDegrees(words[4]) + direction(points_.back()) - direction(points_[0])));
  return words;
}

std::vector<int32_t> Sketch::Words() const {
  if (!gripped_.empty()) return GrippedWords();
  const Point_struct start = points_.front(), end = points_.back();
  const auto [left, top, right, bottom] = BoundsAround(start, end);
  switch (tool_) {
    case OVRA_CONTOUR_POINT:
      return {end.x, end.y};
    case OVRA_CONTOUR_LINE:
      return {start.x, start.y, end.x, end.y};
    case OVRA_CONTOUR_RECT:
    case OVRA_CONTOUR_OVAL:
      return {left, top, right, bottom};
    case OVRA_CONTOUR_ROTATED_RECT:
      return {left, top, right, bottom, 0};
    case OVRA_CONTOUR_ANNULUS:
      // Centred on the press, with the inner radius half the outer, rounded down: a drag of 25
      // pixels gives 12 and 25.
      return {start.x, start.y, Radius(start, end) / 2, Radius(start, end), 0, kAngleWordsPerTurn};
  }
  std::vector<Point_struct> path = points_;
  if (HasClosingPoint(tool_)) path.push_back(start);
  // Drops repeated neighbours, such as the doubled last corner, or a closing point equal to the
  // point before it.
  path.erase(std::unique(path.begin(), path.end(), SamePixel), path.end());
  std::vector<int32_t> words;
  for (const auto [x, y] : path) words.insert(words.end(), {x, y});
  return words;
}

AutoROI Sketch::Region(RGB_struct colour) const {
  AutoROI roi;
  roi->colour = colour;
  ThrowIfError(AddROIContour(roi, tool_, Words()));
  return roi;
}

}  // namespace zrlumwnd
