// Shapes that lie over an image without changing its pixels. Callers hold the locks.
//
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

Status AddOverlayItem(GRImage_struct* image, OverlayItem item, std::string_view group = {});
// A width of 0 counts as 1.
Status OverlayLine(GRImage_struct* image, Point_struct from, Point_struct to, RGB_struct color,
                   uint32_t width = 1, std::string_view group = {});
Status OverlayRect(GRImage_struct* image, const RectBounds& box, OverlayFill fill, RGB_struct color,
                   std::string_view group = {});
Status ClearOverlays(GRImage_struct* image, OverlayGroupNames groups = {});

// Positions become (x * xFactor, y * yFactor).
Status ScaleImOverlays(GRImage_struct* image, double xFactor, double yFactor);

// These replace the destination's overlay by the source's, moved as the pixels were. The
// destination has its final size, and may be the source if that size is the same.
Status CopyAllImageOverlays(const GRImage_struct* source, GRImage_struct* destination);
Status ShiftAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                   Point_struct shift);
// Counter-clockwise on the screen. The destination's centre plus the offset is the source
// position that the image turns about.
Status RotateAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                    float degrees, bool keepSize, int xOffset, int yOffset);
// Axis 0 exchanges top and bottom, 1 left and right, 2 both; 3 is the diagonal through the top
// left corner, 4 the other one.
Status SymmetryAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                      uint32_t axis);
