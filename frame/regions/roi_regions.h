// Rotated rectangles and annuli that tell whether a point lies inside, without a mask.
#pragma once

#include <memory>

#include "platform/services/regions/roi.h"

class ROIContourRegion {
 public:
  virtual ~ROIContourRegion() = default;
  virtual bool Contains(double x, double y) const = 0;
};

// For a region of exactly one contour (else kBadRegion) that is an annulus or a plain or rotated
// rectangle (else kInternalError). Like the constructors below, it throws its failures.
std::shared_ptr<ROIContourRegion> MakeROIContourRegion(const ROI_struct* roi);

class AnnulusRegion final : public ROIContourRegion {
 public:
  explicit AnnulusRegion(const ROI_struct* roi);

  // Both radii and both ends of the arc lie inside.
  bool Contains(double x, double y) const override;

 private:
  Annulus annulus_;
  double start_, end_;  // radians in [0, 2 pi)
  bool fullCircle_;
};

// From (centre x, centre y, width, height, degrees) to (left, top, width, height).
void GetRotatedRectBoundingBox(std::span<const float, 5> rectangle, std::span<float, 4> box);

// A plain or rotated rectangle as RotatedRectangularRegion wants it: left and top are its topmost
// corner, from which the width runs at `angle`, to the left, and the height 90 degrees further:
//
//          (left, top)
//     width /       \ height
RotatedRect RectFromTopmostCorner(const ROIContour_struct* contour);

class RotatedRectangularRegion final : public ROIContourRegion {
 public:
  struct Columns {
    int first, last;  // none if first > last
  };

  // `rect` is in the form of RectFromTopmostCorner. Points and columns count from the top left
  // corner of the window.
  explicit RotatedRectangularRegion(const RotatedRect& rect, const Rect_struct* window = nullptr);
  // For one closed contour; kRegionNotClosed for an open one.
  explicit RotatedRectangularRegion(const ROI_struct* roi);

  bool Contains(double x, double y) const override;
  // The columns of a row, counted from the topmost corner or from row 0 if that lies lower;
  // slanted sides are moved outwards by `margin`, and the result is cut to [low, high].
  Columns GetRowSpan(int row, int low, int high, double margin) const;

 private:
  struct Side {
    Side(int length, double degrees);
    bool Spans(double dx, double dy) const;
    double XAt(double dy, double margin) const;

    PointDouble vector;
    double squaredLength;
  };

  Point_struct corner_, windowOrigin_{};
  Side width_, height_;
};
