// Shapes that lie over an image without changing its pixels. Callers hold the locks.
//
// The functions return a status and throw nothing, unless they say so.
// Drawing into an unknown group makes it; the empty name is the unnamed group.
#pragma once

#include <span>
#include <string_view>

#include "platform/services/attachments/extra_info.h"
#include "platform/services/attachments/overlay_items.h"

// An empty list means every group.
using OverlayGroupNames = std::span<const std::string_view>;

// A copy. Throws.
Overlay OverlayOf(const GRImage_struct* image);

// Moves the items into the group.
Status AddOverlayItems(GRImage_struct* image, std::span<OverlayItem> items,
                       std::string_view group = {});
inline Status AddOverlayItem(GRImage_struct* image, OverlayItem item, std::string_view group = {}) {
  return AddOverlayItems(image, {&item, 1}, group);
}

// The alpha of `colour` has no effect. Line widths are in pixels, and 0 counts as 1.
Status OverlayLine(GRImage_struct* image, Point_struct from, Point_struct to, RGB_struct colour,
                   uint32_t width = 1, std::string_view group = {});
// These three join the points in their order, and leave the ends open.
Status OverlayLines(GRImage_struct* image, std::span<const Point_struct> points, RGB_struct colour,
                    uint32_t width = 1, std::string_view group = {});
Status OverlaySubPixelLines(GRImage_struct* image, std::span<const PointFloat> points,
                            RGB_struct colour, uint32_t width = 1, std::string_view group = {});
Status OverlaySubPixelLines(GRImage_struct* image, std::span<const PointDouble> points,
                            RGB_struct colour, uint32_t width = 1, std::string_view group = {});
Status OverlayPolygon(GRImage_struct* image, std::span<const Point_struct> corners,
                      OverlayFill fill, RGB_struct colour, std::string_view group = {});

// A box without pixels shows nothing.
Status OverlayRect(GRImage_struct* image, const RectBounds& box, OverlayFill fill,
                   RGB_struct colour, std::string_view group = {});
Status OverlayOval(GRImage_struct* image, const RectBounds& box, OverlayFill fill,
                   RGB_struct colour, std::string_view group = {});
// Degrees, counter-clockwise on the screen from start to end; angles within 0.1 of each other give
// the whole oval. A filled arc is a slice up to the centre.
Status OverlayArc(GRImage_struct* image, const RectBounds& box, double startAngle, double endAngle,
                  OverlayFill fill, RGB_struct colour, std::string_view group = {});
// The oval touches the box with these corners: for a circle, its centre minus and plus the radius.
Status OverlayArc2(GRImage_struct* image, PointDouble topLeft, PointDouble bottomRight,
                   double startAngle, double endAngle, OverlayFill fill, RGB_struct colour,
                   uint32_t width = 1, std::string_view group = {});

// Null: a point is one pixel.
using PointSymbol = std::shared_ptr<const OverlayPicture>;
// Point i takes ownColours[i] where there is one.
Status OverlayPoints(GRImage_struct* image, std::span<const Point_struct> points, RGB_struct colour,
                     std::string_view group = {}, std::span<const RGB_struct> ownColours = {},
                     const PointSymbol& symbol = nullptr);
// The outlines of the contours, each in its own colour.
Status OverlayROI(GRImage_struct* image, const ROI_struct* roi, std::string_view group = {},
                  const PointSymbol& symbol = nullptr);
Status OverlayText(GRImage_struct* image, Point_struct origin, OverlayLabel label,
                   RGB_struct colour, std::string_view group = {});
Status OverlayBitmap(GRImage_struct* image, Point_struct topLeft, OverlayPicture picture,
                     std::string_view group = {});

// What OverlayROI adds. Throws kBadRegion for a contour with too few words.
std::vector<OverlayItem> OverlayItemsOf(const ROI_struct* roi, const PointSymbol& symbol = nullptr);

bool IsListed(const OverlayGroup& group, OverlayGroupNames groups);
Status ClearOverlays(GRImage_struct* image, OverlayGroupNames groups = {});
// Replaces the destination's groups of these names by the source's.
Status CopyImageOverlays(const GRImage_struct* source, GRImage_struct* destination,
                         OverlayGroupNames groups);
// Those of an unknown group are 0; setting them makes the group.
using OverlayProperties = decltype(OverlayGroup::properties);
Status GetOverlayProperties(const GRImage_struct* image, std::string_view group,
                            OverlayProperties* properties);
Status SetOverlayProperties(GRImage_struct* image, OverlayGroupNames groups,
                            const OverlayProperties& properties);
// Of all items that the group has now.
Status SetOverlayColour(GRImage_struct* image, std::string_view group, RGB_struct colour);

// Positions become (x * xFactor, y * yFactor).
Status ScaleImOverlays(GRImage_struct* image, double xFactor, double yFactor);

// These replace the destination's overlay by the source's, moved as the pixels were. The
// destination has its final size, and may be the source if that size is the same.
Status CopyAllImageOverlays(const GRImage_struct* source, GRImage_struct* destination);
Status ShiftAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                   Point_struct shift);
// Counter-clockwise on the screen. The destination's centre plus the offset is, to half a pixel,
// the source position that the image turns about.
Status RotateAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                    float degrees, bool keepSize, int xOffset, int yOffset);
// Axis 0 exchanges top and bottom, 1 left and right, 2 both; 3 is the diagonal through the top
// left corner, 4 the other one.
Status SymmetryAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                      uint32_t axis);
