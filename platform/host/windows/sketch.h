// The tools: how presses and drags, in image pixels, become contours.
#pragma once

#include <vector>

#include "platform/services/regions/roi.h"

namespace zrlumwnd {

// A tool is the kind of contour that it draws, or 0.
std::vector<uint32_t> DefaultTools();
bool IsTool(uint32_t code);

// A contour that the user is drawing.
class Sketch {
 public:
  Sketch(uint32_t tool, Point_struct start);
  // Whether the point is on a corner of a rotated rectangle, which a drag then turns, or on the
  // inner circle of an annulus, which it resizes.
  static bool IsGrip(const ROIContour_struct& contour, Point_struct point, double tolerance);
  Sketch(const ROIContour_struct& gripped, Point_struct start);

  void Move(Point_struct to);
  // These return whether the contour is complete.
  bool Press(Point_struct at);
  bool Release(Point_struct at);

  uint32_t tool() const { return tool_; }
  AutoROI Region(RGB_struct colour) const;

  uint32_t replacedElement = 0;
  bool keepsOthers = false;

 private:
  bool HasClickedCorners() const {
    return tool_ == OVRA_CONTOUR_POLYGON || tool_ == OVRA_CONTOUR_POLYLINE;
  }
  std::vector<int32_t> Words() const;
  std::vector<int32_t> GrippedWords() const;

  uint32_t tool_;
  std::vector<Point_struct> points_;  // the last follows the mouse
  std::vector<int32_t> gripped_;
};

}  // namespace zrlumwnd
